/**
 * Fails with the given error when the answer takes longer. The work itself goes on; its late answer is dropped.
 * `Infinity` is no limit.
 */
export function withTimeLimit<T>(answer: Promise<T>, limitMs: number, tooLate: () => Error): Promise<T> {
  // A timer would take it for no time at all.
  if (limitMs === Number.POSITIVE_INFINITY) return answer;
  return new Promise((resolve, reject) => {
    const timer = setTimeout(() => reject(tooLate()), limitMs);
    answer.then(resolve, reject).finally(() => clearTimeout(timer));
  });
}

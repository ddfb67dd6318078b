/** Fails with the given error when the answer takes longer. The work itself goes on; its late answer is dropped. */
export function withTimeLimit<T>(answer: Promise<T>, limitMs: number, tooLate: () => Error): Promise<T> {
  return new Promise((resolve, reject) => {
    const timer = setTimeout(() => reject(tooLate()), limitMs);
    answer.then(resolve, reject).finally(() => clearTimeout(timer));
  });
}

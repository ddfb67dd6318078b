/** Runs each operation after all earlier ones have settled; a failure reaches its own caller alone. */
export type SerialChain = <T>(operation: () => Promise<T>) => Promise<T>;

export function serialChain(): SerialChain {
  let last: Promise<unknown> = Promise.resolve();
  return (operation) => {
    const result = last.then(operation);
    last = result.catch(() => undefined);
    return result;
  };
}

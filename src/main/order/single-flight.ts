/** A call made while one runs gets that one's outcome, whatever its own arguments. */
export function singleFlight<Args extends unknown[], Result>(
  work: (...args: Args) => Promise<Result>,
): (...args: Args) => Promise<Result> {
  let running: Promise<Result> | null = null;
  return (...args) => {
    running ??= work(...args).finally(() => {
      running = null;
    });
    return running;
  };
}

/** The same among calls with equal arguments, which are compared as JSON; others run beside them. */
export function singleFlightOfEqual<Args extends unknown[], Result>(
  work: (...args: Args) => Promise<Result>,
): (...args: Args) => Promise<Result> {
  const running = new Map<string, Promise<Result>>();
  return (...args) => {
    const key = JSON.stringify(args);
    const flight = running.get(key) ?? work(...args).finally(() => running.delete(key));
    running.set(key, flight);
    return flight;
  };
}

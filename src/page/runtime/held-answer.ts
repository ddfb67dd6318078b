// biome-ignore lint/style/noRestrictedImports: for tests only, and never ships
import { act } from '@testing-library/react';

/** For tests: an answer that comes when the test gives it, to the request that asked last. */
export function held<Value>() {
  let resolve: (value: Value) => void;
  return {
    ask: () =>
      new Promise<Value>((answer) => {
        resolve = answer;
      }),
    give: (value: Value) => act(async () => resolve(value)),
  };
}

/** The same for an answer that stays: every request gets it, before or after it is given. */
export function heldForAll<Value>() {
  const { ask, give } = held<Value>();
  const answer = ask();
  return { ask: () => answer, give };
}

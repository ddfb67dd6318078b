import { setTimeout as pause } from 'node:timers/promises';

/** Repeats a check until it passes, and gives its result. It needs no test runner, so benchmarks can wait with it too. */
export async function eventually<T>(check: () => T | Promise<T>, limitMs = 30_000): Promise<T> {
  const end = performance.now() + limitMs;
  for (;;) {
    try {
      return await check();
    } catch (error) {
      if (performance.now() > end) throw error;
    }
    await pause(25);
  }
}

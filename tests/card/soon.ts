import { vi } from 'vitest';

/** Repeats a check until it passes; a busy machine may take its time. */
export const soon = (check: () => unknown) => vi.waitFor(check, { timeout: 20_000 });

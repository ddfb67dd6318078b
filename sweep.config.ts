import { defineConfig } from 'vitest/config';

/** The long fault sweeps, which take too long for `npm test`. */
export default defineConfig({
  test: {
    include: ['tests/**/*.sweep.ts'],
    environment: 'node',
    testTimeout: 60 * 60_000,
    hookTimeout: 60_000,
    maxWorkers: 3,
    silent: 'passed-only',
    reporters: ['verbose'],
  },
});

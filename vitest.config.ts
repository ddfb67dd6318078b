import react from '@vitejs/plugin-react';
import { defineConfig } from 'vitest/config';

/** No test measures speed: these limits only end what hangs, and a busy machine has to keep them. */
const limits = { hookTimeout: 240_000, expect: { poll: { timeout: 30_000 } } };

export default defineConfig({
  test: {
    projects: [
      {
        plugins: [react()],
        test: {
          ...limits,
          name: 'unit',
          include: ['{src,packages,simulators,scripts}/**/*.test.{ts,tsx}'],
          environment: 'node',
          testTimeout: 60_000,
          setupFiles: ['tests/unit-setup.ts'],
        },
      },
      {
        test: {
          ...limits,
          name: 'client',
          include: ['tests/**/*.test.ts'],
          environment: 'node',
          testTimeout: 240_000,
          maxWorkers: 3,
          maxConcurrency: 3,
          // After the unit tests, which would slow it down.
          sequence: { groupOrder: 1 },
        },
      },
    ],
  },
});

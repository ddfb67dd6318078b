// Runs the long fault sweeps: every `*.sweep.ts` under tests. Arguments go to the test runner.
import { run, setUp } from './setup.mjs';

delete process.env.NODE_ENV;
setUp();
const { build } = await import('./build.mjs');
await build();
const runner = ['--no-install', 'vitest', 'run', '--config', 'sweep.config.ts'];
process.exit(run('npx', [...runner, ...process.argv.slice(2)]) ? 0 : 1);

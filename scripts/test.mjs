// Checks the whole project: set-up, build, types, lint, then every test. Arguments go to the test runner.
import { run, setUp } from './setup.mjs';

// The test runner chooses it: the page's library can't be tested as it runs in production.
delete process.env.NODE_ENV;
setUp();
const { build } = await import('./build.mjs');
await build();
const steps = [
  ['types', ['tsc', '--noEmit']],
  ['lint', ['biome', 'check', '--error-on-warnings', '.']],
];
for (const [name, command] of steps) {
  console.log(`Checking ${name}…`);
  if (!run('npx', ['--no-install', ...command])) process.exit(1);
}
process.exit(run('npx', ['--no-install', 'vitest', 'run', ...process.argv.slice(2)]) ? 0 : 1);

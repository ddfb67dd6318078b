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
// The others drive the whole client through what only Linux has, and would work in the user's own data folder.
const projects = process.platform === 'win32' ? ['--project', 'unit'] : [];
const passed = run('npx', ['--no-install', 'vitest', 'run', ...projects, ...process.argv.slice(2)]);
if (projects.length > 0) console.log('The tests of the whole client need Linux: they were not run.');
process.exit(passed ? 0 : 1);

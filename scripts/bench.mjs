// Runs every benchmark and prints its figures. Arguments choose files by a part of their name.
import { readdirSync } from 'node:fs';
import { join } from 'node:path';
import { root, setUp } from './setup.mjs';

// Must run before the imports below: build() loads the bundler from node_modules, which on a fresh
// clone setUp has only just filled.
setUp();
const { build } = await import('./build.mjs');
await build();
const { openTypeScript } = await import('./typescript.mjs');
const { load, close } = await openTypeScript();
const wanted = process.argv.slice(2);
const folder = join(root, 'tests', 'bench');
const files = readdirSync(folder).filter(
  (name) => name.endsWith('.bench.ts') && (wanted.length === 0 || wanted.some((part) => name.includes(part))),
);
let failed = false;
for (const name of files.sort()) {
  console.log(`\n${name.replace('.bench.ts', '')}`);
  try {
    const module = await load(join(folder, name));
    await module.default();
  } catch (error) {
    // Remembered rather than thrown, so the remaining benchmarks still run and close() is reached;
    // the exit code then becomes 1.
    failed = true;
    console.error(error);
  }
}
await close();
process.exit(failed ? 1 : 0);

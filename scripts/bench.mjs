// Runs every benchmark and prints its figures. Arguments choose files by a part of their name.
import { readdirSync } from 'node:fs';
import { join } from 'node:path';
import { root, setUp } from './setup.mjs';

setUp();
const { build } = await import('./build.mjs');
await build();
const { createServer, isRunnableDevEnvironment } = await import('vite');
const server = await createServer({
  configFile: false,
  root,
  logLevel: 'error',
  server: { middlewareMode: true, watch: null },
  appType: 'custom',
  optimizeDeps: { noDiscovery: true },
});
const wanted = process.argv.slice(2);
const folder = join(root, 'tests', 'bench');
const files = readdirSync(folder).filter(
  (name) => name.endsWith('.bench.ts') && (wanted.length === 0 || wanted.some((part) => name.includes(part))),
);
const environment = server.environments.ssr;
if (!isRunnableDevEnvironment(environment)) throw new Error('benchmarks need a runnable environment');
let failed = false;
for (const name of files.sort()) {
  console.log(`\n${name.replace('.bench.ts', '')}`);
  try {
    const module = await environment.runner.import(join(folder, name));
    await module.default();
  } catch (error) {
    failed = true;
    console.error(error);
  }
}
await server.close();
process.exit(failed ? 1 : 0);

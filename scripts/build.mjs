// Builds the client into dist/: main process, card host program, server simulator, bridge script, page.
import { createHash } from 'node:crypto';
import {
  copyFileSync,
  existsSync,
  readdirSync,
  readFileSync,
  renameSync,
  rmSync,
  statSync,
  writeFileSync,
} from 'node:fs';
import { join } from 'node:path';
import { setTimeout as pause } from 'node:timers/promises';
import { fileURLToPath } from 'node:url';
import { root } from './setup.mjs';

const finished = join(root, 'dist');
const STAMP = '.built-from';
/** Where this process builds: others may run from the finished folder meanwhile. */
const dist = join(root, `.build-${process.pid}`);

/** Node programs: name in dist/main to source. */
const PROGRAMS = {
  index: 'src/main/index.ts',
  'native-host': 'simulators/card/native-host.ts',
  'card-driver': 'simulators/card/card-driver.ts',
  'crypto-worker': 'simulators/card/crypto-worker.ts',
  'volume-worker': 'simulators/card/volume-worker.ts',
  'card-levers': 'simulators/card/command.ts',
  server: 'simulators/server/main.ts',
};

function fingerprint() {
  const hash = createHash('sha256');
  const add = (path) => {
    const stats = statSync(path);
    if (stats.isDirectory()) {
      for (const name of readdirSync(path).sort()) if (name !== 'node_modules') add(join(path, name));
    } else hash.update(`${path}\0${stats.size}\0${stats.mtimeMs}\n`);
  };
  for (const name of ['src', 'packages', 'simulators', 'package-lock.json', 'scripts/build.mjs'])
    add(join(root, name));
  hash.update(process.env.CVL_FACTORY_PIN ?? '');
  return hash.digest('hex');
}

const isBuiltFrom = (folder, sources) =>
  existsSync(join(folder, STAMP)) && readFileSync(join(folder, STAMP), 'utf8') === sources;

/** Gives whether anything had to be built. */
export async function build({ force = false } = {}) {
  const now = fingerprint();
  if (!force && isBuiltFrom(finished, now)) return false;
  // A test that builds has a mode of its own, which would put development libraries into the page.
  const callersMode = process.env.NODE_ENV;
  process.env.NODE_ENV = 'production';
  try {
    await buildAside();
    writeFileSync(join(dist, STAMP), now);
    await putInPlace(dist, finished, now);
  } finally {
    if (callersMode === undefined) delete process.env.NODE_ENV;
    else process.env.NODE_ENV = callersMode;
    rmSync(dist, { recursive: true, force: true });
  }
  return true;
}

async function buildAside() {
  const { build: bundle } = await import('vite');
  const { default: react } = await import('@vitejs/plugin-react');
  const common = { configFile: false, root, logLevel: 'warn', mode: 'production' };
  const define = { 'process.env.CVL_FACTORY_PIN': JSON.stringify(process.env.CVL_FACTORY_PIN ?? '') };

  const input = Object.fromEntries(
    Object.entries(PROGRAMS).map(([name, source]) => [name, join(root, source)]),
  );
  await bundle({
    ...common,
    // Only the page's build puts its mode in by itself.
    define: { ...define, 'process.env.NODE_ENV': '"production"' },
    build: {
      ssr: true,
      outDir: join(dist, 'main'),
      emptyOutDir: true,
      target: 'node20',
      minify: false,
      sourcemap: true,
      rollupOptions: { input, output: { entryFileNames: '[name].js', chunkFileNames: 'shared/[name].js' } },
    },
    ssr: { noExternal: [/^@corvel\//] },
  });
  copyFileSync(join(root, 'src/main/icon.ico'), join(dist, 'main', 'icon.ico'));
  await bundle({
    ...common,
    build: {
      outDir: join(dist, 'bridge'),
      emptyOutDir: true,
      target: 'chrome120',
      lib: {
        entry: join(root, 'src/bridge/index.ts'),
        formats: ['iife'],
        name: 'bridge',
        fileName: () => 'bridge.js',
      },
    },
  });
  await bundle({
    ...common,
    root: join(root, 'src/page'),
    base: './',
    define,
    plugins: [react()],
    build: {
      outDir: join(dist, 'renderer'),
      emptyOutDir: true,
      target: 'chrome120',
      assetsInlineLimit: 0,
      chunkSizeWarningLimit: 4000,
      rollupOptions: {
        input: ['index.html', 'question.html'].map((page) => join(root, 'src/page', page)),
        // On a slow computer they are a warning.
        checks: { bundlerTimings: false },
      },
    },
  });
}

/** Replaces a finished build, which on Windows can't be moved while any program has a file in it open. */
export async function putInPlace(built, place, sources) {
  const former = `${built}-former`;
  for (let tries = 1; ; tries++) {
    try {
      if (existsSync(place)) renameSync(place, former);
      renameSync(built, place);
      break;
    } catch (error) {
      // Somebody else built the same at the same time, and was first.
      if (isBuiltFrom(place, sources)) break;
      if (tries === 10) throw error;
      await pause(100);
    }
  }
  rmSync(former, { recursive: true, force: true });
}

if (process.argv[1] === fileURLToPath(import.meta.url)) {
  // Ctrl+C leaves nothing half built behind.
  process.once('SIGINT', () => {
    rmSync(dist, { recursive: true, force: true });
    process.exit(1);
  });
  await build({ force: process.argv.includes('--force') });
}

// Serves a page with every component and screen in all its states, for looking at them while building.
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { pathToFileURL } from 'node:url';
import { root } from './setup.mjs';

async function options() {
  const { default: react } = await import('@vitejs/plugin-react');
  return {
    configFile: false,
    root: join(root, 'src/page/gallery'),
    logLevel: 'warn',
    plugins: [react()],
    define: { 'process.env.CVL_FACTORY_PIN': '""' },
  };
}

/** The page as built, for tests: it loads in a moment and doesn't follow the sources. */
export async function serveKit() {
  const { build, preview } = await import('vite');
  const outDir = mkdtempSync(join(tmpdir(), 'kit-'));
  const common = await options();
  await build({ ...common, build: { outDir, emptyOutDir: true, target: 'chrome120', minify: false } });
  const server = await preview({ ...common, build: { outDir }, preview: { host: '127.0.0.1', port: 0 } });
  return {
    url: server.resolvedUrls.local[0],
    close: async () => {
      await server.close();
      rmSync(outDir, { recursive: true, force: true });
    },
  };
}

if (import.meta.url === pathToFileURL(process.argv[1] ?? '').href) {
  const { createServer } = await import('vite');
  const server = await createServer({
    ...(await options()),
    cacheDir: join(root, 'node_modules/.vite/kit'),
    server: { host: '127.0.0.1', port: 4300, fs: { allow: [root] } },
  });
  await server.listen();
  console.log(`The kit page: ${server.resolvedUrls.local[0]}`);
}

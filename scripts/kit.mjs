// Serves a page with every component of the kit in all its states, for looking at them while building.
import { join } from 'node:path';
import { pathToFileURL } from 'node:url';
import { root } from './setup.mjs';

/** Starts the page and gives its server. Port 0 takes a free one; only with `watch` the page follows the sources. */
export async function serveKit({ port = 0, watch = false } = {}) {
  const { createServer } = await import('vite');
  const { default: react } = await import('@vitejs/plugin-react');
  const server = await createServer({
    configFile: false,
    root: join(root, 'src/page/kit/gallery'),
    cacheDir: join(root, 'node_modules/.vite/kit'),
    logLevel: 'warn',
    plugins: [react()],
    // Named here, so that none is found late and reloads the page.
    optimizeDeps: {
      include: ['react', 'react-dom', 'react-dom/client', 'react/jsx-runtime', 'react/jsx-dev-runtime'],
      noDiscovery: true,
    },
    server: {
      host: '127.0.0.1',
      port,
      fs: { allow: [root] },
      ...(watch ? {} : { hmr: false, watch: null }),
    },
  });
  return server.listen();
}

if (import.meta.url === pathToFileURL(process.argv[1] ?? '').href) {
  const server = await serveKit({ port: 4300, watch: true });
  server.printUrls();
}

// Runs the project's own TypeScript, as it stands, in this process.
import { createServer, isRunnableDevEnvironment } from 'vite';
import { root } from './setup.mjs';

/** Gives what imports a module, by its path, and what ends that again. */
export async function openTypeScript() {
  const server = await createServer({
    configFile: false,
    root,
    logLevel: 'error',
    server: { middlewareMode: true, watch: null, hmr: false, ws: false },
    appType: 'custom',
    optimizeDeps: { noDiscovery: true },
  });
  const environment = server.environments.ssr;
  if (!isRunnableDevEnvironment(environment)) throw new Error('vite runs no modules here');
  return { load: (path) => environment.runner.import(path), close: () => server.close() };
}

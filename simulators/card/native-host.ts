import '@corvel/desktop/guard-process';
import { pathToFileURL } from 'node:url';
import { toNative } from '@corvel/windows-files';
import { serveCalls } from './card-host';
import type { DriverLibrary } from './driver-library';

/**
 * The module named in the settings, which stands for the library: it exports the driver functions, one by one or as
 * its default. Without one, the simulated card.
 */
async function loadLibrary(): Promise<DriverLibrary> {
  const path = process.env.CVL_QORUSER_DLL;
  const module = await (path
    ? import(/* @vite-ignore */ pathToFileURL(toNative(path)).href)
    : import('./card-driver'));
  return module.default ?? module;
}

const library = loadLibrary();
// Told to whoever calls: the program itself goes on without a driver.
library.catch((error: Error) => console.error(`[card-host] no card driver: ${error.message}`));

process.on(
  'message',
  serveCalls(library, (reply) => process.send?.(reply)),
);
// Ctrl+C and the end of the terminal or of the user's session reach every program there. The main process needs the
// card to close its space.
for (const signal of ['SIGINT', 'SIGHUP', 'SIGTERM']) process.on(signal, () => undefined);
// Without the main process there is nobody to serve.
process.on('disconnect', () => process.exit());

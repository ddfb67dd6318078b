import { join } from 'node:path';
import { pathToFileURL } from 'node:url';
import { toNative } from '@corvel/windows-files';
import { CallLog } from './call-log';
import { serveCalls } from './card-host';
import { CardProcessor } from './card-processor';
import { deskFolder, openDesk } from './desk';
import type { DriverLibrary } from './driver-library';
import { withFaults } from './fault-driver';
import { simulatedDriver } from './simulated-driver';

/** The library named in the settings, a module that exports the driver functions; else the simulated one. */
async function loadLibrary(): Promise<DriverLibrary> {
  const path = process.env.CVL_QORUSER_DLL;
  if (path) return import(/* @vite-ignore */ pathToFileURL(toNative(path)).href);
  const folder = deskFolder();
  const desk = openDesk(folder);
  const processor = new CardProcessor(join(import.meta.dirname, 'crypto-worker.js'));
  return withFaults(simulatedDriver(desk, processor.compute), desk, new CallLog(folder));
}

const library = loadLibrary();
// Told to whoever calls: the program itself goes on without a driver.
library.catch((error: Error) => console.error(`[card-host] no card driver: ${error.message}`));

process.on(
  'message',
  serveCalls(library, (reply) => process.send?.(reply)),
);
// Without the main process there is nobody to serve.
process.on('disconnect', () => process.exit());

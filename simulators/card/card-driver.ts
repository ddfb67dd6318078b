/*
 * Joins the parts of the simulated card into one library: the volume functions are spread over the
 * card functions, so theirs win where both have the same name, and the faults and the log then
 * wrap the result.
 */
import { join } from 'node:path';
import { CallLog } from './call-log';
import { CardProcessor } from './card-processor';
import { deskFolder, openDesk } from './desk';
import { withFaults } from './fault-driver';
import { simulatedDriver } from './simulated-driver';
import { volumeDriver } from './volume-driver';
import { doInThread } from './volume-work';

const folder = deskFolder();
const desk = openDesk(folder);
const processor = new CardProcessor(join(import.meta.dirname, 'crypto-worker.js'));
const volumeWork = doInThread(join(import.meta.dirname, 'volume-worker.js'));

/** The simulated card as a module that stands for the driver library. */
export default withFaults(
  {
    ...simulatedDriver(desk, processor.compute),
    ...volumeDriver(folder, desk, processor.compute, volumeWork),
  },
  desk,
  new CallLog(folder),
);

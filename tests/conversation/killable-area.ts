/*
 * Replaces the writing functions of file handles and of `windowsFiles` with ones that count each
 * call and then pass it on. This happens before the area is composed and logged in, so its writes
 * are counted from the start. The commands share the counters with these functions: `dieAtWrite`
 * sets how many calls are left, and `writes` reads the total.
 */
import { open } from 'node:fs/promises';
import { windowsFiles } from '@corvel/windows-files';
import type { JobsModule } from '../tasks/jobs-program';
import { composeConversations } from './conversation-area';

/** The conversations in a program that ends itself just before the file write named to `dieAtWrite`. */
const killableArea: JobsModule = async (world) => {
  let cardId = '';
  // Infinity less one stays infinity, so nothing is killed until a number is set.
  let writesLeft = Number.POSITIVE_INFINITY;
  let writes = 0;

  function count(target: object, names: readonly string[]): void {
    for (const name of names) {
      const write = Reflect.get(target, name) as (...args: unknown[]) => unknown;
      Reflect.set(target, name, function (this: unknown, ...args: unknown[]) {
        writes += 1;
        // Its card host is in the same group.
        if (--writesLeft === 0) process.kill(0, 'SIGKILL');
        return write.apply(this, args);
      });
    }
  }
  // Node does not export the class of file handles; one opened handle leads to the prototype that
  // they share.
  const handle = await open(import.meta.filename);
  count(Object.getPrototypeOf(handle), ['write', 'writeFile', 'truncate', 'sync', 'datasync']);
  await handle.close();
  count(windowsFiles, ['link', 'rename', 'unlink', 'mkdir', 'writeFile']);

  const area = composeConversations({ ...world, signedIn: () => world.session, cardIdOf: () => cardId });
  await area.logIn(world.verifiedSerial()!);
  const commands = {
    ask: area.ask,
    choose: (chosen: string) => void Object.assign(area.levers, { chosen }),
    setCardId: (id: string) => {
      cardId = id;
    },
    dieAtWrite: (number: number) => {
      writesLeft = number;
    },
    writes: () => writes,
  };
  return { executors: [], commands };
};
export default killableArea;

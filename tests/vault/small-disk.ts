import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { rmSync, statfsSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { createInterface } from 'node:readline';
import { newRunFolder } from '../client/run-folders';

export const NO_SMALL_DISK = 'skipped: this machine does not let a tmpfs be mounted';

/** A disk that is really full, as far as the test likes. */
export interface SmallDisk {
  /** Native path. */
  folder: string;
  leaveFree(pages: number): Promise<void>;
  remove(): Promise<void>;
}

/** By its folder alone, "mount" would repeat the owner's number, which only root may give. */
const KEEPER = `mount -t tmpfs -o size=1m tmpfs "$0" || exit; echo ok
while read bytes; do mount -t tmpfs -o remount,size=$bytes tmpfs "$0" || exit; echo ok; done`;

/** A tmpfs in the mount space of a process of its own, so that it goes however the test ends; null without one. */
export async function smallDisk(): Promise<SmallDisk | null> {
  const mountPoint = newRunFolder();
  const keeper = spawn('unshare', ['-rm', 'sh', '-c', KEEPER, mountPoint], {
    stdio: ['pipe', 'pipe', 'ignore'],
  });
  const ended = once(keeper, 'close').catch(() => undefined);
  const answers = createInterface({ input: keeper.stdout });
  const isDone = () => Promise.race([once(answers, 'line').then(() => true), ended.then(() => false)]);
  if (!(await isDone())) return null;

  const folder = join('/proc', String(keeper.pid), 'root', mountPoint);
  // A size of 0 would stand for no limit.
  writeFileSync(join(folder, 'never-empty'), '.');
  return {
    folder,
    leaveFree: async (pages) => {
      const { blocks, bfree, bsize } = statfsSync(folder);
      keeper.stdin.write(`${(blocks - bfree + pages) * bsize}\n`);
      if (!(await isDone())) throw new Error('the disk did not take its size');
    },
    remove: async () => {
      keeper.stdin.end();
      await ended;
      rmSync(mountPoint, { recursive: true });
    },
  };
}

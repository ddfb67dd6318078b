import { Worker } from 'node:worker_threads';
import { openDesk } from './desk';
import { pack } from './pack';
import { clearAway, discard, expectNoneOpen, makeFree, putInPlace, setAside } from './plain-files';
import { createSpaceFile } from './space-file';
import { type Opening, unpack } from './unpack';

/** Whether the card is still in the reader that was there when the work began. */
export interface Presence {
  /** Of the desk. */
  folder: string;
  insertion: number;
}

/** What takes its time, in calls that leave nothing else to the thread. */
const works = {
  createSpaceFile,
  expectNoneOpen,
  pack,
  clearAway,
  discard,
  makeFree,
  putInPlace,
  setAside,
  unpack: (opening: Opening, { folder, insertion }: Presence) => {
    const desk = openDesk(folder);
    return unpack(opening, () => desk.read().inserted[0]?.id === insertion);
  },
};

type Works = typeof works;

/** Does a piece of a volume's work. A failure keeps its code. */
export type VolumeWork = <Name extends keyof Works>(
  name: Name,
  ...args: Parameters<Works[Name]>
) => Promise<Awaited<ReturnType<Works[Name]>>>;

export const doHere = (async (name: keyof Works, ...args: unknown[]) =>
  (works[name] as (...args: unknown[]) => unknown)(...args)) as VolumeWork;

export interface WorkOrder {
  name: keyof Works;
  args: unknown[];
}

export type WorkResult = { value: unknown } | { failure: { message: string; code?: string } };

/** Does each piece in a thread of its own, which runs the script. */
export const doInThread = (script: string) =>
  ((name: keyof Works, ...args: unknown[]) =>
    new Promise<unknown>((resolve, reject) => {
      const thread = new Worker(script, { workerData: { name, args } satisfies WorkOrder });
      thread.on('message', (result: WorkResult) => {
        if ('value' in result) resolve(result.value);
        else reject(Object.assign(new Error(result.failure.message), result.failure));
      });
      thread.on('error', reject);
      thread.on('exit', () => reject(new Error(`${name} ended without an answer`)));
    })) as VolumeWork;

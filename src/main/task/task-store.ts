import { log } from '@corvel/log';
import { windowsFiles, windowsPath } from '@corvel/windows-files';
import type { GmKeyring } from '../gm/key-service';
import { LocalKeyFileError, LocalKeyLostError, LocalSealer, type SealerFiles } from '../gm/local-sealer';
import { GmIntegrityError } from '../gm/object-format';
import { ifExists } from '../user-files/file-errors';
import type { TaskRecord } from './task-record';
import type { TaskPersistence } from './task-service';

const FORMAT = 1;
const FILES: SealerFiles = { read: windowsFiles.readIfExists, write: windowsFiles.writeFileAtomic };

export function taskStorePath(folder: string): string {
  return windowsPath.join(folder, 'tasks.enc');
}

/** The list of one account in one file, sealed through the card and replaced whole or not at all. */
export function createTaskStore(
  sealer: Pick<LocalSealer, 'seal' | 'open'>,
  folder: string,
  accountId: string,
  files = FILES,
): TaskPersistence {
  const path = taskStorePath(folder);
  const context = `tasks|v1|${accountId}`;
  /** Nearly all records of a long list are the same from one write to the next. */
  const encoded = new WeakMap<TaskRecord, Uint8Array>();

  /** With a comma before it. */
  function bytesOf(record: TaskRecord): Uint8Array {
    const bytes = encoded.get(record) ?? Buffer.from(`,${JSON.stringify(record)}`);
    if (Object.isFrozen(record)) encoded.set(record, bytes);
    return bytes;
  }

  return {
    load: async () => {
      const sealed = await files.read(path);
      if (!sealed) return [];
      const stored = JSON.parse(new TextDecoder().decode(await sealer.open(sealed, context)));
      if (stored?.format !== FORMAT || !Array.isArray(stored.records)) throw new Error('tasks.enc invalid');
      return stored.records;
    },
    save: async (records) => {
      const items = records.map((record, at) => (at === 0 ? bytesOf(record).subarray(1) : bytesOf(record)));
      const plain = Buffer.concat([
        Buffer.from(`{"format":${FORMAT},"records":[`),
        ...items,
        Buffer.from(']}'),
      ]);
      await files.write(path, await sealer.seal(plain, context));
    },
  };
}

/**
 * Fails when a stored list can't be opened now; one that never can be makes way for a new one. Where there is none yet,
 * neither card nor server is needed before the first save, which makes the folder's key and registers it as `scopeRef`.
 */
export async function openTaskStore(
  folder: string,
  { card, keys }: GmKeyring,
  scopeRef: string,
  accountId: string,
): Promise<TaskPersistence> {
  const open = async (): Promise<TaskPersistence> => {
    const sealer = await LocalSealer.open(folder, card, keys, scopeRef);
    const store = createTaskStore(sealer, folder, accountId);
    const records = await store.load();
    return { ...store, load: async () => records };
  };
  const openOrRenew = () =>
    open()
      // What the disk holds may be whole, and only its reading gone wrong.
      .catch((error: unknown) => (isDamage(error) ? open() : Promise.reject(error)))
      .catch(async (error: unknown) => {
        const isLost = error instanceof LocalKeyLostError;
        if (!isLost && !isDamage(error)) throw error;
        log.warn(
          `[tasks] ${isLost ? '本机任务记录的密钥已失效' : '本机任务记录已损坏'} · 原目录改名保留 · 新建`,
        );
        await windowsFiles.rename(folder, `${folder}.unreadable-${Date.now()}`);
        return { ...(await open()), isPartial: true };
      });
  if (await isThere(taskStorePath(folder))) return openOrRenew();

  let opened: TaskPersistence | null = null;
  return {
    load: async () => [],
    save: async (records) => {
      const store = opened ?? (await openOrRenew());
      // After a failed save the next one opens anew.
      opened = null;
      await store.save(records);
      opened = store;
    },
  };
}

/** Of the list or of the file that names its key. One that was sealed for another account looks the same. */
function isDamage(error: unknown): boolean {
  return error instanceof GmIntegrityError || error instanceof LocalKeyFileError;
}

/** Fails when it can't tell: a list that is taken for absent would be written over. */
async function isThere(path: string): Promise<boolean> {
  return (await ifExists(windowsFiles.stat(path), null)) !== null;
}

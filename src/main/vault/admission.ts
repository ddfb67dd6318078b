/*
 * Decides whether new content fits on the vault's volume. The free bytes, less what other
 * unfinished writing jobs have yet to write, must cover the encrypted size, an allowance for
 * records and a fixed reserve. No reservation is stored: the sum is worked out anew from the task
 * list, so an answer holds only for its moment.
 */
import { MIB } from '#shared/storage-sizes';
import type { TaskKind, TaskStatus } from '#shared/tasks';
import type { ImportSpaceCheck } from '#shared/vault';
import { cipherSizeOf } from '../gm/object-format';
import type { TaskCenter } from '../task/task-executor';
import { partialBytes } from './library/work-files';
import type { OpenVault } from './vault-host';

/** What must stay free on the vault's volume. */
export const IMPORT_HEADROOM = 512 * MIB;
/** For the records written with a content. */
export const IMPORT_META_ALLOWANCE = MIB;

const WRITING_KINDS: readonly TaskKind[] = ['vault-import', 'vault-replace'];
/**
 * Paused and waiting jobs count too, since they can go on later and need their space then.
 */
const STILL_TO_WRITE: readonly TaskStatus[] = [
  'queued',
  'waiting-card',
  'waiting-network',
  'running',
  'pausing',
  'paused',
  'needs-action',
];

export interface AdmissionDeps {
  vault: OpenVault;
  tasks: Pick<TaskCenter, 'intentsOf'>;
  freeBytesOf: (folder: string) => Promise<number>;
}

/** Whether the disk has room for new content, counting what unfinished jobs will still write. Encrypts nothing. */
export class Admission {
  constructor(private readonly deps: AdmissionDeps) {}

  /** With `opId`, what that operation has written or reserved isn't counted twice. */
  async spaceFor(size: number, opId?: string): Promise<ImportSpaceCheck> {
    const library = this.deps.vault.library();
    if (!library) return { state: 'unknown' };
    try {
      // One failure among these makes the whole answer `unknown`, never `ok`.
      const [hostFreeBytes, reserved, required] = await Promise.all([
        this.deps.freeBytesOf(library.layout.root),
        this.reservedBytes(opId),
        this.reservationOf(size, opId),
      ]);
      // With 2000 MiB free, 600 reserved and 801 required, the remaining 1400 covers 801 + 512 =
      // 1313; with 700 reserved, 1300 doesn't. `hostFreeBytes` is passed on without the
      // reservations taken off.
      return {
        state: hostFreeBytes - reserved >= required + IMPORT_HEADROOM ? 'ok' : 'insufficient',
        hostFreeBytes,
      };
    } catch {
      return { state: 'unknown' };
    }
  }

  /** null when there is room. */
  async refusalOf(size: number, opId?: string): Promise<'disk-space' | 'space-unknown' | null> {
    const { state } = await this.spaceFor(size, opId);
    return ({ ok: null, insufficient: 'disk-space', unknown: 'space-unknown' } as const)[state];
  }

  async reservedBytes(exceptOpId?: string): Promise<number> {
    const jobs = WRITING_KINDS.flatMap((kind) =>
      this.deps.tasks.intentsOf<{ opId: string; size: number }>(kind),
    );
    let sum = 0;
    for (const { status, intent } of jobs) {
      // The operation being asked about is already counted in `required`.
      if (!STILL_TO_WRITE.includes(status) || intent.opId === exceptOpId) continue;
      sum += await this.reservationOf(intent.size, intent.opId);
    }
    return sum;
  }

  private async reservationOf(size: number, opId: string | undefined): Promise<number> {
    const library = this.deps.vault.library();
    const written = library && opId !== undefined ? await partialBytes(library.layout, opId) : 0;
    // What is written already lowers the free bytes, so just the rest is reserved: 801 MiB with
    // 300 written leaves 501. More written than expected gives 0, as a negative number would hide
    // another job's need.
    return Math.max(0, cipherSizeOf(size) + IMPORT_META_ALLOWANCE - written);
  }
}

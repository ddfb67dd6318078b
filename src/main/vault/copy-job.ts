/** The job that writes a decrypted copy of an asset: the same for an export, a work copy and one to be opened. */
import { windowsPath } from '@corvel/windows-files';
import type { VaultCopyCheck, VaultCopyResult } from '#shared/vault';
import { failed, refuse } from '../results';
import { checkWithoutDrive, driveOnceOpen } from '../space/drive-once-open';
import {
  executorOf,
  type TaskCenter,
  type TaskContext,
  type TaskExecutor,
  type TaskOutcome,
} from '../task/task-executor';
import type { SpaceLocation } from '../user-files/import-source';
import { exists } from '../user-files/vault-fs';
import { libraryOfJob, outcomeOfFailure, takeFailure } from './job-failures';
import {
  type CopyRefusal,
  checkCopy,
  copyContentTo,
  removeCopyLeftover,
  type Written,
} from './library/asset-reads';
import type { OpenVault } from './vault-host';

export const COPY_KINDS = ['vault-export', 'vault-work-copy', 'vault-open-app'] as const;
export type CopyKind = (typeof COPY_KINDS)[number];

export interface VaultCopyIntent {
  serial: string;
  assetId: string;
  path: string;
  /** For a copy that belongs on the encrypted drive: that drive. */
  drive?: string;
}

export interface CopyJobDeps {
  vault: OpenVault;
  tasks: Pick<TaskCenter, 'submit' | 'wait' | 'control'>;
  spaceMount: () => SpaceLocation;
}

export interface CopyExecutorDeps extends CopyJobDeps {
  /** With its associated application. Gives the empty text, or what went wrong. */
  openPath: (path: string) => Promise<string>;
}

const TOLD = [
  'not-ready',
  'not-found',
  'target-exists',
  'content-unavailable',
  'space-unavailable',
  'open-failed',
] as const;

const FAILURE_OF = {
  'not-found': 'not-found',
  'target-exists': 'target-exists',
  'content-missing': 'content-unavailable',
  'content-corrupt': 'content-unavailable',
  'disk-full': 'disk-full',
  'io-failed': 'io-failed',
} as const satisfies Record<Exclude<CopyRefusal, 'cancelled'>, string>;

/** A link that leads nowhere counts; a place that can't be looked at doesn't, and fails when it is written to. */
export function fileExists(path: string): Promise<boolean> {
  return exists(path).catch(() => false);
}

/** Submits the job and waits until it stops. */
export async function copyViaTasks(
  { tasks, vault }: CopyJobDeps,
  kind: CopyKind,
  intent: VaultCopyIntent,
): Promise<VaultCopyResult> {
  const library = libraryOfJob(vault, intent);
  if (!library) return failed('not-ready');
  const id = await tasks.submit({ kind, name: windowsPath.basename(intent.path), intent });
  const job = id === null ? null : await tasks.wait(id);
  if (job?.status === 'completed' || job?.status === 'unknown') return { state: job.status };
  if (id !== null && job?.status !== 'needs-action') return failed('not-ready');
  const failure = job ? await takeFailure(tasks, job, TOLD) : 'io-failed';
  // Without the card no job can be recorded either.
  return failed(failure === 'io-failed' && (await vault.hasClosed(library)) ? 'not-ready' : failure);
}

type Place = Pick<VaultCopyIntent, 'drive'>;

function isDriveGone({ spaceMount }: Pick<CopyJobDeps, 'spaceMount'>, { drive }: Place): boolean {
  return drive !== undefined && spaceMount() !== drive;
}

/**
 * Only reads. "not-ready" also without a target, while its drive is closed, and when the vault closes before the file is
 * read through.
 */
export async function checkTarget(
  deps: Pick<CopyJobDeps, 'vault' | 'spaceMount'>,
  target?: Place & { assetId: string; path?: string },
): Promise<VaultCopyCheck> {
  const { vault } = deps;
  const library = vault.library();
  if (!library || target?.path === undefined) return { state: 'not-ready' };
  const state = await checkCopy(library, target.assetId, target.path);
  if (isDriveGone(deps, target)) return { state: 'not-ready' };
  return { state: state === 'different' && (await vault.hasClosed(library)) ? 'not-ready' : state };
}

export function copyExecutor(deps: CopyExecutorDeps, kind: CopyKind): TaskExecutor {
  const isToBeOpened = kind === 'vault-open-app';
  const removeLeftover = ({ id, intent }: TaskContext<VaultCopyIntent>) =>
    removeCopyLeftover(intent.path, id);
  const running = new Set<string>();
  /** The encrypted drive is closed when a job is loaded, and may be when it is given up. */
  const removeOnceReachable = async (context: TaskContext<VaultCopyIntent>) => {
    const { drive } = context.intent;
    const watch = { scope: () => deps.vault.verifiedSerial(), spaceMount: deps.spaceMount };
    if (drive !== undefined && (await driveOnceOpen(watch)) !== drive) return;
    if (!running.has(context.id)) await removeLeftover(context);
  };
  return executorOf<VaultCopyIntent>(kind, {
    run: async (context) => {
      running.add(context.id);
      await removeLeftover(context);
      const outcome = await runCopyTask(deps, context).finally(() => running.delete(context.id));
      return isToBeOpened && outcome.kind === 'completed' ? openCopy(deps, context) : outcome;
    },
    checkResult: async ({ intent }) => {
      // A whole copy doesn't tell whether anybody has seen it. The next run finds and opens it.
      if (isToBeOpened) return 'not-done';
      const { state } = await checkTarget(deps, intent);
      if (state !== 'not-ready') return state === 'completed' ? 'completed' : 'not-done';
      return isDriveGone(deps, intent) ? checkWithoutDrive(deps.spaceMount()) : 'unknown';
    },
    onLoaded: async (context) => {
      const removed = removeOnceReachable(context);
      // The job's next run waits for this, and must be able to say that the drive is closed.
      if (context.intent.drive === undefined) await removed;
    },
    discard: removeOnceReachable,
  });
}

async function runCopyTask(deps: CopyJobDeps, context: TaskContext<VaultCopyIntent>): Promise<TaskOutcome> {
  const { vault } = deps;
  const { assetId, path } = context.intent;
  const library = libraryOfJob(vault, context.intent);
  if (!library) return outcomeOfFailure('not-ready');
  const isClosed = () => isDriveGone(deps, context.intent);
  if (isClosed()) return outcomeOfFailure('space-unavailable');
  const size = library.asset(assetId)?.content.size;
  if (size === undefined) return outcomeOfFailure('not-found');
  if (await fileExists(path)) {
    const isWritten = (await checkCopy(library, assetId, path)) === 'completed';
    return isWritten ? { kind: 'completed' } : outcomeOfFailure('target-exists');
  }

  // A pause is asked for only when the client quits or the card's scope ends: no half plaintext may outlast that.
  const shouldStop = () => context.control() !== null;
  const onProgress = (done: number) => context.progress('decrypting', done, size);
  // While it waited for its turn, another volume may have got the drive's letter.
  const inTurn = (write: () => Promise<Written>) =>
    context.card(async () => (shouldStop() || isClosed() ? refuse('cancelled') : write()));
  onProgress(0);
  const options = { owner: context.id, onProgress, shouldStop, inTurn };
  const result = await copyContentTo(library, assetId, path, options);

  if (result.ok) {
    context.progress('decrypting', result.size, result.size);
    return { kind: 'completed' };
  }
  if (shouldStop()) return stopped(context);
  if (await vault.hasClosed(library)) return outcomeOfFailure('not-ready');
  if (result.reason === 'cancelled' || isClosed()) return outcomeOfFailure('space-unavailable');
  return outcomeOfFailure(FAILURE_OF[result.reason]);
}

async function openCopy(
  { openPath }: CopyExecutorDeps,
  context: TaskContext<VaultCopyIntent>,
): Promise<TaskOutcome> {
  // The drive is about to close, or the user doesn't want it any more.
  if (context.control() !== null) return stopped(context);
  const answer = await openPath(context.intent.path).catch(() => null);
  return answer === '' ? { kind: 'completed' } : outcomeOfFailure('open-failed');
}

function stopped(context: Pick<TaskContext, 'control'>): TaskOutcome {
  return { kind: context.control() === 'cancel' ? 'cancelled' : 'paused' };
}

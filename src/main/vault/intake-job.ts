/** What the jobs of an import and a replacement have in common: one picked file, encrypted into the vault. */
import type { TaskKind, TaskView } from '#shared/tasks';
import type { Refusal } from '../results';
import type { TaskCenter, TaskContext, TaskOutcome, TaskReason, TaskWork } from '../task/task-executor';
import type { PickedSource } from '../user-files/import-source';
import type { Admission } from './admission';
import { isJobFailure, libraryOfJob, outcomeOfFailure } from './job-failures';
import type { VaultLayout } from './library/schema';
import type { VaultLibrary } from './library/vault-library';
import { discardPartial, type EncryptOptions, type FileSource } from './library/work-files';
import type { PickedSources } from './picked-sources';
import type { OpenVault } from './vault-host';

/** What the page hears of either kind. */
export const INTAKE_FAILURES = [
  'source-changed',
  'source-unreadable',
  'disk-space',
  'space-unknown',
  'network',
  'disk-full',
] as const;

export interface IntakeDeps {
  vault: OpenVault;
  sources: PickedSources;
  admission: Admission;
  tasks: Pick<TaskCenter, 'submit' | 'wait' | 'control'>;
  /** Of that card's vault, open or not. */
  layoutOf: (serial: string) => VaultLayout;
  /** Plaintext from one checkpoint to the next; 16 MiB without it. */
  encryptCheckpointBytes?: number;
}

export interface IntakeIntent extends PickedSource {
  serial: string;
  /** Fixed before the job starts: by it an interrupted one finds its partial file, or its result. */
  opId: string;
  token: string;
}

/** What sets one kind apart. */
export interface Intake<Intent, Resume> {
  /** The outcome, where the vault already decides it. */
  settled(library: VaultLibrary, intent: Intent): Promise<TaskOutcome | null>;
  takeIn(
    library: VaultLibrary,
    intent: Intent,
    file: FileSource,
    options: EncryptOptions<Resume>,
  ): Promise<{ ok: true } | Refusal<string>>;
  /** Whether a pause keeps what is encrypted up to the last checkpoint. */
  keepsPart: boolean;
  /** A check has found the work done. */
  onFoundDone?(intent: Intent): void;
}

type IntakeContext<Intent, Resume> = TaskContext<Intent, { resume: Resume }>;

/** Submits the job and waits until it stops, with the token's progress there meanwhile. */
export async function runToItsEnd(
  { tasks, sources, vault }: IntakeDeps,
  job: { kind: TaskKind; name: string; intent: IntakeIntent },
): Promise<TaskView | 'refused' | 'gone'> {
  const { token, size } = job.intent;
  sources.progress.set(token, { done: 0, total: size });
  const id = await tasks.submit(job);
  const view = id === null ? null : await tasks.wait(id);
  if (view?.status === 'completed') sources.releaseSource(token);
  else if (view?.status !== 'unknown' || job.kind === 'vault-replace') sources.progress.delete(token);
  if (id === null) return 'refused';
  return view && libraryOfJob(vault, job.intent) ? view : 'gone';
}

export function intakeWork<Intent extends IntakeIntent, Resume>(
  deps: IntakeDeps,
  intake: Intake<Intent, Resume>,
): TaskWork<Intent, { resume: Resume }> {
  const discard = ({ intent }: IntakeContext<Intent, Resume>) =>
    discardPartial(deps.layoutOf(intent.serial), intent.opId);
  return {
    run: async (context) => {
      const outcome = await run(deps, intake, context);
      if (outcome.kind === 'completed') {
        deps.vault.notifyChanged();
        return outcome;
      }
      if (context.control() !== 'cancel') return outcome;
      await discard(context);
      return { kind: 'cancelled' };
    },
    checkResult: async ({ intent }) => {
      const library = libraryOfJob(deps.vault, intent);
      if (!library) return 'unknown';
      const outcome = await intake.settled(library, intent);
      if (outcome?.kind !== 'completed') return outcome ?? 'not-done';
      intake.onFoundDone?.(intent);
      deps.vault.notifyChanged();
      return 'completed';
    },
    discard,
  };
}

async function run<Intent extends IntakeIntent, Resume>(
  { vault, sources, admission, encryptCheckpointBytes }: IntakeDeps,
  intake: Intake<Intent, Resume>,
  context: IntakeContext<Intent, Resume>,
): Promise<TaskOutcome> {
  const { intent } = context;
  const { size, mtimeMs, token } = intent;
  const library = libraryOfJob(vault, intent);
  if (!library) return outcomeOfFailure('not-ready');
  const settled = await intake.settled(library, intent);
  if (settled) return settled;
  const obstacle = await sources.obstacleTo(intent);
  if (obstacle) return outcomeOfFailure(obstacle);
  const noRoom = await admission.refusalOf(size, intent.opId);
  if (noRoom) return outcomeOfFailure(noRoom);

  let resume = context.checkpoint?.resume;
  const report = (done: number) => {
    context.progress('encrypting', done, size);
    if (sources.progress.get(token)) sources.progress.set(token, { done, total: size });
  };
  const stopIfAsked = () => {
    if (context.control() !== null) throw new Error('asked to stop');
  };
  const file = { sourcePath: intent.path, stamp: { size, mtimeMs } };
  const options: EncryptOptions<Resume> = {
    resume,
    checkpointBytes: encryptCheckpointBytes,
    inTurn: (work) =>
      context.card(async () => {
        // Its turn on the card may have been long in coming.
        stopIfAsked();
        return work();
      }),
    shouldStop: () => context.control() !== null,
    onProgress: (done) => {
      report(done);
      stopIfAsked();
    },
    onCheckpoint: (reached) => {
      resume = reached;
      return context.saveCheckpoint({ resume });
    },
  };
  const result = await intake.takeIn(library, intent, file, options).catch(() => null);

  if (await vault.hasClosed(library, result)) return outcomeOfFailure('not-ready');
  if (result?.ok) {
    report(size);
    return { kind: 'completed' };
  }
  if (context.control() !== null)
    return { kind: 'paused', reason: pausedReason(intake.keepsPart && !!resume) };
  if (!result) return { kind: 'unknown' };
  // An unchanged file that can't be read is one that another program has locked.
  if (result.reason === 'source-unreadable')
    return outcomeOfFailure((await sources.obstacleTo(intent)) ?? result.reason);
  return outcomeOfFailure(isJobFailure(result.reason) ? result.reason : 'io-failed');
}

function pausedReason(isPartKept: boolean): TaskReason {
  return isPartKept ? 'tasks.reason.paused-encrypting-kept' : 'tasks.reason.paused-encrypting';
}

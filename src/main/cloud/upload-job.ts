/*
 * Encrypts a file or a vault asset to a temporary ciphertext and uploads it in parts, under a
 * server session that holds the name and the capacity. A run opens the session, encrypts, asks for
 * the session's current state, sends the parts it lacks and commits. The checkpoint keeps the
 * request id, key, ciphertext path and session, so a repeated run skips what is done. Cancelling
 * and discarding give the session up from the same checkpoint, since a session whose opening got
 * no answer is found again through its clientRequestId.
 */
import { randomUUID } from 'node:crypto';
import { setTimeout as pause } from 'node:timers/promises';
import type { ServerApiReason } from '@corvel/contract';
import { readExactly } from '@corvel/windows-files';
import { MIB } from '#shared/storage-sizes';
import { reading } from '../gm/files';
import { cipherSizeOf } from '../gm/object-format';
import {
  executorOf,
  needsAction,
  type TaskCheckResult,
  type TaskContext,
  type TaskExecutor,
  type TaskOutcome,
  type TaskReason,
} from '../task/task-executor';
import {
  type EncryptionResume,
  encryptForSending,
  type SendSource,
  sourceObstacle,
} from '../transfer/encrypt-for-sending';
import { dropTemporary, isUnreachable, outcomeOfError, stopOutcome } from '../transfer/outcomes';
import { stampOf } from '../user-files/source-stamp';
import type { CloudUploadSession } from './cloud-client';
import type { CloudScope } from './cloud-scope';
import type { CloudJobDeps } from './job-deps';
import { movePieces } from './passes';

/** Parts are read whole, and four are under way at a time. */
const PART_MAX_BYTES = 64 * MIB;
/** How long a cancelled job waits for the server to hear of it. */
const ABORT_PATIENCE_MS = 3000;

export type CloudUploadIntent = { size: number; parentId: string | null; name: string } & (
  | { source: 'file'; path: string; mtimeMs: number }
  | { source: 'asset'; assetId: string; version: number }
);

export interface CloudUploadCheckpoint extends EncryptionResume {
  /** Names the opening of the session: another one only for another session. */
  clientRequestId: string;
  /**
   * Key and wrap are made once for the job and outlive a change of session, as the ciphertext
   * depends on them.
   */
  keyId: string;
  /** In base64url. */
  wrap: string;
  cipherPath: string;
  /**
   * True once the ciphertext is whole; its size on disk is still compared before it is used.
   */
  encrypted: boolean;
  /**
   * Missing until the server's answer to the opening is saved, so its absence doesn't prove that
   * no session exists.
   */
  uploadId?: string;
}

type UploadContext = TaskContext<CloudUploadIntent, CloudUploadCheckpoint>;

/**
 * A reason without an entry gives undefined, which makes failureOutcome fall back to
 * 'tasks.reason.failed'.
 */
const OPENING_REFUSALS: Partial<Record<ServerApiReason, TaskReason>> = {
  'name-taken': 'cloud.upload.name-taken',
  'quota-exceeded': 'cloud.upload.quota',
  'not-found': 'tasks.reason.target-missing',
};
const NAME_HELD: TaskReason = 'cloud.upload.name-held';
/** A job that stands with one of these holds neither a name nor capacity at the server. */
export const NOT_OPENED: readonly (string | undefined)[] = [...Object.values(OPENING_REFUSALS), NAME_HELD];

/** After these the server may still hold a session that it would give up when asked again. */
const PASSING_FAILURES: readonly ServerApiReason[] = [
  'network',
  'unknown',
  'unauthenticated',
  'rate-limited',
  'failed',
];

export function uploadExecutor(deps: CloudJobDeps): TaskExecutor {
  return executorOf<CloudUploadIntent, CloudUploadCheckpoint>('cloud-upload', {
    run: (context) => runUploadTask(deps, context).catch(outcomeOfError),
    checkResult: ({ checkpoint }) => checkUpload(deps, checkpoint),
    discard: async ({ intent, checkpoint }) => {
      // The checkpoint is saved before the session is opened and the ciphertext written, so
      // without one there is nothing to clear.
      if (!checkpoint) return;
      const scope = deps.scope();
      // Handed in before any waiting: the next upload of the same name shall find it.
      const aborted = scope?.abandoned.add(() => abortSession(deps, scope, intent, checkpoint));
      await dropTemporary(checkpoint.cipherPath);
      await aborted;
    },
  });
}

async function runUploadTask(deps: CloudJobDeps, context: UploadContext): Promise<TaskOutcome> {
  const scope = deps.scope();
  if (!scope) return needsAction('tasks.reason.not-ready');
  let { checkpoint } = context;
  if (!checkpoint) {
    const obstacle = await sourceObstacle(sourceOf(context.intent), deps);
    if (obstacle) return obstacle;
    const clientRequestId = randomUUID();
    const key = await scope.ring.keys.createKey({ purpose: 'cloud-file', objectRef: clientRequestId });
    checkpoint = {
      clientRequestId,
      keyId: key.keyId,
      wrap: Buffer.from(key.wrapSelf).toString('base64url'),
      cipherPath: deps.copies.pathOf('cloud-up', scope.cardSn, clientRequestId),
      encrypted: false,
    };
    // Saved before the first request goes out, so that after a crash the same clientRequestId
    // finds the session that request may have opened.
    await context.saveCheckpoint(checkpoint);
  }
  const upload = new UploadRun(deps, scope, context, checkpoint);
  const outcome = await upload.run();
  // After the other outcomes the ciphertext stays, for the next run to go on with.
  if (outcome.kind === 'completed' || outcome.kind === 'cancelled')
    await dropTemporary(checkpoint.cipherPath);
  if (outcome.kind !== 'cancelled') return outcome;
  // The run's own checkpoint is passed, since save replaces the object and the local one may lack
  // the uploadId. If the server takes more than 3 seconds the pause answers false, and the outcome
  // says that a discard is still needed.
  const isAborted = await Promise.race([
    abortSession(deps, scope, context.intent, upload.checkpoint),
    pause(ABORT_PATIENCE_MS, false, { ref: false }),
  ]);
  return { kind: 'cancelled', needsDiscard: !isAborted };
}

/** One run of an upload that has its key. Each step answers an outcome when the run ends there. */
class UploadRun {
  private readonly cipherSize: number;

  constructor(
    private readonly deps: CloudJobDeps,
    private readonly scope: CloudScope,
    private readonly context: UploadContext,
    public checkpoint: CloudUploadCheckpoint,
  ) {
    this.cipherSize = cipherSizeOf(context.intent.size);
  }

  async run(): Promise<TaskOutcome> {
    // Name and capacity first: a refusal shall cost no work of the card.
    if (!this.checkpoint.uploadId) {
      const opened = await this.open();
      // A session has no kind, so this tells an outcome from it.
      if ('kind' in opened) return opened;
    }
    // In these chains null means go on, and the first outcome ends the run.
    const stop = (await this.encrypt()) ?? this.stopBeforeSending();
    if (stop) return stop;
    // Asked even right after an opening: encryption may have taken long, and the parts to send
    // depend on what the session has by now.
    const session = await this.openSession();
    if ('kind' in session) return session;
    return (await this.sendParts(session)) ?? this.commit(session);
  }

  private async open(): Promise<CloudUploadSession | TaskOutcome> {
    // Sessions given up earlier may still hold this very name or the capacity.
    await this.scope.abandoned.abortAll();
    const answer = await openUpload(this.deps, this.scope, this.context.intent, this.checkpoint);
    if (!answer.ok) {
      const isHeld = answer.reason === 'name-taken' && (await this.isNameUnlisted());
      return failureOutcome(answer.reason, isHeld ? NAME_HELD : OPENING_REFUSALS[answer.reason]);
    }
    await this.save({ uploadId: answer.value.uploadId });
    return answer.value;
  }

  /** An unfinished upload of another computer, or of a list of jobs that is gone, holds a name that no listing shows. */
  private async isNameUnlisted(): Promise<boolean> {
    const { parentId, name } = this.context.intent;
    const nodes = await this.deps.client.list(parentId);
    const tag = await this.scope.names.tagOf(name);
    // A failed listing proves nothing and leaves the refusal an ordinary taken name. Nodes are
    // matched by the tag of the name, not by its text.
    return nodes.ok && nodes.value.every(({ nameKey }) => nameKey !== tag);
  }

  private async encrypt(): Promise<TaskOutcome | null> {
    const { deps, context } = this;
    const { keyId, wrap, cipherPath, encrypted, enc, tx } = this.checkpoint;
    // A missing file has no size and so is encrypted again, like one of the wrong length.
    if (!encrypted || (await stampOf(cipherPath))?.size !== this.cipherSize) {
      // Withdrawn before the file is written anew, or a crash halfway would leave a checkpoint
      // that calls it whole.
      if (encrypted) await this.save({ encrypted: false });
      const result = await encryptForSending(context, {
        ...(await this.scope.sealedFile(keyId, Buffer.from(wrap, 'base64url'))),
        source: sourceOf(context.intent),
        assets: deps.assets,
        isOnClosedDrive: deps.isOnClosedDrive,
        cipherPath,
        resume: { enc, tx },
        saveResume: (resume) => this.save(resume),
        checkpointBytes: deps.tuning.encryptCheckpointBytes,
      });
      if (!result.ok) return result.outcome;
      // The resume state goes in the same save, so a later encryption starts from the beginning.
      await this.save({ encrypted: true, enc: undefined, tx: undefined });
    }
    context.progress('encrypting', context.intent.size, context.intent.size);
    return null;
  }

  /** The session as it stands now, or a new one in place of one that can take no more parts. */
  private async openSession(): Promise<CloudUploadSession | TaskOutcome> {
    const answer = await this.deps.client.uploadStatus(this.checkpoint.uploadId!);
    if (answer.ok && answer.value.state === 'open') return answer.value;
    // The commit of an earlier run may have gone through although its answer got lost.
    if (answer.ok && answer.value.state === 'committed') return { kind: 'completed' };
    if (!answer.ok && answer.reason !== 'not-found') return failureOutcome(answer.reason);
    // The old id would name the session that is gone. Key and cipherPath stay, so the finished
    // ciphertext is sent again without being encrypted anew.
    await this.save({ clientRequestId: randomUUID(), uploadId: undefined });
    return this.open();
  }

  private async sendParts(session: CloudUploadSession): Promise<TaskOutcome | null> {
    const { deps, context, cipherSize } = this;
    const { uploadId, partSize, partCount } = session;
    // Parts count from 1. With 20 MiB in parts of 8 MiB, part 3 gets min(8, 20 - 16) = 4 MiB.
    const sizeOfPart = (n: number) => Math.min(partSize, cipherSize - (n - 1) * partSize);
    // The server's plan has to fit the ciphertext exactly: 20 MiB in parts of 8 MiB make 3. No
    // part is larger than the first, so its limit keeps the four buffers under way within 256 MiB.
    if (partCount !== Math.ceil(cipherSize / partSize) || sizeOfPart(1) > PART_MAX_BYTES)
      return needsAction('tasks.reason.failed');
    // Numbers outside the plan would distort the sum below, and the set keeps a repeated one from
    // counting twice.
    const received = new Set(session.partsReceived.filter((n) => n > 0 && n <= partCount));
    function* missing() {
      for (let n = 1; n <= partCount; n++) if (!received.has(n)) yield n;
    }
    // With parts 1 and 3 of 8, 8 and 4 MiB received, progress starts at 12 MiB.
    let sent = [...received].reduce((sum, n) => sum + sizeOfPart(n), 0);
    context.progress('uploading', sent, cipherSize);

    const failure = await reading(this.checkpoint.cipherPath, (file) =>
      movePieces(deps, context, {
        missing: missing(),
        isWatched: true,
        move: async (n, signal) => {
          const bytes = await readExactly(file, (n - 1) * partSize, sizeOfPart(n));
          // The file has become shorter than the plan; a truncated part must not go out.
          if (bytes.length < sizeOfPart(n)) return { ok: false, reason: 'failed' };
          const answer = await deps.client.putPart(uploadId, n, bytes, signal);
          if (answer.ok) {
            // Counted when the server has accepted the part, so failed tries add nothing.
            sent += bytes.length;
            context.progress('uploading', sent, cipherSize);
          }
          return answer;
        },
      }),
    );
    // movePieces also gives null when it was asked to stop, so the stop is looked at here;
    // otherwise an incomplete upload would go on to the commit.
    return this.stopBeforeSending() ?? (failure && failureOutcome(failure));
  }

  private async commit({ uploadId }: CloudUploadSession): Promise<TaskOutcome> {
    this.context.progress('verifying', 0, 0);
    const answer = await this.deps.client.commit(uploadId);
    if (answer.ok) return { kind: 'completed' };
    // The commit may have reached the server, so the result stays open until checkUpload asks for
    // the session's state.
    if (isUnreachable(answer.reason)) return { kind: 'unknown' };
    return needsAction(answer.reason === 'name-taken' ? 'cloud.upload.name-taken' : 'tasks.reason.failed');
  }

  private stopBeforeSending(): TaskOutcome | null {
    return stopOutcome(this.context, 'tasks.reason.paused-uploading');
  }

  private save(change: Partial<CloudUploadCheckpoint>): Promise<void> {
    // The copy in memory changes at once, before the save has finished. A field given as undefined
    // erases the old value.
    this.checkpoint = { ...this.checkpoint, ...change };
    return this.context.saveCheckpoint(this.checkpoint);
  }
}

/**
 * Serves both a run and abortSession, which relies on the clientRequestId being repeated exactly.
 */
async function openUpload(
  { client }: CloudJobDeps,
  scope: CloudScope,
  { name, parentId, size }: CloudUploadIntent,
  { clientRequestId, keyId }: CloudUploadCheckpoint,
) {
  const sealed = await scope.names.sealName(name);
  const sizes = { plainSize: size, cipherSize: cipherSizeOf(size) };
  return client.startUpload({ clientRequestId, parentId, ...sealed, ...sizes, keyId });
}

async function checkUpload(
  { client }: CloudJobDeps,
  checkpoint: CloudUploadCheckpoint | null,
): Promise<TaskCheckResult> {
  // A commit needs an uploadId, and that is saved before any part is sent, so without one this
  // session can't have been committed.
  if (!checkpoint?.uploadId) return 'not-done';
  const answer = await client.uploadStatus(checkpoint.uploadId);
  if (!answer.ok) return answer.reason === 'not-found' ? 'not-done' : 'unknown';
  if (answer.value.state !== 'committed') return 'not-done';
  await dropTemporary(checkpoint.cipherPath);
  return 'completed';
}

/** Frees the name and the capacity. False when it is worth another try. */
async function abortSession(
  deps: CloudJobDeps,
  scope: CloudScope,
  intent: CloudUploadIntent,
  checkpoint: CloudUploadCheckpoint,
): Promise<boolean> {
  const isSettled = (reason: ServerApiReason) => !PASSING_FAILURES.includes(reason);
  let { uploadId } = checkpoint;
  if (!uploadId) {
    // The answer to its opening may have got lost: only the same opening finds that session again.
    const opened = await openUpload(deps, scope, intent, checkpoint).catch(() => null);
    // A thrown error counts as worth another try. A refusal that isn't a passing one is taken to
    // mean that there is no session to give up.
    if (!opened?.ok) return opened !== null && isSettled(opened.reason);
    uploadId = opened.value.uploadId;
  }
  const answer = await deps.client.abort(uploadId);
  // 'not-found', for instance, is settled, as asking again would free nothing more.
  return answer.ok || isSettled(answer.reason);
}

function failureOutcome(reason: ServerApiReason, told: TaskReason = 'tasks.reason.failed'): TaskOutcome {
  // For an unreachable server the told reason is passed over, since it speaks of a refusal that
  // was never received.
  return needsAction(isUnreachable(reason) ? 'tasks.reason.offline' : told);
}

function sourceOf(intent: CloudUploadIntent): SendSource {
  return intent.source === 'file' ? { kind: 'path', ...intent } : { kind: 'asset', ...intent };
}

/*
 * Sends a file into a conversation as a task that can stop and go on. A run makes a key, encrypts
 * the source into a sealed copy, uploads that copy in chunks, and at last sends the message that
 * refers to it. The steps share one checkpoint, saved as they advance, and a later run skips what
 * it shows as done. The order matters: until the message goes out, the other person sees nothing,
 * so earlier failures can simply be tried again. After it the result may be unknown, and is then
 * looked up by the clientMessageId.
 */
import type { ServerApiReason } from '@corvel/contract';
import { log } from '@corvel/log';
import { readExactly, windowsPath } from '@corvel/windows-files';
import type { SendFailure, SendProgress } from '#shared/conversation';
import { splitFileName } from '#shared/vault-names';
import { sm3OfFile } from '../gm/decrypt-file';
import { reading } from '../gm/files';
import type { GmKeyRef } from '../gm/key-service';
import {
  FILE_META_SEQ,
  fileContentContext,
  fileMetaContext,
  type MessageIdentity,
  sealWithKey,
} from '../gm/message-seal';
import { cipherSizeOf } from '../gm/object-format';
import {
  executorOf,
  needsAction,
  type TaskCheckResult,
  type TaskContext,
  type TaskExecutor,
  type TaskOutcome,
} from '../task/task-executor';
import { type EncryptionResume, encryptForSending } from '../transfer/encrypt-for-sending';
import { dropTemporary, outcomeOfError, stopOutcome } from '../transfer/outcomes';
import { isSameFile } from '../user-files/import-source';
import { type SourceStamp, stampOf } from '../user-files/source-stamp';
import { type FileJobDeps, inspectForSend, patiently } from './file-jobs';
import type { StoredFile } from './local-message';
import type { Desk, OpenSend } from './mailbox';
import type { AttachmentPlan } from './message-client';

/** The service has dropped the upload, or misses a part of it. */
const ATTACHMENT_LOST: readonly string[] = ['not-found', 'attachment-unavailable', 'incomplete', 'integrity'];

export interface ConvSendFileIntent {
  owner: string;
  conversationId: string;
  /** For the whole life of the job: by it the service stores the message once, and a check finds it. */
  clientMessageId: string;
  /** The name of the sealed copy. Jobs of earlier versions have none. */
  tmpKey?: string;
  name: string;
  /**
   * The size when the file was picked. The expected length of the sealed copy is worked out from
   * it.
   */
  size: number;
  source:
    | ({ kind: 'path'; path: string; realPath: string } & SourceStamp)
    | { kind: 'asset'; assetId: string; version: number };
}

/**
 * The service's plan together with the size and digest announced for it, kept so that a resumed
 * upload can be completed without hashing the copy again.
 */
type Attachment = AttachmentPlan & { cipherSize: number; cipherSm3: string };

/**
 * Filled from step to step: the key, then the encryption's own resume data, then `plain`, then the
 * attachment and its chunks. What concerns the upload holds for one sealed copy only, and is reset
 * when that copy is made anew.
 */
interface Checkpoint extends EncryptionResume {
  keyId: string;
  /** In base64url. */
  wrap: string;
  encrypted: boolean;
  plain?: { size: number; sm3: string };
  attachment?: Attachment;
  /** Chunks. */
  uploaded: number;
  /**
   * The service has accepted the whole upload. A later run goes straight on to the message.
   */
  completed: boolean;
}

/**
 * The attachment is named as undefined on purpose: spread over a checkpoint, a missing field would
 * leave the old upload in place.
 */
const NO_UPLOAD = { attachment: undefined, uploaded: 0, completed: false };

type Context = TaskContext<ConvSendFileIntent, Checkpoint>;

export function fileSendExecutor(deps: FileJobDeps): TaskExecutor {
  const { mailboxes, sends } = deps.messages;
  return executorOf<ConvSendFileIntent, Checkpoint>('conv-send-file', {
    run: async (context) => {
      const desk = await mailboxes.desk();
      if (desk?.mailbox.owner !== context.intent.owner) return needsAction('tasks.reason.not-ready');
      return new FileSend(deps, desk, context).run();
    },
    checkResult: async ({ intent, checkpoint }): Promise<TaskCheckResult> => {
      const mailbox = mailboxes.current();
      if (mailbox?.owner !== intent.owner) return 'unknown';
      // Null before an upload was announced. The lookup then goes by the ids alone.
      const file = checkpoint && fileOf(intent, checkpoint);
      const { state } = await sends.lookUp(mailbox, {
        ...intent,
        ...(file && { content: { text: null, file } }),
      });
      // Only a clear no counts as not done. The sealed copy is kept in that case, as the next run
      // can use it.
      if (state !== 'sent') return state === 'not-sent' ? 'not-done' : 'unknown';
      await dropTemporary(cipherPathOf(deps, intent));
      return 'completed';
    },
    discard: async ({ intent }) => {
      sends.remove(mailboxes.current(), intent.clientMessageId);
      await dropTemporary(cipherPathOf(deps, intent));
    },
    // Its conversation shows it from now on.
    onLoaded: async () => sends.jobsChanged(),
  });
}

/** One run of the job. Each step gives null to go on, or the outcome with which the run stops. */
class FileSend {
  private readonly intent: ConvSendFileIntent;
  private readonly identity: MessageIdentity;
  private readonly cipherPath: string;
  /**
   * One object for the whole run. Its progress is replaced while the conversation shows it.
   */
  private readonly shown: OpenSend;
  /**
   * Set at the beginning of prepare, before any step reads it.
   */
  private checkpoint!: Checkpoint;

  constructor(
    private readonly deps: FileJobDeps,
    private readonly desk: Desk,
    private readonly context: Context,
  ) {
    this.intent = context.intent;
    const { owner, conversationId, clientMessageId, name, size } = this.intent;
    this.identity = { conversationId, senderUserId: owner, clientMessageId };
    this.cipherPath = cipherPathOf(deps, this.intent);
    const progress = { phase: 'preparing', done: 0, total: size } as const;
    this.shown = { conversationId, clientMessageId, text: name, state: 'sending', progress };
  }

  async run(): Promise<TaskOutcome> {
    const { sends } = this.deps.messages;
    sends.show(this.desk.mailbox, this.shown);
    // Only prepare's errors become outcomes here. An error while sending the message is thrown on,
    // since by then the message may have gone out.
    const outcome = (await this.prepare().catch(outcomeOfError)) ?? (await this.sendMessage());
    // After other outcomes the sealed copy stays, which spares a later run the encryption.
    if (outcome.kind === 'completed' || outcome.kind === 'cancelled') await dropTemporary(this.cipherPath);
    // An unknown message stays visible, since it may have arrived.
    if (outcome.kind !== 'unknown') sends.remove(this.desk.mailbox, this.intent.clientMessageId);
    return outcome;
  }

  /** All before the message: nothing of it can be seen by the other person. */
  private async prepare(): Promise<TaskOutcome | null> {
    if (this.context.checkpoint) this.checkpoint = this.context.checkpoint;
    else await this.createKey();
    const stop = (await this.encrypt()) ?? (await this.upload());
    if (stop) return stop;
    await this.save({ completed: true });
    // The last point at which a stop leaves nothing with the other person.
    return stopOutcome(this.context, 'tasks.reason.paused-uploading');
  }

  /**
   * The wrapped key is in the checkpoint before the first byte is encrypted, so a resumed run goes
   * on under the same key.
   */
  private async createKey(): Promise<void> {
    const { conversationId, clientMessageId } = this.intent;
    const request = { purpose: 'conv-file', objectRef: clientMessageId, conversationId } as const;
    const { keyId, wrapSelf } = await this.desk.crypto.ring.keys.createKey(request);
    await this.save({
      keyId,
      wrap: Buffer.from(wrapSelf).toString('base64url'),
      encrypted: false,
      ...NO_UPLOAD,
    });
  }

  private async encrypt(): Promise<TaskOutcome | null> {
    const { context, deps, cipherPath } = this;
    const { size, source } = this.intent;
    // The checkpoint alone isn't enough: the sealed copy may be gone or cut short since. Its
    // length must be the one that follows from the size of the source.
    if (!this.checkpoint.encrypted || (await stampOf(cipherPath))?.size !== cipherSizeOf(size)) {
      if (source.kind === 'path') {
        // Where it lies was settled when it was picked.
        const now = await inspectForSend(source.path, { spaceMount: () => null });
        if (!now.ok && now.reason === 'too-large') return needsAction('tasks.reason.too-large');
        // The file must still be the one that was picked. If it can't be found, a closed drive is
        // told apart from a changed file, as the user can open the drive and go on.
        if (!now.ok || !isSameFile(now.file, source)) {
          const isClosed = deps.isOnClosedDrive(source.realPath);
          return needsAction(isClosed ? 'tasks.reason.space-closed' : 'tasks.reason.source-changed');
        }
      }
      // A new sealed copy makes the old upload worthless. An encryption that was merely
      // interrupted skips this and keeps its resume data.
      if (this.checkpoint.encrypted) await this.save({ encrypted: false, ...NO_UPLOAD });
      const result = await encryptForSending(context, {
        ring: this.desk.crypto.ring,
        key: this.key(),
        purpose: fileContentContext(this.identity),
        source: { ...source, size },
        assets: deps.assets,
        isOnClosedDrive: deps.isOnClosedDrive,
        cipherPath,
        resume: this.checkpoint,
        saveResume: (resume) => this.save(resume),
        plainDigest: true,
        checkpointBytes: deps.encryptCheckpointBytes,
        onProgress: (done) => this.show('preparing', done, size),
      });
      if (!result.ok) return result.outcome;
      // Saved in one step, so `encrypted` never stands without the plaintext's digest. The digest
      // is there because plainDigest was asked for, and the resume data have served their purpose.
      await this.save({
        encrypted: true,
        plain: { size, sm3: result.plainSm3! },
        enc: undefined,
        tx: undefined,
      });
    }
    context.progress('encrypting', size, size);
    return stopOutcome(context, 'tasks.reason.paused-uploading');
  }

  private async upload(): Promise<TaskOutcome | null> {
    const { context, deps } = this;
    const { conversationId } = this.intent;
    // An upload announced by an earlier run is continued under its own id.
    const attachment = this.checkpoint.attachment ?? (await this.announce());
    if ('kind' in attachment) return attachment;
    const { attachmentId, chunkSize, totalChunks, cipherSize, cipherSm3 } = attachment;
    const report = () => {
      // The last chunk may be short, so the product is capped: three chunks of 4,096 for 10,000
      // bytes show 10,000, not 12,288.
      const done = Math.min(cipherSize, this.checkpoint.uploaded * chunkSize);
      context.progress('uploading', done, cipherSize);
      this.show('uploading', done, cipherSize);
    };
    // Before the first chunk, so that a resumed upload shows at once how far it had come.
    report();
    if (this.checkpoint.completed) return null;

    for (let index = this.checkpoint.uploaded; index < totalChunks; index++) {
      const bytes = await reading(this.cipherPath, (file) => readExactly(file, index * chunkSize, chunkSize));
      const put = () => deps.client.putAttachmentChunk(conversationId, attachmentId, index, bytes);
      const result = await patiently(context, deps, 'tasks.reason.paused-uploading', put, (reason) =>
        this.refused(reason),
      );
      if ('kind' in result) return result;
      // Counted only after the service has taken the chunk. If the run ends in between, the same
      // index is sent once more.
      await this.save({ uploaded: index + 1 });
      report();
    }
    const answer = await deps.client.completeAttachment(conversationId, attachmentId, cipherSm3);
    return answer.ok ? null : this.refused(answer.reason);
  }

  private async announce(): Promise<Attachment | TaskOutcome> {
    // Size and digest both come from the copy on disk, so they describe the bytes that will be
    // uploaded.
    const cipher = await sm3OfFile(this.desk.crypto.ring.card, this.cipherPath);
    if (!cipher) return needsAction('tasks.reason.failed');
    const announced = { ciphertextSize: cipher.size, cipherSm3: cipher.sm3 };
    const answer = await this.deps.client.initAttachment(this.intent.conversationId, announced);
    if (!answer.ok) return this.refused(answer.reason);
    const attachment = { ...answer.value, cipherSize: cipher.size, cipherSm3: cipher.sm3 };
    // Saved before the first chunk, or a restart would announce a second upload.
    await this.save({ attachment, uploaded: 0 });
    return attachment;
  }

  private async sendMessage(): Promise<TaskOutcome> {
    const { desk, intent } = this;
    const { sends } = this.deps.messages;
    // Never null here: prepare goes on to the message only with both the plaintext's digest and
    // the attachment in the checkpoint.
    const file = fileOf(intent, this.checkpoint)!;
    // The key's id travels beside the ciphertext, as it is needed to open it, and the attachment's
    // id isn't sealed in either.
    const { attachmentId: _attachmentId, key: keyId, ...meta } = file;
    const seal = async () => {
      const plaintext = Buffer.from(JSON.stringify(meta));
      const context = fileMetaContext(this.identity);
      return {
        keyId,
        ciphertext: await sealWithKey(desk.crypto.ring, this.key(), FILE_META_SEQ, plaintext, context),
      };
    };
    const result = await sends.runSend(desk, { ...this.shown, content: { text: null, file } }, seal);
    if (result.state !== 'failed') return { kind: result.state === 'sent' ? 'completed' : 'unknown' };
    // The service has a message with this id: an earlier run's, with an earlier upload.
    if (result.reason === 'conflict') {
      // Asked without the content, unlike in checkResult: the stored message names an earlier
      // upload, not this run's.
      return { kind: (await sends.lookUp(desk.mailbox, intent)).state === 'sent' ? 'completed' : 'unknown' };
    }
    return result.reason === 'not-ready'
      ? needsAction('tasks.reason.not-ready')
      : this.refused(result.reason);
  }

  private async refused(reason: ServerApiReason | SendFailure): Promise<TaskOutcome> {
    if (ATTACHMENT_LOST.includes(reason)) {
      log.warn('[conversation] an upload has to begin anew');
      // The key and the sealed copy remain, so the next run only announces and uploads again.
      await this.save(NO_UPLOAD);
    }
    return needsAction(
      reason === 'network' || reason === 'unknown' ? 'tasks.reason.offline' : 'tasks.reason.failed',
    );
  }

  /** No change of the data: the page polls it. */
  private show(phase: SendProgress['phase'], done: number, total: number): void {
    this.shown.progress = { phase, done, total };
  }

  private key(): GmKeyRef {
    return { keyId: this.checkpoint.keyId, wrap: Buffer.from(this.checkpoint.wrap, 'base64url') };
  }

  /**
   * Merges the changes, but hands over the whole checkpoint. The copy in memory changes first, so
   * later steps of this run already see it.
   */
  private save(changes: Partial<Checkpoint>): Promise<void> {
    this.checkpoint = { ...this.checkpoint, ...changes };
    return this.context.saveCheckpoint(this.checkpoint);
  }
}

function cipherPathOf({ tmpDir }: FileJobDeps, { clientMessageId, tmpKey }: ConvSendFileIntent): string {
  // Without a tmpKey the name comes from the message: the id 'm' gives send-m.c. It must be the
  // same in each run, or the sealed copy wouldn't be found again.
  return windowsPath.join(tmpDir, tmpKey ?? `send-${clientMessageId}.c`);
}

/** Null until the upload has begun. */
function fileOf({ name }: ConvSendFileIntent, { plain, attachment, keyId }: Checkpoint): StoredFile | null {
  if (!plain || !attachment) return null;
  const { cipherSize, chunkSize, attachmentId } = attachment;
  // `plain` gives the size and digest of the original file, while cipherSize and chunkSize
  // describe the uploaded copy.
  return { name, ext: splitFileName(name).ext, ...plain, cipherSize, chunkSize, attachmentId, key: keyId };
}

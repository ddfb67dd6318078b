/*
 * Shows a cloud file without saving it: the request registers an empty box under a random token,
 * submits a job that carries the token, and waits for it. The job finds the box by the token,
 * downloads the ciphertext in ranges, decrypts it with the card and leaves the bytes or a reason
 * there. The request then turns the box into its answer and removes it, so the plaintext doesn't
 * have to travel through the job's intent or outcome.
 */
import { randomUUID } from 'node:crypto';
import { log } from '@corvel/log';
import { CLOUD_PREVIEW_MAX_BYTES } from '#shared/cloud';
import { splitCloudName } from '#shared/cloud-names';
import { PREVIEW_FORMATS, type PreviewFailure, type PreviewResult } from '#shared/vault-preview';
import { isCardGone } from '../gm/key-error';
import { decryptBytes } from '../gm/object-core';
import { cipherSizeOf } from '../gm/object-format';
import { singleFlightOfEqual } from '../order/single-flight';
import { executorOf, type TaskContext, type TaskExecutor, type TaskOutcome } from '../task/task-executor';
import { withFileCipher } from '../transfer/sealed-file';
import type { CloudFile } from './cloud-scope';
import type { CloudJobDeps } from './job-deps';

interface CloudPreviewIntent extends CloudFile {
  /** Names the request that waits. */
  token: string;
}

/** Where a job leaves its result for that request. */
interface PreviewBox {
  bytes?: Uint8Array;
  reason?: PreviewFailure;
}

const refuse = (reason: PreviewFailure): PreviewResult => ({ ok: false, reason });

/** Downloads and decrypts a picture or a PDF in memory, as a job. Nothing of it reaches the disk. */
export class CloudPreviews {
  private readonly previewWaiters = new Map<string, PreviewBox>();

  constructor(private readonly deps: CloudJobDeps) {}

  readonly preview = singleFlightOfEqual(async (nodeId: string): Promise<PreviewResult> => {
    const { tasks } = this.deps;
    const scope = this.deps.scope();
    if (!scope) return refuse('not-ready');
    const file = scope.known.get(nodeId);
    if (!file?.name) return refuse('not-found');
    const { name, keyId, plainSize } = file;
    const format = PREVIEW_FORMATS.get(splitCloudName(name).ext);
    if (!format || format.kind === 'text') return refuse('unsupported');
    // Checked before the job exists, because the job holds the whole ciphertext and then the
    // plaintext in memory.
    if (plainSize > CLOUD_PREVIEW_MAX_BYTES[format.kind]) return refuse('too-large');

    const intent: CloudPreviewIntent = { nodeId, keyId, plainSize, token: `pv-${randomUUID()}` };
    const box: PreviewBox = {};
    // Registered before the job is submitted, as a job that finds no box cancels itself.
    this.previewWaiters.set(intent.token, box);
    try {
      const id = await tasks.submit({ kind: 'cloud-preview', name, intent });
      const job = id === null ? null : await tasks.wait(id);
      // A scope that was replaced during the wait makes the result void, even a finished one; its
      // plaintext is overwritten before the refusal.
      if (!job || this.deps.scope() !== scope) {
        box.bytes?.fill(0);
        return refuse('not-ready');
      }
      return box.bytes ? { ok: true, ...format, bytes: box.bytes } : refuse(box.reason ?? 'unreadable');
    } finally {
      this.previewWaiters.delete(intent.token);
    }
  });

  previewExecutor(): TaskExecutor {
    return executorOf<CloudPreviewIntent>('cloud-preview', {
      run: (context) =>
        this.run(context).catch((error) => {
          log.warn('[cloud] no preview', error);
          const box = this.previewWaiters.get(context.intent.token);
          // Other errors leave the reason unset, which the waiting request reads as 'unreadable'.
          if (box && isCardGone(error)) box.reason = 'not-ready';
          return { kind: 'ended' };
        }),
    });
  }

  /** A preview is never resumed: whoever asked for it has had the answer. */
  private async run(context: TaskContext<CloudPreviewIntent>): Promise<TaskOutcome> {
    const { client, tuning } = this.deps;
    const { nodeId, keyId, plainSize, token } = context.intent;
    const box = this.previewWaiters.get(token);
    const scope = this.deps.scope();
    // The boxes live in memory, so a job whose request has finished, or which outlived a restart,
    // finds none.
    if (!box) return { kind: 'cancelled' };
    if (!scope) return { kind: 'ended' };

    const object = new Uint8Array(cipherSizeOf(plainSize));
    // With chunks of 8 MiB, an object of 20 MiB is read as 8, 8 and 4 MiB. A stop is noticed
    // between two ranges, not within one.
    for (let offset = 0; offset < object.length; offset += tuning.downloadChunkBytes) {
      if (context.control() !== null) return { kind: 'cancelled' };
      const length = Math.min(tuning.downloadChunkBytes, object.length - offset);
      const range = await client.content(nodeId, offset, length);
      if (!range.ok) {
        box.reason = range.reason === 'not-found' ? 'not-found' : 'unreadable';
        return { kind: 'ended' };
      }
      object.set(range.value, offset);
      context.progress('downloading', offset + length, object.length);
    }

    const sealed = await scope.sealedFile(keyId);
    context.progress('decrypting', 0, plainSize);
    return context.card(async () => {
      // Asked again inside the card's turn, since a stop may have come after the last range was
      // fetched.
      if (context.control() !== null) return { kind: 'cancelled' };
      box.bytes = await withFileCipher(sealed, (cipher) => decryptBytes(cipher, object));
      context.progress('decrypting', plainSize, plainSize);
      return { kind: 'completed' };
    });
  }
}

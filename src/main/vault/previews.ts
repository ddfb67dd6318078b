/*
 * Answers a preview request by running the decryption as a task and passing the plaintext back in
 * memory. `preview` checks the asset, puts an empty box into `waiters` under a fresh token,
 * submits a job that carries the token, and waits. `run` finds the box by that token and fills it,
 * so the bytes travel neither in the intent nor in the task's outcome.
 */
import { fileNameOf } from '#shared/vault-names';
import {
  PREVIEW_FORMATS,
  PREVIEW_KINDS,
  PREVIEW_MAX_BYTES,
  type PreviewKind,
  type PreviewResult,
} from '#shared/vault-preview';
import { newToken } from '../new-token';
import { refuse } from '../results';
import {
  executorOf,
  type TaskCenter,
  type TaskContext,
  type TaskExecutor,
  type TaskOutcome,
} from '../task/task-executor';
import { libraryOfJob } from './job-failures';
import { readContent } from './library/asset-reads';
import type { OpenVault } from './vault-host';

interface VaultPreviewIntent {
  serial: string;
  assetId: string;
  max: number;
  token: string;
}

/** Where a job leaves its result for the request that waits. */
interface PreviewBox {
  result?: Awaited<ReturnType<typeof readContent>>;
}

/** Decrypts an asset into memory for the page, as a job. Nothing of it reaches the disk. */
export class VaultPreviews {
  private readonly waiters = new Map<string, PreviewBox>();

  constructor(private readonly deps: { vault: OpenVault; tasks: Pick<TaskCenter, 'submit' | 'wait'> }) {}

  async preview(assetId: string, kinds: readonly PreviewKind[] = PREVIEW_KINDS): Promise<PreviewResult> {
    const { vault, tasks } = this.deps;
    const [library, serial] = [vault.library(), vault.readySerial()];
    if (!library || !serial) return refuse('not-ready');
    const asset = library.asset(assetId);
    if (!asset) return refuse('not-found');
    const format = PREVIEW_FORMATS.get(asset.fileExtension);
    if (!format || !kinds.includes(format.kind)) return refuse('unsupported');
    const max = PREVIEW_MAX_BYTES[format.kind];
    if (asset.content.size > max) return refuse('too-large');

    const intent: VaultPreviewIntent = { serial, assetId, max, token: newToken('pv') };
    const box: PreviewBox = {};
    // The box has to be in the map before the job is submitted: a run that finds none ends as
    // cancelled.
    this.waiters.set(intent.token, box);
    try {
      const name = fileNameOf(asset.name, asset.fileExtension);
      const id = await tasks.submit({ kind: 'vault-preview', name, intent });
      const job = id === null ? null : await tasks.wait(id);
      // Even a good result is dropped when the library it came from is no longer the open one. Its
      // plaintext is zeroed before the refusal.
      if (!job || (await vault.hasClosed(library, box.result))) {
        if (box.result?.ok) box.result.bytes.fill(0);
        return refuse('not-ready');
      }
      // A refusal from `readContent` passes through unchanged; a box still empty, because the job
      // ended before reading, becomes 'unreadable'.
      return box.result?.ok ? { ...box.result, ...format } : (box.result ?? refuse('unreadable'));
    } finally {
      this.waiters.delete(intent.token);
    }
  }

  previewExecutor(): TaskExecutor {
    return executorOf<VaultPreviewIntent>('vault-preview', { run: (context) => this.run(context) });
  }

  /** A preview is never resumed: whoever asked for it has had the answer. */
  private async run(context: TaskContext<VaultPreviewIntent>): Promise<TaskOutcome> {
    const { assetId, max, token } = context.intent;
    const box = this.waiters.get(token);
    if (!box || context.control() !== null) return { kind: 'cancelled' };
    const library = libraryOfJob(this.deps.vault, context.intent);
    if (!library) return { kind: 'ended' };
    const size = library.asset(assetId)?.content.size ?? 0;
    // Progress is also where a running read is stopped: the throw breaks out of `readContent` at
    // its next report.
    const onProgress = (done: number) => {
      context.progress('decrypting', done, size);
      if (context.control() !== null) throw new Error('asked to stop');
    };
    // The stop request is asked about again here, since it may have come while the job waited for
    // the card. Nothing is decrypted then.
    box.result = await context.card(async () =>
      context.control() === null ? readContent(library, assetId, max, { onProgress }) : refuse('unreadable'),
    );
    return { kind: box.result.ok ? 'completed' : 'ended' };
  }
}

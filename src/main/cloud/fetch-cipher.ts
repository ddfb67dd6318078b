import { randomUUID } from 'node:crypto';
import type { FileHandle } from 'node:fs/promises';
import type { ServerApiReason } from '@corvel/contract';
import { windowsFiles, windowsPath, writeFully } from '@corvel/windows-files';
import { cipherSizeOf } from '../gm/object-format';
import type { TaskContext, TaskOutcome } from '../task/task-executor';
import { needsAction } from '../task/task-executor';
import type { Download } from '../transfer/decrypt-download';
import { dropTemporary, isUnreachable, mayGoOnIn, stopOutcome } from '../transfer/outcomes';
import { stampOf } from '../user-files/source-stamp';
import type { CloudFile, CloudScope } from './cloud-scope';
import type { CloudJobDeps } from './job-deps';
import { movePieces } from './passes';

export interface CloudDownloadCheckpoint {
  cipherPath: string;
  /** The file holds so many bytes from its beginning without a gap, on stable storage. */
  fetched: number;
  /** Of a save: fixed before its import first starts. */
  opId?: string;
  /** Of a retrieve: a file at the target may be this job's own. */
  placing?: boolean;
}

export type DownloadContext<Intent extends CloudFile = CloudFile> = TaskContext<
  Intent,
  CloudDownloadCheckpoint
>;

/** One run's download of a stored file into a temporary one, and the checkpoint as that run has left it. */
export class CipherFetch {
  private checkpoint: CloudDownloadCheckpoint;
  private readonly size: number;

  constructor(
    private readonly deps: CloudJobDeps,
    private readonly scope: CloudScope,
    private readonly context: DownloadContext,
    kind: 'cloud-down' | 'cloud-asset',
  ) {
    const cipherPath = deps.copies.pathOf(kind, scope.cardSn, randomUUID());
    this.checkpoint = context.checkpoint ?? { cipherPath, fetched: 0 };
    this.size = cipherSizeOf(context.intent.plainSize);
  }

  save(change: Partial<CloudDownloadCheckpoint>): Promise<void> {
    this.checkpoint = { ...this.checkpoint, ...change };
    return this.context.saveCheckpoint(this.checkpoint);
  }

  /** Fetches what is missing. Null once the file is whole, else the outcome of the run. */
  async fetchCipher(): Promise<TaskOutcome | null> {
    const { context, size } = this;
    const { cipherPath, fetched } = this.checkpoint;
    const stamp = await stampOf(cipherPath);
    // Before the file is made: its name is on record, and no gap in a new one counts as fetched.
    if (!stamp || stamp.size < fetched) await this.save({ fetched: 0 });
    context.progress('downloading', this.checkpoint.fetched, size);

    let failure: ServerApiReason | null = null;
    if (this.checkpoint.fetched < size && (await mayGoOnIn(cipherPath, context))) {
      await windowsFiles.mkdir(windowsPath.dirname(cipherPath));
      const file = await windowsFiles.open(cipherPath, stamp ? 'r+' : 'w');
      failure = await this.fetchRanges(file).finally(() => file.close());
    }
    const stop = stopOutcome(context, 'tasks.reason.paused-downloading');
    if (stop?.kind === 'cancelled') await dropTemporary(cipherPath);
    if (stop || !failure) return stop;
    if (failure === 'not-found') return needsAction('tasks.reason.source-missing');
    return needsAction(isUnreachable(failure) ? 'tasks.reason.offline' : 'tasks.reason.failed');
  }

  /** The whole file, with its key. */
  async download(): Promise<Download> {
    const { keyId, plainSize } = this.context.intent;
    const { cipherPath } = this.checkpoint;
    const startOver = () => this.save({ fetched: 0 });
    return { ...(await this.scope.sealedFile(keyId)), cipherPath, plainSize, startOver };
  }

  private async fetchRanges(file: FileHandle): Promise<ServerApiReason | null> {
    const { deps, context, size } = this;
    const { downloadChunkBytes: chunk, downloadCheckpointBytes } = deps.tuning;
    const start = this.checkpoint.fetched;
    const beyondPrefix = new Set<number>();
    let [prefix, written, noted] = [start, start, start];
    // One that fails only means more to fetch again after a restart.
    const notePrefix = async () => {
      noted = prefix;
      const fetched = prefix;
      await file
        .datasync()
        .then(() => this.save({ fetched: Math.max(fetched, this.checkpoint.fetched) }))
        .catch(() => undefined);
    };

    const move = async (offset: number) => {
      const answer = await deps.client.content(context.intent.nodeId, offset, Math.min(chunk, size - offset));
      if (!answer.ok) return answer;
      await writeFully(file, answer.value, offset);
      written += answer.value.length;
      context.progress('downloading', written, size);
      beyondPrefix.add(offset);
      while (beyondPrefix.delete(prefix)) prefix = Math.min(size, prefix + chunk);
      if (prefix - noted >= downloadCheckpointBytes) await notePrefix();
      return answer;
    };
    function* missing() {
      for (let offset = start; offset < size; offset += chunk) yield offset;
    }
    try {
      return await movePieces(deps, context, { missing: missing(), move });
    } finally {
      if (prefix > this.checkpoint.fetched) await notePrefix();
    }
  }
}

export async function discardDownload({ checkpoint }: DownloadContext): Promise<void> {
  if (checkpoint) await dropTemporary(checkpoint.cipherPath);
}

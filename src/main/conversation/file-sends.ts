/*
 * Lets the user pick a file or a vault asset, keeps what was picked under a token, and sends it as
 * a job when that token comes back. The tokens live in a map that belongs to the current scope;
 * comparing the map before and after a wait tells whether the scope has changed meanwhile. Before
 * sending, the source is checked against what was recorded at the pick, and the token is used up
 * whatever the outcome. The result of the job is then translated for the page.
 */
import { randomUUID } from 'node:crypto';
import { windowsPath } from '@corvel/windows-files';
import {
  FILE_MAX_BYTES,
  type FilePlace,
  type PickedForSend,
  type PickForSendResult,
  type SendResult,
} from '#shared/conversation';
import { splitFileName } from '#shared/vault-names';
import { newToken } from '../new-token';
import { failed } from '../results';
import { copyName } from '../transfer/sealed-copies';
import { isSameFile } from '../user-files/import-source';
import type { Pickers } from '../user-files/pickers';
import { type FileJobDeps, inspectForSend, type Jobs, type ReasonTable } from './file-jobs';
import { perScope, type ScopeOf } from './scope';
import type { ConvSendFileIntent } from './send-file-job';

/** After these the user picks again, which makes another job. */
const FINAL_REASONS: ReasonTable<'source-changed' | 'too-large'> = {
  'tasks.reason.source-changed': 'source-changed',
  'tasks.reason.too-large': 'too-large',
};

/**
 * From the origin that the inspection reports to the name the page gets. `isUnchanged` compares by
 * it too.
 */
const PLACES = { 'local-file': 'local', 'encrypted-space': 'space' } as const;

/**
 * What the token stands for. The source, with its path or asset version, stays on this side.
 */
type Picked = Pick<ConvSendFileIntent, 'name' | 'size' | 'source'> & { place: PickedForSend['source'] };

export interface FileSendsDeps extends Pick<FileJobDeps, 'assets' | 'spaceMount'>, Pick<Pickers, 'pickFile'> {
  /** Null unless the conversations are ready. */
  readyScope: ScopeOf;
  tasks: Jobs;
}

/** Picking a file, of which the page gets only a token, and sending it as a job. */
export class FileSends {
  /** By token. */
  private readonly picks: () => Map<string, Picked> | null;

  constructor(private readonly deps: FileSendsDeps) {
    this.picks = perScope(deps.readyScope, () => new Map());
  }

  /** Forgets the tokens of a scope that has ended. */
  checkScope(): void {
    this.picks();
  }

  async pickFileForSend(at: FilePlace): Promise<PickForSendResult> {
    const { pickFile, spaceMount } = this.deps;
    const picks = this.picks();
    if (!picks) return failed('not-ready');
    const drive = spaceMount();
    if (at === 'space' && (drive === null || drive === 'uncertain')) return failed('space-not-open');
    const chosen = await pickFile(at === 'space' ? `${drive}\\` : undefined);
    if (chosen === null) return { state: 'cancelled' };
    const inspected = await inspectForSend(chosen, this.deps);
    // Without this check the pick could be put into the map of a scope that has ended, where no
    // later call would find it.
    if (picks !== this.picks()) return failed('not-ready');
    if (!inspected.ok) return failed(inspected.reason);
    const { source: origin, ...file } = inspected.file;
    const name = windowsPath.basename(chosen);
    return keep(picks, { name, size: file.size, source: { kind: 'path', ...file }, place: PLACES[origin] });
  }

  pickAssetForSend(assetId: string): PickForSendResult {
    const picks = this.picks();
    if (!picks) return failed('not-ready');
    const asset = this.deps.assets.assetForSend(assetId);
    if (!asset) return failed('source-unreadable');
    const { name, size, version } = asset;
    // An asset's size is checked here, as it doesn't go through `inspectForSend`. Exactly
    // `FILE_MAX_BYTES` still passes.
    if (size > FILE_MAX_BYTES) return failed('too-large');
    return keep(picks, { name, size, source: { kind: 'asset', assetId, version }, place: 'assets' });
  }

  releasePicked(token: string): void {
    this.picks()?.delete(token);
  }

  async sendPicked(conversationId: string, token: string): Promise<SendResult> {
    const { tasks, readyScope } = this.deps;
    const [picks, scope] = [this.picks(), readyScope()];
    if (!picks || !scope) return failed('not-ready');
    const picked = picks.get(token);
    // Removed before the first wait, so a token sends once at most. A second call with it finds
    // nothing and gets `source-changed`, even while the first is still checking the file.
    picks.delete(token);
    const isSame = picked && (await this.isUnchanged(picked));
    if (picks !== this.picks()) return failed('not-ready');
    if (!isSame) return failed('source-changed');

    const { name, size, source } = picked;
    // One id serves the message and the name of its temporary copy, and is returned when the
    // outcome is unknown, so that the caller can still recognise the message.
    const clientMessageId = randomUUID();
    const intent: ConvSendFileIntent = {
      owner: scope.userId,
      conversationId,
      clientMessageId,
      tmpKey: copyName('send', scope.cardSerial, clientMessageId),
      name,
      size,
      source,
    };
    const id = await tasks.submit({ kind: 'conv-send-file', name, intent });
    // Without an id in the same scope, the job was refused. If the scope has changed meanwhile,
    // the answer falls through to `unknown` instead.
    if (id === null && picks === this.picks()) return failed('not-ready');
    const job = id && (await tasks.wait(id));
    // Its list has gone with the card. The job is there again when the card is.
    if (!job || job.status === 'unknown') return { state: 'unknown', clientMessageId };
    if (job.status === 'completed') return { state: 'sent', seq: 0, messageId: '' };
    if (job.status !== 'needs-action') return failed('cancelled');
    // Only these two end the job. With any other reason it stays, and the answer is a plain
    // `failed`.
    const final = job.reason && FINAL_REASONS[job.reason];
    if (final) await tasks.control(job.id, 'end');
    return failed(final ?? 'failed');
  }

  /**
   * Picks a local file and sends it in one go. Reasons other than `not-ready` and `too-large` are
   * folded into `source-unreadable`, since a send result is narrower than a pick result.
   */
  async sendFile(conversationId: string): Promise<SendResult> {
    const pick = await this.pickFileForSend('local');
    if (pick.state === 'picked') return this.sendPicked(conversationId, pick.token);
    if (pick.state === 'cancelled') return failed('cancelled');
    return failed(
      pick.reason === 'not-ready' || pick.reason === 'too-large' ? pick.reason : 'source-unreadable',
    );
  }

  /**
   * An asset must still have the version seen at the pick; one that is gone has none and fails. A
   * file is inspected anew and must be the same file in the same kind of place.
   */
  private async isUnchanged({ source, place }: Picked): Promise<boolean> {
    const { assets } = this.deps;
    if (source.kind === 'asset') return assets.assetForSend(source.assetId)?.version === source.version;
    const now = await inspectForSend(source.path, this.deps);
    return now.ok && isSameFile(now.file, source) && PLACES[now.file.source] === place;
  }
}

function keep(picks: Map<string, Picked>, picked: Picked): PickedForSend {
  const token = newToken('fs');
  picks.set(token, picked);
  const { name: fileName, size, place: source } = picked;
  return { state: 'picked', token, fileName, extension: splitFileName(fileName).ext, size, source };
}

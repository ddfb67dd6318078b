/*
 * Replaces an asset's content through an intake job and turns the way the job ended into an answer
 * for the page. `replacePicked` confirms the picked file, notes the content version it is to
 * replace and runs the job to its end. The job's work comes from `replaceExecutor`, where
 * `settled` tells whether the content has already changed. An unknown end puts the asset into
 * `pending`, and `replacePicked` then refuses it until `checkReplace`, or a job found to be done,
 * removes the entry.
 */
import type { VaultReplaceCheck, VaultReplaceResult } from '#shared/vault';
import { fileNameOf } from '#shared/vault-names';
import { newToken } from '../new-token';
import { failed } from '../results';
import { UNKNOWN_WHILE_CLOSED } from '../space/drive-once-open';
import { executorOf, type TaskExecutor, type TaskOutcome } from '../task/task-executor';
import { INTAKE_FAILURES, type IntakeDeps, type IntakeIntent, intakeWork, runToItsEnd } from './intake-job';
import { outcomeOfFailure, takeFailure } from './job-failures';
import { checkCopy } from './library/asset-reads';
import { checkReplace, type ReplaceResume, replaceContent } from './library/replacement';
import type { VaultLibrary } from './library/vault-library';
import { PerOpening } from './per-opening';
import { assetWire } from './vault-views';

export interface VaultReplaceIntent extends IntakeIntent {
  assetId: string;
  /** The content's version when the user confirmed. */
  fromVersion: number;
}

const TOLD = ['not-found', 'format-mismatch', ...INTAKE_FAILURES] as const;

/** Gives an asset the content of a picked file, as a job. */
export class VaultReplacer {
  /** By asset, the `fromVersion` of a replacement whose outcome nobody knows. */
  private readonly pending: PerOpening<number>;

  constructor(private readonly deps: IntakeDeps) {
    this.pending = new PerOpening(deps.vault);
  }

  /** Until "vault.checkReplace" has looked, such an asset is neither replaced again nor deleted. */
  awaitsCheck(assetId: string): boolean {
    return this.pending.get(assetId) !== undefined;
  }

  async replacePicked({ token, assetId }: { token: string; assetId: string }): Promise<VaultReplaceResult> {
    const { vault, sources, tasks } = this.deps;
    const [library, serial] = [vault.library(), vault.readySerial()];
    if (!library || !serial) return { state: 'interrupted' };
    if (this.awaitsCheck(assetId)) return failed('pending-check');
    if (!sources.has(token)) return failed('token-expired');
    const confirmed = await sources.confirm(token);
    // Confirming takes time, in which the vault may have closed or been opened anew. Comparing the
    // library objects catches both, and the asset is looked up after this, so its version is
    // current.
    if (vault.library() !== library) return { state: 'interrupted' };
    const before = library.asset(assetId);
    if (!before) return failed('not-found');
    if (!confirmed.ok) return failed(confirmed.reason);

    const fromVersion = before.content.version;
    const opId = newToken('rep');
    const intent: VaultReplaceIntent = { ...confirmed.file, serial, opId, token, assetId, fromVersion };
    const name = fileNameOf(before.name, before.fileExtension);
    const job = await runToItsEnd(this.deps, { kind: 'vault-replace', name, intent });
    // A refused submission counts as 'io-failed' only while the same library is still open;
    // otherwise the closed vault is the reason and the answer is 'interrupted'.
    if (job === 'refused' && !(await vault.hasClosed(library))) return failed('io-failed');
    if (job === 'refused' || job === 'gone') return { state: 'interrupted' };
    switch (job.status) {
      case 'completed': {
        const asset = vault.library()?.asset(assetId);
        return asset ? { state: 'completed', asset: assetWire(asset) } : failed('not-found');
      }
      case 'unknown':
        // The old version is kept, not just a mark, because `checkReplace` needs it to tell
        // whether the content has moved on.
        this.pending.set(assetId, fromVersion);
        return { state: 'unknown' };
      case 'needs-action': {
        const failure = await takeFailure(tasks, job, TOLD);
        if (failure === 'source-changed') sources.releaseSource(token);
        return failed(failure);
      }
      default:
        return { state: 'interrupted' };
    }
  }

  checkReplace(assetId: string): VaultReplaceCheck {
    const library = this.deps.vault.library();
    if (!library) return { state: 'not-ready' };
    // With nothing pending there is no version to compare with, so a number is passed that no real
    // version goes past.
    const check = checkReplace(library, assetId, this.pending.get(assetId) ?? Number.MAX_SAFE_INTEGER);
    // Having looked is enough to lift the block, whatever was found. With a closed vault the
    // method has returned earlier and the entry stays.
    this.pending.delete(assetId);
    return check.state === 'not-found' ? check : { state: check.state, asset: assetWire(check.asset) };
  }

  replaceExecutor(): TaskExecutor {
    const work = intakeWork<VaultReplaceIntent, ReplaceResume>(this.deps, {
      settled: (library, intent) => this.settled(library, intent),
      takeIn: (library, { assetId, opId, source }, file, options) =>
        replaceContent(library, assetId, { ...file, opId, provenance: source }, options),
      keepsPart: false,
      onFoundDone: ({ assetId }) => this.pending.delete(assetId),
    });
    return executorOf('vault-replace', work);
  }

  /** Where another file has come in since, this one must neither pass for saved nor go over the newer. */
  private async settled(library: VaultLibrary, intent: VaultReplaceIntent): Promise<TaskOutcome | null> {
    const check = checkReplace(library, intent.assetId, intent.fromVersion);
    if (check.state === 'unchanged') return null;
    if (check.state === 'not-found') return outcomeOfFailure('not-found');
    // A different size already proves that the content isn't this file: with 500 bytes in the
    // intent and 700 in the asset, the source needn't be read.
    if (check.asset.content.size !== intent.size) return outcomeOfFailure('io-failed');
    // Equal sizes prove nothing, so the source itself has to be compared. If the space is
    // unavailable the question stays open, and the outcome is unknown instead of failed.
    const obstacle = await this.deps.sources.obstacleTo(intent);
    if (obstacle) return obstacle === 'space-unavailable' ? UNKNOWN_WHILE_CLOSED : outcomeOfFailure(obstacle);
    // Anything but a completed comparison counts as another file, so a doubtful case is never
    // reported as saved.
    const isThisFile = (await checkCopy(library, intent.assetId, intent.path)) === 'completed';
    return isThisFile ? { kind: 'completed' } : outcomeOfFailure('io-failed');
  }
}

/*
 * Holds the files chosen for an import or a replacement, so that later calls name them by token
 * instead of by path. A pick is inspected and stored; confirming its token inspects the file
 * again, compares the two findings and asks whether there is room. Picks and progress are both
 * kept per opening of the vault, so a token from an earlier opening finds nothing.
 */
import { windowsPath } from '@corvel/windows-files';
import type { ImportSpaceCheck, IntakeFailure, VaultImportProgress, VaultSourcePick } from '#shared/vault';
import { LIMITS, splitFileName } from '#shared/vault-names';
import { newToken } from '../new-token';
import { failed, type Refusal, refuse } from '../results';
import {
  inspectSource,
  isSameFile,
  type PickedSource,
  type SpaceLocation,
} from '../user-files/import-source';
import type { Admission } from './admission';
import { defaultCategory } from './library/queries';
import { PerOpening } from './per-opening';
import type { OpenVault } from './vault-host';

export interface PickedSourcesDeps {
  vault: OpenVault;
  admission: Admission;
  pickFile: (start?: string) => Promise<string | null>;
  spaceMount: () => SpaceLocation;
  isOnClosedDrive: (path: string) => boolean;
}

/** The files that the user has picked for an import or a replacement, each under a token. */
export class PickedSources {
  /** Of the job that runs for a token. */
  readonly progress: PerOpening<VaultImportProgress>;
  private readonly picked: PerOpening<PickedSource>;

  constructor(private readonly deps: PickedSourcesDeps) {
    this.picked = new PerOpening(deps.vault);
    this.progress = new PerOpening(deps.vault);
  }

  async pickSource({ at }: { at?: 'space' } = {}): Promise<VaultSourcePick> {
    const { vault, pickFile, spaceMount } = this.deps;
    if (!vault.library()) return failed('not-ready');
    const drive = spaceMount();
    if (at === 'space' && (drive === null || drive === 'uncertain')) return failed('space-not-open');
    // If the mount is "V:", the dialog starts at "V:\"; a bare "V:" would mean the current folder
    // of that drive.
    const path = await pickFile(at === 'space' ? `${drive}\\` : undefined);
    if (path === null) return { state: 'cancelled' };
    const inspected = await this.inspect(path);
    // The vault may have closed while the dialog was open, and `picked.set` would then drop the
    // entry without a word. Nothing is awaited between this look and the `set`, so the token is
    // sure to be stored.
    const library = vault.library();
    if (!library) return failed('not-ready');
    if (!inspected.ok) return failed(inspected.reason);

    const token = newToken('src');
    this.picked.set(token, inspected.file);
    const fileName = windowsPath.basename(path);
    const { base: baseName, ext: extension } = splitFileName(fileName);
    const { size, source } = inspected.file;
    const categoryId = defaultCategory(library.catalog, extension);
    return { state: 'picked', token, fileName, baseName, extension, size, source, categoryId };
  }

  has(token: string): boolean {
    return this.picked.get(token) !== undefined;
  }

  releaseSource(token: string): void {
    this.picked.delete(token);
    this.progress.delete(token);
  }

  importProgress(token: string): VaultImportProgress | null {
    return this.progress.get(token) ?? null;
  }

  /**
   * Reckons with the size found at picking and doesn't touch the file again.
   */
  async checkImportSpace(token: string): Promise<ImportSpaceCheck> {
    const picked = this.picked.get(token);
    return picked ? this.deps.admission.spaceFor(picked.size) : { state: 'unknown' };
  }

  /** The token's file, if it is still the one that was picked and the disk has room for it. */
  async confirm(token: string): Promise<{ ok: true; file: PickedSource } | Refusal<IntakeFailure>> {
    const picked = this.picked.get(token);
    if (!picked) return refuse('token-expired');
    const now = await this.inspect(picked.path);
    // A file that fails inspection keeps its token, so the same pick can be confirmed later.
    if (!now.ok) return now;
    // The same file can come out with another `source`, because `inspect` goes by the space's
    // mount at this moment. The token is given up here, and a second try gets "token-expired".
    if (!isSameFile(now.file, picked) || now.file.source !== picked.source) {
      this.releaseSource(token);
      return refuse('source-changed');
    }
    // A refusal for want of room leaves the token in place. On success the caller gets the new
    // finding, not the stored one.
    const refusal = await this.deps.admission.refusalOf(picked.size);
    return refusal ? refuse(refusal) : now;
  }

  /** Why a source can't be read as it was picked; null where nothing about it has changed. */
  async obstacleTo(
    picked: PickedSource,
  ): Promise<'space-unavailable' | 'source-unreadable' | 'source-changed' | null> {
    // Where it lies was settled when it was picked.
    const now = await this.inspect(picked.path, null);
    if (now.ok && isSameFile(now.file, picked)) return null;
    // Asked before the inspection's own reason is used, since a file on a closed drive can't be
    // read either and would pass for "source-unreadable".
    if (this.deps.isOnClosedDrive(picked.realPath)) return 'space-unavailable';
    // Any other refusal counts as a change, as the file passed inspection when it was picked.
    return !now.ok && now.reason === 'source-unreadable' ? now.reason : 'source-changed';
  }

  /**
   * The default is worked out at each call and replaces only undefined, so the null from
   * `obstacleTo` reaches `inspectSource` as it is.
   */
  private inspect(path: string, space = this.deps.spaceMount()) {
    return inspectSource(path, space, LIMITS.maxFileBytes);
  }
}

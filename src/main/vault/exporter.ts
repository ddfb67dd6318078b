/*
 * Copies a vault asset out to an ordinary file in two steps, first choosing the target and then
 * writing it. The pick checks the path and keeps it with the asset's id and the vault's serial
 * under a new token; the later calls take only that token and look the target up. The pick itself
 * writes nothing, so the copy asks again whether the path is free.
 */
import { windowsPath } from '@corvel/windows-files';
import type { VaultCopyCheck, VaultCopyResult, VaultExportPick } from '#shared/vault';
import { fileNameOf } from '#shared/vault-names';
import { newToken } from '../new-token';
import { failed } from '../results';
import { locateTarget } from '../user-files/import-source';
import { type CopyJobDeps, checkTarget, copyViaTasks, fileExists, type VaultCopyIntent } from './copy-job';
import { PerOpening } from './per-opening';

export interface ExporterDeps extends CopyJobDeps {
  /** A path where no file is; null when the user cancels. */
  pickSaveTarget: (proposal: { folder: string; name: string }) => Promise<string | null>;
  documentsDir: () => string;
  revealPath: (path: string) => void;
}

/** The name without that extension at its end, in whatever letter case; null when it doesn't end so. */
export function withoutExtension(name: string, ext: string): string | null {
  // With an ending of ".pdf", "Plan.PDF" loses its last four characters and gives "Plan", while
  // "Plan.txt" gives null.
  const ending = fileNameOf('', ext);
  return name.toLowerCase().endsWith(ending) ? name.slice(0, name.length - ending.length) : null;
}

/** Decrypted copies outside the encrypted drive. A token outlasts its copy, for checking and showing it. */
export class VaultExporter {
  private readonly targets: PerOpening<VaultCopyIntent>;

  constructor(private readonly deps: ExporterDeps) {
    this.targets = new PerOpening(deps.vault);
  }

  async pickExportTarget(assetId: string): Promise<VaultExportPick> {
    const { vault, pickSaveTarget, documentsDir, spaceMount } = this.deps;
    const serial = vault.readySerial();
    if (!serial) return failed('not-ready');
    const asset = vault.library()?.asset(assetId);
    if (!asset) return failed('not-found');
    const ext = asset.fileExtension;
    const chosen = await pickSaveTarget({ folder: documentsDir(), name: fileNameOf(asset.name, ext) });
    if (chosen === null) return { state: 'cancelled' };

    // Adding the extension makes another path than the one the dialog returned, so the checks
    // below look at the final one.
    const path = withoutExtension(chosen, ext) === null ? fileNameOf(chosen, ext) : chosen;
    const [place, isTaken] = await Promise.all([locateTarget(path, spaceMount()), fileExists(path)]);
    // The dialog may stay open for long. If the vault has closed or changed by now, the pick is
    // dropped and no token is made.
    if (vault.readySerial() !== serial) return failed('not-ready');
    if (place !== 'outside') return failed(place);
    if (isTaken) return failed('target-exists');
    const token = newToken('exp');
    this.targets.set(token, { serial, assetId, path });
    return {
      state: 'picked',
      token,
      fileName: windowsPath.basename(path),
      location: windowsPath.dirname(path),
    };
  }

  async exportPicked(token: string): Promise<VaultCopyResult> {
    if (!this.deps.vault.library()) return failed('not-ready');
    const target = this.targets.get(token);
    if (!target) return failed('token-expired');
    // A file can have appeared since the pick. A finished copy counts too: a second export with
    // the same token is refused while that copy is there.
    if (await fileExists(target.path)) return failed('target-exists');
    return copyViaTasks(this.deps, 'vault-export', target);
  }

  checkExport(token: string): Promise<VaultCopyCheck> {
    return checkTarget(this.deps, this.targets.get(token));
  }

  async revealExport(token: string): Promise<boolean> {
    const path = this.targets.get(token)?.path;
    if (path === undefined || !(await fileExists(path))) return false;
    this.deps.revealPath(path);
    return true;
  }

  releaseExport(token: string): void {
    this.targets.delete(token);
  }
}

/*
 * Puts decrypted copies of vault assets on the mounted space drive, by two routes. In the first, a
 * pick yields a token, and the create, check, reveal and release steps all work from what was
 * stored under it. In the second, openWithApp finds a free name in a folder of its own and needs
 * no token. Both end in copyViaTasks, which is given the serial and drive noted at the start.
 */
import { log } from '@corvel/log';
import { windowsFiles, windowsPath } from '@corvel/windows-files';
import type {
  VaultCopyCheck,
  VaultCopyFailure,
  VaultCopyResult,
  VaultOpenFailure,
  VaultOpenResult,
  VaultWorkPick,
} from '#shared/vault';
import { isHighRisk, TEMP_OPEN_DIR } from '#shared/vault-launch';
import { checkItemName, fileNameOf, nameFailure } from '#shared/vault-names';
import { newToken } from '../new-token';
import { failed } from '../results';
import { errorCode } from '../user-files/file-errors';
import { locateFolder } from '../user-files/import-source';
import { checkTarget, copyViaTasks, fileExists } from './copy-job';
import { type ExporterDeps, withoutExtension } from './exporter';
import { PerOpening } from './per-opening';

/**
 * What a token stands for. The serial and drive are those of the moment of the pick, so later
 * steps can notice a change.
 */
interface WorkTarget {
  serial: string;
  assetId: string;
  dir: string;
  drive: string;
  extension: string;
  /** Once a copy is confirmed. */
  path?: string;
}

/**
 * The plain name counts as 1, so at most 999 names are tried.
 */
const LAST_NUMBER = 999;

/**
 * A reason without an entry becomes 'copy-failed' in openWithApp.
 */
const OPEN_FAILURES: Partial<Record<VaultCopyFailure, VaultOpenFailure>> = {
  'not-ready': 'not-ready',
  'not-found': 'not-found',
  'space-unavailable': 'space-not-open',
  'open-failed': 'open-failed',
};

/** Decrypted copies on the encrypted drive, which the page opens first. Changes to them never flow back. */
export class VaultWorkCopies {
  private readonly targets: PerOpening<WorkTarget>;

  constructor(private readonly deps: Omit<ExporterDeps, 'documentsDir'>) {
    this.targets = new PerOpening(deps.vault);
  }

  async pickWorkTarget(assetId: string): Promise<VaultWorkPick> {
    const { vault, pickSaveTarget, spaceMount } = this.deps;
    const serial = vault.readySerial();
    if (!serial) return failed('not-ready');
    const asset = vault.library()?.asset(assetId);
    if (!asset) return failed('not-found');
    const drive = spaceMount();
    // Null turns into 'space-not-open', while 'uncertain' is itself the reason given.
    if (drive === null || drive === 'uncertain') return failed(drive ?? 'space-not-open');
    const extension = asset.fileExtension;
    const chosen = await pickSaveTarget({ folder: `${drive}\\`, name: fileNameOf(asset.name, extension) });
    if (chosen === null) return { state: 'cancelled' };

    const dir = windowsPath.dirname(chosen);
    const place = await locateFolder(dir, spaceMount());
    // The dialog may stay open for long. If the card has gone or changed meanwhile, the asset
    // chosen belongs to the earlier serial and gets no token.
    if (vault.readySerial() !== serial) return failed('not-ready');
    if (place !== 'in-space') {
      log.warn(`[vault] folder of a work copy refused · ${place}`);
      return failed(place === 'outside' ? 'outside-space' : place);
    }
    const token = newToken('work');
    this.targets.set(token, { serial, assetId, dir, drive, extension });
    const fileName = windowsPath.basename(chosen);
    // The whole file name serves when withoutExtension yields nothing, and the asset's own name
    // when only blanks are left.
    const baseName = (withoutExtension(fileName, extension) ?? fileName).trim() || asset.name;
    return { state: 'picked', token, location: dir, baseName, extension };
  }

  /**
   * Folder and extension are fixed by the token. Only the base name comes from the caller, and it
   * is checked before it becomes part of a path.
   */
  async createWorkCopy({ token, name }: { token: string; name: string }): Promise<VaultCopyResult> {
    if (!this.deps.vault.library()) return failed('not-ready');
    const target = this.targets.get(token);
    if (!target) return failed('token-expired');
    const check = checkItemName(name);
    if (!check.ok) return failed(nameFailure(check.problem));
    const { serial, assetId, dir, drive, extension } = target;
    // The stored folder begins with the old drive, so it is of no use once the space is closed or
    // mounted elsewhere.
    if (this.deps.spaceMount() !== drive) return failed('space-unavailable');
    const fileName = fileNameOf(check.name, extension);
    const path = windowsPath.join(dir, fileName);
    if (await fileExists(path)) return failed('target-exists');
    // Set before the copying starts, so that checkWorkCopy and revealWorkCopy have the path
    // however the copying ends.
    target.path = path;
    const result = await copyViaTasks(this.deps, 'vault-work-copy', { serial, assetId, path, drive });
    return result.state === 'completed' ? { ...result, fileName } : result;
  }

  checkWorkCopy(token: string): Promise<VaultCopyCheck> {
    return checkTarget(this.deps, this.targets.get(token));
  }

  /**
   * False, with nothing shown, for an unknown token, before a path is set, after the drive has
   * changed or when the file is gone.
   */
  async revealWorkCopy(token: string): Promise<boolean> {
    const target = this.targets.get(token);
    if (!target?.path || this.deps.spaceMount() !== target.drive || !(await fileExists(target.path)))
      return false;
    this.deps.revealPath(target.path);
    return true;
  }

  releaseWork(token: string): void {
    this.targets.delete(token);
  }

  /** Each time through a new copy, which stays on the drive. */
  async openWithApp(assetId: string): Promise<VaultOpenResult> {
    const { vault, spaceMount } = this.deps;
    const serial = vault.readySerial();
    if (!serial) return failed('not-ready');
    const asset = vault.library()?.asset(assetId);
    if (!asset) return failed('not-found');
    const { name, fileExtension: extension } = asset;
    // Asked before anything is written, so a refused type leaves no decrypted copy on the drive.
    if (isHighRisk({ name, extension })) return failed('blocked-type');
    const drive = spaceMount();
    if (drive === null || drive === 'uncertain') return failed(drive ?? 'space-not-open');

    const folder = `${drive}\\${TEMP_OPEN_DIR}`;
    let path: string;
    // A folder that can't be made and a lack of free names both end as 'copy-failed'; the log line
    // carries the error code.
    try {
      await windowsFiles.mkdir(folder);
      path = await freeName(folder, name, extension);
    } catch (error) {
      log.warn(`[vault] no place for a copy to open · ${errorCode(error) ?? 'unknown'}`);
      return failed('copy-failed');
    }
    const copy = await copyViaTasks(this.deps, 'vault-open-app', { serial, assetId, path, drive });
    // Whether the file was written isn't known here, so this is passed on and not turned into a
    // failure.
    if (copy.state === 'unknown') return copy;
    return copy.state === 'completed'
      ? { state: 'opened', fileName: windowsPath.basename(path) }
      : failed(OPEN_FAILURES[copy.reason] ?? 'copy-failed');
  }
}

/** "name.ext", else the first free one from "name (2).ext" on. */
async function freeName(folder: string, name: string, ext: string): Promise<string> {
  // With "a.txt" and "a (2).txt" taken, the third round gives "a (3).txt".
  for (let n = 1; n <= LAST_NUMBER; n++) {
    const path = windowsPath.join(folder, fileNameOf(n === 1 ? name : `${name} (${n})`, ext));
    if (!(await fileExists(path))) return path;
  }
  throw Object.assign(new Error('no free name'), { code: 'EEXIST' });
}

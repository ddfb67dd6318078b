/** How large a new space is, which letter it gets, and where its files lie. */
import { metaSidecarPathOf, REGISTRY_KINDS, spaceFileName } from '@corvel/client-workflows';
import { describeFault } from '@corvel/log';
import { windowsPath } from '@corvel/windows-files';
import { normalizeDrive } from '#shared/space';
import { MIB } from '#shared/storage-sizes';
import { FsRegistryStore, isNamed, namesIn, registryFileName, type WorkspaceFiles } from './stores';

export const WORKSPACE_ALLOC_LADDER_GB = [50, 40, 30, 20, 10] as const;
export const WORKSPACE_MIN_ALLOC_GB = Math.min(...WORKSPACE_ALLOC_LADDER_GB);
export const GB_TO_MB = 1024;

const USUAL_LETTER = 'M';

/** "m:\" is "M". */
export const stripColon = (drive: string): string => normalizeDrive(drive).slice(0, -1);
export const rootOf = (drive: string): string => `${normalizeDrive(drive)}\\`;
export const toWin32Path = (path: string): string => path.replaceAll('/', '\\');

export type Allocation =
  | { kind: 'ok'; allocMb: number; rungGb: number }
  | { kind: 'too-small'; freeMb: number }
  | { kind: 'probe-failed' };

/** The whole of it must fit, although the file takes room only as it fills. */
export function selectWorkspaceAllocMb(freeMb: number | undefined): Allocation {
  if (freeMb === undefined) return { kind: 'probe-failed' };
  const rungGb = WORKSPACE_ALLOC_LADDER_GB.find((rung) => rung * GB_TO_MB <= freeMb);
  return rungGb === undefined
    ? { kind: 'too-small', freeMb }
    : { kind: 'ok', allocMb: rungGb * GB_TO_MB, rungGb };
}

export function driveFreeMbOf(
  installDir: string,
  files: Pick<WorkspaceFiles, 'statfsSync'>,
): number | undefined {
  try {
    const { bsize, bavail } = files.statfsSync(windowsPath.parse(installDir).root || installDir);
    const freeMb = Math.floor((bsize * bavail) / MIB);
    return Number.isFinite(freeMb) && freeMb >= 0 ? freeMb : undefined;
  } catch {
    return undefined;
  }
}

/** The first free one from the preferred letter up to Z; with none free the preferred one all the same. */
export function selectFreeDriveLetter(preferred: string, isOccupied: (letter: string) => boolean): string {
  const first = /^[A-Z]/.exec(stripColon(preferred))?.[0] ?? USUAL_LETTER;
  const letters = [...'ABCDEFGHIJKLMNOPQRSTUVWXYZ'].filter((letter) => letter >= first);
  return letters.find((letter) => !isOccupied(letter)) ?? first;
}

/**
 * Earlier versions kept one card's files directly in the installation folder. Makes the card's own folder only to move
 * them there. Gives false when something couldn't be read or moved; never fails.
 */
export function migrateLegacyFlat(
  serial: string,
  scopeDir: string,
  { installDir, files, log }: { installDir: string; files: WorkspaceFiles; log: (line: string) => void },
): boolean {
  try {
    const [taken, left] = [namesIn(scopeDir, files), namesIn(installDir, files)];
    const isFull = isNamed(registryFileName('full'));
    if (taken.some(isFull) || !left.some(isFull)) return true;
    const flat = new FsRegistryStore(installDir, files).read('full');
    if (!flat.ok) {
      log('[migrate] the registry of the earlier layout is unreadable');
      return false;
    }
    if (flat.copy.cardSerial !== serial) return true;
    const spaceFile = spaceFileName(serial);
    // The full copy last: once it is there, nothing more is looked for.
    const registry = REGISTRY_KINDS.map(registryFileName).toReversed();
    const moves = [spaceFile, metaSidecarPathOf(spaceFile), ...registry].filter(
      (name) => left.some(isNamed(name)) && !taken.some(isNamed(name)),
    );
    files.mkdirSync(scopeDir);
    for (const name of moves)
      files.renameSync(windowsPath.join(installDir, name), windowsPath.join(scopeDir, name));
    log(`[migrate] ${moves.length} files moved into the card's folder`);
    return true;
  } catch (error) {
    log(`[migrate] failed · ${describeFault(error)}`);
    return false;
  }
}

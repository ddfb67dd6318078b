import { windowsFiles, windowsPath } from '@corvel/windows-files';
import type { CardArea } from '../card-scope';

/** How far below each area's folder small files are replaced. The vault's contents, which are many, lie deeper. */
const AREA_DEPTH: Record<CardArea, number> = { space: 1, vault: 1, tasks: 1, conversation: 2 };

/** Removes what earlier runs left of the files that they were replacing when they were killed. Never fails. */
export async function removeAtomicLeftovers(userDataDir: string, installDir: string): Promise<void> {
  for (const folder of ['', 'update', 'updates']) {
    await windowsFiles.removeAtomicLeftovers(windowsPath.join(userDataDir, folder), 0);
  }
  for (const [area, depth] of Object.entries(AREA_DEPTH)) {
    await windowsFiles.removeAtomicLeftovers(windowsPath.join(installDir, area), depth);
  }
}

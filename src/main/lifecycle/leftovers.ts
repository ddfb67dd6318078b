import type { Desktop } from '@corvel/desktop';
import { windowsFiles, windowsPath } from '@corvel/windows-files';
import type { CardArea } from '../card-scope';
import { temporaries } from '../user-files/temporaries';

/** How far below each area's folder small files are replaced. The vault's contents, which are many, lie deeper. */
const AREA_DEPTH: Record<CardArea, number> = { space: 1, vault: 1, tasks: 1, conversation: 2 };

/**
 * Removes what earlier runs have left: temporary files that another program held, and those that were about to replace
 * others when the client was killed. Never fails.
 */
export async function removeLeftovers(
  { app, secrets }: Pick<Desktop, 'app' | 'secrets'>,
  installDir: string,
): Promise<void> {
  const { userDataDir } = app;
  temporaries.keepListIn({ filePath: windowsPath.join(userDataDir, 'held-files.enc'), codec: secrets });
  for (const folder of ['', 'update', 'updates']) {
    await windowsFiles.removeAtomicLeftovers(windowsPath.join(userDataDir, folder), 0);
  }
  for (const [area, depth] of Object.entries(AREA_DEPTH)) {
    await windowsFiles.removeAtomicLeftovers(windowsPath.join(installDir, area), depth);
  }
}

/** What an opening clears away after work that was interrupted. */
import { log } from '@corvel/log';
import { windowsFiles, windowsPath } from '@corvel/windows-files';
import { listDir, unlinkIfExists } from '../../user-files/vault-fs';
import { finishDelete } from './asset-edits';
import { assetIdOfFile } from './content-files';
import { isCardFault } from './errors';
import { type AssetRecord, shardOf } from './schema';
import type { VaultLibrary } from './vault-library';

/** What can't be done now waits for the next opening. Only the card and its keys can fail this one. */
export async function orLater(work: () => Promise<unknown>): Promise<void> {
  try {
    await work();
  } catch (error) {
    if (isCardFault(error)) throw error;
    log.warn('[vault] clean-up put off', error);
  }
}

/** Within the opening's turn. Content files without a record stay. */
export async function reconcile(library: VaultLibrary): Promise<void> {
  const { layout, catalog } = library;
  await orLater(() => unlinkIfExists(layout.creating));
  await orLater(async () => {
    for (const name of await listDir(layout.stagingDir)) {
      await orLater(() => windowsFiles.remove(windowsPath.join(layout.stagingDir, name)));
    }
  });

  const shards = new Map<string, AssetRecord[]>();
  for (const asset of [...catalog.assets.values()]) {
    if (asset.lifecycle === 'deleting') {
      await orLater(() => finishDelete(library, asset));
      continue;
    }
    const shard = shardOf(asset.assetId);
    if (!shards.get(shard)?.push(asset)) shards.set(shard, [asset]);
  }
  for (const [shard, assets] of shards) await orLater(() => reconcileShard(library, shard, assets));
}

async function reconcileShard(library: VaultLibrary, shard: string, assets: AssetRecord[]): Promise<void> {
  const { layout, files } = library;
  const folder = windowsPath.join(layout.contentDir, shard);
  const others = new Set(await listDir(folder));
  for (const asset of assets) {
    if (!others.delete(windowsPath.basename(files.pathOf(asset)))) files.markMissing(asset.assetId);
  }
  // A version that was placed and never switched to, or the old one after a switch. Where the current one is missing,
  // the snapshot may be an older one, put back from a backup, and this the only content that there is.
  const stale = [...others].filter((name) => {
    const asset = library.asset(assetIdOfFile(name) ?? '');
    return asset && files.contentState(asset.assetId) === 'ready';
  });
  if (stale.length === 0) return;
  // The snapshot that no longer needs them must be the one that a power cut leaves.
  await windowsFiles.flushFolder(layout.root);
  for (const name of stale) await orLater(() => unlinkIfExists(windowsPath.join(folder, name)));
}

import { windowsFiles, windowsPath } from '@corvel/windows-files';
import { serialChain } from '../../order/serial-chain';
import { exists, listDir, unlinkIfExists } from '../../user-files/vault-fs';
import type { Catalog } from './catalog';
import { type AssetRecord, shardPath, type VaultLayout } from './schema';

/** Few enough to leave the disk to others too. */
const STATS_AT_ONCE = 4;

export function contentFile({ contentDir }: VaultLayout, assetId: string, version: number): string {
  return shardPath(contentDir, assetId, version <= 1 ? 'c' : `v${version}.c`);
}

/** Whose content a file in a shard folder is, of whichever version. */
export function assetIdOfFile(name: string): string | undefined {
  return /^([^.]+)(\.v.*)?\.c$/.exec(name)?.[1];
}

/** The encrypted files of a vault's assets: where they lie, which are gone, and what they take on the disk. */
export class ContentFiles {
  private readonly missing = new Set<string>();
  private readonly sizes = new Map<string, number>();
  private sum = 0;
  /** null until somebody asks for the sum. */
  private unmeasured: Set<string> | null = null;
  private readonly measuring = serialChain();

  constructor(
    private readonly layout: VaultLayout,
    private readonly assets: Catalog['assets'],
  ) {}

  pathOf({ assetId, content }: AssetRecord): string {
    return contentFile(this.layout, assetId, content.version);
  }

  /** As last seen; the disk isn't asked. */
  contentState(assetId: string): 'ready' | 'missing' {
    return this.missing.has(assetId) ? 'missing' : 'ready';
  }

  async contentPresence(asset: AssetRecord): Promise<'present' | 'missing'> {
    if (await exists(this.pathOf(asset))) return 'present';
    const current = this.assets.get(asset.assetId);
    // It may have been replaced meanwhile.
    if (current && current.content !== asset.content) return this.contentPresence(current);
    if (current) this.markMissing(asset.assetId);
    return 'missing';
  }

  markMissing(assetId: string): void {
    this.forget(assetId);
    this.missing.add(assetId);
  }

  /** What was known about the asset's file no longer holds. */
  forget(assetId: string): void {
    this.missing.delete(assetId);
    this.sum -= this.sizes.get(assetId) ?? 0;
    this.sizes.delete(assetId);
    this.unmeasured?.add(assetId);
  }

  /** Of all assets' current files, each looked at once; fails when one can't be. */
  contentBytes(): Promise<number> {
    return this.measuring(async () => {
      this.unmeasured ??= new Set(Array.from(this.assets.values(), ({ assetId }) => assetId));
      const ids = this.unmeasured.values();
      const measureAll = async () => {
        for (const assetId of ids) await this.measure(assetId);
      };
      const ends = await Promise.allSettled(Array.from({ length: STATS_AT_ONCE }, measureAll));
      for (const end of ends) if (end.status === 'rejected') throw end.reason;
      return this.sum;
    });
  }

  /** Makes a finished work file the file of this version, for good. */
  async place(workFile: string, assetId: string, version: number): Promise<void> {
    const path = contentFile(this.layout, assetId, version);
    const shard = windowsPath.dirname(path);
    await windowsFiles.mkdir(shard);
    await windowsFiles.rename(workFile, path);
    await windowsFiles.flushFolder(shard);
    await windowsFiles.flushFolder(this.layout.contentDir);
  }

  /** Every version. */
  async removeAll(assetId: string): Promise<void> {
    const shard = windowsPath.dirname(contentFile(this.layout, assetId, 1));
    for (const name of await listDir(shard)) {
      if (assetIdOfFile(name) === assetId) await unlinkIfExists(windowsPath.join(shard, name));
    }
    await this.removeThumbnail(assetId);
  }

  removeThumbnail(assetId: string): Promise<void> {
    return unlinkIfExists(shardPath(this.layout.thumbDir, assetId, 't'));
  }

  private async measure(assetId: string): Promise<void> {
    const asset = this.assets.get(assetId);
    if (asset) {
      const [stats] = await Promise.allSettled([windowsFiles.stat(this.pathOf(asset))]);
      if (this.assets.get(assetId)?.content !== asset.content) return this.measure(assetId);
      if (stats.status === 'rejected') throw stats.reason;
      this.sum += stats.value.size - (this.sizes.get(assetId) ?? 0);
      this.sizes.set(assetId, stats.value.size);
    }
    this.unmeasured?.delete(assetId);
  }
}

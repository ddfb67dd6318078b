/*
 * Answers the page's questions about the open vault, or says `not-ready` when none is open. The
 * synchronous methods go through `read`, which builds the answer from one catalog without a pause.
 * `asset` and `storage` wait for the disk, so they afterwards compare the library with the one
 * they began with, and drop the answer if the vault was closed or exchanged meanwhile.
 */
import type { RequestResult } from '#shared/requests';
import type { VaultReadResult, VaultStorage } from '#shared/vault';
import { refuse } from '../results';
import type { Catalog } from './library/catalog';
import { folderExists } from './library/queries';
import type { OpenVault } from './vault-host';
import { assetWire, crumbs, folderOptions, labels, listing, overview } from './vault-views';

export interface BrowserDeps {
  vault: OpenVault;
  /** Of the volume that holds the folder. */
  freeBytesOf: (folder: string) => Promise<number>;
}

/** What the page reads of the vault: always its last committed state. */
export class VaultBrowser {
  constructor(private readonly deps: BrowserDeps) {}

  overview(): RequestResult<'vault.overview'> {
    return this.read((catalog) => ({ overview: overview(catalog) }));
  }

  labels(): RequestResult<'vault.labels'> {
    return this.read((catalog) => ({ labels: labels(catalog) }));
  }

  folders(): RequestResult<'vault.folders'> {
    return this.read((catalog) => ({ folders: folderOptions(catalog) }));
  }

  list(folderId: string | null): RequestResult<'vault.list'> {
    const library = this.deps.vault.library();
    // With the vault closed this check is skipped and `read` refuses with `not-ready`, so
    // `folder-not-found` is said only of an open vault.
    if (library && !folderExists(library.catalog, folderId)) return refuse('folder-not-found');
    return this.read((catalog) => ({ listing: listing(catalog, folderId) }));
  }

  async asset(assetId: string): Promise<RequestResult<'vault.asset'>> {
    const library = this.deps.vault.library();
    if (!library) return refuse('not-ready');
    const before = library.asset(assetId);
    if (!before) return refuse('not-found');
    // If the look at the disk fails, the state known to `files` decides, and anything but
    // `missing` counts as `present`.
    const content = await library.files
      .contentPresence(before)
      .catch(() => (library.files.contentState(assetId) === 'missing' ? 'missing' : 'present'));
    if (this.deps.vault.library() !== library) return refuse('not-ready');
    // Read again, as the asset may have been moved or deleted during the wait, and the folder path
    // must fit the present catalog. `content` still comes from the look at `before`.
    const asset = library.asset(assetId);
    if (!asset) return refuse('not-found');
    return {
      ok: true,
      asset: { ...assetWire(asset), folderPath: crumbs(library.catalog, asset.folderId), content },
    };
  }

  async storage(): Promise<VaultStorage> {
    const { vault, freeBytesOf } = this.deps;
    const library = vault.library();
    if (!library) return { state: 'not-ready' };
    // Each number fails by itself: `null` stands for the one that couldn't be had, and the other
    // is still given.
    const [assetBytes, hostFreeBytes] = await Promise.all([
      library.files.contentBytes().catch(() => null),
      freeBytesOf(library.layout.root).catch(() => null),
    ]);
    if (vault.library() !== library) return { state: 'not-ready' };
    return { state: 'ready', assetBytes, hostFreeBytes, hostLabel: 'install' };
  }

  private read<Payload>(view: (catalog: Catalog) => Payload): VaultReadResult<Payload> {
    const library = this.deps.vault.library();
    return library ? { ok: true, ...view(library.catalog) } : refuse('not-ready');
  }
}

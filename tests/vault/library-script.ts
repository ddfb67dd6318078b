/** A script over the whole library, which the fault sweeps spoil at every point. Each step can be tried again. */
import { windowsPath } from '@corvel/windows-files';
import type { GmKeyring } from '../../src/main/gm/key-service';
import { deleteAsset, moveAsset, renameAsset, setAssetTags } from '../../src/main/vault/library/asset-edits';
import { checkCopy, copyContentTo, removeCopyLeftover } from '../../src/main/vault/library/asset-reads';
import { createFolder, deleteFolder, moveFolder } from '../../src/main/vault/library/folders';
import { type ImportResume, importFile, importStream } from '../../src/main/vault/library/imports';
import { createLabel } from '../../src/main/vault/library/labels';
import { openLibrary } from '../../src/main/vault/library/open-library';
import { folderPath } from '../../src/main/vault/library/queries';
import { replaceContent } from '../../src/main/vault/library/replacement';
import type { VaultLibrary } from '../../src/main/vault/library/vault-library';

/** What lies in the folder of sources. */
export const SOURCES = {
  'big.bin': Buffer.alloc(2 ** 20 + 5000, 'big'),
  'note.txt': Buffer.from('first'),
  'second.txt': Buffer.alloc(5000, 'second'),
  'third.txt': Buffer.from('third'),
};

/** Windows paths. The vault and the exported copy are made in `folder`. */
export interface ScriptPlaces {
  folder: string;
  sources: string;
}

const LOCAL = { kind: 'local-file' } as const;

/** All that the user sees of a vault, without ids and times. */
export function stateOf({ catalog }: VaultLibrary): string[] {
  // A path stays an array of names and turns into text only in the template or in `join`, with
  // commas between the names.
  const pathOf = (id: string | null) => folderPath(catalog, id).map(({ name }) => name);
  return [
    `${catalog.categories.size} categories, ${catalog.tags.size} tags`,
    ...Array.from(catalog.folders.values(), ({ folderId }) => `${pathOf(folderId)}`),
    ...Array.from(catalog.activeAssets(), ({ folderId, name, tagIds, content }) =>
      [pathOf(folderId), name, tagIds, content.version, content.size, content.sm3].join(' '),
    ),
  ];
}

/**
 * Runs the steps by their index, in order, on one vault. Steps find folders by name and assets by
 * the `opId` that made them, so no ids need to be kept, and a step can be tried again on a library
 * that was opened anew.
 */
export class Script {
  library: VaultLibrary | null = null;
  /**
   * The last checkpoint of the big import. It outlives `reopen`, so that a new try goes on from
   * it; undefined until the first checkpoint.
   */
  private resume: ImportResume | undefined;

  /**
   * The order matters. Folder B is moved out of A, and the big file in A is deleted, before A
   * itself is deleted at the end.
   */
  readonly steps: [name: string, run: (library: VaultLibrary) => Promise<{ ok: boolean }>][] = [
    ['create', () => this.reopen()],
    ['folder', (library) => createFolder(library, null, 'A')],
    ['subfolder', (library) => createFolder(library, this.folder('A'), 'B')],
    ['tag', (library) => createLabel(library, 'tag', 'own')],
    ['import with checkpoints', (library) => this.importBig(library)],
    [
      'import',
      (library) =>
        importFile(library, {
          opId: 'op-of-note',
          ...this.source('note.txt'),
          folderId: null,
          provenance: LOCAL,
        }),
    ],
    ['import a stream', (library) => this.importReceived(library)],
    ['rename', (library) => renameAsset(library, this.asset('op-of-note'), 'memo')],
    ['tags', (library) => setAssetTags(library, this.asset('op-of-note'), ['t-legal'])],
    ['move', (library) => moveAsset(library, this.asset('op-of-stream'), null)],
    ['move a folder', (library) => moveFolder(library, this.folder('B'), null)],
    ['open again', () => this.reopen()],
    ['replace', (library) => this.replace(library, 'second.txt')],
    ['export', (library) => this.exportNote(library)],
    ['delete', (library) => this.deleteBig(library)],
    ['replace with checkpoints', (library) => this.replace(library, 'third.txt', async () => undefined)],
    ['delete a folder', (library) => deleteFolder(library, this.folder('A'))],
    ['open once more', () => this.reopen()],
  ];

  constructor(
    private readonly places: ScriptPlaces,
    private readonly ring: GmKeyring,
  ) {}

  /** Whether the step was told as done. */
  attempt(index: number): Promise<boolean> {
    // A result that is not ok and a rejected promise both give false. An error thrown before there
    // is a promise reaches the caller, as from `folder` when there is no such folder, so the steps
    // that one builds on must be done first.
    return this.steps[index]![1](this.library!).then(
      ({ ok }) => ok,
      () => false,
    );
  }

  async reopen(): Promise<{ ok: true }> {
    await this.library?.close();
    // Forgotten before the opening, which may fail: the next try then doesn't close the same
    // library twice. If closing fails, the library is kept, and the next try closes it again.
    this.library = null;
    this.library = await openLibrary(windowsPath.join(this.places.folder, 'vault'), this.ring);
    return { ok: true };
  }

  private source(name: keyof typeof SOURCES) {
    return { sourcePath: windowsPath.join(this.places.sources, name) };
  }

  private folder(name: string): string {
    // Takes the first folder of this name at whatever depth, so B is found both before and after
    // its move. Names must therefore be unique in the script, and the folder must exist.
    return [...this.library!.catalog.folders.values()].find((folder) => folder.name === name)!.folderId;
  }

  /** Also one that is being deleted; the empty text for none. */
  private asset(opId: string): string {
    // Goes by the operation and not by the name, as the note is called `memo` after the rename.
    // The later steps count on `createdByOp` staying the same through renaming and replacement.
    return (
      [...this.library!.catalog.assets.values()].find(({ createdByOp }) => createdByOp === opId)?.assetId ??
      ''
    );
  }

  private importBig(library: VaultLibrary) {
    const request = {
      opId: 'op-of-big',
      ...this.source('big.bin'),
      folderId: this.folder('A'),
      provenance: LOCAL,
    };
    const onCheckpoint = async (resume: ImportResume) => {
      this.resume = resume;
    };
    // The file has 2 ** 20 + 5000 bytes, so a checkpoint at 2 ** 20 leaves 5000 bytes to go, and a
    // fault can strike on either side of it.
    return importFile(library, request, { resume: this.resume, onCheckpoint, checkpointBytes: 2 ** 20 });
  }

  private importReceived(library: VaultLibrary) {
    const bytes = Buffer.alloc(6000, 'received');
    const file = { fileName: 'received.pdf', size: bytes.length };
    const request = { opId: 'op-of-stream', ...file, folderId: this.folder('B'), provenance: LOCAL };
    // The whole content goes over as a single chunk of 6000 bytes, the size that the request has
    // announced. Success is told only once the chunk has been taken.
    return importStream(library, request, (onChunk) => onChunk(bytes).then(() => ({ ok: true })));
  }

  private replace(library: VaultLibrary, name: keyof typeof SOURCES, onCheckpoint?: () => Promise<void>) {
    const request = { opId: 'op-of-replacement', ...this.source(name), provenance: LOCAL.kind };
    // No `resume` is handed over, unlike in the big import: even with checkpoints, a new try isn't
    // told of an earlier one.
    return replaceContent(library, this.asset('op-of-note'), request, { onCheckpoint });
  }

  private async exportNote(library: VaultLibrary) {
    const [assetId, target] = [this.asset('op-of-note'), windowsPath.join(this.places.folder, 'copy.txt')];
    // The owner must be the same as in the copying below, as this is to clear away what an earlier
    // try of this step left behind.
    await removeCopyLeftover(target, 'job');
    // An earlier try may have finished the copy and failed only afterwards. The step then counts
    // as done, and nothing is copied again.
    if ((await checkCopy(library, assetId, target)) === 'completed') return { ok: true };
    return copyContentTo(library, assetId, target, { owner: 'job' });
  }

  /** An opening may have finished what an earlier try began. */
  private async deleteBig(library: VaultLibrary) {
    const assetId = this.asset('op-of-big');
    return assetId === '' ? { ok: true } : deleteAsset(library, assetId);
  }
}

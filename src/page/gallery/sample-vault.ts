import { lookup } from '@corvel/i18n';
import { FILE_KINDS, fileKindOf } from '#shared/asset-kind';
import { GIB, MIB } from '#shared/storage-sizes';
import type { AssetWire, FolderWire, PickedVaultSource } from '#shared/vault';
import { presetCategoryId } from '#shared/vault-presets';
import { folderTrail, previewKindOf, rowsInFolder, type VaultListRow } from '../files';
import type { Answers } from '../runtime/bridge-stand-in';
import { VAULT_PREVIEW_SAMPLES, VAULT_PREVIEW_TAG_LABELS } from '../vault/samples';
import { samplePdf } from './sample-pdf';

/**
 * Every `vault.pickSource` gets this same object. `fileName` is `baseName` with the extension
 * added, so the three have to be changed together.
 */
export const SAMPLE_SOURCE: PickedVaultSource = {
  state: 'picked',
  token: 'src-1',
  fileName: '房屋租赁合同（续签）.pdf',
  baseName: '房屋租赁合同（续签）',
  extension: 'pdf',
  size: 2.6 * MIB,
  source: 'local-file',
  categoryId: 'c-document',
};

/**
 * Turns a list row into the wire form: `kind` is dropped, `parentId` becomes `folderId`, and a
 * missing size counts as 0, so the total below stays a number. The result is a new object, which
 * lets `vault.updateAsset` write to it without changing the shared sample rows.
 */
function sampleAsset({ kind: _kind, parentId, ...row }: VaultListRow): AssetWire {
  return {
    ...row,
    size: row.size ?? 0,
    importedAt: row.modifiedAt,
    folderId: parentId ?? null,
    categoryId: presetCategoryId(fileKindOf(row.extension)),
    tagIds: row.tagIds ?? [],
    source: 'local-file',
  };
}

/** Files at the top level, as many as asked for. */
export function manyFiles(count: number): VaultListRow[] {
  const files = VAULT_PREVIEW_SAMPLES.filter(({ kind }) => kind === 'file');
  return Array.from({ length: count }, (_, index) => {
    // Goes round the sample files as often as needed: with 3 files, index 4 takes file 1.
    const like = files[index % files.length]!;
    // The index makes the id unique although files repeat, and a null parent lifts files out of
    // their sample folders to the top level.
    return { ...like, id: `a-${index}`, name: `${like.name} ${index}`, parentId: null };
  });
}

/** Joined letters, kerned ones, and signs of eleven units each, without a blank. */
export const ENDLESS_WORDS = ['ص'.repeat(2000), 'AV'.repeat(1000), '👨‍👩‍👧‍👦'.repeat(200)];

/**
 * Drawn as SVG text, so the image preview needs no binary file; the handler below encodes it to
 * bytes.
 */
const PICTURE = `<svg xmlns="http://www.w3.org/2000/svg" width="1200" height="800">
  <path fill="#bfe0f5" d="M0 0h1200v800H0z"/><circle cx="930" cy="190" r="70" fill="#fff3c9"/>
  <path fill="#7d9bb5" d="M0 520 260 250l190 190 190-130 300 210z"/><path fill="#3f86b8" d="M0 520h1200v280H0z"/></svg>`;

const TEXT = '会议纪要\n\n时间：2026年11月3日\n\n1. 确认第四季度预算。\n2. 续签办公室租赁合同。\n';

/** A ready vault that holds these rows, with an open drive. It takes every file and makes every copy, and keeps none. */
export function sampleVault(rows: readonly VaultListRow[] = VAULT_PREVIEW_SAMPLES): Answers {
  const assets = rows.filter(({ kind }) => kind === 'file').map(sampleAsset);
  // `childCount` is counted from the rows when the vault is built, so a later change to an asset
  // leaves it as it was. A folder row without a parent gets null, the value that stands for the
  // top level in the comparisons below.
  const folders = rows
    .filter(({ kind }) => kind === 'folder')
    .map(
      ({ id, name, parentId = null, modifiedAt }): FolderWire => ({
        id,
        name,
        parentId,
        modifiedAt,
        childCount: rowsInFolder(rows, id).length,
      }),
    );
  const pathOf = (folderId: string | null) =>
    folderTrail(rows, folderId).map(({ id, name }) => ({ id, name }));
  // The id has to belong to one of these rows; the `!` only quiets the compiler and checks
  // nothing. It returns the stored object itself, not a copy, which is how an update reaches later
  // listings.
  const assetOf = (assetId: string) => assets.find(({ id }) => id === assetId)!;
  // Puts each folder directly before its descendants: with A holding B, and C beside A, the order
  // is A, B, C. A folder whose parent isn't in the rows is never reached, and the parents must not
  // form a loop.
  const tree = (parentId: string | null): FolderWire[] =>
    folders
      .filter((folder) => folder.parentId === parentId)
      .flatMap((folder) => [folder, ...tree(folder.id)]);
  // Summed once, and used for both the overview and the storage answer, so the two agree.
  const totalBytes = assets.reduce((sum, { size }) => sum + size, 0);
  // Makes a new reply at each call. The handlers that use it change nothing, so a folder reported
  // as deleted is still listed afterwards.
  const completed = () => ({ state: 'completed' as const });
  const nothing = () => undefined;

  // Only `vault.updateAsset` changes anything: it takes `kind` off the change and writes the other
  // fields into the stored asset, so a new name shows in the next listing. `vault.importPicked`
  // replies with the first asset, so rows meant for an import need at least one file.
  // `vault.folders` takes its order from `tree` and its depth from the length of the path.
  return {
    'space.status': () => ({ kind: 'open', drive: 'M:', capacity: null }),
    'vault.status': () => ({ kind: 'ready', empty: rows.length === 0 }),
    'vault.overview': () => ({
      ok: true,
      overview: {
        stats: {
          assetCount: assets.length,
          folderCount: folders.length,
          totalBytes,
          lastImportedAt: '2026-11-23T09:30:00',
        },
        folders: folders.slice(0, 4),
        recent: assets.slice(0, 5),
      },
    }),
    'vault.storage': () => ({
      state: 'ready',
      assetBytes: totalBytes,
      hostFreeBytes: 86 * GIB,
      hostLabel: 'install',
    }),
    'vault.labels': () => ({
      ok: true,
      labels: {
        categories: FILE_KINDS.map((kind) => ({
          id: presetCategoryId(kind),
          name: lookup(`assets.kind.${kind}`),
          preset: true,
        })),
        tags: VAULT_PREVIEW_TAG_LABELS,
      },
    }),
    'vault.folders': () => ({
      ok: true,
      folders: tree(null).map(({ id, name }) => ({ id, name, depth: pathOf(id).length })),
    }),
    'vault.list': ({ folderId }) => ({
      ok: true,
      listing: {
        folderId,
        path: pathOf(folderId),
        folders: folders.filter(({ parentId }) => parentId === folderId),
        assets: assets.filter((asset) => asset.folderId === folderId),
      },
    }),
    'vault.asset': ({ assetId }) => {
      const asset = assetOf(assetId);
      // Spreads into a new object, so the path and the content state go out with the reply without
      // being stored on the asset.
      return { ok: true, asset: { ...asset, folderPath: pathOf(asset.folderId), content: 'present' } };
    },
    'vault.preview': ({ assetId }) => {
      // The extension alone decides the kind; all assets of one kind then get the same sample
      // content.
      const kind = previewKindOf(assetOf(assetId).extension);
      if (kind === null) return { ok: false, reason: 'unsupported' };
      // Built anew for each request, with three pages, so turning pages can be tried.
      if (kind === 'pdf')
        return {
          ok: true,
          kind,
          mime: 'application/pdf',
          bytes: samplePdf(['房屋租赁合同', '第二页', '第三页']),
        };
      // Null and 'pdf' have returned by now. Of what is left, an image gets the SVG, and every
      // other kind gets the plain text.
      const [mime, text] = kind === 'image' ? ['image/svg+xml', PICTURE] : ['text/plain', TEXT];
      return { ok: true, kind, mime, bytes: new TextEncoder().encode(text) };
    },
    'vault.updateAsset': ({ assetId, change: { kind: _kind, ...fields } }) => ({
      state: 'completed',
      asset: Object.assign(assetOf(assetId), fields),
    }),
    'vault.createFolder': completed,
    'vault.renameFolder': completed,
    'vault.deleteFolder': completed,
    'vault.deleteAsset': completed,
    'vault.pickSource': () => SAMPLE_SOURCE,
    'vault.checkImportSpace': () => ({ state: 'ok', hostFreeBytes: 86 * GIB }),
    'vault.importProgress': () => ({ done: 42, total: 100 }),
    'vault.importPicked': () => ({ state: 'completed', asset: assets[0]! }),
    'vault.replacePicked': ({ assetId }) => ({ state: 'completed', asset: assetOf(assetId) }),
    'vault.pickExport': () => ({
      state: 'picked',
      token: 'exp-1',
      fileName: '房屋租赁合同.pdf',
      location: 'D:\\文档\\合同',
    }),
    'vault.exportPicked': completed,
    'vault.pickWorkTarget': () => ({
      state: 'picked',
      token: 'work-1',
      location: 'M:\\合同',
      baseName: '房屋租赁合同',
      extension: 'pdf',
    }),
    'vault.createWorkCopy': completed,
    'vault.openWithApp': () => ({ state: 'opened', fileName: '房屋租赁合同.pdf' }),
    'vault.releaseSource': nothing,
    'vault.releaseExport': nothing,
    'vault.releaseWork': nothing,
  };
}

/*
 * Carries out reads and imports for other areas against the library that is open at the moment of
 * the call, and reduces the library's reasons to the few the port knows. Work that waits compares
 * the library afterwards with the one it began with, so a result from a vault closed in between
 * isn't passed off as current. Imports first ask `admission` for room, then stream, and report an
 * unclear end together with the operation's id.
 */
import type { VaultImportCheck, VaultImportResult } from '#shared/vault';
import { fileNameOf } from '#shared/vault-names';
import { newToken } from '../new-token';
import { failed, refuse } from '../results';
import type { Admission } from './admission';
import { importFailure } from './importer';
import { streamContent, withContentSource } from './library/asset-reads';
import { checkImportTarget, importStream } from './library/imports';
import type { StreamImportRequest, StreamReader, TurnOptions, VaultAssetsPort } from './vault-assets-port';
import type { OpenVault } from './vault-host';
import { assetWire } from './vault-views';

export interface VaultAssetsDeps {
  vault: OpenVault;
  admission: Admission;
  checkImport: (opId: string) => VaultImportCheck;
}

/** A vault that is closed stops its reads and imports at their next chunk. */
export function vaultAssets(deps: VaultAssetsDeps): VaultAssetsPort {
  const { vault, admission, checkImport } = deps;
  return {
    assetForSend: (assetId) => {
      const asset = vault.library()?.asset(assetId);
      if (!asset) return null;
      const { size, version } = asset.content;
      return { name: fileNameOf(asset.name, asset.fileExtension), size, version };
    },

    withAssetSource: async (assetId, version, work) => {
      const library = vault.library();
      const result = library && (await withContentSource(library, assetId, version, work));
      // `work` may run for long. If the vault has closed or been reopened meanwhile, its value is
      // discarded even though it succeeded.
      if (!result || vault.library() !== library) return refuse('source-unreadable');
      return result.ok ? result : refuse(result.reason === 'changed' ? 'changed' : 'source-unreadable');
    },

    streamAssetForSend: async (assetId, version, onChunk) => {
      const library = vault.library();
      if (!library) return refuse('source-unreadable');
      const result = await streamContent(library, assetId, version, onChunk);
      if (result.ok) return { ok: true };
      // The default is the reverse of `withAssetSource`: here every reason other than 'unreadable'
      // is reported as 'changed'.
      return refuse(result.reason === 'unreadable' ? 'source-unreadable' : 'changed');
    },

    importStreamed: (request, read, options) => importStreamed(deps, request, read, options),

    checkImportName: ({ folderId, fileName, name }) => {
      const library = vault.library();
      if (!library) return 'not-ready';
      const target = checkImportTarget(library, fileName, { folderId, name });
      if (target.ok) return 'ok';
      if (target.reason === 'name-conflict') return 'name-taken';
      return target.reason === 'folder-not-found' ? 'folder-missing' : 'ok';
    },

    // Both files need room at once, so the sum is asked for: 300 bytes beside a temporary file of
    // 300 need 600.
    spaceForSave: async (size, extraBytes) => (await admission.spaceFor(size + extraBytes)).state,

    checkImport: async (opId) => checkImport(opId),
  };
}

async function importStreamed(
  { vault, admission }: VaultAssetsDeps,
  {
    opId = newToken('imp'),
    source = 'conversation',
    ref,
    name,
    folderId,
    fileName,
    size,
  }: StreamImportRequest,
  read: StreamReader,
  options?: TurnOptions,
): Promise<VaultImportResult> {
  const library = vault.library();
  if (!library) return { state: 'interrupted' };
  // An operation that has already made its asset needs no more room, so repeating it isn't refused
  // on a full disk.
  const noRoom = library.catalog.assetOfOp(opId) ? null : await admission.refusalOf(size, opId);
  if (noRoom) return failed(noRoom);

  const request = { opId, name, folderId, fileName, size, provenance: { kind: source, ref } };
  // A throw doesn't tell whether the asset was made. It becomes null, and further down 'unknown'
  // with the `opId` to ask `checkImport` about.
  const result = await importStream(library, request, read, options).catch(() => null);
  // This comes before the test for null, so that a failure caused by a closed vault or a pulled
  // card is told as 'interrupted', not 'unknown'.
  if (await vault.hasClosed(library, result)) return { state: 'interrupted', opId };
  if (!result) return { state: 'unknown', opId };
  if (!result.ok) return failed(importFailure(result.reason));
  // The first asset changes the published `empty` from true to false; when the status is the same
  // as before, the host publishes nothing.
  vault.notifyChanged();
  return { state: 'completed', asset: assetWire(result.asset) };
}

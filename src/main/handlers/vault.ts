/*
 * Turns the page's vault requests into calls on the parts of the client vault. Parameters arrive
 * untyped, so every handler that uses them picks out its fields through the readers for texts,
 * tokens and lists. Requests that can't do without an id are wrapped by `needing`, which gives a
 * fixed answer when the id is missing and calls nothing. Longer operations run on a token: one
 * request picks a source or target, and later ones use, check or release it. The PIN check alone
 * goes to the space host.
 */
import type { AssetChange } from '#shared/vault';
import { PREVIEW_KINDS } from '#shared/vault-preview';
import { fieldOf, strOf, textOrNull, tokenOf } from '../fields';
import type { SpacePort } from '../space/client-space';
import type { ClientVault } from '../vault/wiring';
import type { Handlers } from './frame';

/**
 * The two constants carry the same reason in different shapes, because the wrapped requests answer
 * differently: those using this one report a `state`, the reads below report `ok`.
 */
const NOT_FOUND = { state: 'failed', reason: 'not-found' } as const;
const NO_ASSET = { ok: false, reason: 'not-found' } as const;

export function vaultHandlers(vault: ClientVault, space: Pick<SpacePort, 'verifyPin'>): Handlers<'vault'> {
  const { host, browser, organizer, previews, sources, importer, replacer, exporter, workCopies } = vault;
  return {
    'vault.status': () => host.status(),
    'vault.recheck': () => host.recheck(),
    'vault.verifyPin': (params) => space.verifyPin(strOf(params, 'pin')),

    'vault.overview': () => browser.overview(),
    'vault.storage': () => browser.storage(),
    'vault.labels': () => browser.labels(),
    'vault.folders': () => browser.folders(),
    'vault.list': (params) => browser.list(textOrNull(params, 'folderId')),
    'vault.asset': needing('assetId', NO_ASSET, (id) => browser.asset(id)),
    'vault.preview': needing('assetId', NO_ASSET, (id, params) => {
      // Without a list, undefined is passed on. A list is cut down to the known kinds in the order
      // of PREVIEW_KINDS, so unknown names and duplicates drop out. An empty list stays an empty
      // list and isn't treated as absent.
      const asked = textsOf(params, 'kinds');
      return previews.preview(id, asked && PREVIEW_KINDS.filter((kind) => asked.includes(kind)));
    }),

    'vault.updateAsset': needing('assetId', NOT_FOUND, (id, params) => {
      // A change that can't be read gets the same answer as a missing id, and the organizer is not
      // called.
      const change = changeOf(fieldOf(params, 'change'));
      return change ? organizer.updateAsset(id, change) : NOT_FOUND;
    }),
    'vault.deleteAsset': needing('assetId', NOT_FOUND, (id) => organizer.deleteAsset(id)),
    'vault.checkDelete': needing('assetId', { state: 'not-ready' }, (id) => organizer.checkDelete(id)),
    'vault.createFolder': (params) =>
      organizer.createFolder(textOrNull(params, 'parentId'), strOf(params, 'name')),
    'vault.renameFolder': needing('folderId', NOT_FOUND, (id, params) =>
      organizer.renameFolder(id, strOf(params, 'name')),
    ),
    'vault.deleteFolder': needing('folderId', NOT_FOUND, (id) => organizer.deleteFolder(id)),

    'vault.pickSource': (params) =>
      sources.pickSource(fieldOf(params, 'at') === 'space' ? { at: 'space' } : {}),
    'vault.releaseSource': (params) => sources.releaseSource(tokenOf(params)),
    'vault.checkImportSpace': (params) => sources.checkImportSpace(tokenOf(params)),
    'vault.importProgress': (params) => sources.importProgress(tokenOf(params)),
    'vault.importPicked': (params) => {
      // Three cases stay apart: a text, an explicit null, and undefined for anything else.
      // textOrNull, used for the folder, can't tell the last two from each other.
      const categoryId = fieldOf(params, 'categoryId');
      return importer.importPicked({
        token: tokenOf(params),
        name: strOf(params, 'name'),
        folderId: textOrNull(params, 'folderId'),
        categoryId: categoryId === null || typeof categoryId === 'string' ? categoryId : undefined,
        tagIds: textsOf(params, 'tagIds'),
      });
    },
    'vault.checkImport': needing('opId', { state: 'incomplete' }, (id) => importer.checkImport(id)),
    'vault.replacePicked': needing('assetId', NOT_FOUND, (assetId, params) =>
      replacer.replacePicked({ token: tokenOf(params), assetId }),
    ),
    'vault.checkReplace': needing('assetId', { state: 'not-found' }, (id) => replacer.checkReplace(id)),

    'vault.pickExport': needing('assetId', NOT_FOUND, (id) => exporter.pickExportTarget(id)),
    'vault.exportPicked': (params) => exporter.exportPicked(tokenOf(params)),
    'vault.checkExport': (params) => exporter.checkExport(tokenOf(params)),
    'vault.revealExport': (params) => exporter.revealExport(tokenOf(params)),
    'vault.releaseExport': (params) => exporter.releaseExport(tokenOf(params)),

    'vault.pickWorkTarget': needing('assetId', NOT_FOUND, (id) => workCopies.pickWorkTarget(id)),
    'vault.createWorkCopy': (params) =>
      workCopies.createWorkCopy({ token: tokenOf(params), name: strOf(params, 'name') }),
    'vault.checkWorkCopy': (params) => workCopies.checkWorkCopy(tokenOf(params)),
    'vault.revealWorkCopy': (params) => workCopies.revealWorkCopy(tokenOf(params)),
    'vault.releaseWork': (params) => workCopies.releaseWork(tokenOf(params)),
    'vault.openWithApp': needing('assetId', NOT_FOUND, (id) => workCopies.openWithApp(id)),
  };
}

/** A handler that answers `without` unless the parameters hold that id as a text. */
function needing<const Without, Result>(
  field: string,
  without: Without,
  handle: (id: string, params: unknown) => Result,
): (params: unknown) => Without | Result {
  // The `const` type parameter keeps the fallback's literal type, such as state 'incomplete', so
  // the answer fits the request's result type without a cast. The whole parameters go along with
  // the id for handlers that read more fields.
  return (params) => {
    const id = textOrNull(params, field);
    return id === null ? without : handle(id, params);
  };
}

/** The texts of a list; absent when the field is none. */
function textsOf(params: unknown, name: string): string[] | undefined {
  const value = fieldOf(params, name);
  // Members of another type are dropped without an error: ['a', 5, 'b'] becomes ['a', 'b'], and
  // [5] becomes an empty list, not undefined.
  return Array.isArray(value) ? value.filter((member) => typeof member === 'string') : undefined;
}

/**
 * Builds the change anew from the fields its kind needs, so nothing else the page sent gets
 * through. An unknown kind gives undefined. A category change without a text id carries null.
 */
function changeOf(change: unknown): AssetChange | undefined {
  const kind = fieldOf(change, 'kind');
  if (kind === 'rename') return { kind, name: strOf(change, 'name') };
  if (kind === 'category') return { kind, categoryId: textOrNull(change, 'categoryId') };
  const tagIds = textsOf(change, 'tagIds');
  // An empty list is truthy and passes as a change to no tags. A missing list would be ambiguous,
  // so it makes the whole change unreadable.
  return kind === 'tags' && tagIds ? { kind, tagIds } : undefined;
}

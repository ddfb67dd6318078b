/** How a new asset comes in. The source is never changed, and an operation id makes at most one asset. */
import { windowsFiles, windowsPath } from '@corvel/windows-files';
import { fileKindOf } from '#shared/asset-kind';
import type { ProvenanceKind } from '#shared/vault';
import {
  checkItemName,
  extensionProblem,
  LIMITS,
  type NameProblem,
  splitFileName,
} from '#shared/vault-names';
import { createGmFileWriter } from '../../gm/file-writer';
import { type Refusal, refuse } from '../../results';
import { dropTemporary } from '../../user-files/temporaries';
import type { StreamReader, TurnOptions } from '../vault-assets-port';
import { type ContentBinding, digestOf, withContentContext } from './asset-content';
import { assetNameTaken, defaultCategory, folderExists, labelsExist } from './queries';
import { type AssetRecord, type ContentDigest, newId, OP_ID_RE } from './schema';
import type { VaultLibrary } from './vault-library';
import {
  type ContentResume,
  commitContent,
  contentKey,
  dropWorkFile,
  type EncryptOptions,
  encryptSource,
  type FileSource,
  isReleased,
  type WriteRefusal,
  workFile,
  writeRefusalOf,
} from './work-files';

/**
 * Where the asset goes and how it is labelled. `checkImportTarget` looks at it before the
 * encryption and again at the commit.
 */
export interface ImportTarget {
  folderId: string | null;
  /** The file's own, without its extension, when left out. */
  name?: string;
  /** null for none; left out, the one of its kind of file. */
  categoryId?: string | null;
  tagIds?: readonly string[];
}

interface ImportRequest extends ImportTarget {
  opId: string;
  provenance: { kind: ProvenanceKind; ref?: string };
}

export type ImportFileRequest = ImportRequest & FileSource;
/**
 * `fileName` gives the extension, and the name too unless the target has one. `size` is what the
 * caller declares.
 */
export type ImportStreamRequest = ImportRequest & { fileName: string; size: number };
export type ImportResume = ContentResume;
export type StreamOptions = TurnOptions & Pick<EncryptOptions<never>, 'onProgress'>;

/**
 * What `checkImportTarget` can refuse, apart from what goes wrong with the operation id or the
 * writing.
 */
type TargetRefusal = NameProblem | 'folder-not-found' | 'label-not-found' | 'name-conflict';
export type ImportRefusal = 'invalid-op' | TargetRefusal | WriteRefusal;
export type ImportResult =
  | { ok: true; asset: AssetRecord; alreadyImported: boolean }
  | Refusal<ImportRefusal>;

/** Whether a file of this name could be imported there now, and under which name. */
export function checkImportTarget(
  { catalog }: VaultLibrary,
  fileName: string,
  { folderId, name, categoryId, tagIds }: ImportTarget,
): { ok: true; name: string; ext: string } | Refusal<TargetRefusal> {
  const { base, ext } = splitFileName(fileName);
  // A name of its own replaces just the base: `scan.pdf` imported as `Lease` keeps its extension,
  // which is checked separately.
  const check = checkItemName(name ?? base);
  if (!check.ok) return refuse(check.problem);
  const problem = extensionProblem(ext);
  if (problem) return refuse(problem);
  if (!folderExists(catalog, folderId)) return refuse('folder-not-found');
  if (!labelsExist(catalog, categoryId, tagIds)) return refuse('label-not-found');
  if (assetNameTaken(catalog, folderId, check.name, ext)) return refuse('name-conflict');
  return { ok: true, name: check.name, ext };
}

/**
 * What the commit needs from a finished encryption: the asset id and key that the content is bound
 * to, and its digest.
 */
interface Encrypted {
  ok: true;
  binding: ContentBinding;
  digest: ContentDigest;
}

/** A resumable run that fails keeps what it has encrypted, for its caller to go on with or discard. */
export function importFile(
  library: VaultLibrary,
  request: ImportFileRequest,
  options: EncryptOptions<ImportResume> = {},
): Promise<ImportResult> {
  const fileName = windowsPath.basename(request.sourcePath);
  return importOnceEncrypted(library, request, fileName, options, async (path) => {
    // The part that is already encrypted belongs to the id it was begun with, so a resumed run
    // must keep that id.
    const assetId = options.resume?.assetId ?? newId('a');
    const written = await encryptSource(library, request, { assetId, version: 1, path }, options);
    // A file that is too large stays so, and its part is dropped even in a resumable run.
    if (!written.ok && (!options.onCheckpoint || written.reason === 'too-large')) await dropWorkFile(path);
    return written;
  });
}

/** From plaintext that never touches the disk. `read` answers for the data: the declared size isn't compared. */
export function importStream(
  library: VaultLibrary,
  request: ImportStreamRequest,
  read: StreamReader,
  options: StreamOptions = {},
): Promise<ImportResult> {
  return importOnceEncrypted(library, request, request.fileName, options, async (path) => {
    // Refuses early by the declared size, before a key is made. What really arrives is limited by
    // the writer's `maxBytes`.
    if (request.size > LIMITS.maxFileBytes) return refuse('too-large');
    const assetId = newId('a');
    const made = await contentKey(library, assetId);
    if (!made.ok) return made;
    const binding = { assetId, version: 1, key: made.key };
    try {
      return {
        ok: true,
        binding,
        digest: await writeStream(library, binding, path, read, options.onProgress),
      };
    } catch (error) {
      // The data comes from the producer, so a plain `io-failed` is reported as its source being
      // unreadable; other reasons pass unchanged.
      const reason = writeRefusalOf(error);
      return refuse(reason === 'io-failed' ? 'source-unreadable' : reason);
    }
  });
}

/** Only `encrypt` has the card's turn. It gets the path of the work file, where an earlier run may have left a part. */
async function importOnceEncrypted(
  library: VaultLibrary,
  request: ImportRequest,
  fileName: string,
  { inTurn = (work) => work(), shouldStop, onCheckpoint }: EncryptOptions<ImportResume>,
  encrypt: (path: string) => Promise<Encrypted | Refusal<ImportRefusal>>,
): Promise<ImportResult> {
  // Comes first because the path of the work file is made from this id.
  if (!OP_ID_RE.test(request.opId)) return refuse('invalid-op');
  const path = workFile(library.layout, request.opId, 'import', onCheckpoint !== undefined);
  // Asked twice, before the turn and again after the encryption, since things may have changed in
  // that time.
  const isFree = () => isReleased(library, path, shouldStop);
  if (!(await isFree())) return refuse('io-failed');
  // The catalog is looked at inside the turn, after any waiting. An operation that was finished
  // meanwhile is answered from its record, and nothing is encrypted a second time.
  const encrypted = await inTurn(async () => answerAtOnce(library, request, fileName) ?? encrypt(path));
  // Three outcomes arrive here. A refusal and an asset that exists already are final answers; an
  // `Encrypted` has no `asset` and goes on to the commit.
  if (!encrypted.ok || 'asset' in encrypted) return encrypted;
  const result = (await isFree())
    ? await commitImport(library, request, fileName, encrypted, path)
    : refuse('io-failed');
  // A resumable run goes on from it.
  if (!result.ok && !onCheckpoint) await dropTemporary(path);
  return result;
}

/** Leaves no file when it fails. */
async function writeStream(
  library: VaultLibrary,
  binding: ContentBinding,
  path: string,
  read: StreamReader,
  onProgress?: (bytesDone: number) => void,
): Promise<ContentDigest> {
  // The folder may not exist yet, and an earlier run may have left a file at this path, so both
  // are settled before the writer opens it.
  await windowsFiles.mkdir(windowsPath.dirname(path));
  await dropTemporary(path);
  return withContentContext(library.ring, binding, async (cipher) => {
    const writer = await createGmFileWriter(cipher, path, {
      maxBytes: LIMITS.maxFileBytes,
      plainDigest: true,
    });
    // Grows after a chunk is written, so progress doesn't count bytes that failed.
    let done = 0;
    // Kept here, since a producer may turn it into a plain "not ok", or pass over it.
    let failure: unknown;
    const onChunk = async (chunk: Uint8Array) => {
      try {
        // Checked for each chunk, so closing the vault stops a long stream at its next chunk.
        library.assertOpen();
        await writer.write(chunk);
        done += chunk.length;
        onProgress?.(done);
      } catch (error) {
        // The first failure is kept; a producer that goes on sending may cause others that say
        // less. It is thrown again below so that the producer hears of it.
        failure ??= error;
        throw error;
      }
    };
    try {
      // Covers a producer that answers "not ok" and one that answers "ok" although a chunk failed.
      // If the third write fails and the producer swallows that, `failure` is set, this line
      // throws, and the catch passes on the error of the write in place of this general one.
      if (!(await read(onChunk)).ok || failure) throw new Error('stream not sound');
    } catch (error) {
      await writer.abort();
      throw failure ?? error;
    }
    return digestOf(await writer.finish());
  });
}

/** null while there is work to do. */
function answerAtOnce(library: VaultLibrary, request: ImportRequest, fileName: string): ImportResult | null {
  // The operation comes before the target: a repeated import would otherwise be refused with
  // `name-conflict` because of the very asset it made.
  const asset = library.catalog.assetOfOp(request.opId);
  if (asset) return { ok: true, asset, alreadyImported: true };
  const target = checkImportTarget(library, fileName, request);
  return target.ok ? null : target;
}

/**
 * Checks everything once more within `serial`, because folders, labels and names may have changed
 * during the encryption, and the same operation may have been committed.
 */
function commitImport(
  library: VaultLibrary,
  request: ImportRequest,
  fileName: string,
  { binding, digest }: Encrypted,
  path: string,
): Promise<ImportResult> {
  return library.serial(async () => {
    const { opId, folderId, categoryId, tagIds, provenance } = request;
    const earlier = library.catalog.assetOfOp(opId);
    const target = checkImportTarget(library, fileName, request);
    // In both cases the encrypted file will not become an asset, so it goes, for a resumable run
    // too.
    if (earlier || !target.ok) await dropWorkFile(path);
    if (earlier) return { ok: true, asset: earlier, alreadyImported: true };
    if (!target.ok) return target;

    // One time for `importedAt`, `createdAt` and `updatedAt`, so a new asset has them equal.
    const now = library.nowIso();
    // The id must be the one in `binding`, to which the content was encrypted. A `categoryId` of
    // null stays null, and undefined takes the default for the extension. Tags lose their
    // duplicates: `t-1, t-2, t-1` becomes `t-1, t-2`, and no tags give an empty list. `ref` is
    // left out altogether when there is none.
    const asset: AssetRecord = {
      assetId: binding.assetId,
      name: target.name,
      fileExtension: target.ext,
      fileKind: fileKindOf(target.ext),
      folderId,
      categoryId: categoryId === undefined ? defaultCategory(library.catalog, target.ext) : categoryId,
      tagIds: [...new Set(tagIds)],
      provenance: { kind: provenance.kind, importedAt: now, ...(provenance.ref && { ref: provenance.ref }) },
      content: { version: 1, ...digest, key: binding.key },
      thumbnail: { state: 'none', version: 0 },
      lifecycle: 'active',
      createdByOp: opId,
      createdAt: now,
      updatedAt: now,
    };
    // The asset is handed out once this has succeeded; a refusal goes back as it is, and the
    // caller decides about the work file.
    const committed = await commitContent(library, path, asset, 'asset.created');
    return committed.ok ? { ok: true, asset, alreadyImported: false } : committed;
  });
}

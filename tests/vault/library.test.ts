/*
 * Drives the vault library through edits of folders and labels, imports, replacements, reads and
 * copies, and checks both the answers and the files left on disk. One encryption serves the whole
 * run, while each test begins with its own Shelf and a library opened from it. Most answers go
 * through told, which turns them into a plain word to compare. The helpers use whatever library is
 * assigned at the time, so a test that opens the shelf again and assigns the result sees what was
 * saved and not what was in memory. Faults come from spies on windowsFiles or from callbacks that
 * spoil a file midway.
 */
import { randomBytes } from 'node:crypto';
import {
  appendFileSync,
  readdirSync,
  readFileSync,
  rmSync,
  truncateSync,
  utimesSync,
  writeFileSync,
} from 'node:fs';
import { basename } from 'node:path';
import { toNative, windowsFiles } from '@corvel/windows-files';
import { afterAll, afterEach, beforeAll, beforeEach, describe, expect, it, vi } from 'vitest';
import { MIB } from '#shared/storage-sizes';
import { cipherSizeOf } from '../../src/main/gm/object-format';
import {
  deleteAsset,
  moveAsset,
  renameAsset,
  setAssetCategory,
  setAssetTags,
} from '../../src/main/vault/library/asset-edits';
import {
  checkCopy,
  copyContentTo,
  readContent,
  streamContent,
  verifyContent,
  verifyKeys,
} from '../../src/main/vault/library/asset-reads';
import { createFolder, deleteFolder, moveFolder, renameFolder } from '../../src/main/vault/library/folders';
import { type ImportResume, importFile, importStream } from '../../src/main/vault/library/imports';
import { createLabel, deleteLabel, renameLabel } from '../../src/main/vault/library/labels';
import { replaceContent } from '../../src/main/vault/library/replacement';
import type { VaultLibrary } from '../../src/main/vault/library/vault-library';
import { partialBytes } from '../../src/main/vault/library/work-files';
import type { StreamReader } from '../../src/main/vault/vault-assets-port';
import { type Encryption, startEncryption } from '../crypto/encryption';
import { barrier, filesIn, ioError, Shelf, sm3Of } from './shelf';

let encryption: Encryption;
let shelf: Shelf;
let library: VaultLibrary;
beforeAll(async () => {
  encryption = await startEncryption();
});
afterAll(() => encryption.stop());
beforeEach(async () => {
  shelf = new Shelf(encryption);
  library = await shelf.open();
});
afterEach(async () => {
  // windowsFiles is one object shared by the tests, so a spy left on it would reach into the next
  // one.
  vi.restoreAllMocks();
  await shelf.ring.keys.clear();
});

/** "ok", or the reason. */
async function told(answer: Promise<{ ok: true } | { ok: false; reason: string }>): Promise<string> {
  const result = await answer;
  return result.ok ? 'ok' : result.reason;
}

async function folder(name: string, parentId: string | null = null): Promise<string> {
  const made = await createFolder(library, parentId, name);
  if (!made.ok) throw new Error(made.reason);
  return made.folder.folderId;
}

/** Of what the asset decrypts to. */
async function digestOf(assetId: string): Promise<string> {
  // A failed read gives its reason in place of a digest, so a failed comparison shows the cause;
  // one test expects 'unreadable' here.
  const result = await readContent(library, assetId, 8 * MIB);
  return result.ok ? sm3Of(result.bytes) : result.reason;
}

const contentFiles = () => filesIn(shelf.at('content')).map((path) => basename(path));
/**
 * The opId comes from the file name: 'b.txt' gives 'rep-of-b-txt'. Two replacements in one test
 * need different names, or they would share an opId.
 */
const replacement = (name: string, bytes: Uint8Array | string) =>
  ({
    opId: `rep-of-${name.replace('.', '-')}`,
    sourcePath: shelf.file(name, bytes),
    provenance: 'encrypted-space',
  }) as const;

it('keeps folders a tree of at most eight levels, with names of their own', async () => {
  const chain: string[] = [];
  // In the first round at(-1) is undefined, so the default parentId of null puts the folder at the
  // top. chain[n] lies at level n + 1.
  for (let depth = 1; depth <= 8; depth++) chain.push(await folder('docs', chain.at(-1)));
  const top = await folder('three');
  const leaf = await folder('levels', await folder('two', top));
  await shelf.add('a.txt', 'a', { folderId: leaf });
  // The calls start while this array is built and are awaited later, so the expected words hold
  // only if changes take effect in call order: chain[7] is deleted, then not found. Moving the
  // three-level branch under chain[5] would reach 6 + 3 = 9 levels; under chain[4] it is 5 + 3 = 8
  // and passes. Names are compared without regard to outer spaces, case or width, but a folder may
  // change the case of its own name.
  const cases = [
    [createFolder(library, chain[7]!, 'ninth'), 'too-deep'],
    [createFolder(library, null, ' ＤOCS '), 'name-conflict'],
    [createFolder(library, 'f-none', 'a'), 'parent-not-found'],
    [createFolder(library, 'f-none', 'CON'), 'reserved-name'],
    [renameFolder(library, 'f-none', ''), 'not-found'],
    [renameFolder(library, top, 'Docs'), 'name-conflict'],
    [renameFolder(library, top, 'Three'), 'ok'],
    [moveFolder(library, top, top), 'cycle'],
    [moveFolder(library, top, leaf), 'cycle'],
    [moveFolder(library, top, chain[5]!), 'too-deep'],
    [moveFolder(library, top, chain[4]!), 'ok'],
    [moveFolder(library, chain[7]!, null), 'name-conflict'],
    [deleteFolder(library, leaf), 'not-empty'],
    [deleteFolder(library, chain[6]!), 'not-empty'],
    [deleteFolder(library, chain[7]!), 'ok'],
    [deleteFolder(library, chain[7]!), 'not-found'],
  ] as const;
  // Where a call has two faults the order of the checks shows: 'CON' under an unknown parent is
  // told as a reserved name, but a bad new name for an unknown folder as not found.
  expect(await Promise.all(cases.map(([answer]) => told(answer)))).toEqual(cases.map(([, reason]) => reason));
});

it('edits labels and assets, and lets no label go that is in use', async () => {
  const other = await folder('other');
  const { assetId } = await shelf.add('a.h');
  await shelf.add('b.h');
  await shelf.add('c.c');
  await shelf.add('C.h', '', { folderId: other });
  // The order of calls counts here too. Tags and categories have separate names, so 'con.' is free
  // as a category but taken as a tag. Assets clash on name and extension together, in any case:
  // a.h cannot become B beside b.h, yet can become c beside c.c. After that it can no longer move
  // to the folder that holds C.h.
  const cases = [
    [createLabel(library, 'tag', 'CON.'), 'ok'],
    [createLabel(library, 'category', 'con.'), 'ok'],
    [createLabel(library, 'tag', 'con.'), 'name-conflict'],
    [renameLabel(library, 'tag', 'c-image', 'x'), 'not-found'],
    [renameLabel(library, 'tag', 't-legal', '财务'), 'name-conflict'],
    [renameLabel(library, 'tag', 't-legal', '法律'), 'ok'],
    [renameAsset(library, assetId, 'B'), 'name-conflict'],
    [renameAsset(library, assetId, 'c'), 'ok'],
    [renameAsset(library, assetId, 'c'), 'ok'],
    [moveAsset(library, assetId, other), 'name-conflict'],
    [moveAsset(library, assetId, 'f-none'), 'folder-not-found'],
    [setAssetTags(library, assetId, ['t-legal', 't-none']), 'label-not-found'],
    [setAssetTags(library, assetId, ['t-legal', 't-legal']), 'ok'],
    [setAssetCategory(library, assetId, ''), 'label-not-found'],
    [setAssetCategory(library, assetId, null), 'ok'],
    [deleteLabel(library, 'tag', 't-legal'), 'in-use'],
    [deleteLabel(library, 'category', 'c-other'), 'protected'],
    [deleteLabel(library, 'category', 'c-image'), 'ok'],
  ] as const;
  expect(await Promise.all(cases.map(([answer]) => told(answer)))).toEqual(cases.map(([, reason]) => reason));
  // A new instance shows what was saved; the tag that was given twice is kept once.
  library = await shelf.open();
  expect(library.asset(assetId)).toMatchObject({ name: 'c', tagIds: ['t-legal'], categoryId: null });
  // c-image is deleted by now, so the png falls back to c-other, the category that deleteLabel
  // refuses to remove.
  expect((await shelf.add('a.png')).categoryId).toBe('c-other');
});

describe('an import', () => {
  it.each([0, 4096, MIB + 1])('keeps %i bytes, once for each operation', async (size) => {
    const bytes = randomBytes(size);
    const request = shelf.request('Plan.DOCX', bytes);
    const first = await importFile(library, request);
    const content = { version: 1, size, sm3: sm3Of(bytes) };
    expect(first).toMatchObject({
      alreadyImported: false,
      asset: { name: 'Plan', fileExtension: 'docx', content },
    });
    // With the source gone and the library opened anew, the second call can only be answered from
    // what the vault saved for this opId.
    rmSync(toNative(request.sourcePath));
    library = await shelf.open();
    expect(await importFile(library, request)).toEqual({ ...first, alreadyImported: true });
    expect(first.ok && (await digestOf(first.asset.assetId))).toBe(content.sm3);
  });

  it('is refused before the card is troubled', async () => {
    await shelf.add('plan.docx');
    const huge = shelf.file('huge.bin', '');
    // Truncating to a greater length extends the file, here to one byte over 4 GiB, without the
    // test writing that much.
    truncateSync(toNative(huge), 4 * 2 ** 30 + 1);
    const before = encryption.server.log().length;
    // Each request is sound apart from the field in more. The stamp is refused for its time alone,
    // since the file with 'x' does hold 1 byte.
    const refusal = (more: object) => told(importFile(library, shelf.request('new.docx', 'x', more)));
    expect(await refusal({ opId: '../../x12345' })).toBe('invalid-op');
    expect(await refusal({ name: 'PLAN' })).toBe('name-conflict');
    expect(await refusal({ folderId: 'f-none' })).toBe('folder-not-found');
    expect(await refusal({ tagIds: ['t-none'] })).toBe('label-not-found');
    expect(await refusal({ sourcePath: shelf.file('none.txt') })).toBe('source-unreadable');
    expect(await refusal({ sourcePath: shelf.file('vault') })).toBe('source-unreadable');
    expect(await refusal({ stamp: { size: 1, mtimeMs: 0 } })).toBe('source-unreadable');
    expect(await refusal({ sourcePath: huge })).toBe('too-large');
    expect(encryption.server.log().length).toBe(before);
  });

  it('gives a name to the first of two that race for it', async () => {
    const requests = [1, 2].map(() => shelf.request('plan.docx', 'x'));
    // Both imports start before either is awaited. Which one wins is open, hence the sort below.
    const answers = requests.map((request) => told(importFile(library, request)));
    expect((await Promise.all(answers)).sort()).toEqual(['name-conflict', 'ok']);
    expect([contentFiles().length, shelf.workFiles()]).toEqual([1, []]);
  });

  it('goes on from its last checkpoint, as the same asset', async () => {
    // Five progress steps: four of 1 MiB and one of 5 bytes. The first run stops at its third
    // report, past the checkpoint at 2 MiB, so the second run does the third MiB again and reports
    // 3, 4 and a little over 4, floored to 4.
    const bytes = randomBytes(4 * MIB + 5);
    const request = shelf.request('film.mp4', bytes);
    let resume: ImportResume | undefined;
    const done: number[] = [];
    const run = (stopAt: number) =>
      importFile(library, request, {
        resume,
        checkpointBytes: 2 * MIB,
        onCheckpoint: async (reached) => {
          resume = reached;
        },
        // push returns the new length, and done is shared by both runs: stopAt 3 throws at the
        // third report, while 0 matches no length and lets the run finish.
        onProgress: (count) => {
          if (done.push(count / MIB) === stopAt) throw new Error('stop');
        },
      });
    expect(await told(run(3))).toBe('io-failed');
    library = await shelf.open();
    // The partial file outlives the failure and the reopening. It holds 3 MiB of data, 1 MiB more
    // than the checkpoint covers, and that surplus must not end up in the content twice.
    expect(await partialBytes(library.layout, request.opId)).toBe(64 + 3 * MIB);
    // Content is sealed under a context that names its asset, so the part written before the stop
    // opens later only if the resumed run keeps this id.
    const { assetId } = resume!;
    expect(await run(0)).toMatchObject({ asset: { assetId } });
    expect([done.map(Math.floor), await digestOf(assetId), shelf.workFiles()]).toEqual([
      [1, 2, 3, 3, 4, 4],
      sm3Of(bytes),
      [],
    ]);
  });

  it.each<[string, string, StreamReader, string]>([
    ['a producer that finds its data wrong', 'a.txt', async () => ({ ok: false }), 'source-unreadable'],
    ['a producer that fails', 'a.txt', () => Promise.reject(new Error('cut')), 'source-unreadable'],
    ['a producer whose disk is full', 'a.txt', () => Promise.reject(ioError('ENOSPC')), 'disk-full'],
    ['an extension that is a path', 'a.\\..\\x\\run', async () => ({ ok: true }), 'invalid-chars'],
    ['an extension with a line break', 'a.b\nc', async () => ({ ok: true }), 'control-chars'],
  ])('of a stream leaves nothing after %s', async (_what, fileName, read, reason) => {
    // The name is a valid 'a' in every row, so a bad fileName can only show in its extension. In
    // those rows the producer reports success and cannot be the cause.
    const request = { ...shelf.request('unused', ''), name: 'a', fileName, size: 1 };
    expect(await told(importStream(library, request, read))).toBe(reason);
    expect([library.isEmpty, shelf.workFiles()]).toEqual([true, []]);
  });
});

it.each<[string, (path: string) => void]>([
  ['saved anew', (path) => utimesSync(path, 1, 1)],
  ['made longer', (path) => appendFileSync(path, 'more')],
  ['made shorter', (path) => truncateSync(path, 10)],
])('takes in no file that is %s while it is read', async (_how, change) => {
  const asset = await shelf.add('old.bin');
  // The change falls at 1 MiB of 2, with part of the file read and part still to come. Setting the
  // time leaves the bytes as they were, so a new time alone has to be enough for a refusal.
  const spoiling = (path: string) => ({
    onCheckpoint: async () => undefined,
    onProgress: (done: number) => void (done === MIB && change(toNative(path))),
  });
  const [first, second] = [
    shelf.request('a.bin', randomBytes(2 * MIB)),
    replacement('b.bin', randomBytes(2 * MIB)),
  ];
  expect(await told(importFile(library, first, spoiling(first.sourcePath)))).toBe('source-unreadable');
  expect(await told(replaceContent(library, asset.assetId, second, spoiling(second.sourcePath)))).toBe(
    'source-unreadable',
  );
  expect([[...library.catalog.assets.values()], shelf.workFiles()]).toEqual([[asset], []]);
});

it('tells of a full disk also when only the snapshot has no room, and leaves nothing', async () => {
  // Only the next replaceFile call fails, the one that puts the new snapshot in place. The content
  // is already written by then, so the import has to take it back and also keep the asset out of
  // the catalog in memory.
  vi.spyOn(windowsFiles, 'replaceFile').mockRejectedValueOnce(ioError('ENOSPC'));
  expect(await told(importFile(library, shelf.request('a.txt', 'new')))).toBe('disk-full');
  expect([library.catalog.assets.size, shelf.workFiles(), contentFiles()]).toEqual([0, [], []]);
});

describe('a replacement', () => {
  it('changes the content and nothing else, and the old content opens as no other version', async () => {
    const before = await shelf.add('photo.jpeg', 'old');
    const { assetId } = before;
    const oldFile = readFileSync(shelf.contentOf(before));
    // jpeg and JPG count as one format, png as another. The asset keeps its own extension through
    // the replacement, as the comparison below shows.
    expect(await told(replaceContent(library, assetId, replacement('new.png', 'new')))).toBe(
      'format-mismatch',
    );
    expect(await told(replaceContent(library, assetId, replacement('new.JPG', 'new')))).toBe('ok');
    const after = library.asset(assetId)!;
    expect({ ...after, content: before.content, updatedAt: before.updatedAt }).toEqual(before);
    expect(after.content).toMatchObject({ version: 2, replacedFrom: 'encrypted-space' });
    expect([contentFiles(), await digestOf(assetId)]).toEqual([[`${assetId}.v2.c`], sm3Of('new')]);
    // The 1 is the version the caller expects. The content is at 2 by now, and the caller is told
    // so instead of being given other bytes.
    expect(await told(streamContent(library, assetId, 1, async () => undefined))).toBe('changed');
    // The old file is whole but was sealed for version 1. In the place of version 2 it must not
    // pass for the current content.
    writeFileSync(shelf.contentOf(after), oldFile);
    expect(await verifyContent(library, assetId)).toBe('corrupt');
  });

  it('keeps the old content when the new one does not read back', async () => {
    const { assetId } = await shelf.add('a.txt', 'old');
    // The flag r+ overwrites the first 8 bytes and keeps the rest, so the length of the work file
    // does not give the damage away; reading it back does.
    const onProgress = () => writeFileSync(shelf.at(shelf.workFiles()[0]!), 'damaged', { flag: 'r+' });
    expect(await told(replaceContent(library, assetId, replacement('b.txt', 'new'), { onProgress }))).toBe(
      'io-failed',
    );
    expect([await digestOf(assetId), shelf.workFiles()]).toEqual([sm3Of('old'), []]);
  });

  it('keeps the old content when the file is saved anew while the new one is read back', async () => {
    const { assetId } = await shelf.add('a.txt', 'old');
    const request = replacement('b.txt', 'new');
    // When this runs the source has been read to its end, so the refusal proves that the file is
    // looked at again after the read-back has begun.
    const onProgress = vi.fn(() => utimesSync(toNative(request.sourcePath), 1, 1));
    // The first report is the encryption's.
    onProgress.mockImplementationOnce(() => undefined);
    expect(await told(replaceContent(library, assetId, request, { onProgress }))).toBe('source-unreadable');
    expect([await digestOf(assetId), shelf.workFiles()]).toEqual([sm3Of('old'), []]);
  });

  it('keeps both contents while it is unsure which snapshot a power cut would leave', async () => {
    const { assetId } = await shelf.add('a.txt', 'old');
    const { flushFolder } = windowsFiles;
    vi.spyOn(windowsFiles, 'flushFolder').mockImplementation((path) =>
      path === library.layout.root ? Promise.reject(ioError('EIO')) : flushFolder(path),
    );
    // The new snapshot is in place, but may not outlast a power cut while its folder is not
    // flushed. The change counts as done, yet deleting the old content now could leave the old
    // snapshot naming a file that is gone.
    expect(await told(replaceContent(library, assetId, replacement('b.txt', 'new')))).toBe('ok');
    // The root still cannot be flushed, so this opening has to leave both files too.
    await shelf.open();
    expect(contentFiles()).toHaveLength(2);
    vi.restoreAllMocks();
    library = await shelf.open();
    expect([contentFiles().length, await digestOf(assetId)]).toEqual([1, sm3Of('new')]);
  });

  it('keeps its content through an opening with an older snapshot, as from a backup', async () => {
    const { assetId } = await shelf.add('a.txt', 'old');
    const older = readFileSync(shelf.at('meta.enc'));
    expect(await told(replaceContent(library, assetId, replacement('b.txt', 'new')))).toBe('ok');
    const newer = readFileSync(shelf.at('meta.enc'));
    // This snapshot names version 1, whose file is gone. No record names the version 2 file then,
    // but the opening must leave it, or the content would be lost when the newer snapshot comes
    // back.
    writeFileSync(shelf.at('meta.enc'), older);
    expect((await shelf.open()).files.contentState(assetId)).toBe('missing');
    writeFileSync(shelf.at('meta.enc'), newer);
    library = await shelf.open();
    expect(await digestOf(assetId)).toBe(sm3Of('new'));
  });

  it.each<[string, (assetId: string) => Promise<unknown>]>([
    ['not-found', (assetId) => deleteAsset(library, assetId)],
    ['changed', (assetId) => replaceContent(library, assetId, replacement('c.txt', 'quicker'))],
  ])('answers %s when another change came first', async (reason, change) => {
    const { assetId } = await shelf.add('a.txt');
    // The rival change is made inside the checkpoint, which comes at 1 MiB, one byte before the
    // end. The outer replacement began from the first version, so it has to look at the asset
    // again before it commits.
    const onCheckpoint = async () => void (await change(assetId));
    const request = replacement('b.txt', randomBytes(MIB + 1));
    expect(
      await told(replaceContent(library, assetId, request, { onCheckpoint, checkpointBytes: MIB })),
    ).toBe(reason);
    expect(shelf.workFiles()).toEqual([]);
  });
});

it('neither deletes nor replaces what is being read', async () => {
  const { assetId } = await shelf.add('a.txt');
  const reader = barrier();
  const reading = streamContent(library, assetId, 1, reader.pass);
  await reader.reached;
  // A second read begins and ends here. Its end must not free the asset while the first still
  // runs, so it is not enough to note that somebody reads.
  await digestOf(assetId);
  expect(await told(deleteAsset(library, assetId))).toBe('busy');
  expect(await told(replaceContent(library, assetId, replacement('b.txt', 'b')))).toBe('busy');
  reader.open();
  expect([await told(reading), await told(deleteAsset(library, assetId))]).toEqual(['ok', 'ok']);
  expect(contentFiles()).toEqual([]);
});

describe('a copy', () => {
  const beside = () => readdirSync(shelf.folder).filter((name) => !/^(vault|a\.bin)$/.test(name));

  it('is whole or absent, and overwrites nothing', async () => {
    const { assetId } = await shelf.add('a.bin', 'content');
    const target = shelf.file('copy');
    expect(await told(copyContentTo(library, assetId, target, { shouldStop: () => true }))).toBe('cancelled');
    expect([beside(), await checkCopy(library, assetId, target)]).toEqual([[], 'absent']);
    // Another file takes the target's name while the copy is under way, too late for a check made
    // at the start. The last step itself must refuse to replace a file.
    const onProgress = () => void shelf.file('copy', 'another');
    expect(await told(copyContentTo(library, assetId, target, { onProgress }))).toBe('target-exists');
    expect([beside(), await checkCopy(library, assetId, target)]).toEqual([['copy'], 'different']);
    expect(await told(copyContentTo(library, assetId, shelf.file('new/copy')))).toBe('ok');
    expect(await checkCopy(library, assetId, shelf.file('new/copy'))).toBe('completed');
  });

  // The last word is the state after the failed read: a damaged file is still there and stays
  // 'ready', while one that was not found becomes 'missing'.
  it.each<[string, (path: string) => void, string]>([
    ['content-corrupt', (path) => writeFileSync(path, readFileSync(path).fill(1, 70, 80)), 'ready'],
    ['content-missing', (path) => rmSync(path), 'missing'],
  ])('answers %s, and leaves no plaintext', async (reason, spoil, state) => {
    const asset = await shelf.add('a.bin', randomBytes(MIB + 1));
    spoil(shelf.contentOf(asset));
    expect(await told(copyContentTo(library, asset.assetId, shelf.file('copy')))).toBe(reason);
    expect([beside(), await digestOf(asset.assetId)]).toEqual([[], 'unreadable']);
    expect(library.files.contentState(asset.assetId)).toBe(state);
  });
});

it('sums the content files up once, then keeps the sum in step', async () => {
  const [a, b] = [await shelf.add('a.txt', 'a'), await shelf.add('b.txt', 'b')];
  const { files } = library;
  expect(await files.contentBytes()).toBe(2 * cipherSizeOf(1));
  await replaceContent(library, a.assetId, replacement('c.txt', Buffer.alloc(9000)));
  await deleteAsset(library, (await shelf.add('d.txt')).assetId);
  await renameAsset(library, b.assetId, 'other');
  const stat = vi.spyOn(windowsFiles, 'stat');
  // Two content files are left but only one stat is made, so a size known from before is used
  // again. The rename in between committed a record without counting its file twice.
  expect(await files.contentBytes()).toBe(cipherSizeOf(9000) + cipherSizeOf(1));
  expect(stat).toHaveBeenCalledOnce();

  rmSync(shelf.contentOf(b));
  expect(await files.contentPresence(b)).toBe('missing');
  // With a file known to be missing the sum fails rather than come out too small. Deleting the
  // asset makes it work again.
  await expect(files.contentBytes()).rejects.toMatchObject({ code: 'ENOENT' });
  await deleteAsset(library, b.assetId);
  expect(await files.contentBytes()).toBe(cipherSizeOf(9000));
});

it('tries every content key on the card, and keeps none loaded', async () => {
  await shelf.add('a.txt');
  const asset = await shelf.add('b.txt');
  const key = { keyId: 'f'.repeat(32), wrap: randomBytes(128).toString('base64url') };
  const record = { ...asset, content: { ...asset.content, key } };
  // The record now carries a key with random bytes for its wrap, which cannot be opened.
  await library.serial(() => library.commit({ table: 'assets', id: asset.assetId, record }));
  await shelf.ring.keys.clear();
  // One bad key does not end the check. openCount is read after verifyKeys has settled, so it
  // shows what the check left loaded.
  expect([await verifyKeys(library), shelf.ring.keys.openCount()]).toEqual([{ total: 2, failed: 1 }, 0]);
});

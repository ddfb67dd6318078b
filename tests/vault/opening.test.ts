/*
 * Checks what an opening makes of the files it finds: it creates a vault, reads an old one,
 * refuses a damaged one, mends the end of the journal, waits for a closing library and clears
 * leftovers. Each test gets a Shelf that is not yet opened, shapes its files or injects a fault in
 * the disk, the key service or the card, then opens it and looks at the catalog and the files.
 * Some helpers seal and open objects with the key from library.json, so tests can read or forge
 * what the library stores.
 */
import {
  appendFileSync,
  mkdirSync,
  readFileSync,
  rmSync,
  symlinkSync,
  truncateSync,
  writeFileSync,
} from 'node:fs';
import { basename, dirname, join } from 'node:path';
import { toWindows, windowsFiles } from '@corvel/windows-files';
import { afterAll, afterEach, beforeAll, beforeEach, describe, expect, it, vi } from 'vitest';
import { parseHeader } from '../../src/main/gm/object-format';
import { checkDelete, deleteAsset } from '../../src/main/vault/library/asset-edits';
import { readContent } from '../../src/main/vault/library/asset-reads';
import { VaultClosedError, VaultReadError } from '../../src/main/vault/library/errors';
import { createFolder } from '../../src/main/vault/library/folders';
import { MetaStore } from '../../src/main/vault/library/meta-store';
import { openLibrary } from '../../src/main/vault/library/open-library';
import { keyOf } from '../../src/main/vault/library/schema';
import { type Encryption, startEncryption } from '../crypto/encryption';
import { registerKey, storedObject } from '../crypto/stored-object';
import { barrier, filesIn, ioError, Shelf, sm3Of } from './shelf';

/**
 * Four bytes of length and a sealed object of 8256 bytes. records and the damage done below count
 * on this fixed size.
 */
const RECORD_BYTES = 8260;
/** A status of the card driver. */
const COMM_FAIL = 17;

let encryption: Encryption;
let shelf: Shelf;
beforeAll(async () => {
  encryption = await startEncryption();
});
afterAll(() => encryption.stop());
beforeEach(() => {
  shelf = new Shelf(encryption);
});
afterEach(async () => {
  vi.restoreAllMocks();
  await shelf.ring.keys.clear();
});

const folders = () => Array.from(shelf.library.catalog.folders.values(), ({ name }) => name);
const read = (name: string) => readFileSync(shelf.at(name));

async function withFolders(...names: string[]): Promise<void> {
  await shelf.open();
  for (const name of names) await createFolder(shelf.library, null, name);
}

function flipByte(name: string, at: number): void {
  const bytes = read(name);
  bytes[at] = bytes[at]! ^ 1;
  writeFileSync(shelf.at(name), bytes);
}

/** What seals and opens under the library's key. */
function store(): MetaStore {
  const { libKey, libraryId } = JSON.parse(read('library.json').toString());
  return new MetaStore(shelf.library.layout, shelf.ring, keyOf(libKey), libraryId);
}

async function sealSnapshot(meta: object): Promise<void> {
  // Sealed with the library's own key and context, so the snapshot decrypts and a refusal can only
  // come from what it says.
  const sealer = store();
  writeFileSync(shelf.at('meta.enc'), await sealer.encrypt(meta, `vault-meta|${sealer.libraryId}`));
}

function records(): Buffer[] {
  const journal = read('journal.enc');
  // Leaves out the four length bytes of each record. A part of a record at the end is dropped,
  // because Array.from cuts the fraction off the length.
  return Array.from({ length: journal.length / RECORD_BYTES }, (_none, n) =>
    journal.subarray(n * RECORD_BYTES + 4, (n + 1) * RECORD_BYTES),
  );
}

/** How many sealed objects an opening decrypts or writes. */
async function objectsOfOpening(): Promise<number> {
  const before = encryption.calls('QCRDGmSm3Init');
  await shelf.open();
  return encryption.calls('QCRDGmSm3Init') - before;
}

describe('a new vault', () => {
  it('has the preset labels, and files that say what they are', async () => {
    expect((await shelf.open()).isEmpty).toBe(true);
    expect(filesIn(shelf.root)).toEqual(['library.json', 'meta.enc']);
    const made = await createFolder(shelf.library, null, 'A');
    const sealer = store();
    const opened = async (object: Buffer, context: string) =>
      JSON.parse(`${await sealer.decrypt(object, context)}`);
    const meta = await opened(read('meta.enc'), `vault-meta|${sealer.libraryId}`);
    expect(meta).toMatchObject({ schemaVersion: 5, journalSeq: 1, tags: { 't-signed': { name: '已签字' } } });
    expect(Object.keys({ ...meta.categories, ...meta.tags })).toHaveLength(17);
    // The record tells which entry changed but not its new content. Its context ends in its number
    // in the journal, so it opens only at that place.
    expect(await opened(records()[0]!, `vault-journal|${sealer.libraryId}|1`)).toEqual({
      op: 'folder.changed',
      id: made.ok && made.folder.folderId,
      seq: 1,
      at: expect.stringMatching(/^\d{4}-.*\.\d{3}Z$/),
    });
  });

  it('leaves nothing when the service or the disk fails', async () => {
    // The first opening fails when it asks for a key, the second when the snapshot is put in
    // place. Neither may leave a file behind.
    encryption.server.fault({ path: '/keys', how: { status: 503 } });
    await expect(shelf.open()).rejects.toMatchObject({ name: 'GmKeyError' });
    vi.spyOn(windowsFiles, 'replaceFile').mockRejectedValueOnce(ioError('ENOSPC'));
    await expect(shelf.open()).rejects.toThrow('ENOSPC');
    expect(filesIn(shelf.root)).toEqual([]);
  });

  it('is begun again after a crash, but a mark that stayed costs no used vault', async () => {
    await shelf.open();
    rmSync(shelf.at('meta.enc'));
    // A mark without a snapshot is what a crash during creation leaves, and a new start is right
    // there. The second mark below stands beside a snapshot in use, where a new start would lose
    // folder A, so only the mark goes.
    writeFileSync(shelf.at('creating'), '');
    await withFolders('A');
    writeFileSync(shelf.at('creating'), '');
    await shelf.open();
    expect([folders(), filesIn(shelf.root).includes('creating')]).toEqual([['A'], false]);
  });

  it('is not made where the disk cannot tell whether there is one', async () => {
    await withFolders('A');
    const before = read('meta.enc');
    rmSync(shelf.at('library.json'));
    // A link to itself makes the look-up end in ELOOP, not ENOENT. Taking that for an absent file
    // could let a new vault be written over this one.
    symlinkSync('library.json', shelf.at('library.json'));
    await expect(shelf.open()).rejects.toMatchObject({ code: 'ELOOP' });
    expect(read('meta.enc')).toEqual(before);
  });
});

// The files are put together by hand and not by the library, so they hold the stored format fixed:
// paths, contexts, schema number and record length must stay readable as they stand here.
it('opens a vault that was made long ago, down to the content of its files', async () => {
  const keyId = 'a'.repeat(32);
  const key = registerKey(encryption.server, encryption.session.userId, keyId);
  const at = '2026-01-02T03:04:05.678Z';
  const head = { schemaVersion: 5, libraryId: 'lib-1' };
  const asset = (assetId: string, name: string, version: number, plain: string) => ({
    ...{ assetId, name, fileExtension: 'txt', fileKind: 'document', folderId: 'f-1', categoryId: 'c-1' },
    ...{ tagIds: ['t-1'], provenance: { kind: 'local-file', importedAt: at } },
    content: { version, size: plain.length, sm3: sm3Of(plain), key },
    ...{ thumbnail: { state: 'none', version: 1 }, lifecycle: 'active', createdByOp: `imp-of-${name}` },
    ...{ createdAt: at, updatedAt: at },
  });
  const meta = {
    ...{ ...head, journalSeq: 1 },
    folders: { 'f-1': { folderId: 'f-1', name: '合同', parentId: null, createdAt: at, updatedAt: at } },
    assets: { 'a-01': asset('a-01', 'new', 1, 'as imported'), 'a-02': asset('a-02', 'old', 2, 'replaced') },
    categories: { 'c-1': { id: 'c-1', name: '文档', createdAt: at } },
    tags: { 't-1': { id: 't-1', name: '已签字', createdAt: at } },
  };
  const record = { op: 'folder.changed', id: 'f-1', seq: 1, at };
  const sealed = (context: string, seq: number, plain: string) =>
    storedObject({ keyId, context, seq, plain });
  // The bytes 00002040 are 8256, highest byte first: the length of the sealed object behind them.
  // Version 1 of a content has the bare name a-01.c, while version 2 carries its number,
  // a-02.v2.c. Each content's context names the same id and version as its file.
  const files: Record<string, string | Uint8Array> = {
    'library.json': JSON.stringify({ format: 'cvl-vault', ...head, createdAt: at, libKey: key }),
    'meta.enc': sealed('vault-meta|lib-1', 3, JSON.stringify(meta)),
    'journal.enc': Buffer.concat([
      Buffer.from('00002040', 'hex'),
      sealed('vault-journal|lib-1|1', 2, JSON.stringify(record)),
    ]),
    'content/01/a-01.c': sealed('asset|a-01|1', 0, 'as imported'),
    'content/02/a-02.v2.c': sealed('asset|a-02|2', 0, 'replaced'),
  };
  for (const [name, bytes] of Object.entries(files)) {
    mkdirSync(dirname(shelf.at(name)), { recursive: true });
    writeFileSync(shelf.at(name), bytes);
  }

  const library = await shelf.open();
  expect(folders()).toEqual(['合同']);
  const contents = await Promise.all(['a-01', 'a-02'].map((id) => readContent(library, id, 100)));
  expect(contents.map((content) => content.ok && String(Buffer.from(content.bytes)))).toEqual([
    'as imported',
    'replaced',
  ]);
  // The files above hold no check, so this opening wrote it after reading the one record.
  const check = await store().decrypt(read('journal-check.enc'), 'vault-journal-check|lib-1');
  expect(JSON.parse(`${check}`)).toMatchObject({ bytes: RECORD_BYTES, records: 1 });
});

// Each row spoils one file and gives the reason and the exact message. The two forged snapshots
// decrypt and fail only on their schema or library id. The damaged record is the second of three,
// so it cannot pass for an unfinished end, which the journal would get over.
it.each<[string, () => unknown, string, string]>([
  [
    'no header',
    () => rmSync(shelf.at('library.json')),
    'missing',
    '库文件存在但 library.json 缺失（不新建覆盖）',
  ],
  ['no snapshot', () => rmSync(shelf.at('meta.enc')), 'missing', 'meta.enc 缺失'],
  ['half a header', () => truncateSync(shelf.at('library.json'), 30), 'schema', 'library.json 无法解析'],
  [
    'an older header',
    () => writeFileSync(shelf.at('library.json'), `${read('library.json')}`.replace(':5', ':4')),
    'schema',
    '不支持的库格式 cvl-vault v4',
  ],
  ['an older snapshot', () => sealSnapshot({ schemaVersion: 4 }), 'schema', 'meta schema 4 不受支持'],
  [
    'the snapshot of another',
    () => sealSnapshot({ schemaVersion: 5, libraryId: 'lib-other' }),
    'schema',
    'meta schema 5 不受支持',
  ],
  ['a damaged snapshot', () => flipByte('meta.enc', 100), 'decrypt', 'meta.enc 无法解密'],
  [
    'a damaged record',
    () => flipByte('journal.enc', RECORD_BYTES + 100),
    'decrypt',
    'journal 第 2 条无法解密',
  ],
])('stays shut with %s, and writes nothing', async (_what, spoil, reason, message) => {
  await withFolders('A', 'B', 'C');
  // Also where an earlier opening found the journal sound.
  await shelf.open();
  await spoil();
  // Names together with full contents, so a failed opening that rewrites, adds or removes a file
  // is caught.
  const files = () => filesIn(shelf.root).map((name) => `${name} ${read(name).toString('hex')}`);
  const before = files();
  await expect(shelf.open()).rejects.toMatchObject({ name: 'VaultReadError', reason, message });
  expect(files()).toEqual(before);
});

it.each([1, 2])('does not call the vault unreadable when the card fails at object %i', async (call) => {
  await withFolders('A');
  // Object 1 is the snapshot, object 2 the journal's record. A card that does not answer says
  // nothing about the data, so a VaultReadError would call a sound vault damaged.
  encryption.program.card.fault({ fn: 'QCRDGmSm3Init', call, how: COMM_FAIL });
  const failure = await shelf.open().catch((error) => error);
  expect([failure instanceof Error, failure instanceof VaultReadError]).toEqual([true, false]);
});

describe('the journal', () => {
  const append = (bytes: Uint8Array) => appendFileSync(shelf.at('journal.enc'), bytes);
  // The number is the count of records at the end. What follows A's record and does not open is
  // dropped, and B's record takes its place: 2. If A's own record is lost, the journal starts
  // again with B: 1. A copy of record 1 put second does not open there, as its context names place
  // 1. Folder A stays throughout because the snapshot holds it.
  it.each<[string, () => void, number]>([
    ['three stray bytes', () => append(Buffer.from([1, 2, 3])), 2],
    ['part of a record', () => append(read('journal.enc').subarray(0, 5000)), 2],
    ['a length with nothing in it', () => append(Buffer.alloc(3 * RECORD_BYTES)), 2],
    ['a record of another place', () => append(read('journal.enc')), 2],
    ['its end cut off', () => truncateSync(shelf.at('journal.enc'), 100), 1],
    ['no file', () => rmSync(shelf.at('journal.enc')), 1],
  ])('goes on after %s', async (_what, spoil, count) => {
    await withFolders('A');
    await shelf.library.close();
    spoil();
    await withFolders('B');
    await shelf.open();
    expect([folders(), read('journal.enc').length]).toEqual([['A', 'B'], count * RECORD_BYTES]);
  });

  it('begins again when it is removed under the open vault, even if the power fails just then', async () => {
    await withFolders('A', 'B');
    rmSync(shelf.at('journal.enc'));
    // The journal has to be made again for C, and the failure comes at that point, so C must not
    // count. The zeros appended below act as a record that got its space but not its data.
    vi.spyOn(windowsFiles, 'open').mockRejectedValueOnce(ioError('EIO'));
    await expect(createFolder(shelf.library, null, 'C')).rejects.toThrow('EIO');
    append(Buffer.alloc(RECORD_BYTES));
    await withFolders('D');
    await shelf.open();
    expect(folders()).toEqual(['A', 'B', 'D']);
  });

  it('has each record decrypted once, and all again only when its check is of no use', async () => {
    await withFolders('A', 'B', 'C', 'D');
    // The snapshot, the check as read, the records, the check as written.
    expect(await objectsOfOpening()).toBe(1 + 0 + 4 + 1);
    // With no new record the check is read and not written again.
    expect(await objectsOfOpening()).toBe(1 + 1 + 0 + 0);
    await createFolder(shelf.library, null, 'E');
    expect(await objectsOfOpening()).toBe(1 + 1 + 1 + 1);
    // A damaged check costs time, not the vault: all five records are decrypted again and a new
    // check is written.
    flipByte('journal-check.enc', 100);
    expect(await objectsOfOpening()).toBe(1 + 1 + 5 + 1);
  });

  it('never seals under a number that an object on the disk has', async () => {
    // The tweak base is the object's number times 2 ** 20, so two objects sealed under one number
    // and key would share tweaks.
    const numberOf = (object: Buffer) => parseHeader(object).tweakBase / 2 ** 20;
    await withFolders('A');
    vi.spyOn(windowsFiles, 'replaceFile').mockRejectedValueOnce(ioError('EIO'));
    await expect(createFolder(shelf.library, null, 'lost')).rejects.toThrow('EIO');
    await shelf.open();
    await withFolders('B');
    const objects = [...records(), read('meta.enc'), read('journal-check.enc')];
    // Folder A took 2 for its record and 3 for the snapshot. The lost change left record 4 but no
    // snapshot, so the next opening has to count on from the journal: its check gets 5, then B's
    // record 6 and the snapshot 7. Going by the snapshot's 3 alone would use 4 again.
    expect(objects.map(numberOf)).toEqual([2, 4, 6, 7, 5]);
  });
});

describe('closing', () => {
  it('lets the commit that has begun end whole, no other begin, and the next opening wait', async () => {
    await withFolders('A');
    const { library } = shelf;
    const asset = await shelf.add('kept.txt');
    const saving = barrier();
    const { replaceFile } = windowsFiles;
    // Holds the first commit just before its snapshot is put in place. The spy comes after the
    // asset is added, since that commit calls replaceFile too and would use it up.
    vi.spyOn(windowsFiles, 'replaceFile').mockImplementationOnce(async (...args) => {
      await saving.pass();
      return replaceFile(...args);
    });
    const changes = Promise.allSettled([
      createFolder(library, null, 'begun'),
      createFolder(library, null, 'waiting'),
      deleteAsset(library, asset.assetId),
    ]);
    await saving.reached;
    // Not awaited, because the commit under way is held until saving.open. The opening on the next
    // line also starts before that, and would miss 'begun' if it read the disk at once.
    void library.close();
    const next = openLibrary(toWindows(shelf.root), shelf.ring);
    saving.open();
    const refused = { reason: expect.any(VaultClosedError) };
    expect(await changes).toMatchObject([{ value: { ok: true } }, refused, refused]);
    shelf.library = await next;
    expect([folders(), shelf.library.asset(asset.assetId)]).toEqual([['A', 'begun'], asset]);
  });

  it('leaves the second commit of a deletion to the next opening', async () => {
    const library = await shelf.open();
    const [gone, kept] = [await shelf.add('gone.txt'), await shelf.add('kept.txt')];
    // A deletion commits twice: first a mark, then, once the files are gone, the removal of the
    // record. Closing the library in between makes the second commit fail, so the asset stays
    // 'pending' and the next opening removes both file and record.
    vi.spyOn(library.files, 'removeAll').mockImplementationOnce(async () => void library.close());
    expect(await deleteAsset(library, gone.assetId)).toEqual({ ok: false, reason: 'io-failed' });
    expect(checkDelete(library, gone.assetId)).toBe('pending');
    expect([...(await shelf.open()).catalog.assets.values()]).toEqual([kept]);
    expect(filesIn(shelf.at('content')).map((path) => basename(path))).toEqual([`${kept.assetId}.c`]);
  });

  it('makes one vault of two openings at once', async () => {
    const open = () => openLibrary(toWindows(shelf.root), shelf.ring);
    // Making a vault registers one key, so requests to this path count the vaults made.
    const registered = () => encryption.server.log().filter(({ path }) => path.endsWith('/keys')).length;
    const before = registered();
    await Promise.all([open(), open()]);
    expect(registered() - before).toBe(1);
  });
});

describe('the clean-up', () => {
  it('takes leftovers away, keeps what jobs or nobody own, and marks what is missing', async () => {
    await shelf.open();
    const [sound, lost] = [await shelf.add('sound.txt'), await shelf.add('lost.txt')];
    rmSync(shelf.contentOf(lost));
    const shard = dirname(shelf.contentOf(sound));
    mkdirSync(shelf.at('partial'));
    // A paused import can go on from its partial file, and content that no record names cannot be
    // told to be worthless, so both stay.
    const kept = [shelf.at('partial/imp-paused.c'), join(shard, 'a-unknown.c')];
    // The v2 file is surplus because the record names version 1, whose file is there.
    const gone = [
      shelf.at('staging/x.c'),
      shelf.at('.w-0123456789ab.tmp'),
      join(shard, `${sound.assetId}.v2.c`),
    ];
    for (const path of [...kept, ...gone]) writeFileSync(path, '');

    const { files } = await shelf.open();
    const left = filesIn(shelf.root).map((name) => shelf.at(name));
    expect([...kept, ...gone].filter((path) => left.includes(path))).toEqual(kept);
    expect([files.contentState(sound.assetId), files.contentState(lost.assetId)]).toEqual([
      'ready',
      'missing',
    ]);
  });

  it('waits for the next opening with what cannot be deleted; only the card fails this one', async () => {
    await shelf.open();
    const { assetId } = await shelf.add('held.txt');
    writeFileSync(shelf.at('staging/held.c'), '');
    // With both ways of deleting blocked the deletion cannot get past its mark. The opening that
    // meets this still succeeds and leaves the rest for later.
    vi.spyOn(windowsFiles, 'unlink').mockRejectedValue(ioError('EBUSY'));
    vi.spyOn(windowsFiles, 'remove').mockRejectedValue(ioError('EBUSY'));
    await deleteAsset(shelf.library, assetId);
    expect(checkDelete(await shelf.open(), assetId)).toBe('pending');
    vi.restoreAllMocks();
    // After the snapshot and the journal's check.
    encryption.program.card.fault({ fn: 'QCRDGmSm3Init', call: 3, how: COMM_FAIL });
    // The third object belongs to the commit that ends the pending deletion. A card failure there
    // fails the whole opening, and the one after it finishes the work.
    await expect(shelf.open()).rejects.toMatchObject({ name: 'CardAdapterError' });
    expect([checkDelete(await shelf.open(), assetId), shelf.workFiles()]).toEqual(['deleted', []]);
  });
});

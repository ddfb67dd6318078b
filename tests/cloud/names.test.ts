/*
 * Checks how the cloud space seals, lists, compares and renews its names, by asking one shared
 * cloud and then looking into the simulated server's tree, keys and cards. The tests run in order
 * on that cloud: the first needs an account without a name key, the second makes that key and a
 * top folder that a later test looks for. Most others work in a new folder, so that their names
 * don't meet. Faults are set just before the request they are meant for, and a test that ends the
 * card's verification verifies anew before it finishes.
 */
import { sm3 } from '@corvel/gm-crypto';
import { afterAll, beforeAll, expect, it, vi } from 'vitest';
import { CloudNames } from '../../src/main/cloud/cloud-names';
import { parseHeader } from '../../src/main/gm/object-format';
import { registerKey, storedObject } from '../crypto/stored-object';
import { WAIT } from './cloud-user';
import { type Cloud, startCloud } from './start-cloud';

let cloud: Cloud;
beforeAll(async () => {
  cloud = await startCloud();
});
afterAll(() => cloud.stop());

const DONE = { state: 'done' };
const failed = (reason: string) => ({ state: 'failed', reason });
/**
 * The number of card calls so far; comparing it before and after shows whether a listing went to
 * the card.
 */
const cardCalls = () => cloud.encryption.calls('QCRDGmXtsUnits');

// Must stay the first test: the name key is null only until the first name is made.
it('has provisioned the new account, and makes no key for an empty listing', async () => {
  expect(await cloud.ask('cloud.status')).toEqual({
    kind: 'ready',
    quota: { totalBytes: 1e10, usedBytes: 0, reservedBytes: 0, availableBytes: 1e10, maxFileBytes: 2e9 },
  });
  expect(await cloud.items()).toEqual([]);
  expect(cloud.server.world.cloud.tree.space(cloud.userId).nameKeyId).toBeNull();
  // An account without keys has nothing to recover. The same check gives 'incomplete' and 'ok' in
  // the test of the replacement card.
  expect(await cloud.cloud.dataArea.verifyRecovery('')).toBe('none');
});

it('makes one name key for two first names', async () => {
  const keys = cloud.watchRequests('POST', /\/keys$/);
  const create = (name: string) => cloud.ask('cloud.createFolder', { parentId: null, name });
  // Both requests start while there is no name key. If each made its own, two POSTs would be seen
  // instead of one. The folder 甲 stays for a later test.
  expect(await Promise.all([create('乙'), create('甲')])).toEqual([DONE, DONE]);
  expect(keys()).toHaveLength(1);
});

it('lists folders first and by name, and shows the server no name', async () => {
  const { id } = await cloud.newFolder();
  await cloud.stored(10, 'a.txt', id);
  // One name has spaces around it, which the listing must not show, and the last is an e followed
  // by a combining accent, two code points.
  for (const name of ['照片', ' 合同 ', 'e\u0301'])
    await cloud.ask('cloud.createFolder', { parentId: id, name });
  await cloud.verifyAnew();
  const listed = (await cloud.items(id)).map(({ name, size }) => [name, size]);
  // By code point the accented letter would precede the Chinese names, but it comes after them.
  // a.txt is last because files follow folders, whatever their names; a folder's size is null.
  expect(listed).toEqual([
    ['合同', null],
    ['照片', null],
    ['é', null],
    ['a.txt', 10],
  ]);
  for (const { nameCipher } of cloud.server.world.cloud.tree.list(cloud.userId, id)) {
    expect(Buffer.from(nameCipher, 'base64url').includes('合同')).toBe(false);
  }

  // The names were opened by the listing above and are kept, so a second listing of the same
  // folder must not use the card.
  const before = cardCalls();
  await cloud.items(id);
  expect(cardCalls()).toBe(before);
});

it('reads a name that was sealed long ago, and finds its tag again', async () => {
  const { keyId } = registerKey(cloud.server, cloud.userId, 'a'.repeat(32));
  // Only the name key's id matters here: with one already set, the names must be read with that
  // key and no new one is made.
  const quota = { ok: true, value: { nameKeyId: keyId } } as never;
  const names = new CloudNames(cloud.encryption.ring, { quota: async () => quota, setNameKey: vi.fn() });
  const name = storedObject({ keyId, context: 'cloud-name', seq: 7, plain: '合同 A.pdf' });
  expect(await names.openNames([name.toString('base64url')])).toEqual(['合同 A.pdf']);
  // The tag is sealed from the lower-case name but looked up with a capital A, so both spellings
  // give one tag. It is the SM3 hash of a sealed object, so sealing it must give the same bytes
  // each time. The sequence number, 8,589,934,590, doesn't fit in 32 bits.
  const tag = storedObject({ keyId, context: 'cloud-name-tag', seq: 2 ** 33 - 2, plain: '合同 a.pdf' });
  expect(await names.tagOf('合同 A.pdf')).toBe(Buffer.from(sm3(tag)).toString('hex'));
});

it('gives each name tweaks of its own, the same name too', async () => {
  // Two folders are needed, since one folder can't hold the same name twice.
  const folders = [await cloud.newFolder(), await cloud.newFolder()];
  const { tree } = cloud.server.world.cloud;
  const tweaks = new Set<number>();
  for (const { id } of folders) {
    await cloud.newFolder('same', id);
    for (const { nameCipher } of tree.list(cloud.userId, id))
      tweaks.add(parseHeader(Buffer.from(nameCipher, 'base64url')).tweakBase);
  }
  // A set drops duplicates, so a size of 1 would mean that both names were sealed with the same
  // tweaks.
  expect(tweaks.size).toBe(2);
});

it('retrieves a file that was stored long ago', async () => {
  const { id: parentId } = await cloud.newFolder();
  const { keyId } = registerKey(cloud.server, cloud.userId, 'b'.repeat(32));
  const object = storedObject({ keyId, context: `cloud-file|${keyId}`, seq: 0, plain: 'all to the cat' });
  const { parts, tree } = cloud.server.world.cloud;
  // The sealed bytes are put on the server as part 1 of an upload, and the node's content refers
  // to them by that upload's id. The plain size, 14, is the length of the text.
  await parts.keep('old-upload', 1, object);
  const content = { uploadId: 'old-upload', keyId, plainSize: 14, cipherSize: object.length };
  const place = { userId: cloud.userId, parentId, nameCipher: 'AAAA', nameKey: '0'.repeat(64) };
  const { nodeId } = tree.add(place, content);
  await cloud.items(parentId);
  expect(String(await cloud.retrieved(nodeId))).toBe('all to the cat');
});

it('keeps names unique whatever their letter case, and changes only the revision that was seen', async () => {
  const { id: parentId } = await cloud.newFolder();
  const { id, rev, updatedAt } = await cloud.newFolder('Plan', parentId);
  await cloud.newFolder('Other', parentId);
  // The caller passes the revision, so that the steps below can rename with the current one and
  // later with one that is out of date.
  const rename = (name: string, at: number) =>
    cloud.ask('cloud.rename', { id, rev: at, name, kind: 'folder' });

  expect(await cloud.ask('cloud.createFolder', { parentId, name: 'PLAN' })).toEqual(failed('name-taken'));
  // Differs from the sibling Other only in its first letter's case, which is enough to count as
  // taken.
  expect(await rename('other', rev)).toEqual(failed('name-taken'));
  expect(await rename('a/b', rev)).toEqual(failed('name-invalid'));
  // Changing only the case of its own name is allowed: a folder doesn't collide with itself.
  expect(await rename('PLAN', rev)).toEqual(DONE);
  // The rename raises the revision by one and leaves the time of change alone. From here on `rev`
  // is out of date, so the next rename and removal are stale.
  expect(await cloud.item('PLAN', parentId)).toMatchObject({ id, rev: rev + 1, updatedAt });
  expect(await rename('Late', rev)).toEqual(failed('stale'));
  expect(await cloud.ask('cloud.remove', { id, rev })).toEqual(failed('stale'));
  // Other still lies in the parent folder, so it can't be removed.
  expect(await cloud.ask('cloud.remove', { id: parentId, rev: 1 })).toEqual(failed('folder-not-empty'));
  expect(await cloud.ask('cloud.remove', { id, rev: rev + 1 })).toEqual(DONE);
  expect(await cloud.ask('cloud.list', { parentId: id })).toEqual({ ok: false, reason: 'not-found' });
});

// The last column is how many folders exist afterwards. With the answer cut off, the server has
// made the folder but the client can't know it, so the result is 'unknown', not 'failed'.
it.each([
  ['cut-after', { state: 'unknown' }, 1],
  [{ status: 503 }, failed('offline'), 0],
  [{ status: 404 }, failed('failed'), 0],
] as const)('a new folder whose request meets %j is %j', async (how, result, made) => {
  const { id: parentId } = await cloud.newFolder();
  // Set after the parent folder exists, so that making the parent can't use up the fault.
  cloud.server.fault({ path: '/cloud/folders', how });
  expect(await cloud.ask('cloud.createFolder', { parentId, name: 'new' })).toEqual(result);
  expect(await cloud.items(parentId)).toHaveLength(made);
});

// An unavailable server makes the whole status offline, while a quota that merely fails leaves the
// space usable, with null in place of the numbers.
it.each([
  [{ status: 503 }, { kind: 'offline' }],
  [{ status: 500 }, { kind: 'ready', quota: null }],
])('a quota that meets %j gives the status %j', async (how, status) => {
  cloud.server.fault({ path: '/cloud/quota', how });
  expect(await cloud.ask('cloud.status')).toEqual(status);
});

it.each([
  ['/cloud/quota', { status: 503 }, 'offline'],
  ['/cloud/quota', { status: 404 }, 'failed'],
  ['/keys/*/wrap', { status: 404 }, 'failed'],
  ['/keys/*/wrap', 'cut-before', 'failed'],
] as const)('refuses a listing when %s meets %j, and shows no empty space', async (path, how, reason) => {
  // Verifying anew makes the client ask for the quota and unwrap its key again; otherwise the
  // faulted request might not be sent at all.
  await cloud.verifyAnew();
  cloud.server.fault({ path, how });
  expect(await cloud.ask('cloud.list', { parentId: null })).toEqual({ ok: false, reason });
  // The fault hit one request only, so the next listing works and shows the folder made by the
  // second test.
  expect(await cloud.item('甲')).toBeDefined();
});

it('refuses a listing during which the card fails or its verification ends', async () => {
  await cloud.verifyAnew();
  // The fault waits for the second call, so the listing has already had one good answer from the
  // card when it fails.
  cloud.encryption.program.card.fault({ fn: 'QCRDGmXtsUnits', call: 2, how: 1 });
  expect(await cloud.ask('cloud.list', { parentId: null })).toEqual({ ok: false, reason: 'not-ready' });

  await cloud.items();
  // Not awaited yet: the verification must end while the listing is still under way.
  const listing = cloud.ask('cloud.list', { parentId: null });
  cloud.verify(null);
  expect(await listing).toEqual({ ok: false, reason: 'not-ready' });
  expect(await cloud.ask('cloud.status')).toEqual({ kind: 'no-card' });
  await cloud.verifyAnew();
});

it('reads the same names and files with a replacement card, once the keys are wrapped for it', async () => {
  const { program, watched, giveCard } = cloud.encryption;
  const file = await cloud.stored(5000, '遗嘱.pdf');
  const names = (await cloud.items()).map(({ name }) => name);
  // The refused part leaves an unfinished upload with one encrypted copy on disk, which the end of
  // this test follows.
  cloud.server.fault({ path: '/cloud/uploads/*/parts/*', how: { status: 400 } });
  await cloud.tasks.wait(await cloud.startUpload(cloud.newFile(10).path, 'unfinished.pdf'));
  const copies = cloud.temporaries();
  expect(copies).toHaveLength(1);
  // Read before the swap, because the server's record of the old card is looked up by this serial
  // further down.
  const replaced = program.card.identity().serial;
  const check = () => cloud.cloud.dataArea.verifyRecovery('');

  cloud.verify(null);
  program.card.pull();
  // Each card event is awaited before the next step. Without this, the wait for 'inserted' could
  // be met by an event from before the card was pulled.
  await vi.waitUntil(() => watched.events.at(-1)?.type === 'removed', WAIT);
  program.card.swap();
  await vi.waitUntil(() => watched.events.at(-1)?.type === 'inserted', WAIT);
  giveCard();
  await cloud.verifyAnew();
  // The new card can't open the keys yet, so every entry is still listed, but with null for its
  // name.
  expect((await cloud.items()).map(({ name }) => name)).toEqual(names.map(() => null));
  expect(await check()).toBe('incomplete');

  const { keys } = cloud.server.world;
  // Wrapping the waiting keys for the new card is all that changes between 'incomplete' and 'ok';
  // names and content are then readable as before.
  for (const keyId of keys.awaitingWrap(cloud.userId)) keys.wrapAgain(keyId, cloud.userId);
  expect(await check()).toBe('ok');
  expect((await cloud.items()).map(({ name }) => name)).toEqual(names);
  expect((await cloud.retrieved(file.id)).equals(file.bytes)).toBe(true);

  // The upload that the former card had begun can go on for as long as that card may come back.
  expect(cloud.temporaries()).toEqual(copies);
  const { cards } = cloud.server.world;
  const predecessorId = cards.bySerial(replaced)!.cardId;
  // Now the server names the old card as the predecessor of the one in service. The client's first
  // question about it is cut, and not knowing must keep the copies; only the second verification,
  // which gets an answer, lets them go.
  cards.update(cards.inService(cloud.userId)!.cardId, { predecessorId });
  cloud.server.fault({ path: '/data-recovery/predecessors', how: 'cut-before' });
  await cloud.verifyAnew();
  expect(cloud.temporaries()).toEqual(copies);
  await cloud.verifyAnew();
  await vi.waitFor(() => expect(cloud.temporaries()).toEqual([]), WAIT);
});

it('lists a damaged name as none, beside the sound ones', async () => {
  const { id: parentId } = await cloud.newFolder();
  await cloud.newFolder('sound', parentId);
  const damaged = { userId: cloud.userId, parentId, nameCipher: 'AAAA', nameKey: '0'.repeat(64) };
  cloud.server.world.cloud.tree.add(damaged);
  // The damaged entry gives null and doesn't spoil the listing; here it stands before the sound
  // one.
  expect((await cloud.items(parentId)).map(({ name }) => name)).toEqual([null, 'sound']);
});

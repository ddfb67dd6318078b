/*
 * Tests the task list that is kept on disk, sealed under a key that depends on the card and the
 * server: first through the store alone, then through the task center that `createTasks` wires up.
 * The tests share one card, service and base folder, and folder names keep their files apart. The
 * server is shared too, so a test that stops it has to start it again before the next one runs.
 * Most tests save a list, disturb one thing, and open the folder anew to see what a later start of
 * the client would find.
 */
import { EventBridge } from '@corvel/shell-host';
import { windowsFiles, windowsPath } from '@corvel/windows-files';
import { afterAll, beforeAll, expect, it, vi } from 'vitest';
import type { TaskKind } from '#shared/tasks';
import { cardFolder } from '../../src/main/card-scope';
import { LocalSealer } from '../../src/main/gm/local-sealer';
import { verifiedCardKeys } from '../../src/main/gm/verified-card-keys';
import { executorOf } from '../../src/main/task/task-executor';
import type { TaskRecord } from '../../src/main/task/task-record';
import { openTaskStore, taskStorePath } from '../../src/main/task/task-store';
import { createTasks } from '../../src/main/task/wiring';
import { type Encryption, startEncryption } from '../crypto/encryption';

let encryption: Encryption;
beforeAll(async () => {
  encryption = await startEncryption();
});
afterAll(() => encryption.stop());

/**
 * One name is outside ASCII, so the comparisons also cover how text is encoded on its way through
 * JSON and sealing.
 */
const RECORDS = ['合同.pdf', 'plan'].map((name) => Object.freeze({ id: name, name }) as TaskRecord);

/**
 * Asks for another keyring at each opening, as a new start would. The folder's name is also passed
 * as an argument of its own, and `sealerOf` has to pass the same one to open what the store
 * sealed.
 */
const open = (folder: string, accountId = 'user') =>
  openTaskStore(encryption.path(folder), encryption.keyrings.create(), folder, accountId);
const loaded = async (folder: string, accountId?: string) => (await open(folder, accountId)).load();
/** The folders of that name that were set aside. */
const asideOf = async (folder: string) =>
  (await windowsFiles.readdir(encryption.path(''))).filter((name) => name.startsWith(`${folder}.`));
/**
 * Goes round the store to the sealed bytes, to look at what was written or to seal content that
 * the store itself wouldn't write.
 */
const sealerOf = (folder: string) =>
  LocalSealer.open(encryption.path(folder), encryption.ring.card, encryption.ring.keys, folder);

// An absent list can be told without the server, but the first save fails without it. The same
// store object has to recover from that: it isn't opened again before the three saves below.
it('needs no server before the first save, tries again with each, and opens for its own account alone', async () => {
  await encryption.server.stop();
  const store = await open('fresh');
  expect(await store.load()).toEqual([]);
  await expect(store.save([])).rejects.toThrow();
  await encryption.server.start();
  // Each save replaces the whole list: none, then one record, then two. The plain text below holds
  // just the last state.
  for (const records of [[], RECORDS.slice(1), RECORDS]) await store.save(records);

  const folder = encryption.path('fresh');
  expect((await windowsFiles.readdir(folder)).sort()).toEqual([
    'local-key.json',
    'local-key.seq',
    'tasks.enc',
  ]);
  // The text passed along ends with the account's id, here the default of `open`, and must match
  // the one used for sealing.
  const plain = await (await sealerOf('fresh')).open(
    await windowsFiles.readFile(taskStorePath(folder)),
    'tasks|v1|user',
  );
  expect(Buffer.from(plain).toString()).toBe(JSON.stringify({ format: 1, records: RECORDS }));
  expect(await loaded('fresh')).toEqual(RECORDS);
  // For another account the list counts as absent: loading gives an empty list and no error.
  expect(await loaded('fresh', 'somebody else')).toEqual([]);
});

// The content is sealed correctly, so decryption succeeds and the refusal comes from the check of
// the content: another format number, records that are no array, and no object at all. Unlike a
// damaged file, such a list makes `load` fail and doesn't give way to an empty one.
it.each(['{"format":2,"records":[]}', '{"format":1,"records":{}}', 'null'])('refuses %s', async (content) => {
  const sealed = await (await sealerOf('other')).seal(Buffer.from(content), 'tasks|v1|user');
  await windowsFiles.writeFile(taskStorePath(encryption.path('other')), sealed);
  await expect(loaded('other')).rejects.toThrow('tasks.enc invalid');
});

it('takes a list that it can’t look for as no absent one', async () => {
  await (await open('hidden')).save(RECORDS);
  // Just the next `stat` fails; later ones reach the real file system again. If the error passed
  // for "no such file", the store would begin empty and its next save would replace the list.
  vi.spyOn(windowsFiles, 'stat').mockRejectedValueOnce(
    Object.assign(new Error('no access'), { code: 'EACCES' }),
  );
  await expect(open('hidden')).rejects.toMatchObject({ code: 'EACCES' });
  expect(await loaded('hidden')).toEqual(RECORDS);
});

it('sets a list aside whose key is lost for good, and not while the server can’t say so', async () => {
  await (await open('lost')).save(RECORDS);
  // Still a readable key file, but with a made-up id and wrapped key, so it takes the server to
  // say that the key is lost.
  const lostKey = JSON.stringify({ keyId: 'f'.repeat(32), wrap: Buffer.alloc(128, 1).toString('base64url') });
  await windowsFiles.writeFile(windowsPath.join(encryption.path('lost'), 'local-key.json'), lostKey);
  await encryption.server.stop();
  // An unreachable server proves nothing about the key. The opening fails and the folder stays
  // where it is.
  await expect(open('lost')).rejects.toThrow();
  await encryption.server.start();

  expect(await loaded('lost')).toEqual([]);
  const aside = await asideOf('lost');
  // Exactly one folder: the failed opening above has set nothing aside.
  expect(aside).toEqual([expect.stringMatching(/^lost\.unreadable-\d{13}$/)]);
  expect(await windowsFiles.exists(taskStorePath(encryption.path(aside[0]!)))).toBe(true);
});

// `with` throws when there is no byte 5000, so a file that became shorter would fail the test and
// not slip through unchanged. The third case spoils the key file and leaves the list itself whole.
it.each([
  ['tasks.enc', 'has one bit flipped', (bytes: Buffer) => bytes.with(5000, bytes[5000]! ^ 1)],
  ['tasks.enc', 'is cut short', (bytes: Buffer) => bytes.subarray(0, 100)],
  ['local-key.json', 'is damaged', (bytes: Buffer) => bytes.subarray(1)],
])('begins a new list when %s %s, and keeps the old files', async (name, _how, damage) => {
  const folder = `${name} ${_how}`;
  await (await open(folder)).save(RECORDS);
  const path = windowsPath.join(encryption.path(folder), name);
  const damaged = damage(Buffer.from(await windowsFiles.readFile(path)));
  await windowsFiles.writeFile(path, damaged);

  const store = await open(folder);
  expect(await store.load()).toEqual([]);
  await store.save(RECORDS.slice(1));
  expect(await loaded(folder)).toEqual(RECORDS.slice(1));
  const [aside] = await asideOf(folder);
  // The folder set aside must hold the damaged file byte for byte, even after the new list was
  // saved under the old name.
  const kept = await windowsFiles.readFile(windowsPath.join(encryption.path(aside!), name));
  expect(Buffer.from(kept).equals(damaged)).toBe(true);
});

it('gives up no list for one reading that went wrong', async () => {
  await (await open('garbled')).save(RECORDS);
  // The first decryption yields 4096 zero bytes, later ones are real. The records can come back
  // only if the store reads again before it judges the list unreadable.
  const decrypt = vi.spyOn(encryption.ring.card, 'xtsUnits').mockResolvedValueOnce(new Uint8Array(4096));
  expect([await loaded('garbled'), await asideOf('garbled')]).toEqual([RECORDS, []]);
  decrypt.mockRestore();
});

/** The client's task center with its list read, for a user who can sign out. */
async function signedIn(installation: string) {
  // An object, so that a test can sign the user out later by setting `id` to null; `userId` reads
  // it anew at each call.
  const user = { id: 'user' as string | null };
  const ring = encryption.keyrings.create();
  const refreshSpace = vi.fn();
  const { service, sync } = createTasks(
    { events: new EventBridge(() => undefined), env: { installDir: encryption.path(installation) } },
    {
      keyrings: { ofVerifiedCard: (deps) => verifiedCardKeys(() => ring, deps) },
      userId: () => user.id,
      verifiedSerial: () => 'serial',
      refreshSpace,
    },
  );
  // The center learns of the user here. Its list is read afterwards, hence the wait for "ready".
  sync();
  await expect.poll(() => service.snapshot().kind).toBe('ready');
  // Runs a job that succeeds at once. It waits for the job, not for the list's write, so a test
  // that goes on to touch the files has to await `writesEnded` as well.
  const complete = async (kind: TaskKind) => {
    service.register(executorOf(kind, { run: async () => ({ kind: 'completed' }) }));
    await service.wait((await service.submit({ kind, name: '', intent: {} }))!);
  };
  return { service, sync, user, ring, refreshSpace, complete };
}

it('tells that jobs may be missing when their list was set aside, and takes new ones', async () => {
  const before = await signedIn('set-aside');
  await before.complete('vault-preview');
  await before.service.writesEnded();
  // The list lies in a folder for the card, so the serial must be the one that `signedIn` reports.
  const path = taskStorePath(cardFolder(encryption.path('set-aside'), 'tasks', 'serial'));
  await windowsFiles.writeFile(path, 'damaged');

  const { service, complete } = await signedIn('set-aside');
  expect(service.snapshot()).toMatchObject({ partial: true, tasks: [] });
  await complete('vault-preview');
  await service.writesEnded();
  // The mark lasts as long as the center that set the list aside. The next one reads a whole list
  // with the one new job, and says so.
  expect((await signedIn('set-aside')).service.snapshot()).toMatchObject({ partial: false, tasks: [{}] });
});

it('has the drive’s status read once for each finished job that wrote to it', async () => {
  const { service, sync, refreshSpace, complete } = await signedIn('writers');
  const refreshes: number[] = [];
  for (const kind of ['vault-import', 'vault-work-copy', 'vault-export', 'space-grow'] as const) {
    await complete(kind);
    sync();
    refreshes.push(refreshSpace.mock.calls.length);
  }
  await service.writesEnded();
  // The counts add up over the jobs: the import adds none, the work copy one, the export none, and
  // growing the space one.
  expect(refreshes).toEqual([0, 1, 1, 2]);
});

it('takes the list’s key off the card only after its last write', async () => {
  const { service, sync, user, ring, complete } = await signedIn('signing-out');
  const clear = vi.spyOn(ring.keys, 'clear');
  await complete('vault-preview');
  user.id = null;
  sync();
  // Nothing is awaited since the job completed, so its write is still under way. The list is
  // closed to the user at once, while the key stays until the write is through.
  expect([service.snapshot().kind, service.isWriting(), clear.mock.calls]).toEqual(['restricted', true, []]);
  await expect.poll(() => clear.mock.calls.length).toBe(1);
});

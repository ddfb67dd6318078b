/*
 * Drives a vault through a VaultDesk and compares its answers, its jobs and the files that it
 * leaves. The encryption is started once and shared, while desk and vault are made anew and opened
 * before each test. A test sets the desk's drive, free space, chosen path or card access, or makes
 * a Windows file call fail, often at an exact byte count of a running job. Then it resumes or
 * checks that job. The tests share module variables and must run one after the other.
 */
import { randomBytes } from 'node:crypto';
import {
  readdirSync,
  readFileSync,
  renameSync,
  rmSync,
  symlinkSync,
  truncateSync,
  utimesSync,
  writeFileSync,
} from 'node:fs';
import { join } from 'node:path';
import { setTimeout as pause } from 'node:timers/promises';
import { mapDrive, toNative, unmapDrive, windowsFiles } from '@corvel/windows-files';
import { afterAll, afterEach, beforeAll, beforeEach, describe, expect, it, vi } from 'vitest';
import { MIB } from '#shared/storage-sizes';
import type { TaskAction } from '#shared/tasks';
import { TEMP_OPEN_DIR } from '#shared/vault-launch';
import { decryptBytes } from '../../src/main/gm/object-core';
import { cipherSizeOf } from '../../src/main/gm/object-format';
import { IMPORT_HEADROOM, IMPORT_META_ALLOWANCE } from '../../src/main/vault/admission';
import { createLabel } from '../../src/main/vault/library/labels';
import type { OnChunk } from '../../src/main/vault/vault-assets-port';
import type { ClientVault } from '../../src/main/vault/wiring';
import { heldError, startScanner } from '../client/scanner';
import { type Encryption, startEncryption } from '../crypto/encryption';
import { barrier, filesIn, sm3Of } from './shelf';
import { NO_CARD, VaultDesk, VERIFIED } from './vault-desk';

/**
 * One byte more than three chunks of 1 MiB, so jobs report 1, 2 and 3 MiB and then the full
 * length. Tests that stop at MIB or 2 * MIB rely on these steps.
 */
const LONG = randomBytes(3 * MIB + 1);
const WAIT = { timeout: 30_000, interval: 20 };

let encryption: Encryption;
let desk: VaultDesk;
let vault: ClientVault;
beforeAll(async () => {
  encryption = await startEncryption();
  vi.stubEnv('CVL_DRIVES', toNative(encryption.path('drives')));
});
afterAll(() => encryption.stop());
beforeEach(async () => {
  desk = await VaultDesk.start(encryption);
  vault = desk.vault;
  await desk.open();
});
// Mocks go first, so that the closing of the vault meets the real functions again. The access is
// taken away because the encryption outlives the desk.
afterEach(() => {
  vi.restoreAllMocks();
  desk.setAccess(NO_CARD);
});

/**
 * Two forms of a no: actions answer with a state, reads and loans with ok.
 */
const failed = (reason: string) => ({ state: 'failed', reason });
const refused = (reason: string) => ({ ok: false, reason });
const statuses = () => desk.jobs().map(({ status }) => status);
const importAs = (token: string, name: string, folderId: string | null = null) =>
  vault.importer.importPicked({ token, name, folderId });

/** The end of the job is never recorded, as when the card is pulled. */
async function withEndUnrecorded(work: () => Promise<unknown>): Promise<void> {
  const { store, scope } = desk.jobList;
  const { save } = store;
  // Looks at the first record alone, so the job in question must be the first in the list. Its
  // earlier records are saved as usual.
  store.save = (records) =>
    records[0]?.status === 'completed' ? Promise.reject(new Error('no card')) : save(records);
  await work();
  store.save = save;
  // Attaching again reads the list as it was saved, in which the job has begun but not ended. Its
  // outcome is then for check-result to find out.
  await desk.tasks.attach(scope);
}

/** Does it once, when a job has come that far. */
function onceAt(bytes: number, act: (jobId: string) => unknown): void {
  // The count must match exactly, so it has to be one that the job reports: 0, a multiple of 1 MiB
  // or the full length. The listener is removed before it acts, or a resumed job that passes the
  // same count would set it off again. A second call replaces a listener that still waits.
  desk.onProgress = (id, done) => {
    if (done !== bytes) return;
    desk.onProgress = () => undefined;
    act(id);
  };
}

const controlAt = (bytes: number, action: TaskAction) =>
  onceAt(bytes, (id) => desk.tasks.control(id, action));

/**
 * Takes the job by its place in the list, the oldest first, and gives it back once it has ended or
 * stopped again.
 */
async function resume(index = 0) {
  const { id } = desk.jobs()[index]!;
  await desk.tasks.control(id, 'resume');
  return desk.tasks.wait(id);
}

/**
 * Reads the asset in its present version, as another area would. Each chunk is copied, so the
 * digest doesn't depend on what the producer does with its buffer afterwards.
 */
async function digestOf(assetId: string): Promise<string> {
  const chunks: Buffer[] = [];
  const { version } = vault.assets.assetForSend(assetId)!;
  const gather: OnChunk = async (chunk) => void chunks.push(Buffer.from(chunk));
  expect(await vault.assets.streamAssetForSend(assetId, version, gather)).toEqual({ ok: true });
  return sm3Of(Buffer.concat(chunks));
}

async function newFolder(name: string, parentId: string | null = null): Promise<string> {
  const made = await vault.organizer.createFolder(parentId, name);
  if (made.state !== 'completed') throw new Error(JSON.stringify(made));
  return made.folder!.id;
}

describe('the status', () => {
  it('follows card and contents, each change published once', async () => {
    const { id } = await desk.add('a.txt');
    // The rename adds nothing to the list below: the vault was ready and not empty before it, and
    // is so after it. The removal of the one asset does change the status.
    await vault.organizer.updateAsset(id, { kind: 'rename', name: 'b' });
    await vault.organizer.deleteAsset(id);
    desk.setAccess({ kind: 'pin-required', afterSleep: true });
    // The same kind, but no longer after a sleep, and so a change of its own.
    desk.setAccess({ kind: 'pin-required', afterSleep: false });
    expect(await vault.host.verifyRecovery()).toBe('incomplete');
    expect(desk.published).toEqual([
      { kind: 'loading' },
      { kind: 'ready', empty: true },
      { kind: 'ready', empty: false },
      { kind: 'ready', empty: true },
      { kind: 'pin-required', afterSleep: true },
      { kind: 'pin-required' },
    ]);
  });

  it('shows no opening that its card has left, and clears the keys of each', async () => {
    desk.setAccess(NO_CARD);
    // Drops what the opening before the test has published.
    desk.published.length = 0;
    desk.setAccess(VERIFIED);
    desk.setAccess(NO_CARD);
    // Work that needs the vault closed has to wait for an opening under way. Empty work thus
    // serves to await the one that has just been abandoned, which must not publish that it is
    // ready.
    await vault.dataArea.whileClosed(async () => undefined);
    expect(desk.published.map(({ kind }) => kind)).toEqual(['loading', 'card']);
    // Two rings, one from the opening before the test and one from the abandoned opening.
    await vi.waitFor(() => expect(desk.rings.map(({ keys }) => keys.openCount())).toEqual([0, 0]), WAIT);
  });

  it('makes no vault under a key that came after its card was left, and may be another account’s', async () => {
    desk.setAccess(NO_CARD);
    // The desk from before the test already has a vault. A new one that was not yet opened has
    // still to make its own.
    desk = await VaultDesk.start(encryption);
    const { client } = encryption;
    const recoveryKey = client.recoveryKey.bind(client);
    // The card is left at the moment when the key is asked for, and the key arrives all the same.
    // Using it would write a vault under a key whose owner is no longer known. The mock works
    // once, so the opening at the end is undisturbed.
    vi.spyOn(client, 'recoveryKey').mockImplementationOnce(() => {
      desk.setAccess(NO_CARD);
      return recoveryKey();
    });
    await desk.open();
    await desk.vault.dataArea.whileClosed(async () => undefined);
    expect(desk.vaultFiles('')).toEqual([]);
    expect(await desk.open()).toEqual({ kind: 'ready', empty: true });
  });

  it('keeps a failure until somebody asks again, and tells whose fault it is', async () => {
    const warn = vi.spyOn(console, 'warn').mockReturnValue();
    const [meta] = desk.vaultFiles('meta.enc');
    const sound = readFileSync(meta!);
    desk.setAccess(NO_CARD);
    // Leaves the first 100 bytes, so the file is there but can't be decrypted.
    truncateSync(meta!, 100);
    expect(await desk.open()).toEqual({ kind: 'read-failed' });
    expect(warn).toHaveBeenCalledWith('[vault] 打开个人资产库失败 · VaultReadError:decrypt');
    writeFileSync(meta!, sound);
    // The file is sound again and the card verified, yet nothing is read anew: the failure stands
    // until recheck.
    desk.setAccess(VERIFIED);
    expect([vault.host.status(), vault.browser.labels()]).toEqual([
      { kind: 'read-failed' },
      refused('not-ready'),
    ]);
    // Now the card fails and not the file, so the answer is unknown instead of read-failed. The
    // fault meets one call, and the next recheck succeeds.
    encryption.program.card.fault({ fn: 'QCRDGmSm3Init', call: 1, how: 17 });
    expect(await vault.host.recheck()).toEqual({ kind: 'unknown' });
    expect(await vault.host.recheck()).toEqual({ kind: 'ready', empty: true });
  });

  it('refuses the changes that still wait when the computer sleeps, and loses nothing', async () => {
    await desk.add('a.txt');
    // Not awaited, so both changes are still waiting when the access goes in the next line.
    const waiting = ['A', 'B'].map((name) => vault.organizer.createFolder(null, name));
    desk.setAccess({ kind: 'pin-required', afterSleep: true });
    expect(await Promise.all(waiting)).toEqual([failed('not-ready'), failed('not-ready')]);
    await desk.open();
    expect(vault.browser.overview()).toMatchObject({
      overview: { stats: { assetCount: 1, folderCount: 0 } },
    });
  });

  it('opens nothing while its folder is being moved, and is in use only once something was put in', async () => {
    expect([await vault.host.verifyRecovery(), await vault.dataArea.isInUse('card')]).toEqual([
      'none',
      false,
    ]);
    await newFolder('A');
    const move = async () => {
      // A recheck during the move must not open the vault at its old place. The failure of the
      // move then reaches the caller, and the vault is open again afterwards.
      expect(await vault.host.recheck()).toEqual({ kind: 'loading' });
      throw new Error('in use');
    };
    await expect(vault.dataArea.whileClosed(move)).rejects.toThrow('in use');
    expect([await vault.host.verifyRecovery(), await vault.dataArea.isInUse('card')]).toEqual(['ok', true]);
  });
});

it('shows folders, labels and assets in their orders', async () => {
  const ids = [];
  for (const name of ['第10章', '第2章', 'c', 'd', 'e']) ids.push(await newFolder(name));
  const inner = await newFolder('inner', ids[1]);
  const assets = [];
  for (let n = 0; n < 6; n++) assets.push(await desk.add(`${n}.txt`));
  // The tag and the rename below make the oldest asset and the oldest folder the latest changed,
  // though the folder keeps its name. Both therefore lead the overview.
  await vault.organizer.updateAsset(assets[0]!.id, { kind: 'tags', tagIds: ['t-legal'] });
  await vault.organizer.renameFolder(ids[0]!, '第10章');
  await createLabel(vault.host.library()!, 'tag', 'own');
  const named = (...names: string[]) => names.map((name) => ({ name }));

  // Six files of five bytes make 30, as each holds its own name. The overview shows four of the
  // five top folders and five of the six assets, the latest changed first, so the second folder
  // and asset 1 drop out.
  expect(vault.browser.overview()).toMatchObject({
    overview: {
      stats: { assetCount: 6, folderCount: 6, totalBytes: 30, lastImportedAt: assets[5]!.importedAt },
      folders: named('第10章', 'e', 'd', 'c'),
      recent: named('0', '5', '4', '3', '2'),
    },
  });
  // A listing goes by creation instead: folders from the oldest, assets from the newest. The tag
  // given to asset 0 doesn't move it here.
  expect(vault.browser.list(null)).toMatchObject({
    listing: {
      folders: [{ name: '第10章' }, { name: '第2章', childCount: 1 }, ...named('c', 'd', 'e')],
      assets: named('5', '4', '3', '2', '1', '0'),
    },
  });
  expect(vault.browser.list(inner)).toMatchObject({ listing: { path: named('第2章', 'inner') } });
  expect(vault.browser.list('f-none')).toEqual(refused('folder-not-found'));
  // The tree goes by name and reads digits as a number, so 2 comes before 10. Each folder is
  // followed by its children.
  expect(vault.browser.folders()).toMatchObject({
    folders: [{ name: '第2章', depth: 1 }, { name: 'inner', depth: 2 }, ...named('第10章', 'c', 'd', 'e')],
  });
  const read = vault.browser.labels();
  expect(read.ok && read.labels.tags.slice(-2)).toMatchObject([
    { id: 't-signed', preset: true },
    { preset: false },
  ]);

  // With the content gone the entry stays and is shown as missing, and the sum of all contents can
  // no longer be told.
  rmSync(desk.vaultFiles(assets[0]!.id)[0]!);
  expect(await vault.browser.asset(assets[0]!.id)).toMatchObject({ asset: { content: 'missing' } });
  expect(await vault.browser.storage()).toMatchObject({ assetBytes: null, hostFreeBytes: 2 ** 40 });
});

describe('an import', () => {
  it('keeps its token over all that the user can correct, and begins no job for that', async () => {
    await desk.add('taken.txt');
    const token = await desk.pick('a.txt');
    // The exact need of a file of 5 bytes. One byte less is refused below, and just this much is
    // enough.
    const needed = cipherSizeOf(5) + IMPORT_META_ALLOWANCE + IMPORT_HEADROOM;
    expect(await importAs(token, 'con')).toEqual(failed('name-reserved'));
    // Differs from the asset above in case alone, and still counts as the same name.
    expect(await importAs(token, 'Taken')).toEqual(failed('name-conflict'));
    expect(await importAs(token, 'a', 'f-none')).toEqual(failed('folder-not-found'));
    desk.freeBytes = new Error('no answer');
    expect(await importAs(token, 'a')).toEqual(failed('space-unknown'));
    desk.freeBytes = needed - 1;
    expect(await importAs(token, 'a')).toEqual(failed('disk-space'));
    expect(statuses()).toEqual([]);
    desk.freeBytes = needed;
    expect(await importAs(token, 'a')).toMatchObject({ state: 'completed' });
    // Success uses the token up, where the refusals above left it alone.
    expect(await importAs(token, 'b')).toEqual(failed('token-expired'));
  });

  it('picks only what it can place and hold, and only for the open vault', async () => {
    const { sources } = vault;
    desk.chosen = desk.file('huge.bin', '');
    // A sparse file of exactly 4 GiB, the largest that may be picked. One byte more is refused
    // further down.
    truncateSync(toNative(desk.chosen), 4 * 2 ** 30);
    expect(await sources.pickSource()).toMatchObject({ state: 'picked', categoryId: 'c-other' });
    desk.mount = 'uncertain';
    // While nobody can tell where the encrypted drive is, it is also unknown whether the source
    // lies on it.
    expect(await sources.pickSource()).toEqual(failed('source-uncertain'));
    expect(await sources.pickSource({ at: 'space' })).toEqual(failed('space-not-open'));
    desk.mount = 'M:';
    truncateSync(toNative(desk.chosen), 4 * 2 ** 30 + 1);
    expect(await sources.pickSource()).toEqual(failed('too-large'));
    const token = await desk.pick('a.txt');
    desk.setAccess(NO_CARD);
    expect(await importAs(token, 'a')).toEqual({ state: 'interrupted' });
    await desk.open();
    // A token belongs to the opening in which it was picked. While the vault is closed the answer
    // is interrupted, and in the next opening the token is gone.
    expect(await importAs(token, 'a')).toEqual(failed('token-expired'));
  });

  it('tells a source that changed, before the job or during it', async () => {
    // Changes the times and no byte, which is enough for the source to count as another.
    const touch = () => utimesSync(join(desk.home, 'a.bin'), 1, 1);
    let token = await desk.pick('a.bin');
    touch();
    expect([await importAs(token, 'a'), await importAs(token, 'a')]).toEqual(
      ['source-changed', 'token-expired'].map(failed),
    );
    token = await desk.pick('a.bin', LONG);
    onceAt(MIB, touch);
    expect(await importAs(token, 'a')).toEqual(failed('source-changed'));
    // One job for three tries: the change before the start was found without any.
    expect([statuses(), desk.vaultFiles('partial')]).toEqual([['ended'], []]);
  });

  it('says of one that another program has locked that it can’t be read, however often it is tried', async () => {
    const { open } = windowsFiles;
    // Holds the source alone, so the files of the vault can still be opened. Each try ends its
    // job, but the token stays good for the next.
    vi.spyOn(windowsFiles, 'open').mockImplementation((path, flags) =>
      path === desk.file('a.txt') ? Promise.reject(heldError()) : open(path, flags),
    );
    const { id: assetId } = await desk.add('b.txt');
    const token = await desk.pick('a.txt');
    expect([
      await importAs(token, 'a'),
      await importAs(token, 'a'),
      await vault.replacer.replacePicked({ assetId, token }),
    ]).toEqual(['source-unreadable', 'source-unreadable', 'source-unreadable'].map(failed));
    expect(statuses()).toEqual(['ended', 'ended', 'ended']);
    vi.restoreAllMocks();
    expect(await importAs(token, 'a')).toMatchObject({ state: 'completed' });
  });

  it('doesn’t blame the file for a work file that a scanner holds: the same job goes on later', async () => {
    const token = await desk.pick('a.txt');
    const { open } = windowsFiles;
    // Here the error names a file of the vault itself. The job then isn't ended but can be
    // resumed, unlike one whose source is locked.
    vi.spyOn(windowsFiles, 'open').mockImplementation((path, flags) =>
      path.includes('\\vault\\') ? Promise.reject(Object.assign(heldError(), { path })) : open(path, flags),
    );
    expect(await importAs(token, 'a')).toEqual(failed('io-failed'));
    vi.restoreAllMocks();
    expect((await resume())?.status).toBe('completed');
  });

  it('ends the job whose name was taken meanwhile', async () => {
    const [first, second] = [await desk.pick('a.txt'), await desk.pick('b.txt')];
    // Both pass the first check of the name, as the two jobs below show, and the second to finish
    // finds it taken. Which one that is doesn't matter, hence the sorting.
    const answers = await Promise.all([importAs(first, 'same'), importAs(second, 'same')]);
    expect(answers).toContainEqual(failed('name-conflict'));
    expect(statuses().sort()).toEqual(['completed', 'ended']);
  });

  it('waits in the task center while the service is away', async () => {
    encryption.server.fault({ path: '/keys', how: { status: 503 } });
    expect(await importAs(await desk.pick('a.txt'), 'a')).toEqual(failed('network'));
    // The job is listed under the name of the file, not under the name chosen for the asset.
    expect(desk.jobs()).toMatchObject([
      { name: 'a.txt', status: 'needs-action', reason: 'tasks.reason.offline' },
    ]);
    expect(await resume()).toMatchObject({ status: 'completed' });
  });

  it('keeps its part and its reservation over a pause, and counts neither twice', async () => {
    const token = await desk.pick('a.bin', LONG);
    let shown: unknown;
    onceAt(2 * MIB, (id) => {
      // Read while 2 MiB are being reported: the progress by token still stands at the chunk
      // before. After the pause it is null.
      shown = vault.sources.importProgress(token);
      return desk.tasks.control(id, 'pause');
    });
    const result = await importAs(token, 'a');
    expect([shown, vault.sources.importProgress(token)]).toEqual([{ done: MIB, total: LONG.length }, null]);
    expect(desk.jobs()).toMatchObject([{ status: 'paused', reason: 'tasks.reason.paused-encrypting-kept' }]);
    // What is still to be written: the whole ciphertext and the allowance, less what the kept part
    // already holds.
    const rest = cipherSizeOf(LONG.length) + IMPORT_META_ALLOWANCE - (64 + 2 * MIB);
    // Just enough for the paused job. Its reservation must be held against others, so a save of
    // one byte is refused, but not against itself, or the resume below would find no room.
    desk.freeBytes = rest + IMPORT_HEADROOM;
    expect([await vault.reservedBytes(), await vault.assets.spaceForSave(1, 0)]).toEqual([
      rest,
      'insufficient',
    ]);

    expect(await resume()).toMatchObject({ status: 'completed' });
    const check = vault.importer.checkImport(result.state === 'interrupted' ? result.opId! : '');
    expect(check.state === 'completed' && (await digestOf(check.asset.id))).toBe(sm3Of(LONG));
    expect(await vault.reservedBytes()).toBe(0);
  });

  it('from the encrypted drive waits while that is closed, and goes on with the times that it then gives', async () => {
    const path = join(desk.drive, 'a.bin');
    writeFileSync(path, LONG);
    // The last half microsecond is gone when the drive opens again below, with 1.000999 in place
    // of 1.0009995. The source must still count as unchanged.
    utimesSync(path, 1, 1.0009995);
    desk.chosen = 'M:\\a.bin';
    const pick = await vault.sources.pickSource();
    onceAt(2 * MIB, (id) => desk.tasks.control(id, 'pause'));
    await importAs(pick.state === 'picked' ? pick.token : '', 'a');

    // Moving the folder away stands for the closed drive: the mount says so, and the file can't be
    // reached either.
    const away = `${desk.drive}-closed`;
    renameSync(desk.drive, away);
    for (const mount of [null, 'uncertain'] as const) {
      desk.mount = mount;
      expect(await resume()).toMatchObject({
        status: 'needs-action',
        reason: 'tasks.reason.space-closed',
      });
    }
    renameSync(away, desk.drive);
    desk.mount = 'M:';
    utimesSync(path, 1, 1.000999);
    expect(await resume()).toMatchObject({ status: 'completed' });
  });

  it('from the computer goes on while the encrypted drive opens', async () => {
    controlAt(2 * MIB, 'pause');
    await importAs(await desk.pick('a.bin', LONG), 'a');
    // The source lies in the home folder, so it doesn't matter that the drive can't be placed.
    desk.mount = 'uncertain';
    expect(await resume()).toMatchObject({ status: 'completed' });
  });

  it('leaves no part when it is cancelled: running, or paused while the vault is still opening', async () => {
    controlAt(2 * MIB, 'cancel');
    await importAs(await desk.pick('a.bin', LONG), 'a');
    expect([statuses(), desk.vaultFiles('partial')]).toEqual([['cancelled'], []]);
    controlAt(2 * MIB, 'pause');
    await importAs(await desk.pick('a.bin', LONG), 'a');
    // The vault stays closed throughout this work, so the part has to go without an opening.
    await vault.dataArea.whileClosed(async () => {
      expect(desk.vaultFiles('partial')).toHaveLength(1);
      await desk.tasks.control(desk.jobs()[1]!.id, 'cancel');
      await vi.waitFor(() => expect(desk.vaultFiles('partial')).toEqual([]), WAIT);
    });
  });

  it('tells a pulled card as that, although other work on the card puts the next presence read off', async () => {
    const { program, watched } = encryption;
    // The listener stays on the shared card after this test, when the variable desk already holds
    // another one.
    const thisDesk = desk;
    watched.clientCard.onEvent(({ type }) => type === 'removed' && thisDesk.setAccess(NO_CARD));
    // Holds a batch on the card until open is called, so the presence can't be read in the
    // meantime. The import must name the pulled card without that.
    const otherWork = barrier();
    void watched.gm.batch(otherWork.pass);
    onceAt(MIB, () => program.card.pull());
    const result = await importAs(await desk.pick('a.bin', LONG), 'a');
    otherWork.open();
    await vi.waitFor(() => expect(watched.events.at(-1)?.type).toBe('removed'), WAIT);
    // The card goes back in before the result is judged, or a failed expectation would leave the
    // tests that follow without one.
    program.card.insert();
    await vi.waitFor(() => expect(watched.events.at(-1)?.type).toBe('inserted'), WAIT);
    expect(result).toMatchObject({ state: 'interrupted' });
  });

  it('stops when the vault closes under it, and goes on in the next opening', async () => {
    onceAt(2 * MIB, () => desk.setAccess(NO_CARD));
    expect(await importAs(await desk.pick('a.bin', LONG), 'a')).toMatchObject({ state: 'interrupted' });
    await desk.open();
    const done: number[] = [];
    desk.onProgress = (_id, bytes) => done.push(bytes);
    expect(await resume()).toMatchObject({ status: 'completed' });
    // The first report after 2 MiB is 3 MiB, so the part was continued. A new start would report 1
    // MiB.
    expect(done[0]).toBe(3 * MIB);
  });
});

describe('while a scanner reads the finished work file', () => {
  const STREAM = { opId: 'cimp-12345678', name: 'b', fileName: 'b.bin', folderId: null, size: LONG.length };
  // Three ways into the vault with the same bytes. Each can be called with the id of an asset,
  // which just the replacement uses.
  const intakes = {
    'an import': async () => importAs(await desk.pick('b.bin', LONG), 'b'),
    'a replacement': async (assetId: string) =>
      vault.replacer.replacePicked({ assetId, token: await desk.pick('b.bin', LONG) }),
    'a stream': () =>
      vault.assets.importStreamed(STREAM, (onChunk) => onChunk(LONG).then(() => ({ ok: true }))),
  };

  // Matches the work folders of imports and of streams, so one scanner serves all three.
  const scanner = () => startScanner(/\\(partial|staging)\\/);

  it.each(Object.entries(intakes))('%s waits, and nothing else does', async (_kind, take) => {
    const [{ id }, old] = [await desk.add('a.txt'), await desk.add('old.bin')];
    const { inTheWay, leaves } = scanner();
    const taken = take(old.id);
    await inTheWay();
    // Reading and changing the vault must go on while the intake waits, so the wait may not hold
    // what they need.
    expect([(await vault.previews.preview(id)).ok, await newFolder('A')]).toEqual([true, expect.anything()]);
    leaves();
    expect(await taken).toMatchObject({ state: 'completed' });
  });

  it.each<[string, () => unknown, string, number]>([
    ['cancelled', () => desk.tasks.control(desk.jobs()[0]!.id, 'cancel'), 'cancelled', 0],
    ['left as the client quits', () => desk.tasks.suspend(3000), 'paused', 1],
    ['paused', () => desk.tasks.control(desk.jobs()[0]!.id, 'pause'), 'paused', 1],
    ['left as the card is pulled', () => desk.setAccess(NO_CARD), 'needs-action', 1],
  ])('an import can be %s', async (_how, stop, status, parts) => {
    const { inTheWay, leaves } = scanner();
    const taken = intakes['an import']();
    await inTheWay();
    await stop();
    // The intake has to return while the scanner still holds the file. It may not wait for that to
    // leave.
    await taken;
    leaves();
    // A held file can't be deleted at once, so a cancelled job's part may go some time after its
    // end. The other three keep theirs for a resume.
    await vi.waitFor(() => expect(desk.vaultFiles('partial')).toHaveLength(parts), WAIT);
    expect(statuses()).toEqual([status]);
  });

  it.each(['an import', 'a replacement'] as const)('%s can be paused and resumed', async (kind) => {
    const { id } = await desk.add('old.bin');
    const { inTheWay, leaves } = scanner();
    const taken = intakes[kind](id);
    await inTheWay();
    await desk.tasks.control(desk.jobs()[0]!.id, 'pause');
    await taken;
    const resumed = resume();
    // Gives the resumed job time to run into the scanner, which still holds the file.
    await pause(300);
    leaves();
    expect((await resumed)?.status).toBe('completed');
  });

  it.each<[string, () => { inTheWay?: () => unknown; leaves(): void }]>([
    ['its work file', scanner],
    [
      'the snapshot',
      () => {
        // Each try to put the new file in place fails until the mock is restored. There is no
        // moment to wait for, hence no inTheWay.
        const held = vi.spyOn(windowsFiles, 'replaceFile').mockRejectedValue(heldError());
        return { leaves: () => held.mockRestore() };
      },
    ],
  ])('a job that has waited in vain for %s goes on from its last checkpoint', async (_what, hold) => {
    const old = await desk.add('old.bin');
    for (const take of [intakes['an import'], intakes['a replacement']]) {
      const { inTheWay, leaves } = hold();
      const taken = take(old.id);
      await inTheWay?.();
      // Puts the clock an hour ahead, so the time allowed for waiting is over. Only Date is
      // replaced: the real timers still wake the job for its next try, at which it looks at the
      // clock.
      vi.useFakeTimers({ toFake: ['Date'], now: Date.now() + 3_600_000 });
      expect(await taken.finally(() => vi.useRealTimers())).toEqual(failed('io-failed'));
      leaves();
      const done: number[] = [];
      desk.onProgress = (_id, bytes) => done.push(bytes);
      // The first report is already the full length, so the earlier chunks weren't encrypted
      // again. A start from nothing would report 1 MiB first.
      expect([(await resume(desk.jobs().length - 1))?.status, done[0]]).toEqual(['completed', LONG.length]);
    }
  });
});

describe('a replacement', () => {
  const replace = async (assetId: string, name: string, bytes?: Uint8Array | string) =>
    vault.replacer.replacePicked({ assetId, token: await desk.pick(name, bytes) });

  it('ends for another format, and waits while the asset is being read', async () => {
    const { id } = await desk.add('a.txt');
    expect(await replace(id, 'b.png')).toEqual(failed('format-mismatch'));
    expect(await replace('a-none', 'b.txt')).toEqual(failed('not-found'));
    const reader = barrier();
    // The reader takes a chunk and holds it until open, so the old version stays in use.
    const reading = vault.assets.streamAssetForSend(id, 1, reader.pass);
    expect(await replace(id, 'b.txt', 'new')).toEqual(failed('io-failed'));
    // Two jobs for three tries, as the asset that doesn't exist got none. A wrong format is final,
    // but a busy asset can be tried again.
    expect(statuses()).toEqual(['ended', 'needs-action']);
    reader.open();
    await reading;
    expect([(await resume(1))?.status, await digestOf(id)]).toEqual(['completed', sm3Of('new')]);
  });

  it('loses its part in a pause', async () => {
    const { id } = await desk.add('a.bin');
    controlAt(2 * MIB, 'pause');
    expect(await replace(id, 'b.bin', LONG)).toEqual({ state: 'interrupted' });
    // An import in the same place keeps its part and has a reason of its own that says so.
    expect([desk.jobs()[0]!.reason, desk.vaultFiles('partial')]).toEqual([
      'tasks.reason.paused-encrypting',
      [],
    ]);
  });

  it.each([
    ['the same bytes', 'first', 'kept', 'completed'],
    ['other bytes of that size', 'later', 'deleted', 'needs-action'],
    ['other bytes of that size', 'later', 'kept', 'needs-action'],
    ['another size', 'the last', 'deleted', 'needs-action'],
  ])(
    'that a later one has overtaken with %s (%s), its file %s, is %s',
    async (_what, later, file, status) => {
      const { id } = await desk.add('a.bin');
      // The first replacement stops with all its 5 bytes read, before it takes effect.
      controlAt('first'.length, 'pause');
      await replace(id, 'b.bin', 'first');
      await replace(id, 'c.bin', later);
      if (file === 'deleted') rmSync(join(desk.home, 'b.bin'));
      // Equal bytes mean that what the job wanted is already so, and it counts as completed. Other
      // bytes must not be overwritten by the older job, whether its file is still there or not.
      expect([(await resume())?.status, await digestOf(id)]).toEqual([status, sm3Of(later)]);
      // Version 1 came from the import and 2 from the later replacement. The resumed job adds no
      // third, even with equal bytes.
      expect(vault.assets.assetForSend(id)?.version).toBe(2);
    },
  );

  it('is judged by its file once the drive with that is open again', async () => {
    const { id } = await desk.add('a.bin');
    const path = join(desk.drive, 'b.bin');
    writeFileSync(path, 'first');
    desk.chosen = 'M:\\b.bin';
    const pick = await vault.sources.pickSource();
    controlAt('first'.length, 'pause');
    await vault.replacer.replacePicked({ assetId: id, token: pick.state === 'picked' ? pick.token : '' });
    await replace(id, 'c.bin', 'first');

    const away = `${desk.drive}-closed`;
    renameSync(desk.drive, away);
    desk.mount = null;
    // The source can't be compared while its drive is closed, so the job stays open instead of
    // being judged by a guess. check-result finds the answer once the drive is back.
    expect(await resume()).toMatchObject({ status: 'unknown', reason: 'tasks.reason.space-closed' });
    renameSync(away, desk.drive);
    desk.mount = 'M:';
    await desk.tasks.control(desk.jobs()[0]!.id, 'check-result');
    expect(statuses()).toEqual(['completed', 'completed']);
  });

  it('whose outcome is unknown, and which never came about, counts as none', async () => {
    const { id } = await desk.add('a.txt');
    // Fails before the new content takes its place, so the later look finds the asset as it was.
    vi.spyOn(vault.host.library()!, 'serial').mockRejectedValueOnce(new Error('before the switch'));
    expect(await replace(id, 'b.txt')).toEqual({ state: 'unknown' });
    expect(vault.replacer.checkReplace(id).state).toBe('unchanged');
  });

  it('whose outcome is unknown holds the asset until somebody has looked', async () => {
    const { id } = await desk.add('a.txt');
    // Fails after the new content took its place: the answer is unknown although the replacement
    // has happened.
    vi.spyOn(vault.host.library()!, 'releaseKey').mockRejectedValueOnce(new Error('after the switch'));
    expect(await replace(id, 'b.txt')).toEqual({ state: 'unknown' });
    expect([await replace(id, 'c.txt'), await vault.organizer.deleteAsset(id)]).toEqual(
      ['pending-check', 'busy'].map(failed),
    );
    // The first look settles the matter for the asset, so the second has nothing left to tell. The
    // job in the list is still open until check-result.
    expect([1, 2].map(() => vault.replacer.checkReplace(id).state)).toEqual(['replaced', 'unchanged']);
    await desk.tasks.control(desk.jobs()[0]!.id, 'check-result');
    expect([statuses(), await vault.organizer.deleteAsset(id)]).toEqual([
      ['completed'],
      { state: 'completed' },
    ]);
  });
});

describe('an export', () => {
  async function target(assetId: string, name: string): Promise<string> {
    desk.chosen = desk.file(name);
    const pick = await vault.exporter.pickExportTarget(assetId);
    if (pick.state !== 'picked') throw new Error(JSON.stringify(pick));
    return pick.token;
  }

  it('keeps its format, stays off the drive and overwrites nothing', async () => {
    const { exporter } = vault;
    const { id } = await desk.add('a.pdf');
    const pickAt = (path: string | null) => {
      desk.chosen = path;
      return exporter.pickExportTarget(id);
    };
    symlinkSync(desk.drive, join(desk.home, 'link'));
    desk.file('there.pdf', 'mine');
    // The ending is compared without regard to case and kept as the user wrote it.
    expect(await pickAt(desk.file('b.PDF'))).toMatchObject({ fileName: 'b.PDF' });
    // The path lies in the home folder but leads through a link to the encrypted drive. It is the
    // place behind the link that counts.
    expect(await pickAt(desk.file('link/b'))).toEqual(failed('in-space'));
    expect(await pickAt(desk.file('none/b'))).toEqual(failed('unreadable'));
    // The ending is added first, so this means there.pdf, which exists.
    expect(await pickAt(desk.file('there'))).toEqual(failed('target-exists'));
    expect(await pickAt(null)).toEqual({ state: 'cancelled' });

    const token = await target(id, 'b');
    // Puts a file in the way after the target was picked and the job has begun. The check at
    // picking can't see it, so the last step must refuse as well.
    onceAt(5, () => desk.file('b.pdf', 'yours'));
    expect([await exporter.exportPicked(token), statuses()]).toEqual([failed('target-exists'), ['ended']]);
    expect(await exporter.checkExport(token)).toEqual({ state: 'different' });
    rmSync(join(desk.home, 'b.pdf'));
    expect([await exporter.checkExport(token), await exporter.revealExport(token)]).toEqual([
      { state: 'absent' },
      false,
    ]);
    // The failed try has not used up the token. With the other file gone, the same one leads to a
    // finished copy.
    await exporter.exportPicked(token);
    expect([await exporter.checkExport(token), await exporter.revealExport(token)]).toEqual([
      { state: 'completed' },
      true,
    ]);
    exporter.releaseExport(token);
    // The path is shown once: the reveal while the file was absent answered false and opened
    // nothing.
    expect([await exporter.exportPicked(token), desk.shown]).toEqual([
      failed('token-expired'),
      [desk.file('b.pdf')],
    ]);
  });

  it.each<[string, (jobId: string) => unknown, string]>([
    ['it is cancelled', (id) => desk.tasks.control(id, 'cancel'), 'cancelled'],
    ['the client quits', () => desk.tasks.suspend(3000), 'paused'],
    ['the vault closes', () => desk.setAccess(NO_CARD), 'ended'],
  ])('leaves no plaintext when %s', async (_what, stop, status) => {
    const token = await target((await desk.add('a.bin', LONG)).id, 'b.bin');
    onceAt(MIB, stop);
    // The caller gets the same answer in all three cases. How the export was stopped can be seen
    // from the job alone.
    expect(await vault.exporter.exportPicked(token)).toEqual(failed('not-ready'));
    expect([statuses(), readdirSync(desk.home)]).toEqual([[status], []]);
  });

  it('tells a card that is pulled while its start is being recorded as that', async () => {
    const token = await target((await desk.add('a.txt')).id, 'b.txt');
    const { store } = desk.jobList;
    const { save } = store;
    // The job can be queued, but each later record fails. That alone would look like a full disk;
    // the read of the presence below shows that the card has gone.
    store.save = (records) =>
      records[0]?.status === 'queued' ? save(records) : Promise.reject(new Error('no card'));
    vi.spyOn(encryption.watched.clientCard, 'readPresence').mockImplementation(async () =>
      desk.setAccess(NO_CARD),
    );
    expect([await vault.exporter.exportPicked(token), readdirSync(desk.home)]).toEqual([
      failed('not-ready'),
      [],
    ]);
  });

  it('is done once the copy stands, and its second name goes when a scanner lets go of it', async () => {
    const token = await target((await desk.add('a.txt')).id, 'b.txt');
    const { unlink } = windowsFiles;
    const held = vi.spyOn(windowsFiles, 'unlink').mockRejectedValue(heldError());
    expect(await vault.exporter.exportPicked(token)).toEqual({ state: 'completed' });
    // The copy is written under a working name and then linked to its final one. Both names are
    // there until the first can be removed, and b.txt is whole by then.
    expect(readdirSync(desk.home)).toEqual([expect.stringContaining('.cvl-copy-'), 'b.txt']);
    held.mockImplementation(unlink);
    await vi.waitFor(() => expect(readdirSync(desk.home)).toEqual(['b.txt']), WAIT);
  });

  it('to a stick that comes back while its job waits for the card is not taken for a leftover', async () => {
    const { id } = await desk.add('a.txt');
    mapDrive('E', desk.home);
    desk.chosen = 'E:\\b.txt';
    const pick = await vault.exporter.pickExportTarget(id);
    unmapDrive('E');
    // The stick is away when the export starts and is back at its first report, before any byte is
    // written.
    onceAt(0, () => mapDrive('E', desk.home));
    const { link } = windowsFiles;
    vi.spyOn(windowsFiles, 'link').mockImplementation(async (from, to) => {
      // Leftovers are looked for once a second.
      await pause(1500);
      return link(from, to);
    });
    const exported = await vault.exporter.exportPicked(pick.state === 'picked' ? pick.token : '');
    expect([exported, readdirSync(desk.home)]).toEqual([{ state: 'completed' }, ['b.txt']]);
  });

  it('to a stick whose fresh file a scanner holds keeps no other job waiting, and can be cancelled', async () => {
    const token = await target((await desk.add('a.txt')).id, 'b.txt');
    // Makes hard links fail, so the copy has to get its final name by a rename, which the scanner
    // then blocks.
    vi.spyOn(windowsFiles, 'link').mockRejectedValue(Object.assign(new Error(), { code: 'EISDIR' }));
    const { rename } = windowsFiles;
    const held = vi
      .spyOn(windowsFiles, 'rename')
      .mockImplementation((from, to) =>
        from.includes('.cvl-copy-') ? Promise.reject(heldError()) : rename(from, to),
      );
    const exported = vault.exporter.exportPicked(token);
    await vi.waitFor(() => expect(held).toHaveBeenCalled(), WAIT);
    // An import runs from start to end while the export still waits for its rename.
    expect(await importAs(await desk.pick('c.txt'), 'c')).toMatchObject({ state: 'completed' });
    await desk.tasks.control(desk.jobs()[0]!.id, 'cancel');
    expect(await exported).toEqual(failed('not-ready'));
    expect([statuses(), readdirSync(desk.home)]).toEqual([['cancelled', 'completed'], ['c.txt']]);
  });

  it('says so when no job can be recorded, as a replacement does', async () => {
    const { id: assetId } = await desk.add('a.txt');
    const token = await target(assetId, 'b.txt');
    const newer = await desk.pick('c.txt');
    // Unlike a pulled card, the vault is still open here, so the failed record is told as an I/O
    // failure.
    vi.spyOn(desk.jobList.store, 'save').mockRejectedValue(new Error('disk full'));
    expect([
      await vault.exporter.exportPicked(token),
      await vault.replacer.replacePicked({ assetId, token: newer }),
    ]).toEqual(['io-failed', 'io-failed'].map(failed));
  });

  it('waits in the task center for room on a full disk, and says so', async () => {
    const token = await target((await desk.add('a.txt')).id, 'b.txt');
    const { open } = windowsFiles;
    vi.spyOn(windowsFiles, 'open').mockImplementation((path, flags) =>
      flags === 'wx' ? Promise.reject(Object.assign(new Error(), { code: 'ENOSPC' })) : open(path, flags),
    );
    expect(await vault.exporter.exportPicked(token)).toEqual(failed('io-failed'));
    expect(desk.jobs()[0]).toMatchObject({ status: 'needs-action', reason: 'tasks.reason.disk-full' });
    vi.restoreAllMocks();
    expect([(await resume())?.status, readdirSync(desk.home)]).toEqual(['completed', ['b.txt']]);
  });

  it('tells a content that is gone', async () => {
    const { id } = await desk.add('a.txt');
    // The entry of the asset is still there, so the target can be picked and the loss shows at the
    // export.
    rmSync(desk.vaultFiles(id)[0]!);
    expect(await vault.exporter.exportPicked(await target(id, 'b'))).toEqual(failed('content-unavailable'));
    expect(await vault.previews.preview(id)).toEqual(refused('unreadable'));
  });
});

describe('a copy on the drive', () => {
  it('is made there and nowhere else', async () => {
    const { workCopies } = vault;
    const { id } = await desk.add('a.txt');
    desk.chosen = desk.file('b.txt');
    expect(await workCopies.pickWorkTarget(id)).toEqual(failed('outside-space'));
    // The chosen name is blank, so the asset's own name is proposed. The ending is accepted in
    // capitals.
    desk.chosen = 'M:\\ .TXT';
    const pick = await workCopies.pickWorkTarget(id);
    expect(pick).toMatchObject({ baseName: 'a', extension: 'txt' });
    const token = pick.state === 'picked' ? pick.token : '';
    const create = (name: string) => workCopies.createWorkCopy({ token, name });
    expect(await create('..\\b')).toEqual(failed('name-invalid'));

    // The drive changes its letter when the job begins. The token was given for M: and doesn't
    // follow to N:.
    onceAt(0, () => {
      desk.mount = 'N:';
    });
    expect([await create('b'), await create('b')]).toEqual(
      ['space-unavailable', 'space-unavailable'].map(failed),
    );
    desk.mount = null;
    expect(await workCopies.pickWorkTarget(id)).toEqual(failed('space-not-open'));
    // One job for the two tries, as the second saw before it began that the drive was another.
    // Nothing was written in either.
    expect([statuses(), readdirSync(desk.drive)]).toEqual([['ended'], []]);

    desk.mount = 'M:';
    // Back under its letter the same token works. It also survives its success, so the second try
    // fails at the existing file and not at the token.
    expect([await create('b'), await create('b')]).toEqual([
      { state: 'completed', fileName: 'b.txt' },
      failed('target-exists'),
    ]);
    expect([await workCopies.checkWorkCopy(token), await workCopies.revealWorkCopy(token)]).toEqual([
      { state: 'completed' },
      true,
    ]);
  });

  it.each([
    ['ended', 'space-not-open'],
    ['unknown', 'not-ready'],
  ])(
    'that broke off when the drive closed is deleted once that is open again, its job %s',
    async (status, reason) => {
      const { id } = await desk.add('a.bin', LONG);
      const away = `${desk.drive}-closed`;
      onceAt(MIB, () => {
        desk.mount = null;
        renameSync(desk.drive, away);
        // Attaching the list again while the job runs leaves it without a known outcome. The
        // leftover must be removed in that case too.
        if (status === 'unknown') void desk.tasks.attach(desk.jobList.scope);
      });
      expect(await vault.workCopies.openWithApp(id)).toEqual(failed(reason));
      // By the end of another job on the card, a clean-up that doesn't wait has come and gone.
      await importAs(await desk.pick('b.txt'), 'b');
      // The file is still there because the drive was out of reach, not because the clean-up was
      // yet to come.
      expect([statuses()[0], filesIn(away)]).toEqual([status, [expect.stringContaining('.cvl-copy-')]]);
      renameSync(away, desk.drive);
      desk.mount = 'M:';
      await vi.waitFor(() => expect(filesIn(desk.drive)).toEqual([]), WAIT);
    },
  );

  it.each([
    ['M:', 'completed'],
    ['N:', 'needs-action'],
  ] as const)('made as the drive closed is judged once that opens as %s', async (drive, status) => {
    const { id } = await desk.add('a.txt');
    desk.chosen = 'M:\\a.txt';
    const pick = await vault.workCopies.pickWorkTarget(id);
    const token = pick.state === 'picked' ? pick.token : '';
    await withEndUnrecorded(() => vault.workCopies.createWorkCopy({ token, name: 'a' }));
    const check = async () => {
      await desk.tasks.control(desk.jobs()[0]!.id, 'check-result');
      return desk.jobs()[0];
    };
    const away = `${desk.drive}-closed`;
    renameSync(desk.drive, away);
    desk.mount = null;
    // The copy can't be looked at while the drive is closed, so the outcome stays unknown and the
    // job can be checked again.
    expect(await check()).toMatchObject({ status: 'unknown', reason: 'tasks.reason.space-closed' });
    renameSync(away, desk.drive);
    // Under M: the copy is found where the job put it. Under another letter it can't be taken for
    // the same drive, and the user has to decide.
    desk.mount = drive;
    expect(await check()).toMatchObject({ status });
  });

  it('to be opened is opened by whoever says that its job is done', async () => {
    const { id } = await desk.add('a.txt');
    const path = `M:\\${TEMP_OPEN_DIR}\\a.txt`;
    await withEndUnrecorded(() => vault.workCopies.openWithApp(id));
    // Forgets the opening that took place in the unrecorded run, so that the list shows what the
    // check and the resumes do.
    desk.shown.length = 0;
    // The copy is whole, but nobody can tell whether it was shown.
    await desk.tasks.control(desk.jobs()[0]!.id, 'check-result');
    expect([statuses(), desk.shown]).toEqual([['needs-action'], []]);

    desk.openAnswer = 'no application';
    expect(await resume()).toMatchObject({ status: 'needs-action', reason: 'assets.open.open-failed' });
    desk.openAnswer = '';
    expect(await resume()).toMatchObject({ status: 'completed' });
    // Each of the two resumes tried to open the file, hence the path twice. One file in the folder
    // shows that the whole copy was used again.
    expect([desk.shown, readdirSync(join(desk.drive, TEMP_OPEN_DIR))]).toEqual([[path, path], ['a.txt']]);
  });

  it('is never opened when it could run', async () => {
    // The first has its ending in capitals. The second has a harmless name, but its source was
    // run.bat, and the ending of that counts.
    for (const asset of [await desk.add('a.EXE'), await desk.add('noext', undefined, 'run.bat')]) {
      expect(await vault.workCopies.openWithApp(asset.id)).toEqual(failed('blocked-type'));
    }
    desk.openAnswer = 'no application';
    expect(await vault.workCopies.openWithApp((await desk.add('b.txt')).id)).toEqual(failed('open-failed'));
    // The blocked files were neither copied nor handed to the system. The text file was, and its
    // copy stays although no application took it.
    expect([desk.shown, readdirSync(join(desk.drive, TEMP_OPEN_DIR))]).toEqual([
      [`M:\\${TEMP_OPEN_DIR}\\b.txt`],
      ['b.txt'],
    ]);
  });
});

it('previews what fits, and nothing for a job that was stopped or a card that has gone', async () => {
  const { previews } = vault;
  // Exactly 2 MiB still fits, and the next asset is one byte larger.
  const fits = await desk.add('a.txt', LONG.subarray(0, 2 * MIB));
  const tooLarge = await desk.add('b.txt', LONG.subarray(0, 2 * MIB + 1));
  expect(await previews.preview(tooLarge.id)).toEqual(refused('too-large'));
  expect(await previews.preview(fits.id, ['image'])).toEqual(refused('unsupported'));
  // The ending is also a name that every plain JavaScript object inherits, so a careless lookup in
  // a table of types would find something.
  expect(await previews.preview((await desk.add('c.constructor')).id)).toEqual(refused('unsupported'));
  const shown = await previews.preview(fits.id);
  expect(shown.ok && [shown.mime, sm3Of(shown.bytes)]).toEqual([
    'text/plain',
    sm3Of(LONG.subarray(0, 2 * MIB)),
  ]);
  controlAt(MIB, 'pause');
  expect(await previews.preview(fits.id)).toEqual(refused('unreadable'));
  onceAt(MIB, () => desk.setAccess(NO_CARD));
  expect(await previews.preview(fits.id)).toEqual(refused('not-ready'));
  // Three jobs, for the three previews that got as far as reading; the refusals before them made
  // none. A paused preview can't be taken up again, so it counts as ended.
  expect(statuses()).toEqual(['completed', 'ended', 'ended']);
});

describe('for other areas', () => {
  const request = { opId: 'cimp-12345678', name: 'a', fileName: 'x.bin', folderId: null, size: LONG.length };

  it('saves a stream once, even when the disk is full the second time', async () => {
    const { assets } = vault;
    const read = vi.fn((onChunk: OnChunk) => onChunk(LONG).then(() => ({ ok: true })));
    const saved = await assets.importStreamed({ ...request, source: 'cloud', ref: 'node' }, read);
    expect(saved).toMatchObject({ state: 'completed', asset: { source: 'cloud', extension: 'bin' } });
    // With no room left, the second call must answer from the opId of the first, without reading
    // or asking for space. Without an opId it is a new import and is refused.
    desk.freeBytes = 0;
    expect([await assets.importStreamed(request, read), await assets.checkImport(request.opId)]).toEqual([
      saved,
      saved,
    ]);
    expect(await assets.importStreamed({ ...request, opId: undefined }, read)).toEqual(failed('disk-space'));
    expect(read).toHaveBeenCalledOnce();
    const checks = [{}, { name: '' }, { folderId: 'f-none' }].map((more) =>
      assets.checkImportName({ ...request, ...more }),
    );
    expect(checks).toEqual(['name-taken', 'ok', 'folder-missing']);
  });

  it('commits no stream of which a chunk was lost to a closing vault, whatever its producer says', async () => {
    const result = await vault.assets.importStreamed(request, async (onChunk) => {
      await onChunk(LONG.subarray(0, MIB));
      desk.setAccess(NO_CARD);
      // The producer swallows the failure and reports success. The vault has to remember by itself
      // that a chunk is missing, or it would store a file cut off after 1 MiB.
      await onChunk(LONG.subarray(MIB)).catch(() => undefined);
      return { ok: true };
    });
    expect([result, desk.vaultFiles('staging')]).toEqual([{ state: 'interrupted', opId: request.opId }, []]);
    await desk.open();
    // The id is known in the next opening but has no asset, so the caller can tell that the import
    // must be done again.
    expect(await vault.assets.checkImport(request.opId)).toEqual({ state: 'incomplete' });
  });

  it('lends a content in the version that was asked for, while the vault stays open', async () => {
    const { assets } = vault;
    const { id } = await desk.add('a.txt');
    expect(assets.assetForSend(id)).toEqual({ name: 'a.txt', size: 5, version: 1 });
    // The borrower gets the encrypted file and the context that decrypts it, not the plain bytes.
    const lent = await assets.withAssetSource(id, 1, ({ ctx, path }) =>
      decryptBytes(ctx, readFileSync(toNative(path))),
    );
    expect(lent.ok && Buffer.from(lent.value).toString()).toBe('a.txt');
    const nothing = async () => undefined;
    expect([
      await assets.withAssetSource(id, 2, nothing),
      await assets.streamAssetForSend(id, 2, nothing),
    ]).toEqual(['changed', 'changed'].map(refused));
    // The borrower returns without an error, but the vault was closed under it. What it read can't
    // be relied on, so the loan as a whole is refused.
    expect(await assets.withAssetSource(id, 1, async () => desk.setAccess(NO_CARD))).toEqual(
      refused('source-unreadable'),
    );
  });
});

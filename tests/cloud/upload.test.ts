/*
 * Drives uploads from picked source to stored file against one Cloud that is started once and
 * shared by all the tests below. A test sets its faults, levers and progress hook first, starts a
 * job, waits until it stops, and then compares status, reason, requests and stored bytes with what
 * it expects. Because the server, the user and the levers outlive a test, what is changed on them
 * has to be put back, and the hook after each test ends the jobs that are left. Stopped jobs are
 * mostly resumed in place, which shows what was kept from the first run.
 */
import { randomUUID } from 'node:crypto';
import { renameSync, utimesSync, writeFileSync } from 'node:fs';
import { toNative, windowsFiles } from '@corvel/windows-files';
import { afterAll, afterEach, beforeAll, beforeEach, expect, it, vi } from 'vitest';
import { MIB } from '#shared/storage-sizes';
import type { TaskAction, TaskStage } from '#shared/tasks';
import { cipherSizeOf } from '../../src/main/gm/object-format';
import { driveOf } from '../../src/main/user-files/import-source';
import { startScanner } from '../client/scanner';
import { taskIdOf, WAIT } from './cloud-user';
import { type Cloud, startCloud } from './start-cloud';

/**
 * A 400 to a part stops the job with needs-action but leaves its session open on the server, so
 * this path serves wherever an unfinished upload is wanted.
 */
const PART = '/cloud/uploads/*/parts/*';

let cloud: Cloud;
let folder: string;
beforeAll(async () => {
  cloud = await startCloud();
});
afterAll(() => cloud.stop());
beforeEach(async () => {
  // Names are compared within a folder, so a new one for each test lets them all upload to
  // file.bin without meeting the leftovers of the one before.
  folder = (await cloud.newFolder()).id;
});
afterEach(async () => {
  // Ending a job also gives up its session and its ciphertext, but the server may hear of it later
  // than control returns. The wait below therefore polls for both lists to be empty; otherwise a
  // leftover would turn up in the next test, which compares the same lists exactly.
  for (const { id } of cloud.tasks.intentsOf('cloud-upload')) await cloud.tasks.control(id, 'end');
  await vi.waitFor(() => expect([cloud.temporaries(), openSessions()]).toEqual([[], []]), WAIT);
});

/**
 * Read from the server's own state and not through the client, so it also shows sessions that no
 * job knows of.
 */
const openSessions = () => cloud.server.world.cloud.uploads.openOf(cloud.userId);
const names = async () => (await cloud.items(folder)).map(({ name }) => name);
/**
 * Takes the number from the last segment, so a path ending in /parts/3 gives 3. The order of
 * sending is levelled out by a numeric sort, but duplicates stay: a part sent twice shows up as
 * [1, 2, 2].
 */
const partNumbers = (paths: string[]) =>
  paths.map((path) => Number(path.split('/').at(-1))).sort((a, b) => a - b);
const upload = (path: string) => cloud.startUpload(path, 'file.bin', folder);

/**
 * Resolves when the job has stopped again, with its status and reason in one string; a completed
 * job has no reason and gives just the status. A job that refuses to resume fails here, not in the
 * caller.
 */
async function resume(id: string): Promise<string> {
  expect(await cloud.tasks.control(id, 'resume')).toBe(true);
  return cloud.outcome(id);
}

/**
 * The name list is compared as a whole, so this also proves that no second file came into being.
 * The bytes are fetched back through a real retrieval.
 */
async function expectStored(bytes: Buffer): Promise<void> {
  expect(await names()).toEqual(['file.bin']);
  expect((await cloud.retrieved((await cloud.item('file.bin', folder)).id)).equals(bytes)).toBe(true);
}

// The sizes take in the empty file and one that ends a single byte past a whole number of MIB.
it.each([0, 5000, 2 * MIB - 8256, 2 * MIB + 1])('stores and gives back a file of %i bytes', async (size) => {
  const { path, bytes } = cloud.newFile(size);
  expect(await cloud.outcome(await upload(path))).toBe('completed');
  await expectStored(bytes);
});

// The first upload shows that an asset can be a source at all; the second is held up at its
// opening so that the content can be replaced between start and resume.
it('uploads an asset of the vault, unless its content was replaced meanwhile', async () => {
  const { path, bytes } = cloud.newFile(2 * MIB + 5, `${randomUUID()}.bin`);
  cloud.levers.chosen = path;
  const pick = await cloud.ask('vault.pickSource', {});
  if (pick.state !== 'picked') throw new Error(pick.state);
  const made = await cloud.ask('vault.importPicked', {
    token: pick.token,
    name: pick.baseName,
    folderId: null,
  });
  if (made.state !== 'completed') throw new Error(made.state);
  const assetId = made.asset.id;
  const start = (name: string) =>
    cloud.ask('cloud.startUploadFromAsset', { assetId, parentId: folder, name });
  expect(await cloud.outcome(taskIdOf(await start('file.bin')))).toBe('completed');

  // A fault is spent on one request: the opening of second.bin fails, and the later resume gets
  // through to the server.
  cloud.server.fault({ method: 'POST', path: '/cloud/uploads', how: { status: 503 } });
  const id = taskIdOf(await start('second.bin'));
  expect(await cloud.outcome(id)).toBe('needs-action tasks.reason.offline');
  // The replacement has the same length as the old content, so a comparison of sizes would not
  // notice it.
  cloud.levers.chosen = cloud.newFile(bytes.length).path;
  const other = await cloud.ask('vault.pickSource', {});
  await cloud.ask('vault.replacePicked', { assetId, token: other.state === 'picked' ? other.token : '' });
  expect(await resume(id)).toBe('needs-action tasks.reason.source-changed');
  await expectStored(bytes);
});

// The limit is inclusive: 100 bytes pass with a maximum of 100 and fail with 99. The drive matters
// for a pick from the space, where a wrong drive and an uncertain one give different reasons.
it('refuses sources that are not what they should be', async () => {
  const { path } = cloud.newFile(100);
  const pick = (from: 'local' | 'space', maxFileBytes = 100) =>
    cloud.ask('cloud.pickSource', { maxFileBytes, from });
  const { drive } = cloud.levers;
  cloud.levers.chosen = path;
  expect(await pick('space')).toMatchObject({ state: 'picked', fileName: 'source.bin', size: 100 });
  expect(await pick('local', 99)).toMatchObject({ reason: 'too-large' });
  cloud.levers.drive = 'Q:';
  expect(await pick('space')).toMatchObject({ reason: 'outside-space' });
  cloud.levers.drive = 'uncertain';
  expect(await pick('space')).toMatchObject({ reason: 'space-not-open' });
  // The levers belong to the shared Cloud; without this the last pick and the tests after it would
  // still see the uncertain drive.
  cloud.levers.drive = drive;
  cloud.levers.chosen = cloud.encryption.path('');
  expect(await pick('local')).toMatchObject({ reason: 'source-unreadable' });
});

// The order counts. Both refusals come first and must leave the token usable, then two
// simultaneous starts must yield the same job, and only after that success is the token spent.
// TAKEN.bin against Taken.bin shows that case makes no difference.
it('starts one job for two equal presses, uses the token once, and keeps it over a refused name', async () => {
  await cloud.stored(1, 'Taken.bin', folder);
  const token = await cloud.pick(cloud.newFile(10).path);
  const start = (name: string) => cloud.ask('cloud.startUpload', { token, parentId: folder, name });
  expect(await start('TAKEN.bin')).toEqual({ error: 'name-taken' });
  expect(await start('CON.bin')).toEqual({ error: 'name-reserved' });
  const [first, second] = await Promise.all([start('file.bin'), start('file.bin')]);
  expect(second).toEqual(first);
  expect(await cloud.outcome(taskIdOf(first))).toBe('completed');
  expect(await start('again.bin')).toEqual({ error: 'token-expired' });
});

// A name can be held by a job or by a file, and the answers differ: upload-unfinished while the
// job waits to be resumed, name-taken once it has completed. The source is picked anew after the
// card returns, and that one token serves both restarts because a refusal does not use it up.
it('points to the unfinished upload that holds a name, also after the card was pulled', async () => {
  cloud.server.fault({ path: PART, how: { status: 400 } });
  const { path, bytes } = cloud.newFile(10);
  const id = await upload(path);
  await cloud.outcome(id);
  const token = await cloud.pick(path);
  const start = (name: string) => cloud.ask('cloud.startUpload', { token, parentId: folder, name });
  expect(await start('FILE.bin')).toEqual({ error: 'upload-unfinished' });
  await cloud.pullAndInsertCard();
  const again = await cloud.pick(path);
  const restart = () => cloud.ask('cloud.startUpload', { token: again, parentId: folder, name: 'file.bin' });
  expect(await restart()).toEqual({ error: 'upload-unfinished' });
  expect(await resume(id)).toBe('completed');
  expect(await restart()).toEqual({ error: 'name-taken' });
  await expectStored(bytes);
});

it('says of a name that only an upload out of its sight holds that no file has it yet', async () => {
  cloud.server.fault({ path: PART, how: { status: 400 } });
  const first = await upload(cloud.newFile(10).path);
  await cloud.outcome(first);
  // Copied while the session is still open, since ending the job removes it. The new
  // clientRequestId makes the reopened session a stranger to the client, which then has no job to
  // point to.
  const opening = { ...openSessions()[0]!, clientRequestId: randomUUID() };
  await cloud.tasks.control(first, 'end');
  await vi.waitFor(() => expect(openSessions()).toEqual([]), WAIT);
  const { uploads } = cloud.server.world.cloud;
  const { uploadId } = uploads.open(opening);

  const ids: string[] = [];
  // Both jobs start although the name is held and stop at the server's refusal. After the abort
  // the first one to resume gets the name, and the other now meets a real file: name-held has
  // become name-taken.
  for (const size of [10, 20]) {
    const id = await upload(cloud.newFile(size).path);
    expect(await cloud.outcome(id)).toBe('needs-action cloud.upload.name-held');
    ids.push(id);
  }
  uploads.abort(cloud.userId, uploadId);
  expect(await resume(ids[0]!)).toBe('completed');
  expect(await resume(ids[1]!)).toBe('needs-action cloud.upload.name-taken');
});

// The server's code decides the reason, not the status alone: a 404 with CLOUD_NOT_FOUND means
// that the target is missing, while a bare 404 is just a failure. CLOUD_NAME_TAKEN becomes
// name-held because no file of that name is visible in the folder.
it.each([
  [409, 'CLOUD_QUOTA_EXCEEDED', 'cloud.upload.quota'],
  [409, 'CLOUD_NAME_TAKEN', 'cloud.upload.name-held'],
  [404, 'CLOUD_NOT_FOUND', 'tasks.reason.target-missing'],
  [404, undefined, 'tasks.reason.failed'],
])('stops before it encrypts when the opening meets %i %s', async (status, code, reason) => {
  cloud.server.fault({ method: 'POST', path: '/cloud/uploads', how: { status, code } });
  const id = await upload(cloud.newFile(MIB).path);
  expect(await cloud.outcome(id)).toBe(`needs-action ${reason}`);
  // No temporary file means that no ciphertext was begun: the opening comes before the encryption,
  // so a refusal costs no work.
  expect(cloud.temporaries()).toEqual([]);
  expect(await resume(id)).toBe('completed');
});

// With 150 bytes free, the stuck upload of 100 reserves 100 and leaves 50, so a file of 51 is one
// byte too many. The reservation counts the size of the source, not that of its ciphertext.
it('holds the size of an open upload against the quota', async () => {
  const { tree } = cloud.server.world.cloud;
  const { usedBytes, quotaBytes } = tree.space(cloud.userId);
  tree.setLimits(cloud.userId, { quotaBytes: usedBytes + 150 });
  cloud.server.fault({ path: PART, how: { status: 400 } });
  expect(await cloud.outcome(await upload(cloud.newFile(100).path))).toBe('needs-action tasks.reason.failed');
  expect(await cloud.ask('cloud.status')).toMatchObject({
    quota: { reservedBytes: 100, availableBytes: 50 },
  });
  const second = await cloud.startUpload(cloud.newFile(51).path, 'second.bin', folder);
  expect(await cloud.endOf(second)).toEqual({ state: 'failed', reason: 'quota-exceeded' });
  // The user is shared with the tests that follow, which need room for files of several MIB.
  tree.setLimits(cloud.userId, { quotaBytes });
});

it('notices a source that was touched after it was picked, or saved while it was being encrypted', async () => {
  const touched = cloud.newFile(10).path;
  const token = await cloud.pick(touched);
  // Changes just the timestamps; content and size stay as they were. The start is still accepted,
  // and it is the job that notices.
  utimesSync(toNative(touched), 1, 1);
  const early = taskIdOf(await cloud.ask('cloud.startUpload', { token, parentId: folder, name: 'a.bin' }));
  expect(await cloud.outcome(early)).toBe('needs-action tasks.reason.source-changed');

  const { path } = cloud.newFile(3 * MIB);
  // Writes the same number of bytes in the middle of the run, so the size cannot give the change
  // away. Neither a file nor a temporary copy may remain of the mixed content.
  cloud.onProgress('encrypting', MIB, () => writeFileSync(toNative(path), Buffer.alloc(3 * MIB)));
  const id = await upload(path);
  expect(await cloud.outcome(id)).toBe('needs-action tasks.reason.source-changed');
  expect([await names(), cloud.temporaries()]).toEqual([[], []]);
});

it('says of a source that another program has locked that it can’t be read, and goes on once it is free', async () => {
  const { path, bytes } = cloud.newFile(100);
  // Taken before the spy is set: the mock passes other files on to this function, and through
  // windowsFiles.open it would call itself without end.
  const { open } = windowsFiles;
  const locked = Object.assign(new Error('EBUSY: resource busy or locked'), { code: 'EBUSY' });
  const opening = vi
    .spyOn(windowsFiles, 'open')
    .mockImplementation((file, flags) => (file === path ? Promise.reject(locked) : open(file, flags)));
  const id = await upload(path);
  expect(await cloud.outcome(id)).toBe('needs-action assets.import.unreadable');
  opening.mockRestore();
  expect(await resume(id)).toBe('completed');
  await expectStored(bytes);
});

it('waits for the drive on which its source lies, and goes on once that is open again', async () => {
  const { path, bytes } = cloud.newFile(3 * MIB);
  const away = `${toNative(path)}-closed`;
  // The source vanishes and its drive counts as closed in the same step. The job must blame the
  // closed drive, both when it stops and when it is resumed too early.
  cloud.onProgress('encrypting', 2 * MIB, () => {
    renameSync(toNative(path), away);
    cloud.levers.closedDrive = driveOf(path);
  });
  const id = await upload(path);
  expect([await cloud.outcome(id), await resume(id)]).toEqual(
    Array(2).fill('needs-action tasks.reason.space-closed'),
  );
  renameSync(away, toNative(path));
  cloud.levers.closedDrive = null;
  // Records the first progress after the resume. The job stopped with 2 MIB sealed and goes on in
  // steps of one MIB, so the first report is 3 MIB; a fresh start would have reported 1 MIB.
  const done: number[] = [];
  cloud.onProgress('encrypting', 1, (_id) => done.push(cloud.tasks.view(id)!.done));
  expect([await resume(id), done]).toEqual(['completed', [3 * MIB]]);
  await expectStored(bytes);
});

// The pause while encrypting comes at 2 MIB, late enough for a checkpoint, hence the reason that
// ends in kept.
it.each<[TaskStage, number, TaskAction, string]>([
  ['encrypting', 2 * MIB, 'pause', 'paused tasks.reason.paused-encrypting-kept'],
  ['uploading', MIB, 'pause', 'paused tasks.reason.paused-uploading'],
  ['encrypting', MIB, 'cancel', 'cancelled'],
  ['uploading', MIB, 'cancel', 'cancelled'],
])('%s at %i, %s: %s; nothing is done twice', async (stage, done, action, outcome) => {
  const { path, bytes } = cloud.newFile(6 * MIB);
  // Both watchers and the count of sealings begin before the upload, so their totals cover the
  // interrupted run and the resumed one together. They must equal those of a run without a break:
  // seven parts, one key request, eleven sealing calls.
  const [parts, keys] = [cloud.watchRequests('PUT', /parts/), cloud.watchRequests('POST', /keys$/)];
  const sealings = cloud.encryption.calls('QCRDGmXtsUnits');
  cloud.onProgress(stage, done, (id) => cloud.tasks.control(id, action));
  const id = await upload(path);
  expect(await cloud.outcome(id)).toBe(outcome);
  // A cancelled job has nothing to resume; it must have left no file, no ciphertext and no open
  // session.
  if (action === 'cancel')
    return expect([await names(), cloud.temporaries(), openSessions()]).toEqual([[], [], []]);

  expect(await resume(id)).toBe('completed');
  expect([partNumbers(parts()), keys().length]).toEqual([[1, 2, 3, 4, 5, 6, 7], 1]);
  // Six batches and the tail; a body and a tail each for the name and its tag.
  expect(cloud.encryption.calls('QCRDGmXtsUnits') - sealings).toBe(7 + 4);
  await expectStored(bytes);
});

it('goes on after a pause once a scanner has left its sealed copy', async () => {
  const { path, bytes } = cloud.newFile(3 * MIB);
  cloud.onProgress('encrypting', 2 * MIB, (id) => cloud.tasks.control(id, 'pause'));
  const id = await upload(path);
  await cloud.outcome(id);
  // Starts once the job has paused, so it meets the copy that the resume has to open again.
  const { inTheWay, leaves } = startScanner(/\\cloud-up-/);
  const resumed = resume(id);
  // Waits until the scanner is in the way, or until the job has stopped without meeting it;
  // waiting for the scanner alone could hang. It leaves only afterwards, so the resume has to
  // outlast it.
  await Promise.race([inTheWay(), resumed]);
  leaves();
  expect(await resumed).toBe('completed');
  await expectStored(bytes);
});

it('takes no memory for parts of a byte, and sends none that is too large for it', async () => {
  const { uploads } = cloud.server.world.cloud;
  // Bound before the spy replaces it, so the mock can still ask for the real session and change
  // just its part size and count.
  const session = uploads.session.bind(uploads);
  const size = 65 * MIB;
  const planned = vi.spyOn(uploads, 'session');
  const planParts = (partSize: number) =>
    planned.mockImplementation((...of) => {
      const partCount = Math.ceil(cipherSizeOf(size) / partSize);
      return { ...session(...of), partSize, partCount };
    });
  const parts = cloud.watchRequests('PUT', /parts/);
  // A part of 2 ** 40 bytes makes a plan of one part for the whole file. The job has to fail
  // before it sends anything.
  planParts(2 ** 40);
  const id = await upload(cloud.newFile(size).path);
  expect([await cloud.outcome(id), parts()]).toEqual(['needs-action tasks.reason.failed', []]);

  // Parts of one byte make as many parts as the ciphertext has bytes, some 68 million. A list with
  // an entry for each would need several bytes apiece and so exceed the limit below, which is one
  // byte of heap per byte of source. The job gives up after parts 1 to 4.
  planParts(1);
  const before = process.memoryUsage().heapUsed;
  expect(await resume(id)).toBe('needs-action tasks.reason.failed');
  expect(partNumbers(parts())).toEqual([1, 2, 3, 4]);
  expect(process.memoryUsage().heapUsed - before).toBeLessThan(size);
  // The spy sits on the shared server and would go on planning one-byte parts for later tests.
  planned.mockRestore();
});

// Pausing straight after the start gives paused-encrypting without the ending kept, and no
// temporary file; the resume then begins from the source again.
it('keeps no ciphertext when it is paused before its first checkpoint', async () => {
  const { path, bytes } = cloud.newFile(10);
  const id = await upload(path);
  await cloud.tasks.control(id, 'pause');
  expect([await cloud.outcome(id), cloud.temporaries()]).toEqual([
    'paused tasks.reason.paused-encrypting',
    [],
  ]);
  expect(await resume(id)).toBe('completed');
  await expectStored(bytes);
});

it.each(['encrypting', 'uploading'] as const)('goes on after the card was pulled while %s', async (stage) => {
  const { path, bytes } = cloud.newFile(6 * MIB);
  const parts = cloud.watchRequests('PUT', /parts/);
  // Set up before the upload so that the stage cannot slip by. Resolving with the promise of
  // pullAndInsertCard makes back wait until the card is in again and the jobs are attached, not
  // just until the pull.
  const back = new Promise((resolve) =>
    cloud.onProgress(stage, 2 * MIB, () => resolve(cloud.pullAndInsertCard())),
  );
  const taskId = await upload(path);
  await back;
  // The check can say failed for certain, not unknown, because no commit had been sent. Parts 1 to
  // 7 then appear once each over both runs.
  expect(await cloud.ask('cloud.checkUpload', { taskId })).toMatchObject({ state: 'failed' });
  expect(await resume(taskId)).toBe('completed');
  expect(partNumbers(parts())).toEqual([1, 2, 3, 4, 5, 6, 7]);
  await expectStored(bytes);
});

it('waits for a server that has gone in mid-upload, and then sends only what is missing', async () => {
  const { path, bytes } = cloud.newFile(9 * MIB);
  let stopped = Promise.resolve();
  // The promise is kept because the server must have stopped fully before it is started again.
  cloud.onProgress('uploading', 2 * MIB, () => {
    stopped = cloud.server.stop();
  });
  const id = await upload(path);
  await cloud.until(id, ({ status }) => status === 'waiting-network');
  await stopped;
  const { done, total } = cloud.tasks.view(id)!;
  const parts = cloud.watchRequests('PUT', /parts/);
  await cloud.server.start();
  expect(await cloud.outcome(id)).toBe('completed');
  // Nobody resumes the job; it goes on by itself when the server answers. What was missing decides
  // the number of requests: with 6.5 MIB left, for example, there are seven, as the last part may
  // be shorter.
  expect(parts().length).toBe(Math.ceil((total - done) / MIB));
  await expectStored(bytes);
});

// With cut-after the server has carried out the commit and only its answer is lost; with
// cut-before the commit never took effect. The client sees the same in both cases and must not
// guess.
it.each([
  ['cut-after', 'done'],
  ['cut-before', 'failed'],
] as const)('a commit that is %s is unknown, and its check says %s', async (how, state) => {
  const { path, bytes } = cloud.newFile(5000);
  cloud.server.fault({ path: '/cloud/uploads/*/commit', how });
  const taskId = await upload(path);
  expect(await cloud.endOf(taskId)).toEqual({ state: 'unknown' });
  // A bare 404 proves nothing about the upload, so the first check stays unknown. The fault is
  // then spent, and the second check gets the real answer.
  cloud.server.fault({ method: 'GET', path: '/cloud/uploads/*', how: { status: 404 } });
  expect(await cloud.ask('cloud.checkUpload', { taskId })).toEqual({ state: 'unknown' });
  expect(await cloud.ask('cloud.checkUpload', { taskId })).toMatchObject({ state });
  if (state === 'failed') expect(await resume(taskId)).toBe('completed');
  await expectStored(bytes);
});

// The lost commit comes after the last part, so the ciphertext is complete when the session
// disappears. An unknown outcome must keep that ciphertext, or the resume would have nothing to
// send.
it.each(['forget', 'abort'] as const)('opens a new session after the server’s %s of the old', async (end) => {
  const { path, bytes } = cloud.newFile(MIB);
  cloud.server.fault({ path: '/cloud/uploads/*/commit', how: 'cut-before' });
  const taskId = await upload(path);
  expect(await cloud.outcome(taskId)).toBe('unknown');
  const { uploads } = cloud.server.world.cloud;
  const { uploadId } = openSessions()[0]!;
  if (end === 'forget') uploads.forget(uploadId);
  else uploads.abort(cloud.userId, uploadId);
  // The finished ciphertext is all that it needs.
  writeFileSync(toNative(path), 'gone');
  expect(await cloud.ask('cloud.checkUpload', { taskId })).toMatchObject({ state: 'failed' });
  expect(await resume(taskId)).toBe('completed');
  await expectStored(bytes);
});

it('finds its session again when the answer to the opening got lost', async () => {
  // The session exists on the server although the job saw a failure. Were the resume to open
  // another, the first would hold the name against it.
  cloud.server.fault({ method: 'POST', path: '/cloud/uploads', how: 'cut-after' });
  const { path, bytes } = cloud.newFile(10);
  const id = await upload(path);
  expect(await cloud.outcome(id)).toBe('needs-action tasks.reason.offline');
  expect(await resume(id)).toBe('completed');
  await expectStored(bytes);
});

// The job never got the answer with its session, yet ending it must free the name. In the second
// case the first DELETE is refused as well, and the next upload has to succeed all the same.
it.each([false, true])(
  'frees the name of an ended job for the next, server away at the end: %s',
  async (isAway) => {
    cloud.server.fault({ method: 'POST', path: '/cloud/uploads', how: 'cut-after' });
    const { path, bytes } = cloud.newFile(10);
    const id = await upload(path);
    await cloud.outcome(id);
    if (isAway) cloud.server.fault({ method: 'DELETE', path: '/cloud/uploads/*', how: { status: 503 } });
    await cloud.tasks.control(id, 'end');
    expect(await cloud.outcome(await upload(path))).toBe('completed');
    await expectStored(bytes);
  },
);

it.each([
  ['cancel', 'cancelled'],
  ['end', 'ended'],
] as const)('tells the server what it has missed once the card is back: %s', async (action, status) => {
  // A cancelled run has a try of its own.
  const refusals = action === 'cancel' ? 2 : 1;
  for (let call = 1; call <= refusals; call++) {
    // The call number picks which matching request fails, so for a cancel the first and the second
    // DELETE are both refused.
    cloud.server.fault({ method: 'DELETE', path: '/cloud/uploads/*', call, how: { status: 503 } });
  }
  const aborts = cloud.watchRequests('DELETE', /uploads/);
  // A threshold of 0 acts on the first report of the uploading stage, when the session is open.
  // The other branch reaches an open session through a refused part.
  if (action === 'cancel') cloud.onProgress('uploading', 0, (id) => cloud.tasks.control(id, action));
  else cloud.server.fault({ path: PART, how: { status: 400 } });
  const id = await upload(cloud.newFile(10).path);
  await cloud.outcome(id);
  await cloud.tasks.control(id, 'end');
  await vi.waitUntil(() => aborts().length === refusals, WAIT);
  // A cancelled job keeps that status even after the end that follows. The session is still open
  // because the server has refused every DELETE so far; the return of the card brings the next
  // try.
  expect([cloud.tasks.view(id)?.status, openSessions().length]).toEqual([status, 1]);

  await cloud.pullAndInsertCard();
  await vi.waitFor(() => expect(openSessions()).toEqual([]), WAIT);
});

/*
 * Tests the ways out of the cloud space: retrieving a file to the open drive, saving it to the
 * vault, and previewing it. All tests share one running cloud and one stored file, so each has to
 * put back the levers, bits and card that it changed. Most follow one pattern: hook a disturbance
 * to a stage of the job, start it, compare the outcome, then resume and count the ranges fetched
 * again. That count tells whether the encrypted download was kept or thrown away.
 */
import { randomUUID } from 'node:crypto';
import { readFileSync, rmSync, writeFileSync } from 'node:fs';
import { toNative, windowsFiles, windowsPath } from '@corvel/windows-files';
import { afterAll, afterEach, beforeAll, describe, expect, it, vi } from 'vitest';
import { MIB } from '#shared/storage-sizes';
import type { TaskAction, TaskStage } from '#shared/tasks';
import type { TaskRecord } from '../../src/main/task/task-record';
import { partFileOf } from '../../src/main/transfer/decrypt-download';
import { startScanner } from '../client/scanner';
import { WAIT } from './cloud-user';
import { type Cloud, startCloud } from './start-cloud';

const CONTENT = '/cloud/nodes/*/content';

let cloud: Cloud;
/**
 * A full download of these 6 MiB takes seven requests in the tests below: six ranges of 1 MiB and
 * a seventh for what the stored content has beyond them. The extension is in capitals because a
 * save to the vault is expected to lower it.
 */
let file: Awaited<ReturnType<Cloud['stored']>>;
beforeAll(async () => {
  cloud = await startCloud();
  file = await cloud.stored(6 * MIB, 'report.PDF');
});
afterAll(() => cloud.stop());
// The mocks go first, so that ending the leftover jobs works on the real file functions. Their
// files may disappear a little after `control` has returned, hence the wait; without it the next
// test could count a temporary that isn't its own.
afterEach(async () => {
  vi.restoreAllMocks();
  for (const kind of ['cloud-retrieve', 'cloud-save-to-vault'] as const) {
    for (const { id } of cloud.tasks.intentsOf(kind)) await cloud.tasks.control(id, 'end');
  }
  await vi.waitFor(() => expect(cloud.temporaries()).toEqual([]), WAIT);
});

/**
 * `newPath` makes a folder for each target, so whatever is listed here besides the target was left
 * by the job.
 */
const beside = (target: string) => cloud.namesIn(windowsPath.dirname(target));
/**
 * Throws if there is no target, so it is only for places where a file must exist.
 */
const holdsFile = (target: string) => readFileSync(toNative(target)).equals(file.bytes);
const systemError = (code: string) => Object.assign(new Error(code), { code });
const failCard = () => cloud.encryption.program.card.fault({ fn: 'QCRDGmXtsUnits', call: 1, how: 1 });

/**
 * The job has to accept the action. Otherwise `outcome` might report the state in which it had
 * stopped before.
 */
async function resume(id: string): Promise<string> {
  expect(await cloud.tasks.control(id, 'resume')).toBe(true);
  return cloud.outcome(id);
}

/** Flips a bit on the server; the second call puts it right. */
function flipBit(): void {
  const { tree, parts } = cloud.server.world.cloud;
  const path = parts.pathOf(tree.node(cloud.userId, file.id).uploadId!, 3);
  const bytes = readFileSync(path);
  // XOR with 1 is its own inverse: 0x40 becomes 0x41, and 0x40 again. An odd number of calls would
  // leave the shared file damaged for the tests that follow.
  bytes[77]! ^= 1;
  writeFileSync(path, bytes);
}

describe('a retrieve', () => {
  it('takes only a free place on the open drive', async () => {
    const target = cloud.newPath('copy.pdf');
    const { drive } = cloud.levers;
    cloud.levers.chosen = target;
    for (const [at, reason] of [
      [null, 'space-not-open'],
      ['uncertain', 'uncertain'],
      ['Q:', 'outside-space'],
    ] as const) {
      cloud.levers.drive = at;
      expect(await cloud.ask('cloud.pickTarget', { fileName: 'a' })).toEqual({ state: 'failed', reason });
    }
    // `afterEach` doesn't touch the levers, so the drive is put back by hand.
    cloud.levers.drive = drive;
    const token = await cloud.pickTarget(target);
    // The refusal doesn't use the token up: the same one is good for the next request, which fails
    // for another reason.
    expect(await cloud.ask('cloud.startRetrieve', { id: 'other', token })).toEqual({ error: 'not-found' });
    // The place was free when the token was given and is taken only now, so the start has to look
    // again and can't rely on the pick.
    writeFileSync(toNative(target), 'mine');
    expect(await cloud.ask('cloud.startRetrieve', { id: file.id, token })).toEqual({
      error: 'target-exists',
    });
  });

  it('of a file that is listed with an impossible size fails, and takes no memory for it', async () => {
    const { tree } = cloud.server.world.cloud;
    // Bound before the spy is set, so that the mock reaches the real listing and doesn't call
    // itself.
    const list = tree.list.bind(tree);
    vi.spyOn(tree, 'list').mockImplementationOnce((...of) =>
      list(...of).map((node) => ({ ...node, plainSize: 2 ** 50 })),
    );
    // Uses up the forged listing, which makes the client believe in 2 ** 50 bytes. The listing at
    // the end of the test gives it the true size again.
    await cloud.items();
    const id = await cloud.startRetrieve(file.id, cloud.newPath('copy.pdf'));
    expect(await cloud.outcome(id)).toBe('needs-action tasks.reason.failed');
    await cloud.items();
  });

  it('lets one of two jobs with the same target win, with its own content', async () => {
    const other = await cloud.stored(6 * MIB);
    const target = cloud.newPath('copy.pdf');
    // Both targets are picked while the place is still free, so neither job can be refused at the
    // pick.
    const tokens = [await cloud.pickTarget(target), await cloud.pickTarget(target)];
    const ends = await Promise.all(
      [file, other].map(async ({ id }, at) => {
        const start = await cloud.ask('cloud.startRetrieve', { id, token: tokens[at]! });
        return 'taskId' in start ? cloud.outcome(start.taskId) : start.error;
      }),
    );
    // Sorted, because either job may win. The two files have the same size, so only a comparison
    // of the bytes shows that the winner's content wasn't mixed with the other's.
    expect(ends.toSorted()).toEqual(['completed', 'needs-action tasks.reason.target-exists']);
    const winner = ends[0] === 'completed' ? file : other;
    expect([beside(target), readFileSync(toNative(target)).equals(winner.bytes)]).toEqual([
      ['copy.pdf'],
      true,
    ]);
  });

  it('never takes a stranger’s file of the same size for its own', async () => {
    const target = cloud.newPath('copy.pdf');
    // The strange file appears after the start, when the check for a free place has already
    // passed. It has the size of the expected result, so a job that went by size alone would take
    // it for finished.
    cloud.onProgress('decrypting', MIB, () => writeFileSync(toNative(target), Buffer.alloc(6 * MIB)));
    const id = await cloud.startRetrieve(file.id, target);
    expect(await cloud.outcome(id)).toBe('needs-action tasks.reason.target-exists');
    // Resuming doesn't help while the file is there, and doesn't overwrite it either; the job
    // completes only after the user has removed it.
    expect(await resume(id)).toBe('needs-action tasks.reason.target-exists');
    expect([beside(target), holdsFile(target)]).toEqual([['copy.pdf'], false]);
    rmSync(toNative(target));
    expect([await resume(id), holdsFile(target)]).toEqual(['completed', true]);
  });

  it.each<[TaskStage, TaskAction, string]>([
    ['downloading', 'pause', 'paused tasks.reason.paused-downloading'],
    ['decrypting', 'pause', 'paused tasks.reason.paused-decrypting'],
    ['downloading', 'cancel', 'cancelled'],
    ['decrypting', 'cancel', 'cancelled'],
  ])('%s, %s: %s, without plaintext left or a range fetched twice', async (stage, action, outcome) => {
    const target = cloud.newPath('copy.pdf');
    // Watched from before the start until after the resumption, so the 7 below covers both runs
    // together. A range fetched twice would make it 8.
    const ranges = cloud.watchRequests('GET', /content$/);
    cloud.onProgress(stage, MIB, (id) => cloud.tasks.control(id, action));
    const id = await cloud.startRetrieve(file.id, target);
    expect(await cloud.outcome(id)).toBe(outcome);
    // A paused job keeps one temporary, its encrypted download, while a cancelled one keeps none.
    // In both cases the target's folder is empty, even if decrypting had begun.
    expect([beside(target), cloud.temporaries().length]).toEqual([[], action === 'pause' ? 1 : 0]);
    if (action === 'cancel') return;
    expect([await resume(id), holdsFile(target), ranges().length]).toEqual(['completed', true, 7]);
  });

  it('that was paused goes on once a scanner has left its download', async () => {
    cloud.onProgress('downloading', MIB, (id) => cloud.tasks.control(id, 'pause'));
    const id = await cloud.startRetrieve(file.id, cloud.newPath('copy.pdf'));
    await cloud.outcome(id);
    const { inTheWay, leaves } = startScanner(/\\cloud-down-/);
    const resumed = resume(id);
    // Ends as well if the job finishes without meeting the scanner; waiting for `inTheWay` alone
    // could then hang.
    await Promise.race([inTheWay(), resumed]);
    leaves();
    expect(await resumed).toBe('completed');
  });

  // The helpers defined further down are wrapped in functions, because this table is built before
  // their `const` lines have run. `failCard` stands at the top of the module and can be named
  // directly.
  it.each<[string, string, () => unknown]>([
    ['the card fails', 'not-ready', failCard],
    ['the drive is full', 'disk-full', () => failOpening('ENOSPC')],
    ['the drive fails', 'failed', () => failOpening('EIO')],
    ['it cannot be placed', 'failed', () => failPlacing()],
    ['the drive has closed', 'space-closed', () => Object.assign(cloud.levers, { drive: null })],
  ])('keeps its download when %s: %s', async (_what, reason, spoil) => {
    const target = cloud.newPath('copy.pdf');
    const { drive } = cloud.levers;
    // At the first step of decrypting the download is complete, so after any of these failures the
    // resumed job should fetch nothing.
    cloud.onProgress('decrypting', 0, spoil);
    const id = await cloud.startRetrieve(file.id, target);
    expect(await cloud.outcome(id)).toBe(`needs-action tasks.reason.${reason}`);
    expect(beside(target)).toEqual([]);
    cloud.levers.drive = drive;
    const ranges = cloud.watchRequests('GET', /content$/);
    expect([await resume(id), holdsFile(target), ranges()]).toEqual(['completed', true, []]);
  });

  const failOpening = (code: string) =>
    vi.spyOn(windowsFiles, 'open').mockRejectedValueOnce(systemError(code));
  // Links go on failing until `afterEach` restores them, whereas the rename below fails once. The
  // first run therefore can't place its file in either way, and the resumed one gets through by
  // renaming.
  const failLinks = () => vi.spyOn(windowsFiles, 'link').mockRejectedValue(systemError('EPERM'));
  const failPlacing = () => [
    failLinks(),
    vi.spyOn(windowsFiles, 'rename').mockRejectedValueOnce(systemError('EIO')),
  ];

  it('goes on without a download after the card was pulled while it decrypted', async () => {
    const target = cloud.newPath('copy.pdf');
    // Resolves only when the card is back in, not when it is pulled, so the job isn't resumed
    // without a card.
    const back = new Promise((resolve) =>
      cloud.onProgress('decrypting', MIB, () => resolve(cloud.pullAndInsertCard())),
    );
    const id = await cloud.startRetrieve(file.id, target);
    await back;
    await vi.waitFor(() => expect(beside(target)).toEqual([]), WAIT);
    const ranges = cloud.watchRequests('GET', /content$/);
    expect([await resume(id), holdsFile(target), ranges()]).toEqual(['completed', true, []]);
    await cloud.items();
  });

  it('throws a damaged download away, and fetches it anew', async () => {
    const target = cloud.newPath('copy.pdf');
    flipBit();
    const id = await cloud.startRetrieve(file.id, target);
    // The bit is put right even if the outcome never comes. The server then has good content for
    // the resumption and for later tests.
    expect(await cloud.outcome(id).finally(flipBit)).toBe('needs-action tasks.reason.integrity');
    // Unlike after the failures above, the download is gone too: resuming with the same damaged
    // bytes would fail again.
    expect([beside(target), cloud.temporaries()]).toEqual([[], []]);
    expect([await resume(id), holdsFile(target)]).toEqual(['completed', true]);
  });

  it.each([
    [{ status: 404, code: 'CLOUD_NOT_FOUND' }, 'needs-action tasks.reason.source-missing'],
    [{ status: 404 }, 'needs-action tasks.reason.failed'],
    [{ status: 200, code: 'too short' }, 'needs-action tasks.reason.failed'],
    ['half', 'completed'],
  ] as const)('whose range meets %j: %s', async (how, outcome) => {
    // The first range arrives whole and the second meets the fault. A 404 means a missing source
    // only together with its code, and after a range cut in half the job recovers without the
    // user.
    cloud.server.fault({ path: CONTENT, call: 2, how });
    expect(await cloud.outcome(await cloud.startRetrieve(file.id, cloud.newPath('copy.pdf')))).toBe(outcome);
  });

  it.each([
    ['whole', () => file.bytes],
    ['only claimed', () => ''],
  ])('killed when its file is %s, ends with that file and no other', async (_state, content) => {
    const target = cloud.newPath('copy.pdf');
    let atPlacing: readonly TaskRecord[] = [];
    // Stops the job at the moment of placing and keeps the records as they were then: this is what
    // a killed client would find at its next start.
    vi.spyOn(windowsFiles, 'link').mockImplementationOnce(async () => {
      atPlacing = cloud.memory.store.records;
      throw systemError('EEXIST');
    });
    const id = await cloud.startRetrieve(file.id, target);
    await cloud.outcome(id);
    // A record written late would otherwise replace the older ones that are put back below.
    await cloud.tasks.writesEnded();
    writeFileSync(toNative(target), content());
    // Together with the target this is the disk after a kill: the complete part file still lies
    // beside it. The job must finish the target and remove the part file, hence the single name
    // expected below.
    writeFileSync(toNative(partFileOf(target, id)), file.bytes);
    cloud.memory.store.records = atPlacing;
    await cloud.tasks.attach(cloud.memory.scope);
    expect([await resume(id), beside(target), holdsFile(target)]).toEqual(['completed', ['copy.pdf'], true]);
  });

  it('that is cancelled while its drive is closed takes its half file away once that opens', async () => {
    const target = cloud.newPath('copy.pdf');
    const { drive } = cloud.levers;
    cloud.onProgress('decrypting', MIB, (id) => cloud.tasks.control(id, 'pause'));
    const id = await cloud.startRetrieve(file.id, target);
    await cloud.outcome(id);
    cloud.levers.drive = null;
    const unlink = vi.spyOn(windowsFiles, 'unlink');
    await cloud.tasks.control(id, 'cancel');
    // The download, and the half file that can't be seen yet.
    await vi.waitFor(() => expect(unlink.mock.settledResults[1]?.type).toBe('rejected'), WAIT);
    // The pause has already removed the real half file, so one is laid under the same name, as if
    // it had been hidden by the closed drive.
    writeFileSync(toNative(partFileOf(target, id)), 'half');
    // Nobody calls the job again from here on: it has to notice by itself that the drive is back.
    cloud.levers.drive = drive;
    await vi.waitFor(() => expect(beside(target)).toEqual([]), WAIT);
  });
});

describe('a save to the vault', () => {
  it('makes one asset with the cloud file’s extension and content', async () => {
    const start = () => cloud.ask('cloud.startSaveToAssets', { id: file.id, folderId: null, name: ' Q3 ' });
    // Both requests are sent before either is answered, and equal answers mean the same `taskId`,
    // so a double click makes one job. The name is stored without its spaces, as 'Q3'.
    const [first, second] = await Promise.all([start(), start()]);
    expect(second).toEqual(first);
    expect(await cloud.endOf('taskId' in first ? first.taskId : '')).toEqual({ state: 'done' });
    const [asset] = await cloud.assetsNamed('Q3');
    expect(asset).toMatchObject({ extension: 'pdf', size: 6 * MIB });
    const preview = await cloud.ask('vault.preview', { assetId: asset!.id });
    expect(preview.ok && file.bytes.equals(preview.bytes)).toBe(true);
    expect(await start()).toEqual({ error: 'name-taken' });
  });

  it('is refused beforehand for a missing folder or a short disk', async () => {
    const start = (folderId: string | null) =>
      cloud.ask('cloud.startSaveToAssets', { id: file.id, folderId, name: 'x' });
    expect(await start('gone')).toEqual({ error: 'not-found' });
    const { freeBytes } = cloud.levers;
    // More than the 6 MiB of the file and still too little: a save needs room for more than the
    // finished asset.
    cloud.levers.freeBytes = 8 * MIB;
    expect(await start(null)).toEqual({ error: 'disk-space' });
    cloud.levers.freeBytes = freeBytes;
  });

  // A failing card leaves the download intact, so 0 ranges are fetched anew; a damaged one is
  // thrown away, so all 7 are. The card's fault strikes once and needs no mending.
  it.each([
    ['not-ready', 0, failCard, () => undefined],
    ['integrity', 7, flipBit, flipBit],
  ])('stopped with %s, fetches %i ranges when resumed', async (reason, fetched, spoil, mend) => {
    const name = randomUUID();
    cloud.onProgress(reason === 'integrity' ? 'downloading' : 'decrypting', 0, spoil);
    const id = await cloud.startSave(file.id, name);
    expect(await cloud.outcome(id)).toBe(`needs-action tasks.reason.${reason}`);
    expect(await cloud.assetsNamed(name)).toEqual([]);
    mend();
    const ranges = cloud.watchRequests('GET', /content$/);
    expect([await resume(id), ranges().length]).toEqual(['completed', fetched]);
  });

  it.each([
    ['unknown', 'check-result'],
    ['interrupted', 'resume'],
  ] as const)('whose import took effect but was told as %s is settled by %s', async (state, action) => {
    const { assets } = cloud.vault;
    // Taken before the spy replaces it, so that the mock can run the real import and then
    // misreport its result.
    const { importStreamed } = assets;
    vi.spyOn(assets, 'importStreamed').mockImplementationOnce(async (request, read) => {
      await importStreamed(request, read);
      return { state, opId: request.opId! };
    });
    const name = randomUUID();
    const id = await cloud.startSave(file.id, name);
    await cloud.outcome(id);
    expect(await cloud.tasks.control(id, action)).toBe(true);
    // One asset shows that the job recognised the import that had taken effect and didn't repeat
    // it.
    expect([await cloud.outcome(id), (await cloud.assetsNamed(name)).length]).toEqual(['completed', 1]);
  });
});

describe('a preview', () => {
  const preview = (id: string) => cloud.ask('cloud.preview', { id });
  const refusal = (reason: string) => ({ ok: false, reason });

  it('is one job for two requests, and writes no file', async () => {
    const opened = vi.spyOn(windowsFiles, 'open');
    for (const result of await Promise.all([preview(file.id), preview(file.id)])) {
      // A refused preview gives false here, which differs from the expected pair and so fails the
      // test.
      expect(result.ok && [result.mime, file.bytes.equals(result.bytes)]).toEqual(['application/pdf', true]);
    }
    expect(cloud.tasks.intentsOf('cloud-preview')).toHaveLength(1);
    expect(opened).not.toHaveBeenCalled();
  });

  it('says why there is none', async () => {
    expect(await preview((await cloud.stored(5, 'notes.txt')).id)).toEqual(refusal('unsupported'));
    expect(await preview((await cloud.stored(10 * MIB + 1, 'large.JPG')).id)).toEqual(refusal('too-large'));
    flipBit();
    expect(await preview(file.id).finally(flipBit)).toEqual(refusal('unreadable'));
    const deleted = await cloud.stored(5, 'deleted.png');
    await cloud.ask('cloud.remove', deleted);
    expect(await preview(deleted.id)).toEqual(refusal('not-found'));
    // Comes last because it leaves the client without a verified card; the next test verifies it
    // anew before doing anything else.
    cloud.onProgress('downloading', 0, () => cloud.verify(null));
    expect(await preview(file.id)).toEqual(refusal('not-ready'));
  });

  it('doesn’t call the file unreadable when its card is pulled', async () => {
    await cloud.verifyAnew();
    await cloud.items();
    // Decrypting fails here just as it does with damaged content, but the reason must name the
    // card, or the user would give up a good file.
    cloud.onProgress('decrypting', 0, () => cloud.encryption.program.card.pull());
    expect(await preview(file.id).finally(cloud.pullAndInsertCard)).toEqual(refusal('not-ready'));
  });
});

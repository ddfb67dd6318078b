/*
 * Follows files from the sender's disk through the service to the receiver's disk or vault, and
 * disturbs them on the way. Most tests hook into a job's progress, where they pause, cancel, pull
 * the card, close the drive or stop the service, then press a button of the job and compare the
 * bytes that arrive. They share two clients and a service, which `withPair` fills in. Besides the
 * result, they look at what is left behind: temporary files, pending messages and chunks that were
 * transferred twice.
 */
import {
  appendFileSync,
  existsSync,
  renameSync,
  rmSync,
  truncateSync,
  utimesSync,
  writeFileSync,
} from 'node:fs';
import { toNative, windowsFiles, windowsPath } from '@corvel/windows-files';
import { afterEach, describe, expect, it, vi } from 'vitest';
import { FILE_MAX_BYTES } from '#shared/conversation';
import { MIB } from '#shared/storage-sizes';
import { MessageStore } from '../../src/main/conversation/message-store';
import { GmKeyError } from '../../src/main/gm/key-error';
import { driveOf } from '../../src/main/user-files/import-source';
import { eventually } from '../client/eventually';
import { startScanner } from '../client/scanner';
import type { Server } from '../client/server';
import { withPair } from './pair';
import { type Person, watchRequests } from './people';
import { bytesAt, namesIn } from './user';

/**
 * Filled in by the callback of `withPair`, after the tables of `it.each` have been built. That is
 * why the tables hold functions: they read these variables only when a test runs.
 */
let server: Server;
let li: Person;
let wu: Person;
let id: string;
withPair((pair) => ({ server, li, wu, conversationId: id } = pair));
// Spies sit on shared objects such as `windowsFiles`, so one that stayed would reach into the next
// test.
afterEach(() => void vi.restoreAllMocks());

/** Three chunks, the last of them short. */
const SIZE = 2.5 * MIB;
/**
 * The stars stand for the ids and the chunk's number, so a fault with `call: 2` hits the second
 * chunk request whichever chunk that carries.
 */
const CHUNK = '/conversations/*/attachments/*/chunk/*';
const failed = (reason: string) => ({ state: 'failed', reason });
const lastAttachment = () => server.world.attachments.ids().at(-1)!;
/**
 * Watches from the moment it is called, so it has to be set up before the transfer. The function
 * it returns gives the numbers at the end of the paths, in order: 0, 1, 1, 2 means that chunk 1
 * was asked for twice.
 */
const chunksOf = (method: string) => {
  const paths = watchRequests(server, method, /chunk/);
  return () => paths().map((path) => Number(path.split('/').at(-1)));
};
/**
 * Makes a listener for `onProgress`, which passes in the id of the running job.
 */
const pressing = (person: Person, action: 'pause' | 'cancel') => (job: string) =>
  person.run.tasks.control(job, action);

describe('picking', () => {
  const send = (token: string) => li.ask('conversation.sendPicked', { conversationId: id, token });

  it('gives a token that is good once, for that very file, and while the card stays', async () => {
    const { path } = li.newFile(0);
    const token = await li.pick(path);
    // Both sends start before either has ended, so the token must be used up at once and not only
    // after the first has succeeded.
    expect(await Promise.all([send(token), send(token)])).toMatchObject([
      { state: 'sent' },
      failed('source-changed'),
    ]);
    // An empty file is a valid one and arrives empty.
    expect(await wu.lastFile(id)).toHaveLength(0);

    // Three ways to make a token worthless: the file grows, the token is given back, or the card
    // is locked in between. Each gets a fresh token, so the earlier ones play no part.
    const spoilers = [
      () => appendFileSync(toNative(path), 'more'),
      (picked: string) => li.ask('conversation.releasePicked', { token: picked }),
      () => {
        li.lock();
        return li.unlock();
      },
    ];
    for (const spoil of spoilers) {
      const picked = await li.pick(path);
      await spoil(picked);
      expect(await send(picked)).toEqual(failed('source-changed'));
    }
  });

  it('takes 1 GiB and no byte more, and tells where a file really lies', async () => {
    const { path } = li.newFile(0, 'Large.ISO');
    const pick = (at: 'local' | 'space') => li.ask('conversation.pickFileForSend', { at });
    li.choose(path);
    // No drive is open yet, so picking from it is refused even though a file has been chosen.
    expect(await pick('space')).toEqual(failed('space-not-open'));
    li.run.levers.drive = driveOf(path);
    // Stretches the empty file to the exact limit without writing its content; one byte more is
    // then refused.
    truncateSync(toNative(path), FILE_MAX_BYTES);
    // Picked as `local`, but the file lies on the drive that now counts as the encrypted one, so
    // the answer says `space`. The extension comes back in lower case.
    expect(await pick('local')).toMatchObject({ size: FILE_MAX_BYTES, source: 'space', extension: 'iso' });
    truncateSync(toNative(path), FILE_MAX_BYTES + 1);
    expect(await pick('local')).toEqual(failed('too-large'));
  });
});

describe('sending', () => {
  it('sends no mixture of a file that is saved meanwhile', async () => {
    const { path } = li.newFile(SIZE);
    // The new content has the same length, so the size gives nothing away. Setting the times to
    // one second after the epoch makes sure that the modification time differs.
    li.onProgress('encrypting', MIB, () => {
      writeFileSync(toNative(path), Buffer.alloc(SIZE));
      utimesSync(toNative(path), 1, 1);
    });
    expect(await li.sendFile(id, path)).toEqual(failed('source-changed'));
    expect([await li.outcome(), await li.pending(id), await wu.received(id)]).toEqual(['ended', [], []]);
    await eventually(() => expect(li.temporaries()).toEqual([]));
  });

  it('goes on where it was paused, also after a restart, and stands in its conversation meanwhile', async () => {
    const { path, name, bytes } = li.newFile(SIZE);
    const puts = chunksOf('PUT');
    li.onProgress('encrypting', MIB, pressing(li, 'pause'));
    // The waiting call answers `cancelled` for a pause too; only the job's outcome tells that it
    // can go on.
    expect(await li.sendFile(id, path)).toEqual(failed('cancelled'));
    expect(await li.outcome()).toBe('paused paused-encrypting-kept');
    li.onProgress('uploading', MIB, pressing(li, 'pause'));
    expect(await li.press('resume')).toBe('paused paused-uploading');
    await li.restart();
    expect((await li.page(id)).pending).toMatchObject([{ text: name, state: 'paused' }]);
    expect(await li.press('resume')).toBe('completed');
    // Each chunk went up once, over two pauses and a restart.
    expect([puts(), li.temporaries()]).toEqual([[0, 1, 2], []]);
    expect((await wu.lastFile(id)).equals(bytes)).toBe(true);
  });

  it('leaves no sealed copy once its card has been replaced', async () => {
    li.onProgress('uploading', MIB, pressing(li, 'pause'));
    await li.sendFile(id, li.newFile(SIZE).path);
    // A card that has nothing to do with the first leaves the sealed copy alone. Only one that
    // lists the first among those it replaced has it removed.
    li.lock();
    li.run.become({ serial: 'another' });
    expect(li.temporaries()).toHaveLength(1);
    li.lock();
    li.run.levers.replaced = [li.serial()];
    li.run.become({ serial: 'replacement' });
    await eventually(() => expect(li.temporaries()).toEqual([]));
    // Back with the first card, the job is still there and can be cancelled, although its sealed
    // copy is gone.
    li.lock();
    await li.unlock();
    expect(await li.press('cancel')).toBe('cancelled');
  });

  it('tells its progress to whoever asks, without raising the revision', async () => {
    const seen: unknown[] = [];
    const { host } = li.run.conversations;
    // The second listener is set from within the first, so the two readings come from different
    // phases of the same job.
    li.onProgress('encrypting', 1, () => {
      seen.push(host.status());
      li.onProgress('uploading', SIZE, () => seen.push(host.status(), host.pending(id)[0]?.progress));
    });
    await li.sendFile(id, li.newFile(SIZE).path);
    // The second status must equal the first, so nothing in it has moved between the phases, while
    // the progress of the pending message has.
    expect(seen).toEqual([seen[0], seen[0], { phase: 'uploading', done: 2 * MIB, total: SIZE + 4160 }]);
  });

  it('waits for the network at its chunk, and gives up in the end', async () => {
    const { path, bytes } = li.newFile(SIZE);
    const puts = chunksOf('PUT');
    // The service goes away in the middle of the upload and stays away, so the waiting has to end
    // with `offline`.
    li.onProgress('uploading', MIB, () => server.stop());
    expect(await li.sendFile(id, path)).toEqual(failed('failed'));
    expect([await li.outcome(), (await li.pending(id))[0]?.state]).toEqual([
      'needs-action offline',
      'attention',
    ]);
    await server.start();
    server.fault({ path: CHUNK, call: 2, how: 'cut-before' });
    expect(await li.press('resume')).toBe('completed');
    // The resumed upload starts at chunk 1, as chunk 0 had arrived. The fault is counted from when
    // it was set, so it cuts chunk 2, which is then repeated within the same press.
    expect(puts().slice(-3)).toEqual([1, 2, 2]);
    expect((await wu.lastFile(id)).equals(bytes)).toBe(true);
  });

  it("keeps what it has uploaded over a gateway's 404", async () => {
    const puts = chunksOf('PUT');
    server.fault({ method: 'PUT', path: CHUNK, call: 2, how: { status: 404 } });
    expect(await li.sendFile(id, li.newFile(SIZE).path)).toEqual(failed('failed'));
    // Chunk 0 isn't repeated: the 404 stops the job at chunk 1, and the upload that has begun
    // stays valid.
    expect([await li.press('resume'), puts()]).toEqual(['completed', [0, 1, 1, 2]]);
  });

  it.each([
    ['has dropped the upload', () => server.world.attachments.drop(lastAttachment())],
    ['misses a chunk', () => rmSync(server.world.attachments.pathOf(lastAttachment(), 0))],
    [
      'has a wrong chunk',
      () => writeFileSync(server.world.attachments.pathOf(lastAttachment(), 0), Buffer.alloc(MIB)),
    ],
  ])('uploads the same ciphertext anew when the service %s', async (_what, spoil) => {
    const { path, bytes } = li.newFile(SIZE);
    // Paused after the first MiB, so that chunk 0 is at the service and can be spoiled.
    li.onProgress('uploading', MIB, pressing(li, 'pause'));
    await li.sendFile(id, path);
    await spoil();
    // Without the source, only the sealed copy can supply the bytes, so a success proves that
    // nothing was encrypted anew.
    rmSync(toNative(path));
    // The first press finds the damage and stops; the second starts the upload over.
    expect(await li.press('resume')).toBe('needs-action failed');
    expect(await li.press('resume')).toBe('completed');
    expect((await wu.lastFile(id)).equals(bytes)).toBe(true);
  });

  it.each(['encrypting', 'uploading'] as const)(
    'goes on after its card was pulled while %s',
    async (stage) => {
      const { path, bytes } = li.newFile(SIZE);
      li.onProgress(stage, MIB, () => {
        li.card.pull();
        li.lock();
      });
      // With the card gone the client can't say how the job ended, and must not claim a failure.
      expect(await li.sendFile(id, path)).toMatchObject({ state: 'unknown' });
      li.card.insert();
      await li.unlock();
      await eventually(async () => expect(await li.pending(id)).toMatchObject([{ state: 'task-unknown' }]));
      // The check finds that nothing was sent, and only then may the job be resumed.
      expect(await li.press('check-result')).toMatch(/^needs-action/);
      expect(await li.press('resume')).toBe('completed');
      expect((await wu.lastFile(id)).equals(bytes)).toBe(true);
    },
  );

  it('waits for the drive on which its file lies, and goes on once that is open again', async () => {
    const { path, bytes } = li.newFile(SIZE);
    const { levers } = li.run;
    const away = `${toNative(path)}-closed`;
    // The file is moved away as well as the drive marked closed, so the job can't get at it by its
    // old path.
    li.onProgress('encrypting', MIB, () => {
      renameSync(toNative(path), away);
      levers.closedDrive = driveOf(path);
    });
    await li.sendFile(id, path);
    // Resuming while the drive is closed ends at the same place and doesn't lose the job.
    expect([await li.outcome(), await li.press('resume')]).toEqual(
      Array(2).fill('needs-action space-closed'),
    );
    renameSync(away, toNative(path));
    levers.closedDrive = null;
    // As after a restart that opens it.
    levers.drive = 'uncertain';
    expect(await li.press('resume')).toBe('completed');
    expect((await wu.lastFile(id)).equals(bytes)).toBe(true);
  });

  it('sends nothing when the service asks for too few chunks', async () => {
    const { attachments } = server.world;
    const begin = attachments.begin.bind(attachments);
    vi.spyOn(attachments, 'begin').mockImplementationOnce((file) => ({ ...begin(file), totalChunks: 0 }));
    const completions = watchRequests(server, 'POST', /complete$/);
    // No completion request may go out, since with no chunks uploaded it would announce a file
    // without content.
    expect([await li.sendFile(id, li.newFile(10).path), completions()]).toEqual([failed('failed'), []]);
  });

  it('encrypts again when its temporary file is gone', async () => {
    const { path, bytes } = li.newFile(SIZE);
    li.onProgress('uploading', MIB, pressing(li, 'pause'));
    await li.sendFile(id, path);
    // Takes the whole folder and not just the file, so resuming has to create it again and encrypt
    // from the source, which is still there.
    rmSync(toNative(li.tmpDir), { recursive: true });
    expect(await li.press('resume')).toBe('completed');
    expect((await wu.lastFile(id)).equals(bytes)).toBe(true);
  });

  it.each(['encrypting', 'uploading'] as const)('leaves nothing when cancelled while %s', async (stage) => {
    li.onProgress(stage, MIB, pressing(li, 'cancel'));
    expect(await li.sendFile(id, li.newFile(SIZE).path)).toEqual(failed('cancelled'));
    expect([li.temporaries(), await li.pending(id), await wu.received(id)]).toEqual([[], [], []]);
  });

  it.each([
    ['the sync', () => li.sync()],
    ['its check', (clientMessageId: string) => li.ask('conversation.checkSend', { clientMessageId })],
    ['a look after a restart', () => li.restart().then(() => li.page(id))],
  ])('has its job completed by %s when the answer was lost', async (_what, settle) => {
    const { path, name } = li.newFile(10);
    // The message is stored but its answer is cut off, so the sender can't know and the job stays
    // open.
    server.fault({ method: 'POST', path: '/conversations/*/messages', how: 'cut-after' });
    expect(await li.sendFile(id, path)).toMatchObject({ state: 'unknown' });
    const [open] = await li.pending(id);
    expect(open).toMatchObject({ state: 'unknown', text: name, progress: { phase: 'uploading' } });
    // Only the check uses the id; the other two ways find the message by themselves.
    await settle(open!.clientMessageId);
    await eventually(async () => expect(await li.outcome()).toBe('completed'));
    // The name appears once, so settling has found the stored message and not sent another.
    expect([await li.texts(id), await li.pending(id), li.temporaries()]).toEqual([[name], [], []]);
  });
});

describe('saving', () => {
  // Ends with the receiver synced, so the message can be saved right away. The first file of a
  // test is number 1 in the conversation, the second number 2.
  async function receive(size = SIZE) {
    const file = li.newFile(size);
    await li.sendFile(id, file.path);
    await wu.sync();
    return file;
  }
  const beside = (path: string) => namesIn(windowsPath.dirname(path));

  it('never overwrites: of two files under one name one is saved whole, the other refused', async () => {
    const files = [await receive(), await receive()];
    const path = wu.newPath();
    // Both saves run at once for one path, and either may win. The winner's index, 0 or 1, also
    // picks the file to compare with, and `1 - winner` is the loser.
    const results = await Promise.all([wu.save(id, 1, path), wu.save(id, 2, path)]);
    const winner = results.findIndex(({ state }) => state === 'saved');
    expect(results[1 - winner]).toEqual(failed('target-exists'));
    expect(bytesAt(path).equals(files[winner]!.bytes)).toBe(true);
    // A later save is refused too, even for a message that may be the very one lying there.
    expect(await wu.save(id, 1, path)).toEqual(failed('target-exists'));
    await eventually(() => expect([beside(path), wu.temporaries()]).toEqual([['saved.bin'], []]));
  });

  it("never takes a stranger's file of the same size for the received one", async () => {
    const { bytes } = await receive();
    const path = wu.newPath();
    wu.onProgress('downloading', MIB, pressing(wu, 'pause'));
    await wu.save(id, 1, path);
    // Zeros of the same length appear at the target while the job is paused, so comparing sizes
    // would take them for the finished file.
    writeFileSync(toNative(path), Buffer.alloc(SIZE));
    expect(await wu.press('resume')).toBe('needs-action target-exists');
    // Once the other file is out of the way the same job completes, so the refusal hasn't used it
    // up.
    rmSync(toNative(path));
    expect([await wu.press('resume'), bytesAt(path).equals(bytes)]).toEqual(['completed', true]);
  });

  it.each([
    [
      'integrity',
      () => writeFileSync(server.world.attachments.pathOf(lastAttachment(), 1), Buffer.alloc(MIB)),
    ],
    ['integrity', () => truncateSync(server.world.attachments.pathOf(lastAttachment(), 1), 5)],
    ['not-found', () => server.world.attachments.drop(lastAttachment())],
  ])('answers %s for an attachment that is spoiled, and leaves nothing', async (reason, spoil) => {
    // The damage is done after the receiver has synced, so the message is known and only its
    // attachment is bad. The first two cases touch the middle one of three chunks: zeros of full
    // length, then a cut to 5 bytes.
    await receive();
    await spoil();
    const path = wu.newPath();
    expect(await wu.save(id, 1, path)).toEqual(failed(reason));
    await eventually(() => expect([beside(path), wu.temporaries()]).toEqual([[], []]));
  });

  it('downloads nothing twice', async () => {
    const { bytes } = await receive();
    const [path, gets] = [wu.newPath(), chunksOf('GET')];
    wu.onProgress('downloading', MIB, pressing(wu, 'pause'));
    expect(await wu.save(id, 1, path)).toEqual(failed('cancelled'));
    wu.onProgress('decrypting', MIB, pressing(wu, 'pause'));
    // Paused in the middle of decrypting, the target's folder shows nothing yet.
    expect([await wu.press('resume'), beside(path)]).toEqual(['paused paused-decrypting', []]);
    expect(await wu.press('resume')).toBe('completed');
    // Each chunk was fetched once over both pauses, so decrypting works from what is already on
    // the disk.
    expect([gets(), bytesAt(path).equals(bytes)]).toEqual([[0, 1, 2], true]);
  });

  it('goes on after a pause once a scanner has left the download', async () => {
    await receive();
    wu.onProgress('downloading', MIB, pressing(wu, 'pause'));
    await wu.save(id, 1, wu.newPath());
    const [part] = wu.temporaries();
    // The scanner is set on the very file that the paused download has left.
    const { inTheWay, leaves } = startScanner(new RegExp(part!));
    const resumed = wu.press('resume');
    // Waits until the scanner is in the way, so that the job does meet it. The race keeps the test
    // from hanging if the job ends without doing so.
    await Promise.race([inTheWay(), resumed]);
    leaves();
    expect(await resumed).toBe('completed');
  });

  it("doesn't call a file gone over a gateway's 404", async () => {
    await receive();
    const gets = chunksOf('GET');
    server.fault({ method: 'GET', path: CHUNK, call: 2, how: { status: 404 } });
    // A bare 404 counts as trouble with the network, unlike the `not-found` for an attachment that
    // the service has really dropped. Chunk 0 is kept, and resuming starts at chunk 1.
    expect(await wu.save(id, 1, wu.newPath())).toEqual(failed('network'));
    expect([await wu.press('resume'), gets()]).toEqual(['completed', [0, 1, 1, 2]]);
  });

  it.each(['downloading', 'decrypting'] as const)('leaves nothing when cancelled while %s', async (stage) => {
    await receive();
    const path = wu.newPath();
    wu.onProgress(stage, MIB, pressing(wu, 'cancel'));
    expect(await wu.save(id, 1, path)).toEqual(failed('cancelled'));
    expect([beside(path), wu.temporaries()]).toEqual([[], []]);
  });

  it('blames a full disk, not the network, and goes on once there is room', async () => {
    await receive();
    // The listener throws what a full disk would, in the middle of decrypting.
    wu.onProgress('decrypting', MIB, () => {
      throw Object.assign(new Error('no space left'), { code: 'ENOSPC' });
    });
    expect(await wu.save(id, 1, wu.newPath())).toEqual(failed('disk-full'));
    expect(await wu.press('resume')).toBe('completed');
  });

  it('writes what is meant for the encrypted drive nowhere else', async () => {
    await receive();
    const path = wu.newPath();
    const save = () => wu.ask('conversation.saveFile', { conversationId: id, seq: 1, at: 'space' });
    wu.choose(path);
    // The three refusals differ in their cause: no drive is open, the chosen path lies on another
    // drive than the open one, and the drive closes during the download.
    expect(await save()).toEqual(failed('space-not-open'));
    wu.run.levers.drive = 'Q:';
    expect(await save()).toEqual(failed('outside-space'));
    wu.run.levers.drive = driveOf(path);
    wu.onProgress('downloading', MIB, () => Object.assign(wu.run.levers, { drive: null }));
    expect([await save(), existsSync(toNative(path))]).toEqual([failed('space-not-open'), false]);
    wu.run.levers.drive = driveOf(path);
    // What was downloaded isn't lost: with the drive back, the job finishes at the path first
    // chosen.
    expect(await wu.press('resume')).toBe('completed');
  });

  it.each([
    ['cancelled', (job: string) => pressing(wu, 'cancel')(job), 'cancelled'],
    ['ended later', () => undefined, 'space-not-open'],
  ])('leaves no half file on a drive that closes under it, when it is %s', async (_how, act, reason) => {
    await receive();
    const path = wu.newPath();
    const folder = toNative(windowsPath.dirname(path));
    const { levers } = wu.run;
    levers.drive = driveOf(path);
    // Renaming the folder makes the half file unreachable, as it is on a closed drive. `act` then
    // either cancels the job or lets it run into the closed drive.
    wu.onProgress('decrypting', MIB, (job) => {
      levers.drive = null;
      renameSync(folder, `${folder}.closed`);
      return act(job);
    });
    expect(await wu.save(id, 1, path)).toEqual(failed(reason));
    await wu.press('end');
    // The client's own temporary files go at once, as they don't lie on that drive.
    await eventually(() => expect(wu.temporaries()).toEqual([]));
    renameSync(`${folder}.closed`, folder);
    // The half file is still there when the folder is back, because the drive hasn't been reported
    // open. Only after that is it removed, so the client must have remembered it.
    expect(beside(path)).toHaveLength(1);
    levers.drive = driveOf(path);
    await eventually(() => expect(beside(path)).toEqual([]));
  });

  it('is judged once its drive is open again, whichever letter that has got', async () => {
    await receive();
    const path = wu.newPath();
    wu.run.levers.drive = driveOf(path);
    // A link that never settles holds the save at its last step, where it can't be told from
    // outside whether the file has got its name.
    const link = vi.spyOn(windowsFiles, 'link').mockReturnValue(new Promise(() => {}));
    // Not awaited, since it would never return.
    void wu.save(id, 1, path).catch(() => undefined);
    await eventually(() => expect(link).toHaveBeenCalled());
    await wu.restart();
    wu.run.levers.drive = null;
    await wu.press('check-result');
    // While the drive is closed the check can't look, so the job stays unknown and gives the
    // reason.
    expect(await wu.job()).toMatchObject({ status: 'unknown', reason: 'tasks.reason.space-closed' });
    // The drive comes back under another letter, and the check reaches a verdict all the same.
    wu.run.levers.drive = 'Q:';
    expect(await wu.press('check-result')).toMatch(/^needs-action/);
  });

  it("saves without hard links, and takes no stranger's empty file for its own", async () => {
    const { bytes } = await receive(10);
    const refusal = Object.assign(new Error('not permitted'), { code: 'EPERM' });
    // Every link fails, as on a file system without hard links, so saving has to take another way;
    // the next line shows that it works.
    vi.spyOn(windowsFiles, 'link').mockRejectedValue(refusal);
    expect((await wu.lastFile(id)).equals(bytes)).toBe(true);

    // Kept before the spy is set, so that renames to other places still go through; only the one
    // to the target is refused.
    const { rename } = windowsFiles;
    const path = wu.newPath();
    vi.spyOn(windowsFiles, 'rename').mockImplementation((from, to) =>
      to === path ? Promise.reject(refusal) : rename(from, to),
    );
    expect(await wu.save(id, 1, path)).toMatchObject({ state: 'failed' });
    // An empty file by someone else must not pass for a leftover of the failed try: the job stops,
    // and the file stays.
    writeFileSync(toNative(path), '');
    expect([await wu.press('resume'), beside(path)]).toEqual(['needs-action target-exists', ['saved.bin']]);
  });

  it("doesn't call its message gone when the card fails over the store", async () => {
    await receive();
    wu.onProgress('downloading', MIB, pressing(wu, 'pause'));
    await wu.save(id, 1, wu.newPath());
    await wu.restart();
    // Set on the prototype, so it reaches the store whichever instance is used after the restart.
    // It fails once, which must read as not ready and not as a missing message.
    vi.spyOn(MessageStore.prototype, 'load').mockRejectedValueOnce(new GmKeyError('card'));
    expect(await wu.press('resume')).toBe('needs-action not-ready');
    expect(await wu.press('resume')).toBe('completed');
  });

  it('tells before any download what the vault would refuse', async () => {
    await receive(10);
    await li.say(id, 'no file');
    await wu.sync();
    const save = (seq: number, folderId: string | null = null) =>
      wu.ask('conversation.saveToVault', { conversationId: id, seq, name: 'report', folderId });
    expect(await save(1)).toMatchObject({ state: 'completed' });
    // Watched only from here, so the download of the first save isn't counted.
    const gets = chunksOf('GET');
    // The name is taken, the folder doesn't exist, and message 2 is a text without a file. All
    // three are refused without a single chunk being fetched.
    expect([await save(1), await save(1, 'gone'), await save(2), gets()]).toEqual([
      failed('name-conflict'),
      failed('folder-not-found'),
      failed('source-unreadable'),
      [],
    ]);
  });
});

/*
 * Checks the encryption of files on a card: whole files, resumed ones, objects moved to another
 * key, and objects written piece by piece. Many expected numbers follow from the layout of an
 * object: a header of 64 bytes, the content in units of 4096 bytes, and one more unit at the end
 * that holds the length. The work goes in batches of 1 MiB, or 256 units. All tests share the card
 * and two ciphers, but each takes new paths. The last test pulls the card, so nothing that needs
 * the keys may follow it.
 */
import { fork } from 'node:child_process';
import { randomBytes } from 'node:crypto';
import { mkdtempSync, readFileSync, rmSync, statSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { GmCardPort } from '@corvel/card-host';
import { sm3 } from '@corvel/gm-crypto';
import { toNative, windowsFiles } from '@corvel/windows-files';
import { afterAll, beforeAll, expect, it, vi } from 'vitest';
import { MIB } from '#shared/storage-sizes';
import { decryptFile, decryptFileStream, sm3OfFile } from '../../src/main/gm/decrypt-file';
import {
  encryptFile,
  encryptFileResumable,
  type GmEncryptCheckpoint,
  type GmTranscryptCheckpoint,
  transcryptFileResumable,
} from '../../src/main/gm/encrypt-file';
import { createGmFileWriter } from '../../src/main/gm/file-writer';
import type { GmCipherContext } from '../../src/main/gm/object-core';
import { soon } from '../card/soon';
import { type Encryption, startEncryption } from './encryption';

let encryption: Encryption;
/** Two objects' keys and purposes. */
let cipher: GmCipherContext;
/**
 * Has its own key and context, so it serves as the target of a change of keys and as the wrong key
 * for a source.
 */
let other: GmCipherContext;
let files = 0;

beforeAll(async () => {
  vi.spyOn(console, 'log').mockReturnValue();
  encryption = await startEncryption();
  const { card, keys } = encryption.ring;
  // The key is made for the context and then acquired, which gives the slot that the card works
  // with. The same context later goes into the digest of each object.
  const newCipher = async (context: string): Promise<GmCipherContext> => {
    const { keyId, wrapSelf } = await keys.createKey({ purpose: 'asset', objectRef: context });
    const { slot } = await keys.acquire(keyId, wrapSelf);
    return { card, slot, keyId, tweakBase: 0, context };
  };
  [cipher, other] = [await newCipher('one'), await newCipher('two')];
});
afterAll(() => encryption.stop());

/** A path that no test has used. */
const newPath = () => encryption.path(`file-${files++}`);
const bytesOf = (path: string) => readFileSync(toNative(path));
function plainFile(length: number): { plain: string; content: Buffer } {
  const plain = newPath();
  const content = randomBytes(length);
  writeFileSync(toNative(plain), content);
  return { plain, content };
}
/**
 * Joins its parts before hashing, so a context followed by the content gives an object's digest,
 * and the content alone gives its plain digest.
 */
const hexSm3 = (...parts: (string | Uint8Array)[]) =>
  Buffer.from(sm3(Buffer.concat(parts.map((part) => Buffer.from(part))))).toString('hex');

it('encrypts and decrypts a file, with the digests of its content', async () => {
  const { plain, content } = plainFile(2 * MIB + 5000);
  const [object, copy] = [newPath(), newPath()];
  const progress: number[] = [];
  const digests = { digest: hexSm3('one', content), plainSm3: hexSm3(content) };
  const sealed = await encryptFile(cipher, plain, object, {
    maxBytes: content.length,
    plainDigest: true,
    onProgress: (done) => void progress.push(done),
  });
  // The content of 2 MiB and 5000 bytes takes 512 units and two more, the second of them partly
  // filled. With the closing unit that makes 515.
  expect(sealed).toEqual({ ...digests, plainLength: content.length, cipherLength: 64 + 515 * 4096 });
  expect(statSync(toNative(object)).size).toBe(sealed.cipherLength);
  // Progress counts bytes of content, once for each batch, and the last step ends at the real
  // length and not at a full unit.
  expect(progress).toEqual([MIB, 2 * MIB, content.length]);

  const opened = await decryptFile(cipher, object, copy, { plainDigest: true });
  expect(opened).toEqual({ ...digests, plainLength: content.length });
  expect(bytesOf(copy).equals(content)).toBe(true);
  expect(await sm3OfFile(cipher.card, copy)).toEqual({ size: content.length, sm3: digests.plainSm3 });
  // A missing file gives null rather than an error.
  expect(await sm3OfFile(cipher.card, newPath())).toBeNull();
});

it('leaves no file behind that is not whole, and touches none that was there', async () => {
  const { plain } = plainFile(3 * MIB);
  const [object, copy] = [newPath(), newPath()];
  const stop = () => Promise.reject(new Error('stopped'));
  // The three failures share one object path. Each has to clear its own file away, or the next
  // would fail with EEXIST instead of its own error.
  await expect(encryptFile(cipher, plain, object, { onProgress: stop })).rejects.toThrow('stopped');
  await expect(encryptFile(cipher, plain, object, { maxBytes: 3 * MIB - 1 })).rejects.toThrow('too-large');
  // Cuts the source while it is being read, after the first MiB. The file stays that short for the
  // rest of the test.
  const shrink = () => windowsFiles.truncate(plain, MIB + 1);
  await expect(encryptFile(cipher, plain, object, { onProgress: shrink })).rejects.toThrow('source changed');
  expect(await windowsFiles.exists(object)).toBe(false);

  await encryptFile(cipher, plain, object);
  await expect(encryptFile(cipher, plain, object)).rejects.toMatchObject({ code: 'EEXIST' });
  // The key and slot are right and only the context differs, so it is the digest that refuses. An
  // object can't pass for another one under the same key.
  const wrongPlace = { ...cipher, context: 'elsewhere' };
  await expect(decryptFile(wrongPlace, object, copy)).rejects.toMatchObject({ reason: 'digest' });
  expect(await windowsFiles.exists(copy)).toBe(false);
  // The target is the source file itself, which must be refused and, as the next check shows, left
  // as it was.
  await expect(decryptFile(cipher, object, plain)).rejects.toMatchObject({ code: 'EEXIST' });
  expect(bytesOf(plain)).toHaveLength(MIB + 1);
  // One byte less than the header.
  await windowsFiles.truncate(object, 63);
  await expect(decryptFile(cipher, object, copy)).rejects.toMatchObject({ reason: 'length' });
});

it('goes on after a kill of the process and its card host as if nothing had happened', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'corvel-seal-'));
  writeFileSync(join(folder, 'plain'), randomBytes(20_971_521));
  // Runs the sealing in another process, kills it as soon as it sends a message, and gives that
  // message once it has exited. An exit without a message gives undefined, which fails the
  // expectations.
  const run = (stopAfter: number, ...objects: string[]) => {
    const program = fork(
      join(import.meta.dirname, 'seal-program.mjs'),
      [folder, `${stopAfter}`, ...objects],
      // Its card host is in the same group.
      { detached: true },
    );
    let answer: unknown;
    program.on('message', (message) => {
      answer = message;
      // The negative id addresses the whole process group, so the card host dies at the same
      // moment without a chance to tidy up.
      process.kill(-program.pid!, 'SIGKILL');
    });
    return new Promise((done) => program.on('exit', () => done(answer)));
  };
  // The file is 20 MiB and one byte, and the first run stands still after 18 MiB. The second goes
  // on at unit 4096, which is at 16 MiB, so the work after that checkpoint is done again.
  expect(await run(18 * MIB, 'cut')).toBe('standing still');
  const [resumed, whole] = (await run(Number.POSITIVE_INFINITY, 'cut', 'whole')) as object[];
  expect(whole).toMatchObject({ plainLength: 20_971_521, resumedFrom: 0 });
  expect(resumed).toEqual({ ...whole, resumedFrom: 4096 });
  expect(readFileSync(join(folder, 'cut')).equals(readFileSync(join(folder, 'whole')))).toBe(true);
  rmSync(folder, { recursive: true });
});

/** Encrypts with a checkpoint after each MiB, up to the second one. */
async function begin(plain: string, object: string): Promise<GmEncryptCheckpoint> {
  const checkpoints: GmEncryptCheckpoint[] = [];
  const begun = encryptFileResumable(cipher, plain, object, {
    checkpointBytes: 1,
    onCheckpoint: async (checkpoint) => {
      checkpoints.push(checkpoint);
      // Throwing from the checkpoint stops the work in between. Unlike encryptFile, this leaves
      // the unfinished object in place, to be resumed.
      if (checkpoints.length === 2) throw new Error('paused');
    },
  });
  await expect(begun).rejects.toThrow('paused');
  return checkpoints[1]!;
}

// The number is the unit at which the work goes on: 512 units are the 2 MiB of the second
// checkpoint, and 0 means from the start. An object cut to 2 MiB lacks the last 64 bytes before
// the checkpoint, because the header counts too. Unit 511 is no multiple of 256. Unit 1024 is one,
// but lies at 4 MiB, past a file of 3 MiB and one byte.
it.each<[string, number, (begun: { plain: string; object: string; at: GmEncryptCheckpoint }) => unknown]>([
  ['goes on at a checkpoint', 512, () => undefined],
  [
    'cuts off what was written after it',
    512,
    ({ object }) => windowsFiles.writeFile(object, 'x', { flag: 'a' }),
  ],
  ['starts over when the file has another length', 0, ({ plain }) => windowsFiles.truncate(plain, 3 * MIB)],
  ['starts over without its beginning', 0, ({ object }) => windowsFiles.truncate(object, 2 * MIB)],
  ['starts over without any object file', 0, ({ object }) => windowsFiles.unlink(object)],
  ['starts over from a checkpoint between batches', 0, ({ at }) => Object.assign(at, { unitsDone: 511 })],
  ['starts over from a checkpoint past the end', 0, ({ at }) => Object.assign(at, { unitsDone: 1024 })],
])('%s', async (_case, resumedFrom, change) => {
  const { plain } = plainFile(3 * MIB + 1);
  const [object, whole] = [newPath(), newPath()];
  const at = await begin(plain, object);
  // Changes the files or the checkpoint object in place, so it must come before the resuming call.
  await change({ plain, object, at });
  const result = await encryptFileResumable(cipher, plain, object, { resume: at });
  // The comparison is made from the source as it is now, which matters where the case has
  // shortened it.
  expect(result).toEqual({ ...(await encryptFile(cipher, plain, whole)), resumedFrom });
  expect(bytesOf(object).equals(bytesOf(whole))).toBe(true);
});

it('encrypts an object again for another key, also in two goes', async () => {
  const { plain, content } = plainFile(2 * MIB + 1);
  const [source, target, expected] = [newPath(), newPath(), newPath()];
  await encryptFile(cipher, plain, source);
  // What the change of keys must arrive at, byte for byte: the same content encrypted directly for
  // the other key.
  await encryptFile(other, plain, expected);
  let resume: GmTranscryptCheckpoint | undefined;
  const begun = transcryptFileResumable(cipher, source, other, target, {
    checkpointBytes: MIB,
    srcPlainDigest: true,
    onCheckpoint: async (checkpoint) => {
      resume = checkpoint;
      // Stops at the first checkpoint, after 1 MiB, which is why the second go starts at unit 256.
      throw new Error('paused');
    },
  });
  await expect(begun).rejects.toThrow('paused');
  // The second go doesn't ask for the source's plain digest, yet gives it, since the checkpoint
  // carries that on. The digest is made with the target's context, and plainSm3 is null because
  // neither go asked for it.
  expect(await transcryptFileResumable(cipher, source, other, target, { resume })).toEqual({
    plainLength: content.length,
    srcPlainSm3: hexSm3(content),
    digest: hexSm3('two', content),
    plainSm3: null,
    resumedFrom: 256,
  });
  expect(bytesOf(target).equals(bytesOf(expected))).toBe(true);

  const damaged = bytesOf(source);
  // The last byte lies in the closing unit, so the damage shows only after all the content has
  // been read.
  damaged[damaged.length - 1]! ^= 1;
  writeFileSync(toNative(source), damaged);
  const refused = transcryptFileResumable(cipher, source, other, target);
  await expect(refused).rejects.toMatchObject({ reason: 'tail' });
  // What the refused run leaves at the target can't be read as an object.
  await expect(decryptFileStream(other, target, async () => undefined)).rejects.toMatchObject({
    reason: 'length',
  });
  const [empty, ofEmpty] = [newPath(), newPath()];
  await windowsFiles.writeFile(ofEmpty, '');
  await encryptFile(cipher, ofEmpty, empty);
  const damagedEmpty = bytesOf(empty);
  // Byte 64 is the first one after the header. An empty file still has a unit of content there,
  // and the digest covers it.
  damagedEmpty[64]! ^= 1;
  writeFileSync(toNative(empty), damagedEmpty);
  await expect(transcryptFileResumable(cipher, empty, other, newPath())).rejects.toMatchObject({
    reason: 'digest',
  });
  // A source that isn't the expected one costs the target nothing.
  await expect(transcryptFileResumable(other, source, cipher, expected)).rejects.toMatchObject({
    reason: 'key-id',
  });
  // The target was there before and keeps its length: the key of the source is checked before the
  // target is touched.
  expect(bytesOf(expected)).toHaveLength(damaged.length);
});

it('writes the same object from pieces of any size', async () => {
  const { plain, content } = plainFile(2 * MIB + 4097);
  const [object, expected, cut, tooLarge] = [newPath(), newPath(), newPath(), newPath()];
  const result = await encryptFile(cipher, plain, expected, { plainDigest: true });
  const writer = await createGmFileWriter(cipher, object, { plainDigest: true, maxBytes: content.length });
  // The pieces run from each end to the next: one byte, 4095 bytes, none at all, then nearly a
  // MiB, then one that crosses two batches, and the last 4096 bytes.
  const ends = [0, 1, 4096, 4096, MIB - 1, 2 * MIB + 1, content.length];
  for (let i = 1; i < ends.length; i++) await writer.write(content.subarray(ends[i - 1], ends[i]));
  expect(await writer.finish()).toEqual(result);
  expect(bytesOf(object).equals(bytesOf(expected))).toBe(true);

  // Until finish the object has no valid header, so even with all its content written it doesn't
  // open.
  const unfinished = await createGmFileWriter(cipher, cut);
  await unfinished.write(content);
  await expect(decryptFileStream(cipher, cut, async () => undefined)).rejects.toMatchObject({
    reason: 'header',
  });
  await unfinished.abort();
  const limited = await createGmFileWriter(cipher, tooLarge, { maxBytes: 1 });
  await expect(limited.write(content.subarray(0, 2))).rejects.toThrow('too-large');
  // The second writer was never aborted: going over its limit removes the file by itself.
  expect(await Promise.all([cut, tooLarge].map(windowsFiles.exists))).toEqual([false, false]);
});

it('leaves the path alone once the writer has ended', async () => {
  const [finished, aborted] = [newPath(), newPath()];
  const first = await createGmFileWriter(cipher, finished);
  await first.finish();
  const second = await createGmFileWriter(cipher, aborted);
  await second.abort();
  await windowsFiles.writeFile(aborted, 'a newer file');
  // An ended writer no longer owns its path. Aborting it again is allowed and must not remove the
  // newer file, while write and finish are refused.
  for (const writer of [first, second]) {
    await writer.abort();
    await expect(writer.write(new Uint8Array(1))).rejects.toThrow('writer has ended');
    await expect(writer.finish()).rejects.toThrow('writer has ended');
  }
  // An empty object has the header, one unit of content and the closing unit: 64 + 2 * 4096 = 8256
  // bytes.
  expect([bytesOf(finished).length, bytesOf(aborted).toString()]).toEqual([8256, 'a newer file']);
});

it('joins about a hundred calls into each card operation, from pieces and from another object', async () => {
  /** Calls of each operation, over a card that computes nothing. */
  let operations: number[] = [];
  let isOpen = false;
  const call = async <T>(answer: T) => {
    // Calls made outside a batch are not counted, so the numbers cover joined work alone.
    if (isOpen) operations[operations.length - 1]! += 1;
    return answer;
  };
  const card: GmCardPort = {
    ...cipher.card,
    batch: (work) => {
      // The new length is at least 1, so this adds a counter for the operation and sets the flag
      // in one go.
      isOpen = operations.push(0) > 0;
      return work().finally(() => {
        isOpen = false;
      });
    },
    // Gives the data back unchanged, as a copy. With a digest that is the same for everything, the
    // change of keys below accepts the object.
    xtsUnits: (_slot, _firstUnit, data) => call(data.slice()),
    sm3Init: () => call(new Uint8Array(104)),
    sm3Update: (ctx) => call(ctx),
    sm3Final: () => call(new Uint8Array(32)),
  };
  const object = newPath();
  const writer = await createGmFileWriter({ ...cipher, card }, object);
  for (let piece = 0; piece < 100; piece++) await writer.write(new Uint8Array(MIB / 2));
  await writer.finish();
  // The 50 MiB come in pieces of half a MiB, and their 104 calls still fit into two operations.
  expect(operations).toEqual([98, 6]);

  // The card reads this variable at each call, so a new list starts the count afresh.
  operations = [];
  await transcryptFileResumable({ ...cipher, card }, object, { ...other, card }, newPath());
  // With both reading and writing there are 206 calls, about twice as many, in three operations.
  expect(operations).toEqual([98, 96, 12]);
});

it('finds its way in files beyond 4 GiB', async () => {
  const plainLength = 17 * 2 ** 30 + 5;
  // There are 17 * 2 ** 18 units in 17 GiB. Taking off 256 puts the checkpoint 1 MiB before that,
  // on the edge of a batch, with 1 MiB and 5 bytes left to encrypt.
  const unitsDone = 17 * 2 ** 18 - 256;
  const [plain, object] = [newPath(), newPath()];
  const end = randomBytes(MIB + 5);
  for (const [path, length] of [
    [plain, plainLength],
    [object, 64 + unitsDone * 4096],
  ] as const) {
    await windowsFiles.writeFile(path, '');
    // Gives the file its length without writing the content, so a test over 17 GiB handles little
    // more than the last MiB.
    await windowsFiles.truncate(path, length);
  }
  const file = await windowsFiles.open(plain, 'r+');
  await file.write(end, 0, end.length, plainLength - end.length);
  await file.close();

  // A fresh state stands in the checkpoint, without the context or the skipped content. The digest
  // therefore covers nothing but the end.
  const sm3Begun = Buffer.from(await cipher.card.sm3Init()).toString('base64url');
  const resume = { plainLength, unitsDone, sm3: sm3Begun };
  const result = await encryptFileResumable(cipher, plain, object, { resume });
  expect(result).toMatchObject({ resumedFrom: unitsDone, digest: hexSm3(end), plainLength });

  const sealed = await windowsFiles.open(object, 'r');
  // Holds the 256 full units, the unit with the last 5 bytes, and the closing unit.
  const tail = new Uint8Array(MIB + 2 * 4096);
  await sealed.read(tail, 0, tail.length, 64 + unitsDone * 4096);
  expect((await sealed.stat()).size).toBe(result.cipherLength);
  await sealed.close();
  // Decrypts with the unit's number in the whole file. A number cut short on either path would
  // give other bytes.
  const opened = Buffer.from(await cipher.card.xtsUnits(cipher.slot, unitsDone, tail, false));
  expect(opened.subarray(0, end.length).equals(end)).toBe(true);
  // The closing unit starts after 1 MiB and 4096 bytes, and the length stands 4 bytes into it. It
  // needs 64 bits, since 17 GiB doesn't fit into 32.
  expect(opened.readBigUInt64LE(MIB + 4096 + 4)).toBe(BigInt(plainLength));
});

// Last, since the keys go with the card.
it('tells of a pulled card while the readers of two files take their time', async () => {
  const object = newPath();
  await encryptFile(cipher, plainFile(2 * MIB).plain, object);
  // Each reader puts its own continuation here and stays at its first piece until the test calls
  // it.
  const waiting: (() => void)[] = [];
  const readings = [1, 2].map(() =>
    decryptFileStream(cipher, object, () => new Promise((goOn) => waiting.push(goOn))).catch(
      ({ reason }) => reason,
    ),
  );
  await soon(() => expect(waiting).toHaveLength(2));
  encryption.program.card.pull();
  // The readers go on only once the removal has been noticed, so both meet a card that is known to
  // be gone.
  await soon(() => expect(encryption.watched.events.at(-1)?.type).toBe('removed'));
  for (const goOn of waiting) goOn();
  // A reading that ended well would give undefined here, so both must have failed, and for this
  // reason.
  expect(await Promise.all(readings)).toEqual(['card', 'card']);
});

import { randomBytes } from 'node:crypto';
import { writeFileSync } from 'node:fs';
import { toNative, windowsFiles } from '@corvel/windows-files';
import { inBatches } from '../../src/main/gm/card-batches';
import { encryptFile } from '../../src/main/gm/encrypt-file';
import { sealWithKey } from '../../src/main/gm/message-seal';
import type { GmCipherContext } from '../../src/main/gm/object-core';
import { type Encryption, startEncryption } from '../crypto/encryption';

const MIB = 2 ** 20;
const UNITS = MIB / 4096;
const TEXTS = 500;
/** Driver calls of a small object: two digests begun and ended, its only unit, its tail. */
const CALLS_A_TEXT = 6;

/** What encryption adds to the work that the card has to do anyway. */
export default async function bench(): Promise<void> {
  const log = console.log;
  console.log = () => undefined;
  const encryption = await startEncryption();
  const figures = await measure(encryption);
  await encryption.stop();
  console.log = log;
  for (const [name, figure, limit] of figures) console.log(`${name}: ${figure.toFixed(3)} (${limit})`);
}

async function measure(encryption: Encryption): Promise<[string, number, number][]> {
  const { ring, path, program } = encryption;
  const { card, keys } = ring;
  const { keyId, wrapSelf } = await keys.createKey({ purpose: 'asset', objectRef: 'bench' });
  const { slot } = await keys.acquire(keyId, wrapSelf);
  const cipher: GmCipherContext = { card, slot, keyId, tweakBase: 0, context: 'bench' };
  const key = { keyId, wrap: wrapSelf };

  // An operation waits for the presence read after the one before, whose three calls are no part of the count.
  const callsSoFar = () => card.batch(async () => program.card.log().length);
  const callsOf = async (work: () => Promise<unknown>) => {
    const before = (await callsSoFar()) + 3;
    await work();
    return (await callsSoFar()) - before;
  };

  const plain = path('plain');
  const object = path('object');
  const content = randomBytes(MIB);
  const fill = (mib: number) => {
    writeFileSync(toNative(plain), '');
    for (let part = 0; part < mib; part++) writeFileSync(toNative(plain), content, { flag: 'a' });
  };
  const seal = async () => {
    await encryptFile(cipher, plain, object);
    await windowsFiles.unlink(object);
  };
  /** The same calls, with nothing around them. */
  const bareCalls = async (mib: number) => {
    let part = 0;
    let ctx = await card.sm3Update(await card.sm3Init(), new Uint8Array(5));
    while (part < mib) {
      await card.batch(async () => {
        for (const end = Math.min(mib, part + 48); part < end; part++) {
          ctx = await card.sm3Update(ctx, content);
          await card.xtsUnits(slot, part * UNITS, content, true);
        }
      });
    }
    await card.sm3Final(ctx);
    await card.xtsUnits(slot, part * UNITS, content.subarray(0, 4096), true);
  };

  const sealTexts = async () => {
    await inBatches(
      card,
      (async function* () {
        for (let seq = 0; seq < TEXTS; seq++) {
          await sealWithKey(ring, key, seq, content.subarray(0, 100), 'bench');
          yield CALLS_A_TEXT;
        }
      })(),
    );
  };

  const growth = growthFromHere();
  fill(64);
  const growthOfLittle = await growth(seal);
  fill(1024);
  const growthOfMuch = await growth(seal);

  fill(256);
  let fileCalls = 0;
  const ratios: number[] = [];
  for (let round = 0; round < 3; round++) {
    const bare = await timeOf(() => bareCalls(256));
    let sealed = 0;
    fileCalls = await callsOf(async () => {
      sealed = await timeOf(seal);
    });
    ratios.push(sealed / bare);
  }
  const textCalls = await callsOf(sealTexts);

  return [
    ['driver calls for 256 MiB against those needed', fileCalls / (2 * 256 + 4), 1.06],
    ['driver calls for 500 small texts against those needed', textCalls / (CALLS_A_TEXT * TEXTS), 1.06],
    ['sealing 256 MiB against the bare driver calls', ratios.sort((a, b) => a - b)[1]!, 1.15],
    ['memory growth while sealing 1 GiB against 64 MiB', growthOfMuch / growthOfLittle, 1.2],
  ];
}

async function timeOf(work: () => Promise<unknown>): Promise<number> {
  const begun = performance.now();
  await work();
  return performance.now() - begun;
}

/** Gives how far this process's memory rises during some work above where it stands now. */
function growthFromHere(): (work: () => Promise<unknown>) => Promise<number> {
  const before = process.memoryUsage.rss();
  return async (work) => {
    let most = 0;
    const timer = setInterval(() => {
      most = Math.max(most, process.memoryUsage.rss());
    }, 20);
    await work();
    clearInterval(timer);
    return most - before;
  };
}

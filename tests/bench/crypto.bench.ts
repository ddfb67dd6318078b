import { randomBytes } from 'node:crypto';
import { writeFileSync } from 'node:fs';
import { toNative, windowsFiles } from '@corvel/windows-files';
import { MIB } from '#shared/storage-sizes';
import { inBatches } from '../../src/main/gm/card-batches';
import { encryptFile } from '../../src/main/gm/encrypt-file';
import { sealWithKey } from '../../src/main/gm/message-seal';
import type { GmCipherContext } from '../../src/main/gm/object-core';
import { type Encryption, startEncryption } from '../crypto/encryption';
import { timeOf } from './timing';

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
  const seal = async (onProgress?: () => Promise<void>) => {
    await encryptFile(cipher, plain, object, { onProgress });
    await windowsFiles.unlink(object);
  };
  /**
   * Time of sealing against the same calls with nothing around them. These are made in between, part by part: other
   * programs disturb whole runs by more than the limit.
   */
  const sealingAgainstBareCalls = async () => {
    let ctx = await card.sm3Init();
    let bare = 0;
    const calls = async () => {
      ctx = await card.sm3Update(ctx, content);
      await card.xtsUnits(slot, 0, content, true);
    };
    const all = await timeOf(() =>
      seal(async () => {
        bare += await timeOf(calls);
      }),
    );
    return (all - bare) / bare;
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
  fill(256);
  const fileCalls = await callsOf(() => seal());
  const timeRatio = await sealingAgainstBareCalls();
  const textCalls = await callsOf(sealTexts);

  // Last, since the disk goes on writing for a while.
  fill(64);
  // As often as makes the same work: how much garbage piles up is a matter of chance, and of time.
  const growthOfLittle = await growth(async () => {
    for (let time = 0; time < 16; time++) await seal();
  });
  fill(1024);
  const growthOfMuch = await growth(() => seal());

  return [
    ['driver calls for 256 MiB against those needed', fileCalls / (2 * 256 + 4), 1.06],
    ['driver calls for 500 small texts against those needed', textCalls / (CALLS_A_TEXT * TEXTS), 1.06],
    ['sealing 256 MiB against the bare driver calls', timeRatio, 1.15],
    ['memory growth while sealing 1 GiB against 64 MiB', growthOfMuch / growthOfLittle, 1.2],
  ];
}

/** Gives how far this process's memory rises during some work above where it stands now. */
function growthFromHere(): (work: () => Promise<unknown>) => Promise<number> {
  const held = () => {
    const { heapUsed, external } = process.memoryUsage();
    return heapUsed + external;
  };
  const before = held();
  return async (work) => {
    let most = 0;
    const timer = setInterval(() => {
      most = Math.max(most, held());
    }, 10);
    await work();
    clearInterval(timer);
    return most - before;
  };
}

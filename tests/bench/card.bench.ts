import { randomBytes } from 'node:crypto';
import { sm3Final, sm3Init, sm3Update, sm4XtsUnits } from '@corvel/gm-crypto';
import { MIB } from '#shared/storage-sizes';
import { cardHostProgram, startWatchedCard } from '../card/card-host-process';
import { timeOf } from './timing';

const PARTS = 64;
const UNITS = MIB / 4096;
/** Parts in one card operation: each makes two driver calls. */
const BATCH = 48;

/** Encrypts and digests 64 MiB, 1 MiB a call: through the card's port, and with the bare algorithms. */
export default async function bench(): Promise<void> {
  const log = console.log;
  console.log = () => undefined;
  const program = cardHostProgram();
  const { gm, card, stop } = startWatchedCard(program);
  const data = new Uint8Array(randomBytes(MIB));

  const { slot } = await gm.generateSessionKey(await gm.encPublicKey());
  const throughCard = async (parts: number) => {
    let context: Uint8Array = new Uint8Array();
    for (let from = 0; from < parts; from += BATCH) {
      const to = Math.min(parts, from + BATCH);
      await gm.batch(async () => {
        if (from === 0) context = await gm.sm3Init();
        for (let part = from; part < to; part++) {
          context = await gm.sm3Update(context, data);
          await gm.xtsUnits(slot, part * UNITS, data, true);
        }
        if (to === parts) await gm.sm3Final(context);
      });
    }
  };
  const key = new Uint8Array(randomBytes(32));
  const bare = (parts: number) => {
    let context = sm3Init();
    for (let part = 0; part < parts; part++) {
      context = sm3Update(context, data);
      sm4XtsUnits(key, BigInt(part * UNITS), data, true);
    }
    sm3Final(context);
  };

  await throughCard(8);
  bare(8);
  // An operation waits for the presence read after the one before: its three calls are no part of the count.
  const callsSoFar = () => gm.batch(async () => card.log().length);
  const before = (await callsSoFar()) + 3;
  const cardTime = await timeOf(() => throughCard(PARTS));
  const calls = (await callsSoFar()) - before;
  const bareTime = await timeOf(() => bare(PARTS));
  await stop();
  program.remove();
  console.log = log;

  const needed = 2 * PARTS + 2;
  console.log(`driver calls for 64 MiB against those needed: ${(calls / needed).toFixed(3)} (1.06)`);
  console.log(`64 MiB through the card against the bare algorithms: ${(cardTime / bareTime).toFixed(2)}`);
}

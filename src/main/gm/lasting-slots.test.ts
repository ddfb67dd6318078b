import { CardAdapterError } from '@corvel/card-adapter';
import type { GmCardPort } from '@corvel/card-host';
import { expect, it } from 'vitest';
import { withLastingSlots } from './lasting-slots';

it('gives out nothing that the card has encrypted under a key loaded meanwhile', async () => {
  const answers: (() => void)[] = [];
  const answered = () => new Promise<void>((resolve) => answers.push(resolve));
  const port: Partial<GmCardPort> = {
    // The first slot of a card that has just been inserted.
    importSessionKey: () => answered().then(async () => ({ slot: 1 })),
    xtsUnits: (_slot, _firstUnit, data) => answered().then(() => data),
  };
  const card = withLastingSlots(port as GmCardPort);
  const first = card.importSessionKey(new Uint8Array(128));
  answers.shift()!();
  const { slot } = await first;

  // Out and in again, unnoticed. Both answers arrive together.
  const second = card.importSessionKey(new Uint8Array(128));
  const sealed = card.xtsUnits(slot, 0, new Uint8Array(4096), true);
  for (const answer of answers) answer();
  await expect(sealed).rejects.toMatchObject({ reason: 'card' });
  expect(card.holds((await second).slot)).toBe(true);
});

it('makes room on a card that only seemed to be taken out, and keeps the keys in use', async () => {
  const taken = new Set<number>();
  const port: Partial<GmCardPort> = {
    importSessionKey: async () => {
      const slot = [1, 2, 3].find((free) => !taken.has(free));
      if (!slot) throw new CardAdapterError('NO_SK_SPACE');
      taken.add(slot);
      return { slot };
    },
    destroySessionKey: async (slot) => void taken.delete(slot),
    xtsUnits: async (slot) => new Uint8Array([slot]),
  };
  const card = withLastingSlots(port as GmCardPort);
  const newKey = async () => (await card.importSessionKey(new Uint8Array(128))).slot;
  await newKey();
  await newKey();
  card.forgetSlots();
  const used = await newKey();
  await Promise.all([newKey(), newKey()]);
  expect(await card.xtsUnits(used, 0, new Uint8Array(4096), true)).toEqual(new Uint8Array([3]));
  await expect(newKey()).rejects.toMatchObject({ code: 'NO_SK_SPACE' });
});

/*
 * Checks that the signer looks up the card id once for the same account and card, looks again for
 * another account, and refuses a card that is not owned or not there. The fakes read the mutable
 * object now, which the test changes between calls.
 */
import { expect, it, vi } from 'vitest';
import { makeRelationshipCardSigner } from './card-signer';

const REQUEST = { method: 'GET', path: '/v1/relationships', bodyBytes: new Uint8Array() };

it('asks once whose card it is, and again for another account', async () => {
  const now = { userId: 'owner', serial: 'CARD' as string | null };
  const ownCardId = vi.fn(async () => (now.userId === 'owner' ? 'card-1' : null));
  const signInCard = vi.fn(async (_cardSn: string) => new Uint8Array(64));
  const signer = makeRelationshipCardSigner({
    session: () => ({ userId: now.userId, accountDeviceId: 'device', authToken: 'token' }),
    verifiedSerial: () => now.serial,
    card: () => ({ ownCardId, signInCard }),
  });
  await signer.sign(REQUEST);
  expect(await signer.sign(REQUEST)).toContain(';cardId=card-1;keyEpoch=0;');
  expect(ownCardId).toHaveBeenCalledTimes(1);

  now.userId = 'stranger';
  await expect(signer.sign(REQUEST)).rejects.toThrow('card-not-owned');
  now.serial = null;
  await expect(signer.sign(REQUEST)).rejects.toThrow('card-not-ready');
  // Only the two successful calls reached the card: both refusals come before signInCard.
  expect(signInCard.mock.calls.map(([cardSn]) => cardSn)).toEqual(['CARD', 'CARD']);
});

import { expect, it } from 'vitest';
import { CardSigSigner } from './card-sig-signer';
import { buildXCardSigCanonical } from './x-card-sig';

const EMPTY_HASH = '47DEQpj8HBSa-_TImW-5JCeuQeRkm5NMpJWZG3hSuFU';
const REQUEST = { method: 'GET', path: '/v1/keys', bodyBytes: new Uint8Array() };

it('signs seven lines as hex text with a zero byte behind it', () => {
  const input = { ...REQUEST, nonce: 'n', timestamp: '7', signedHeaders: '', signedHeaderValues: {} };
  const lines = `GET\n/v1/keys\n${EMPTY_HASH}\nn\n7\n\n${EMPTY_HASH}`;
  const { dataToSign, dataLen } = buildXCardSigCanonical(input);
  expect(Buffer.from(dataToSign).toString()).toBe(`${Buffer.from(lines).toString('hex')}\0`);
  expect(dataLen).toBe(2 * lines.length + 1);
  expect(
    buildXCardSigCanonical({ ...input, signedHeaders: 'a;b', signedHeaderValues: { b: '1' } }),
  ).toMatchObject({
    signedHeadersString: 'b:1\n',
    missingSignedHeaders: ['a'],
  });
});

it('lists every header it was told to sign, and counts whole seconds', async () => {
  const signer = new CardSigSigner({
    signer: { signInCard: async () => new Uint8Array(64) },
    resolveContext: async () => ({ cardId: 'card', keyEpoch: 2, accountDeviceId: 'device' }),
    nonce: () => 'n',
    now: () => 7999,
    signedHeaders: ['x-account-device-id', 'x-other'],
  });
  expect(await signer.sign(REQUEST)).toBe(
    `suite=SM2-SM3-sm2p256v1-raw64-za-default-v1;cardId=card;keyEpoch=2;nonce=n;ts=7;signedHeaders=x-account-device-id;x-other;sig=${'A'.repeat(86)}`,
  );
});

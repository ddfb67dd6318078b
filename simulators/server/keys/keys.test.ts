/*
 * Runs the key service in a whole world on a temporary folder, with SM2 key pairs playing the
 * users' cards. Each test registers keys wrapped for the recovery key, then opens the wraps it
 * gets back with a card's private key to see that the same key bytes come out. The service is
 * called directly, so short ids such as "a" pass without the endpoint's schema.
 */
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { sm2Decrypt, sm2Encrypt, sm2KeyPair } from '@corvel/gm-crypto';
import { afterEach, beforeEach, expect, it } from 'vitest';
import { createWorld, type World } from '../world';

let folder: string;
let world: World;

/**
 * Makes a new world on the same folder, so a second call after closing the store acts as a
 * restart.
 */
const open = () => {
  world = createWorld({ folder, deliverSms: () => undefined });
  world.store.open();
};
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'keys-'));
  open();
});
afterEach(() => {
  world.store.close();
  rmSync(folder, { recursive: true });
});

const hex = (bytes: Uint8Array) => Buffer.from(bytes).toString('hex');

function giveCard(userId: string, serial: string) {
  const { privateKey, publicKey } = sm2KeyPair();
  world.cards.register({ serial, userId, signKey: '', encKey: hex(publicKey) });
  /** What the card loads from a wrap, in hex. */
  return (wrap: string) => hex(sm2Decrypt(privateKey, Buffer.from(wrap, 'base64url'))!);
}

function keyFor(conversationId: string | null, keyId: string) {
  // Takes the recovery key current at the time of the call, so keys made before and after a
  // renewal carry different epochs.
  const { epoch, publicKey } = world.keys.recoveryKey();
  const wrapR = Buffer.from(sm2Encrypt(Buffer.from(publicKey, 'hex'), Buffer.alloc(32, 7))).toString(
    'base64url',
  );
  return { keyId, purpose: 'conv-text', objectRef: 'test', conversationId, rEpoch: epoch, wrapR };
}
/**
 * The same 32 bytes that `keyFor` wraps, so a match proves the key survived being wrapped anew for
 * a card.
 */
const KEY = hex(Buffer.alloc(32, 7));

it('gives a conversation key to both persons and nobody else, also after a restart', () => {
  const li = giveCard('li', 'A1');
  const conversationId = world.conversations.begin(['li', 'wu'], 'relationship');
  const request = keyFor(conversationId, 'a');
  const refusal = (code: string) => expect.objectContaining({ code });
  // Wu has no card yet. The refusal must leave the id free, as the same request succeeds below.
  expect(() => world.keys.register(request, 'li')).toThrow(refusal('PEER_CARD_UNAVAILABLE'));
  const wu = giveCard('wu', 'B2');
  giveCard('zhao', 'C3');
  // Zhao has a card but no part in the conversation, and gets the same code as for a missing card.
  expect(() => world.keys.register(request, 'zhao')).toThrow(refusal('PEER_CARD_UNAVAILABLE'));
  expect(li(world.keys.register(request, 'li').wrap)).toBe(KEY);
  expect(() => world.keys.register(request, 'li')).toThrow(refusal('KEY_ID_CONFLICT'));

  world.store.close();
  open();
  expect(wu(world.keys.wrapOf('a', 'wu').wrap)).toBe(KEY);
  expect(() => world.keys.wrapOf('a', 'zhao')).toThrow(refusal('KEY_WRAP_UNAVAILABLE'));
  expect(() => world.keys.wrapOf('b', 'li')).toThrow(refusal('KEY_NOT_FOUND'));
});

it('wraps keys again for a replacement card, whoever made them and with whichever recovery key', () => {
  giveCard('li', 'A1');
  giveCard('wu', 'B2');
  const conversationId = world.conversations.begin(['li', 'wu'], 'relationship');
  world.keys.register(keyFor(null, 'own'), 'li');
  world.keys.renewRecoveryKey();
  world.keys.register(keyFor(conversationId, 'received'), 'wu');
  // Wu's own key without a conversation: it must not turn up among those that await a wrap for li.
  world.keys.register(keyFor(null, 'foreign'), 'wu');
  expect(world.keys.awaitingWrap('li')).toEqual([]);

  const replacement = giveCard('li', 'A2');
  const awaiting = world.keys.awaitingWrap('li');
  expect(awaiting).toEqual(['own', 'received']);
  for (const keyId of awaiting) {
    // A wrap for the former card isn't handed out for the new one; until `wrapAgain` there is
    // none.
    expect(() => world.keys.wrapOf(keyId, 'li')).toThrow(
      expect.objectContaining({ code: 'KEY_WRAP_UNAVAILABLE' }),
    );
    world.keys.wrapAgain(keyId, 'li');
    expect(replacement(world.keys.wrapOf(keyId, 'li').wrap)).toBe(KEY);
  }
  expect(world.keys.awaitingWrap('li')).toEqual([]);
});

/*
 * Checks three sets of rules that need neither service nor card: which status the conversations
 * show, how message keys are used up, and what is accepted of a file's metadata. The first and the
 * last are tables of cases over functions without state. The sealing test puts a counting key
 * service and a stub card under a real MessageCrypto, then reads the key and the number back from
 * each header.
 */
import { describe, expect, it } from 'vitest';
import type { CardAccess } from '#shared/space';
import type { GmKeyring } from '../gm/key-service';
import { cipherSizeOf, GM_TWEAK_SPAN, parseHeader } from '../gm/object-format';
import { conversationStatusOf } from './conversation-status';
import { MessageCrypto } from './message-crypto';
import { receivedFileMeta } from './received-file';

describe("the conversations' status", () => {
  const verified: CardAccess = { kind: 'verified', serial: 'A1' };
  const noCard: CardAccess = { kind: 'blocked', status: { kind: 'no-card' } };
  const synced = (complete: boolean, lastFailed: boolean) => ({ complete, lastFailed });

  // A missing user outweighs the card, and the card outweighs the sync. A complete snapshot stays
  // ready even when the last sync failed, while an incomplete one then counts as failed.
  it.each([
    [null, noCard, null, { kind: 'unavailable' }],
    [null, verified, synced(true, false), { kind: 'unavailable' }],
    ['li', noCard, synced(true, false), { kind: 'card', card: { kind: 'no-card' } }],
    ['li', { kind: 'pin-required', afterSleep: false }, null, { kind: 'pin-required' }],
    ['li', { kind: 'pin-required', afterSleep: true }, null, { kind: 'pin-required', afterSleep: true }],
    ['li', verified, null, { kind: 'loading' }],
    ['li', verified, synced(false, false), { kind: 'loading' }],
    ['li', verified, synced(false, true), { kind: 'read-failed' }],
    ['li', verified, synced(true, false), { kind: 'ready', revision: 7 }],
    ['li', verified, synced(true, true), { kind: 'ready', revision: 7 }],
  ] as const)('of %s with %j and %j', (userId, access, snapshot, status) =>
    expect(conversationStatusOf(userId, access, snapshot, 7)).toStrictEqual(status),
  );
});

it('seals a thousand texts under one key, each under a number of its own', async () => {
  // The count becomes the key's id, padded to 32 digits, so that Number(keyId) gives it back
  // below.
  let made = 0;
  const keys = {
    createKey: async () => ({ keyId: String(++made).padStart(32, '0'), wrapSelf: new Uint8Array() }),
    withKey: (_keyId: string, _wrap: unknown, work: (slot: number) => unknown) => work(0),
  };
  const digest = async () => new Uint8Array(32);
  const card = {
    sm3Init: digest,
    sm3Update: digest,
    sm3Final: digest,
    xtsUnits: async () => new Uint8Array(),
  };
  const crypto = new MessageCrypto({ card, keys } as unknown as GmKeyring, () => true);
  const used: string[] = [];
  // One text more than a key takes: the first thousand get 1:0 to 1:999, the last one 2:0. The
  // set's size shows that no pair came twice.
  while (used.length < 1001) {
    const { ciphertext } = await crypto.sealText(
      { conversationId: 'c', senderUserId: 'li', clientMessageId: 'm' },
      'a',
    );
    const { keyId, tweakBase } = parseHeader(Buffer.from(ciphertext, 'base64url'));
    used.push(`${Number(keyId)}:${tweakBase / GM_TWEAK_SPAN}`);
  }
  expect([new Set(used).size, ...used.slice(-2)]).toEqual([1001, '1:999', '2:0']);
});

describe('what a sender says of a file', () => {
  const sound = {
    name: 'a.txt',
    ext: 'txt',
    size: 1,
    sm3: '00',
    cipherSize: cipherSizeOf(1),
    chunkSize: 4096,
  };
  // The changes are spread last, so each case differs from a sound file in just the fields it
  // names.
  const read = (changes: object) => receivedFileMeta(JSON.stringify({ ...sound, ...changes }));

  // The name is cut to its last path segment, then each forbidden character becomes one
  // underscore. The kind is taken from the cleaned name, in lower case.
  it.each([
    ['年度 报告.PDF', '年度 报告.PDF', 'pdf'],
    ['.profile', '.profile', ''],
    ['\\\\host\\share\\a.doc', 'a.doc', 'doc'],
    ['../../a.doc', 'a.doc', 'doc'],
    ['C:a.doc', 'C_a.doc', 'doc'],
    ['a.txt:run.exe', 'a.txt_run.exe', 'exe'],
    ['run.exe. .\u3000', 'run.exe', 'exe'],
    ['photo\u202egpj.exe', 'photo_gpj.exe', 'exe'],
    ['a\0\n<b>.txt', 'a___b_.txt', 'txt'],
    ['NUL.txt', '_NUL.txt', 'txt'],
    ['conout$', '_conout$', ''],
    ['half\ud83d.txt', 'half_.txt', 'txt'],
    ['..', '_', ''],
    ['folder\\', '_', ''],
  ])('%j is named %j, of the kind %j', (sent, name, ext) =>
    expect(read({ name: sent })).toEqual({ ...sound, name, ext }),
  );

  // 3 + 249 + 3 makes 255 characters, and the ending survives because it decides the kind.
  it('keeps the beginning and the ending of a name that no file can have', () =>
    expect(read({ name: `run${'.'.repeat(45_000)}exe` })).toMatchObject({
      name: `run${'.'.repeat(249)}exe`,
      ext: 'exe',
    }));

  // Bad numbers are refused, not repaired. The size above 2 ** 30 comes with its matching
  // cipherSize, so the limit itself has to refuse it.
  it.each([
    { cipherSize: cipherSizeOf(1) + 1 },
    { size: -1 },
    { size: 0.5 },
    { size: 2 ** 30 + 1, cipherSize: cipherSizeOf(2 ** 30 + 1) },
    { chunkSize: 0.5 },
  ])('%j is no metadata', (changes) => expect(read(changes)).toBeNull());
});

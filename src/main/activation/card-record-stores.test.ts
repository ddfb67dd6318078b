/*
 * Tests the stores that keep unfinished card work across starts, over a fake disk that holds one
 * file as a string. A new store made from the same options reads that string again, as the next
 * start of the program would. The cases cover what is written and read back, damaged content, a
 * disk or codec that fails, and the forms in which resets are recorded.
 */
import type { ActivationIntent, BindJournal, ResetJournal } from '@corvel/client-workflows';
import { expect, it, vi } from 'vitest';
import {
  PersistentActivationIntentStore,
  PersistentBindJournalStore,
  PersistentPinResetStore,
} from './card-record-stores';

const journalOf = (cardId: string): BindJournal => ({
  txnId: 'txn',
  cardId,
  accountDeviceId: 'device',
  kind: 'bind-current',
  state: 'pre-bind',
  createdAt: 1,
});

function setUp(content?: string) {
  const disk = { content, full: false, protects: true };
  const options = {
    filePath: 'C:\\data\\records.enc',
    codec: {
      isAvailable: () => disk.protects,
      // The prefix shows that content went through the codec. `decrypt` also takes text without
      // it, so a test can give plain JSON as the file's content.
      encrypt: (text: string) => Buffer.from(`sealed ${text}`),
      decrypt: (bytes: Uint8Array) =>
        Buffer.from(bytes)
          .toString()
          .replace(/^sealed /, ''),
    },
    files: {
      read: () => (disk.content === undefined ? null : Buffer.from(disk.content)),
      replace: (_path: string, data: string | Uint8Array) => {
        if (disk.full) throw new Error('ENOSPC');
        disk.content = Buffer.from(data).toString();
      },
      remove: () => {
        disk.content = undefined;
      },
    },
  };
  return { disk, options, journals: () => new PersistentBindJournalStore(options) };
}

it('keeps journals for the next start, in a file that goes with the last of them', () => {
  const { disk, journals } = setUp();
  // As plain JSON the bytes would come back as an object with index keys, so the store writes them
  // as base64: 1, 2, 3 give "AQID" and 4, 5, 255 give "BAX/".
  const withMac = { pcMacSealed: Uint8Array.of(1, 2, 3, 4, 5, 255), ...journalOf('a') };
  journals().put(withMac);
  expect(disk.content).toMatch(/^sealed \[\{"txnId".*,"pcMacSealedB64":"AQIDBAX\/"\}\]$/);
  journals().put(journalOf('b'));
  expect([journals().get('a'), journals().get('b')]).toEqual([withMac, journalOf('b')]);
  journals().clear('a');
  expect([journals().get('a'), journals().get('b')]).toEqual([null, journalOf('b')]);
  journals().clear('b');
  expect(disk.content).toBeUndefined();
});

// Broken JSON and a list with an unreadable element lose all records, since the error ends the
// whole read: base64 decoding throws on the number 1. An element that merely lacks its `txnId` is
// skipped alone, and so can't replace the good record of the same card.
it.each([
  ['half a file', '[{"txnId"', null],
  ['no list', JSON.stringify(journalOf('a')), null],
  ['an element without its id', JSON.stringify([journalOf('a'), { cardId: 'a' }, null]), journalOf('a')],
  [
    'an element that cannot be read',
    JSON.stringify([journalOf('a'), { ...journalOf('b'), pcMacSealedB64: 1 }]),
    null,
  ],
])('starts with %s', (_case, content, journal) => {
  expect(setUp(content).journals().get('a')).toEqual(journal);
});

it.each([{ full: true }, { protects: false }])('holds a journal in memory with %j', (trouble) => {
  const { disk, journals } = setUp();
  // Has to precede `journals()`, because a store decides in its constructor whether it writes at
  // all.
  Object.assign(disk, trouble);
  const store = journals();
  store.put(journalOf('a'));
  expect([store.get('a'), disk.content]).toEqual([journalOf('a'), undefined]);
});

it('keeps an activation that waits for its confirmation', () => {
  const { options } = setUp();
  const intent: ActivationIntent = {
    cardId: 'a',
    requestId: 'request',
    phase: 'confirm-attempted',
    localProgress: 'import-succeeded-local',
    createdAt: 1,
    activationTxnId: 'txn',
  };
  new PersistentActivationIntentStore(options).put(intent);
  expect(new PersistentActivationIntentStore(options).getByCardId('a')).toEqual(intent);
});

it('knows the resets that an earlier version has recorded, and records them so that it can read them', () => {
  const { disk, options } = setUp(JSON.stringify([{ cardId: 'a', cardSn: 'A' }]));
  // The check runs inside the callback, so it fails if `onChange` comes before the file is
  // written.
  const onChange = vi.fn(() => expect(disk.content).toMatch(/"cardId":"a","cardSn":"A"/));
  const resets = new PersistentPinResetStore({ ...options, onChange });
  expect([resets.cardIdOf('A'), resets.cardIdOf('B'), resets.cardIdOf(null)]).toEqual(['a', null, null]);
  resets.put({ ...resets.getByCardId('a')!, phase: 'new-pin-in-flight' });
  expect(onChange).toHaveBeenCalledOnce();
});

it('records a reset that the card has not answered so that no earlier version offers the factory PIN for it', () => {
  const journal = { cardId: 'a', cardSn: 'A', phase: 'native-call-in-flight' } as ResetJournal;
  // As the first version that recorded such a reset did.
  const { disk, options } = setUp(JSON.stringify([journal]));
  const stored = () => new PersistentPinResetStore(options).getByCardId('a');
  // The record has its serial as `cardSn` and no `unansweredSn`; reading lets the recorded field
  // win over the default.
  expect(stored()).toEqual(journal);
  new PersistentPinResetStore(options).put(journal);
  // Writing moves the serial to `unansweredSn`, where a reader that looks for `cardSn` doesn't
  // find it. The next read turns it back.
  expect(JSON.parse(disk.content!.replace('sealed ', ''))).toEqual([
    { cardId: 'a', phase: 'native-call-in-flight', unansweredSn: 'A' },
  ]);
  expect(stored()).toEqual(journal);
});

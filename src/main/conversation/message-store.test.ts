/*
 * Runs the real MessageStore and SealedJson over a disk that is a map in memory and a sealer that
 * only prefixes the context. What was written is checked through a fresh store, which has nothing
 * in memory and must open the file again. Counts of the mocked open and write calls show when the
 * store shares work or skips it.
 */
import { beforeEach, expect, it, vi } from 'vitest';
import { GmIntegrityError } from '../gm/object-format';
import type { LocalMessage } from './local-message';
import { MessageStore } from './message-store';
import { type AreaFiles, SealedJson } from './sealed-json';

const disk = new Map<string, Uint8Array>();
const files = {
  readIfExists: async (path: string) => disk.get(path) ?? null,
  writeFileAtomic: vi.fn(async (path: string, bytes: Uint8Array) => void disk.set(path, bytes)),
  // Map.set gives back the map, which is truthy, so the delete after it runs as well.
  rename: async (from: string, to: string) => void (disk.set(to, disk.get(from)!) && disk.delete(from)),
};
/** Binds the context, and hides nothing. */
const sealer = {
  seal: async (plaintext: Uint8Array, context: string) =>
    Buffer.concat([Buffer.from(`${context}\n`), plaintext]),
  open: vi.fn(async (sealed: Uint8Array, context: string) => {
    // A file read under another context fails as a damaged one would, unlike the plain errors that
    // the tests throw for a card or a disk.
    if (!String(sealed).startsWith(`${context}\n`)) throw new GmIntegrityError('digest');
    return Buffer.from(sealed.subarray(context.length + 1));
  }),
};
const newStore = () =>
  new MessageStore('C:\\messages', new SealedJson(sealer, files as unknown as AreaFiles));

function message(seq: number, text: string | null): LocalMessage {
  const head = {
    messageId: `m${seq}`,
    fromMe: false,
    senderUserId: 'wu',
    clientMessageId: 'id',
    createdAt: 'now',
  };
  return { seq, ...head, kind: 'text', text, file: null };
}
const stored = async () => (await newStore().load('li', 'c')).map(({ seq, text }) => `${seq}:${text}`);

beforeEach(() => {
  disk.clear();
  vi.clearAllMocks();
});

// Each row has the first put, the second put, what is on disk afterwards, and the number of
// writes. A text replaces a placeholder, and an empty text counts as a text; nothing replaces a
// text that is there. A put that changes nothing adds no write, so the last row has none.
it.each([
  [[message(2, 'b')], [message(3, 'c'), message(1, null)], ['1:null', '2:b', '3:c'], 2],
  [[message(1, null)], [message(1, 'a')], ['1:a'], 2],
  [[message(1, null)], [message(1, '')], ['1:'], 2],
  [[message(1, 'a')], [message(1, null)], ['1:a'], 1],
  [[message(1, 'a')], [message(1, 'other')], ['1:a'], 1],
  [[message(1, null)], [message(1, null)], ['1:null'], 1],
  [[], [message(1, null), message(1, 'a'), message(1, 'other')], ['1:a'], 1],
  [[], [], [], 0],
])('merges, case %#', async (first, second, result, writes) => {
  const store = newStore();
  await store.put('li', 'c', first);
  await store.put('li', 'c', second);
  expect([await stored(), files.writeFileAtomic.mock.calls.length]).toEqual([result, writes]);
});

it('opens a file once for all who ask, and makes one write of those that wait', async () => {
  await newStore().put('li', 'c', [message(1, 'a')]);
  // Forgets the write that prepared the file, so that the counts below belong to the second store
  // alone.
  vi.clearAllMocks();
  const store = newStore();
  const puts = [2, 3, 4].map((seq) => store.put('li', 'c', [message(seq, 'b')]));
  await Promise.all([store.load('li', 'c'), store.load('li', 'c'), ...puts]);
  expect([sealer.open.mock.calls.length, files.writeFileAtomic.mock.calls.length]).toEqual([1, 1]);
  expect(await stored()).toEqual(['1:a', '2:b', '3:b', '4:b']);
});

it('stays as it was after a write that failed, and goes on with the next', async () => {
  const store = newStore();
  files.writeFileAtomic.mockRejectedValueOnce(new Error('disk'));
  await expect(store.put('li', 'c', [message(1, 'a')])).rejects.toThrow('disk');
  // The failed change must not show in memory either, since it never reached the disk.
  expect(await store.load('li', 'c')).toEqual([]);
  await store.put('li', 'c', [message(2, 'b')]);
  expect(await stored()).toEqual(['2:b']);
});

it('takes a card that fails for no damage: the file is neither moved nor written over', async () => {
  await newStore().put('li', 'c', [message(1, 'a')]);
  const store = newStore();
  sealer.open.mockRejectedValueOnce(new Error('card'));
  await expect(store.put('li', 'c', [message(2, 'b')])).rejects.toThrow('card');
  await store.put('li', 'c', [message(3, 'c')]);
  // Message 2 is lost with its own put, while the next put opens the file again and keeps message
  // 1. One entry on the disk means that nothing was moved aside.
  expect([await stored(), disk.size]).toEqual([['1:a', '3:c'], 1]);
});

it('shows nobody a file that was sealed for another, and keeps it under another name', async () => {
  await Promise.all(['li', 'wu'].map((owner) => newStore().put(owner, 'c', [message(1, owner)])));
  // A map keeps the order of insertion, and the put for li, started first, also writes first.
  const [own, other] = [...disk.keys()] as [string, string];
  disk.set(own, disk.get(other)!);
  expect(await stored()).toEqual([]);
  expect([...disk.keys()]).toEqual([other, expect.stringMatching(/\\[\da-f]{32}\.enc\.unreadable-\d+$/)]);
});

it('only raises read marks, and refuses everything once closed', async () => {
  const store = newStore();
  await Promise.all([store.markRead('li', 'c', 5), store.markRead('li', 'd', 1)]);
  // The two marks set together shared one write; the lower one gives back 5 and adds none.
  expect([await store.markRead('li', 'c', 4), files.writeFileAtomic.mock.calls.length]).toEqual([5, 1]);
  expect(Object.fromEntries(await newStore().readMarksOf('li'))).toEqual({ c: 5, d: 1 });
  // The load has begun when close is called, and is refused all the same, because the store checks
  // again after opening the file.
  const calls = [store.load('li', 'c'), store.close().then(() => store.markRead('li', 'c', 9))];
  await Promise.all(calls.map((call) => expect(call).rejects.toThrow('message store closed')));
});

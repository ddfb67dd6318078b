/*
 * Tests the sealer that keeps a key of its own in a folder, so that what it sealed opens in a
 * later run even without the service. The folder holds the wrapped key in local-key.json and the
 * end of the reserved numbers in local-key.seq. Each call of open() takes a new keyring over the
 * same folder, so two sealers share nothing but those files and the card. The last test goes
 * through the failures that may and may not count as the loss of a key.
 */
import { windowsFiles } from '@corvel/windows-files';
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { LocalKeyLostError, LocalSealer } from '../../src/main/gm/local-sealer';
import { type Encryption, startEncryption } from './encryption';

let encryption: Encryption;

beforeEach(async () => {
  vi.spyOn(console, 'log').mockReturnValue();
  vi.spyOn(console, 'warn').mockReturnValue();
  encryption = await startEncryption();
});
afterEach(async () => {
  await encryption.stop();
  vi.restoreAllMocks();
});

/** As a new run of the client does: with no key loaded. */
async function open(folder = 'store'): Promise<LocalSealer> {
  const { card, keys } = encryption.keyrings.create();
  return LocalSealer.open(encryption.path(folder), card, keys, `test-${folder}`);
}
const textOf = (name: string) => windowsFiles.readText(encryption.path(`store\\${name}`));
const TEXT = new TextEncoder().encode('hello');

it('opens offline what it has sealed in an earlier run, and uses no number twice', async () => {
  const first = await open();
  const sealed = await first.seal(TEXT, 'a');
  // Sealing took number 0 and reserved a block of 64 first, so the file names 64 as the first
  // number not yet reserved.
  expect(await textOf('local-key.seq')).toBe('64');
  const numbers = await Promise.all(Array.from({ length: 64 }, () => first.alloc()));
  expect(numbers).toEqual(Array.from({ length: 64 }, (_, i) => i + 1));
  // Numbers 1 to 63 used up the first block, and 64 needed the next one, which ends at 128.
  expect(await textOf('local-key.seq')).toBe('128');

  await encryption.server.stop();
  const second = await open();
  expect(await second.open(sealed, 'a')).toEqual(TEXT);
  await expect(second.open(sealed, 'b')).rejects.toMatchObject({ reason: 'digest' });
  // A new run starts where the reservation ended. Numbers 65 to 127 were never given out and are
  // skipped, since the file can't tell which of them were used.
  expect(await second.alloc()).toBe(128);

  // A new folder needs a new key, and making one takes the service.
  await encryption.server.start();
  await expect((await open('other')).open(sealed, 'a')).rejects.toMatchObject({ reason: 'key-id' });
});

it('keeps one key and gives each number once when a new folder is opened twice at once', async () => {
  const sealers = await Promise.all([open(), open()]);
  // Each sealer draws 65 numbers, one more than a block holds, so blocks are reserved while both
  // are drawing.
  const numbers = await Promise.all([...Array(130).keys()].map((n) => sealers[n % 2]!.alloc()));
  expect(new Set(numbers).size).toBe(130);
  const later = await open();
  for (const sealer of sealers) expect(await later.open(await sealer.seal(TEXT, 'a'), 'a')).toEqual(TEXT);
});

it('seals nothing while it cannot reserve numbers, and goes on afterwards', async () => {
  const { card, keys } = encryption.keyrings.create();
  let isFull = false;
  const sealer = await LocalSealer.open(encryption.path('store'), card, keys, 'test', {
    read: windowsFiles.readIfExists,
    write: async (path, bytes) => {
      if (isFull) throw new Error('disk full');
      await windowsFiles.writeFileAtomic(path, bytes);
    },
  });
  // Set only after opening, because a new store has to write its key file.
  isFull = true;
  await expect(sealer.seal(TEXT, 'a')).rejects.toThrow('disk full');
  isFull = false;
  // The failed reservation used up no number, so the first one given is still 0.
  expect(await sealer.alloc()).toBe(0);
});

it('gives a store up only when the card refuses its key and the service never knew it', async () => {
  await open();
  const { keyId, wrap } = JSON.parse(await textOf('local-key.json'));
  const path = `/keys/${keyId}/wrap`;
  const { card } = encryption.program;

  // A refusal by the card, and something in between that answers for the service.
  card.fault({ fn: 'QCRDGmImportSessionKey', call: 1, how: 22 });
  // A bare 404 doesn't prove that the service never knew the key, so the error stays one of the
  // card and the store is kept.
  for (const call of [1, 2]) encryption.server.fault({ path, call, how: { status: 404 } });
  await expect(open()).rejects.toMatchObject({ name: 'GmKeyError', reason: 'card' });

  // A replacement card whose keys are not there yet.
  card.swap();
  encryption.giveCard();
  await expect(open()).rejects.toMatchObject({ name: 'GmKeyError', reason: 'card' });

  // Now both conditions hold: the wrap is for the other card, and the service has never heard of
  // this id.
  const stored = { keyId: 'f'.repeat(32), wrap };
  await windowsFiles.writeFile(encryption.path('store\\local-key.json'), JSON.stringify(stored));
  await expect(open()).rejects.toThrow(LocalKeyLostError);

  // The card that can load the key, after one failed exchange and when it seems to be away.
  card.swap();
  // The service still doesn't know the id in the file. What keeps the store from being given up is
  // that these failures are no refusal of the key.
  for (const how of [17, 2]) {
    card.fault({ fn: 'QCRDGmImportSessionKey', call: 1, how });
    await expect(open()).rejects.toMatchObject({ name: 'GmKeyError', reason: 'card' });
  }
  // The wrap loads on its own card, so the unknown id no longer matters.
  await open();
});

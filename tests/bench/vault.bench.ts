/*
 * Collects five figures about the vault, with the console silent until they are all there, and
 * prints each beside its limit. Opening and importing are measured against bare card calls;
 * listing a folder and saving a change are measured with 100,000 assets stored. One encryption
 * setup serves the parts in turn, and the last part also starts a whole client. The limits are
 * printed, not enforced.
 */
import { randomBytes } from 'node:crypto';
import { appendFileSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { setTimeout as pause } from 'node:timers/promises';
import { toNative, toWindows } from '@corvel/windows-files';
import { MIB } from '#shared/storage-sizes';
import { inBatches } from '../../src/main/gm/card-batches';
import type { GmKeyring } from '../../src/main/gm/key-service';
import { decryptBytes } from '../../src/main/gm/object-core';
import { parseHeader } from '../../src/main/gm/object-format';
import { createKeyrings } from '../../src/main/gm/wiring';
import { Catalog } from '../../src/main/vault/library/catalog';
import { firstMeta } from '../../src/main/vault/library/default-labels';
import { importFile } from '../../src/main/vault/library/imports';
import { Journal } from '../../src/main/vault/library/journal';
import { madeUpAsset } from '../../src/main/vault/library/made-up-asset';
import { MetaStore } from '../../src/main/vault/library/meta-store';
import { openLibrary } from '../../src/main/vault/library/open-library';
import { keyOf, type LibraryHeader, vaultLayout } from '../../src/main/vault/library/schema';
import { listing } from '../../src/main/vault/vault-views';
import { cardHostProgram, startWatchedCard } from '../card/card-host-process';
import { startInService, verifyPin } from '../client/in-service';
import { type Encryption, startEncryption } from '../crypto/encryption';
import { vaultFolder, vaultIsReady } from '../vault/client-vault';
import { median, timeOf } from './timing';

const CHANGES = 2000;
const MANY = 100_000;

/**
 * A ratio, except for the ping, whose figure and limit are milliseconds.
 */
type Figure = [what: string, figure: number, limit: number];

/** What the vault adds to the card's own work, and that it doesn't grow with what is merely stored. */
export default async function bench(): Promise<void> {
  const log = console.log;
  console.log = () => undefined;
  const encryption = await startEncryption();
  const figures: Figure[] = [];
  try {
    figures.push(...(await opening(encryption)), await folderListing(), await longImport(encryption));
    figures.push(await pingWhileSaving(encryption));
  } finally {
    await encryption.stop();
    console.log = log;
  }
  for (const [what, figure, limit] of figures) console.log(`${what}: ${figure.toFixed(3)}, at most ${limit}`);
}

/** The bare calls are made in between, part by part: other programs disturb whole runs by more than the limit. */
async function longImport({ ring, path }: Encryption): Promise<Figure> {
  const { card, keys } = ring;
  const library = await openLibrary(path('import'), ring);
  const content = randomBytes(MIB);
  for (let part = 0; part < 256; part++) appendFileSync(toNative(path('film.mp4')), content);
  const { keyId, wrapSelf } = await keys.createKey({ purpose: 'asset', objectRef: 'bench' });
  const { slot } = await keys.acquire(keyId, wrapSelf);
  const ctx = await card.sm3Init();
  let bare = 0;
  const bareCalls = async (mib: number) => {
    // Sums up over the calls: with a checkpoint after each 16 MiB but the last, 15 calls and the
    // one after the import make up the film's 256 MiB.
    bare += await timeOf(async () => {
      for (let part = 0; part < mib; part++) {
        await card.sm3Update(await card.sm3Update(ctx, content), content);
        await card.xtsUnits(slot, 0, content, true);
      }
    });
  };
  const provenance = { kind: 'local-file' } as const;
  const request = { opId: 'imp-bench', sourcePath: path('film.mp4'), folderId: null, provenance };
  const all = await timeOf(async () => {
    const result = await importFile(library, request, { onCheckpoint: () => bareCalls(16) });
    if (!result.ok) throw new Error(result.reason);
    // No checkpoint follows the last part.
    await card.batch(() => bareCalls(16));
  });
  // The bare calls ran inside the timed stretch, so they are taken off first: 210 s in all with
  // 100 s bare gives 110 / 100 = 1.10.
  return ['a 256 MiB import against its bare card calls', (all - bare) / bare, 1.15];
}

/**
 * Reads the library's header from disk, so openLibrary() has to have made it before.
 */
function storeOf(root: string, ring: GmKeyring) {
  const layout = vaultLayout(root);
  const { libKey, libraryId }: LibraryHeader = JSON.parse(readFileSync(toNative(layout.header), 'utf8'));
  return { store: new MetaStore(layout, ring, keyOf(libKey), libraryId), key: keyOf(libKey) };
}

/** Takes turns with the bare decryption, and gives the medians. */
async function opening({ ring, path }: Encryption): Promise<Figure[]> {
  const { card, keys } = ring;
  const root = path('changes');
  await openLibrary(root, ring);
  const { store, key } = storeOf(root, ring);
  await store.load();
  const journal = new Journal(store);
  await card.batch(async () => {
    for (let n = 0; n < CHANGES; n++) await journal.append({ op: 'folder.changed', id: `f-${n}` }, 'then');
  });

  const bytes = readFileSync(toNative(store.layout.journal));
  // Holds only while the records have the same length, whatever the id in them. With 516 bytes
  // each, the third object runs from 1036 to 1548, its record's first four bytes left out.
  const size = bytes.length / CHANGES;
  async function* bareSteps(slot: number) {
    for (let n = 0; n < CHANGES; n++) {
      const object = bytes.subarray(n * size + 4, (n + 1) * size);
      // Decryption needs the context that the change was written with, whose number starts at 1
      // where n starts at 0.
      const context = `vault-journal|${store.libraryId}|${n + 1}`;
      await decryptBytes(
        { card, slot, keyId: key.keyId, tweakBase: parseHeader(object).tweakBase, context },
        object,
      );
      yield 6;
    }
  }
  const rounds: [first: number, again: number][] = [];
  // Each round gives two ratios: with 100 ms bare, 108 for the first opening and 8 for the second,
  // they are 1.08 and 0.07. The check is spoiled only after both, so that the next round's first
  // opening can't lean on it.
  for (let round = 0; round < 5; round++) {
    const bare = await timeOf(() =>
      keys.withKey(key.keyId, key.wrap, (slot) => inBatches(card, bareSteps(slot))),
    );
    const first = await timeOf(() => openLibrary(root, ring));
    rounds.push([first / bare, (await timeOf(() => openLibrary(root, ring))) / first]);
    // Spoils the journal's check.
    appendFileSync(toNative(store.layout.journalCheck), '.');
  }
  return [
    ['opening 2,000 changes against their bare decryption', median(rounds.map(([first]) => first)), 1.1],
    ['opening them after a restart against that', median(rounds.map(([, again]) => again)), 0.1],
  ];
}

/** In folders of 100. */
function snapshotOf(libraryId: string, count: number): Buffer {
  const meta = firstMeta(libraryId, madeUpAsset(0).createdAt);
  for (let n = 0; n < count; n++) {
    // Only the number of folders grows with the count, which has to be a multiple of 100: asset 12
    // lies in f-2 of ten folders for 1,000 assets, and in f-12 of a thousand for 100,000.
    const folderId = `f-${n % (count / 100)}`;
    const asset = madeUpAsset(n, { folderId });
    const { createdAt, updatedAt } = asset;
    meta.folders[folderId] ??= { folderId, name: folderId, parentId: null, createdAt, updatedAt };
    meta.assets[asset.assetId] = asset;
  }
  return Buffer.from(JSON.stringify(meta));
}

async function folderListing(): Promise<Figure> {
  const few = await Catalog.parse(snapshotOf('lib-bench', 1000));
  const many = await Catalog.parse(snapshotOf('lib-bench', MANY));
  const listed = (catalog: Catalog) =>
    timeOf(() => {
      // One listing is very short, so 200 make a measurement; f-1 holds 100 assets in either
      // catalog.
      for (let time = 0; time < 200; time++) listing(catalog, 'f-1');
    });
  const ratios = [];
  for (let round = 0; round < 31; round++) ratios.push((await listed(many)) / (await listed(few)));
  return ['a folder of 100 with 100,000 assets stored against 1,000', median(ratios), 1.5];
}

/** In the whole client, whose vault is filled while it isn't running. */
async function pingWhileSaving(encryption: Encryption): Promise<Figure> {
  const client = await startInService();
  try {
    await vaultIsReady(client);
    // The client has to be gone before its vault is written from here, and the card program
    // started below has to end before the client comes back.
    await client.kill();
    const watched = startWatchedCard(cardHostProgram(join(client.folders.config, 'card')));
    while (watched.events.at(-1)?.type !== 'inserted') await pause(20);
    const ring = createKeyrings(watched.gm, encryption.client).create();
    const { store } = storeOf(toWindows(vaultFolder(client)), ring);
    await store.load();
    // Made with the client's own library id, and with assets whose ids madeUpAsset() gives again
    // for the change below.
    await store.save([snapshotOf(store.libraryId, MANY)]);
    await watched.stop();

    client.card.forgetLogin();
    await client.restart();
    await verifyPin(client);
    await vaultIsReady(client);
    const longestMs = await client.page.evaluate(
      async (assetId) => {
        let state = '';
        const change = { kind: 'rename', name: 'renamed' } as const;
        // Not awaited, so that the pings run while the change is being saved. The state stays
        // empty until the answer comes, which ends the loop.
        void cvlClient.vault.updateAsset({ assetId, change }).then((result) => {
          state = result.state;
        });
        let longest = 0;
        while (state === '') {
          const begun = performance.now();
          await cvlClient.app.ping();
          // Pings follow one another, so a stall of the main process shows in one of them: 2, 2,
          // 40 and 3 ms give 40.
          longest = Math.max(longest, performance.now() - begun);
        }
        // A change that failed early would leave little to measure and a flattering figure.
        if (state !== 'completed') throw new Error(`the change ended as ${state}`);
        return longest;
      },
      madeUpAsset(MANY / 2).assetId,
    );
    return ['longest "app.ping" while a change among 100,000 assets is saved, in ms', longestMs, 50];
  } finally {
    await client.kill();
  }
}

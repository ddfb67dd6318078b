/*
 * Holds the in-memory catalog against plain models. A snapshot goes in as JSON text through
 * `Catalog.parse`, changes go through `stage` and `apply`, and the answers are compared with a
 * `VaultMeta` object that the long test edits alongside. The other tests measure how much text one
 * change encodes anew, load a snapshot with its fields in another order, and run the filters of
 * `query`. Invented assets come from `madeUpAsset`, and the random choices come from a fixed seed,
 * so a failing run can be repeated.
 */
import { expect, it } from 'vitest';
import { Catalog } from './catalog';
import { firstMeta } from './default-labels';
import { madeUpAsset } from './made-up-asset';
import { query } from './queries';
import type { AssetRecord, Change, VaultMeta } from './schema';

const NOW = '2026-01-01T00:00:00.000Z';
/** Names that look like the places where the text is cut. */
const NAMES = ['},"a-1":{', '},"categories":{', ',"folders":{', '}}', '\\', '合同😀', 'x,'];

const parse = (meta: unknown) => Catalog.parse(Buffer.from(JSON.stringify(meta)));
/**
 * `stage` writes these fields as they stand here, so their order must be that of `firstMeta` for
 * the texts to compare equal.
 */
const headOf = ({ schemaVersion, libraryId, journalSeq }: VaultMeta) => ({
  schemaVersion,
  libraryId,
  journalSeq,
});

it('keeps its text and its indexes equal to the records through two thousand changes', async () => {
  // The same numbers on each run: 1 becomes 48271, so `below(10)` gives 1. The products stay far
  // below 2^53 and are therefore exact.
  let seed = 1;
  const below = (limit: number) => {
    seed = (seed * 48271) % 2147483647;
    return seed % limit;
  };
  const meta = firstMeta('lib-1', NOW);
  let catalog = await parse(meta);
  for (let step = 0; step < 2000; step++) {
    // An index past the end finds no known record, and the step adds one. With 10 records the draw
    // is 0 to 40, so most steps add; later the draw is 0 to 2, close to the front.
    const ids = Object.keys(meta.assets);
    // It grows over several pieces, then empties them from the front.
    const known = meta.assets[ids[step < 1200 ? below(ids.length * 4 + 1) : below(3)] ?? ''];
    // The step number keeps names apart within a folder. Times span just 50 milliseconds, so equal
    // `updatedAt` values come up often and test the tie-break.
    const fields: Partial<AssetRecord> = {
      name: `${NAMES[step % NAMES.length]}${step}`,
      folderId: [null, 'f-1'][below(2)],
      updatedAt: new Date(below(50)).toISOString(),
      lifecycle: below(10) === 0 ? 'deleting' : 'active',
    };
    // A new object, since the model and the catalog share the old one, and the catalog must still
    // find the old folder, state and size in it to take them out of its indexes.
    const record = { ...(known ?? madeUpAsset(step)), ...fields };
    const goes = known && (step >= 1200 || below(3) === 0);
    const change: Change = { table: 'assets', id: record.assetId, record: goes ? null : record };
    const staged = catalog.stage(headOf(meta), change);
    // A change whose save fails leaves no trace.
    if (below(10) === 0) continue;
    staged.apply();
    if (goes) delete meta.assets[record.assetId];
    else meta.assets[record.assetId] = record;

    const active = Object.values(meta.assets).filter(({ lifecycle }) => lifecycle === 'active');
    // `toSorted` is stable, so records changed at the same time stay newest first, as the
    // catalog's own tie-break has it.
    const newest = active.toReversed();
    expect(catalog.summary()).toEqual({
      assetCount: active.length,
      totalBytes: active.reduce((sum, { content }) => sum + content.size, 0),
      lastImportedAt: newest[0]?.provenance.importedAt ?? null,
      changedLast: newest.toSorted((a, b) => Date.parse(b.updatedAt) - Date.parse(a.updatedAt)).slice(0, 5),
    });
    if (step % 50 !== 0) continue;
    // These pieces were made before `apply`, yet must already hold the whole new text.
    const text = Buffer.concat(staged.texts);
    expect(text.toString() === JSON.stringify(meta)).toBe(true);
    expect(query(catalog, { folderId: 'f-1' })).toEqual(newest.filter(({ folderId }) => folderId === 'f-1'));
    // From here on the steps work on a catalog loaded from its own text.
    if (step % 200 === 0) catalog = await Catalog.parse(text);
  }
});

it('encodes one piece anew for a change, however many there are', async () => {
  const assets = Array.from({ length: 5000 }, (_none, n) => madeUpAsset(n));
  const meta = { ...firstMeta('lib-1', NOW), assets: Object.fromEntries(assets.map((a) => [a.assetId, a])) };
  const catalog = await parse(meta);
  // A set of buffers compares by identity, so a piece counts as old only if the very same buffer
  // is handed out again.
  const before = new Set(catalog.stage(headOf(meta)).texts);
  const record = { ...assets[2500]!, name: 'other' };
  const { texts } = catalog.stage(headOf(meta), { table: 'assets', id: record.assetId, record });
  const bytesOf = (list: Uint8Array[]) => Buffer.concat(list).length;
  // With a text of 3,000,000 bytes, the new pieces must stay below 200,000.
  expect(bytesOf(texts.filter((text) => !before.has(text)))).toBeLessThan(bytesOf(texts) / 15);
});

it('reads a snapshot whose fields stand in another order', async () => {
  // With the tags in front, the text can't be cut at the expected places, so `parse` has to take
  // its slower way through `JSON.parse`.
  const { tags, ...rest } = { ...firstMeta('lib-1', NOW), assets: { 'a-1': madeUpAsset(1) } };
  const catalog = await parse({ tags, ...rest });
  expect([catalog.tags.size, catalog.categories.size, catalog.assets.size]).toEqual([8, 9, 1]);
});

it('finds assets by every filter', async () => {
  const folder = (folderId: string, parentId: string | null) => ({ folderId, parentId, name: folderId });
  const assets = [
    madeUpAsset(1, { name: 'report10', tagIds: ['t-legal'] }),
    madeUpAsset(2, { name: 'Report2', folderId: 'f-1', categoryId: null }),
    madeUpAsset(3, { name: '案卷', folderId: 'f-2', fileKind: 'image' }),
    madeUpAsset(4, { name: '保单', provenance: { kind: 'cloud', importedAt: NOW } }),
    madeUpAsset(5, { name: 'report', lifecycle: 'deleting' }),
  ];
  const catalog = await parse({
    ...firstMeta('lib-1', NOW),
    folders: { 'f-1': folder('f-1', null), 'f-2': folder('f-2', 'f-1') },
    assets: Object.fromEntries(assets.map((asset) => [asset.assetId, asset])),
  });
  const found = (q: Parameters<typeof query>[1]) => query(catalog, q).map(({ name }) => name);
  // The root stands for everything below it, newest first; the asset being deleted is left out.
  expect(found({ folderId: null })).toEqual(['保单', '案卷', 'Report2', 'report10']);
  expect(found({ folderId: null, directOnly: true })).toEqual(['保单', 'report10']);
  expect(found({ folderId: 'f-1' })).toEqual(['案卷', 'Report2']);
  // Full-width capitals find both names, and the order goes by character: the 1 of 10 comes before
  // 2.
  expect(found({ text: 'ＲＥＰ', sort: 'name' })).toEqual(['report10', 'Report2']);
  // By code point 保 would come first; the expected order is that of pinyin, an before bao.
  expect(found({ sort: 'name' }).filter((name) => !/^r/i.test(name))).toEqual(['案卷', '保单']);
  expect(found({ categoryId: 'uncategorized' })).toEqual(['Report2']);
  expect(found({ tagId: 't-legal' })).toEqual(['report10']);
  expect(found({ fileKind: 'image' })).toEqual(['案卷']);
  expect(found({ provenanceKind: 'cloud' })).toEqual(['保单']);
});

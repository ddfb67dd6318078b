/*
 * Checks on real folders in a temporary directory how a replacement card takes over what an
 * earlier card left. Each file holds its own name, so a listing shows whose data lies where. Only
 * the vault gets an area object here; space and conversation have none and count as in use once
 * their folder has entries. The happened list records the order in which the vault closes, the
 * drive moves and the vault opens. The last test puts AdoptionOffer above LocalData.
 */
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { toWindows, windowsFiles, windowsPath } from '@corvel/windows-files';
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { AdoptionOffer } from '../activation/adoption-offer';
import { cardFolder } from '../card-scope';
import { CARD_SCOPED_AREAS, type CardScopedArea, type FolderPort, LocalData } from './adopt-local-data';
import type { DataAreas } from './data-area';

let native: string;
let happened: string[];

beforeEach(() => {
  native = mkdtempSync(join(tmpdir(), 'corvel-adopt-'));
  happened = [];
  for (const level of ['log', 'warn'] as const) vi.spyOn(console, level).mockImplementation(() => undefined);
});
afterEach(() => {
  vi.restoreAllMocks();
  rmSync(native, { recursive: true });
});

const folder = (area: CardScopedArea, card: string) => cardFolder(toWindows(native), area, card);
/**
 * Null means that the folder can't be listed, as when it is missing; an empty folder gives an
 * empty list.
 */
const entries = (area: CardScopedArea, card: string) =>
  windowsFiles.readdir(folder(area, card)).catch(() => null);
const holdings = (card: string) => Promise.all(CARD_SCOPED_AREAS.map((area) => entries(area, card)));

async function put(area: CardScopedArea, card: string, ...names: string[]) {
  await windowsFiles.mkdir(folder(area, card));
  for (const name of names) await windowsFiles.writeFile(windowsPath.join(folder(area, card), name), name);
}

/** Its vault counts as unused while it holds nothing but "library". */
function localData({ inUse = '', onClose = async () => {} } = {}) {
  const areas: DataAreas = {
    vault: {
      verifyRecovery: async () => 'ok',
      // The list joins to one string: library alone counts as unused, letter and library together
      // as in use. An empty folder passes here as in use, but LocalData also asks for entries.
      isInUse: async (card) => String(await entries('vault', card)) !== 'library',
      whileClosed: async (move) => {
        // Runs after the first check of the areas and before the move, so a test can slip a file
        // in between.
        await onClose();
        happened.push('closed');
        await move();
        happened.push(`opened ${await entries('vault', 'NEW')}`);
      },
    },
  };
  const files: FolderPort = {
    ...windowsFiles,
    async rename(from, to) {
      if (from === inUse) throw new Error('a file is in use');
      await windowsFiles.rename(from, to);
      if (from === folder('space', 'OLD')) happened.push('drive moved');
    },
  };
  return new LocalData(toWindows(native), areas, files);
}

it('gives the new card each area that it does not use, and leaves the others', async () => {
  await Promise.all([
    put('space', 'OLD', 'drive'),
    put('vault', 'OLD', 'photo'),
    put('conversation', 'OLD', 'old'),
  ]);
  // Three kinds of target: an empty folder, which is removed; an unused vault, which is renamed
  // aside; and a conversation in use, which stays.
  await Promise.all([put('space', 'NEW'), put('vault', 'NEW', 'library'), put('conversation', 'NEW', 'new')]);
  expect(await localData().canAdopt('OLD', 'NEW')).toBe(true);

  expect(await localData().adoptCardScopedData('OLD', 'NEW')).toEqual({
    space: 'moved',
    vault: 'moved',
    conversation: 'target-not-empty',
  });
  expect(await holdings('NEW')).toEqual([['drive'], ['photo'], ['new']]);
  expect(await holdings('OLD')).toEqual([null, null, ['old']]);
  // The areas go in reverse order, so the drive moves last, and the vault opens only after that,
  // already with the old card's photo.
  expect(happened).toEqual(['closed', 'drive moved', 'opened photo']);
  expect(await localData().canAdopt('OLD', 'NEW')).toBe(false);
});

it.each(CARD_SCOPED_AREAS)('puts everything back when the folder of %s is in use', async (busy) => {
  for (const area of CARD_SCOPED_AREAS) await put(area, 'OLD', area);
  await put('vault', 'NEW', 'library');

  // The order of moving is conversation, vault, space. With space busy, the two others have
  // already moved and must come back, together with the library set aside.
  expect(await localData({ inUse: folder(busy, 'OLD') }).adoptLocalData('OLD', 'NEW')).toBe(false);
  expect(await holdings('OLD')).toEqual([['space'], ['vault'], ['conversation']]);
  expect(await holdings('NEW')).toEqual([null, ['library'], null]);
  expect(happened).toEqual(['closed', 'opened library']);
});

it('leaves an area that came into use while it was being closed', async () => {
  await Promise.all([put('vault', 'OLD', 'photo'), put('vault', 'NEW', 'library')]);
  const data = localData({ onClose: () => put('vault', 'NEW', 'letter') });
  // The vault was due while it held only library; the check inside move then sees the letter and
  // leaves both folders alone.
  expect((await data.adoptCardScopedData('OLD', 'NEW')).vault).toBe('target-not-empty');
  expect(await entries('vault', 'NEW')).toEqual(['letter', 'library']);
});

it('moves nothing between a card and itself, and fails without a serial', async () => {
  await put('vault', 'OLD', 'library');
  // Both serials lead to one scope, so nothing is due, which counts as success. A blank serial
  // ends in false, not in a rejection.
  expect(await localData().adoptLocalData('OLD', ' OLD ')).toBe(true);
  expect(await localData().adoptLocalData('OLD', ' ')).toBe(false);
  expect(await entries('vault', 'OLD')).toEqual(['library']);
});

it('offers whatever the old card has left, once', async () => {
  await put('conversation', 'OLD', 'old');
  expect(await localData().canAdopt('OLD', 'NEW')).toBe(true);
  await localData().adoptLocalData('OLD', 'NEW');
  expect(await localData().canAdopt('OLD', 'NEW')).toBe(false);
});

it.each([[[]], [['library']]])('lets no unused area displace another: %j', async (left) => {
  await Promise.all([put('vault', 'OLD', ...left), put('vault', 'NEW', 'library')]);
  expect(await localData().canAdopt('OLD', 'NEW')).toBe(false);
  expect((await localData().adoptCardScopedData('OLD', 'NEW')).vault).toBe('no-original');
  expect(await holdings('NEW')).toEqual([null, ['library'], null]);
  expect(happened).toEqual([]);
});

it('offers the newest predecessor that has left something, and keeps the offer through every failure', async () => {
  await Promise.all([put('vault', 'EMPTY'), put('vault', 'OLD', 'photo'), put('vault', 'OLDEST', 'scan')]);
  const predecessors = vi.fn().mockResolvedValue({ ok: true, value: ['EMPTY', 'OLD', 'OLDEST'] });
  const deps = { localData: localData({ inUse: folder('vault', 'OLD') }), predecessors };
  const offer = new AdoptionOffer(deps);
  expect(await offer.look('NEW')).toEqual({ available: true });

  // A look without an answer gives null, neither yes nor no. The success further down comes
  // without another look, so neither this nor the failed accepts used up the offer.
  predecessors.mockResolvedValueOnce({ ok: false, reason: 'network' });
  expect(await offer.look('NEW')).toEqual({ available: null });
  expect(await offer.accept('NEW')).toEqual({ ok: false, reason: 'failed' });
  deps.localData = localData();
  expect(await offer.accept('ANOTHER')).toEqual({ ok: false, reason: 'failed' });

  expect(await offer.accept('NEW')).toEqual({ ok: true });
  expect(await entries('vault', 'NEW')).toEqual(['photo']);
  // OLDEST still has its scan, but the new card's vault is now in use.
  expect(await offer.look('NEW')).toEqual({ available: false });
});

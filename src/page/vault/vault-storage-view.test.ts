/*
 * Tests the rule for the free-space level by itself, then the view that is built on it. The view
 * keeps its last level in module state, so the order of the readings matters, and one test's last
 * level is where the next begins.
 */
import { lookup } from '@corvel/i18n';
import { expect, it } from 'vitest';
import { GIB, MIB } from '#shared/storage-sizes';
import { hostFreeLevel, vaultStorageView } from './vault-storage-view';

const viewOf = (assetBytes: number | null, hostFreeBytes: number | null) =>
  vaultStorageView({ state: 'ready', assetBytes, hostFreeBytes, hostLabel: 'install' });

// The marks are strict: one byte under 512 MiB is urgent, 512 MiB itself isn't. At 2.2 GiB the
// earlier level decides, and a former 'urgent' steps down to a held 'attention'.
it.each([
  [512 * MIB - 1, 'none', 'urgent', false],
  [512 * MIB, 'none', 'attention', false],
  [600 * MIB, 'urgent', 'urgent', true],
  [768 * MIB, 'urgent', 'attention', false],
  [2 * GIB, 'none', 'none', false],
  [2.2 * GIB, 'attention', 'attention', true],
  [2.2 * GIB, 'urgent', 'attention', true],
  [2.5 * GIB, 'attention', 'none', false],
] as const)('%d bytes free after "%s": %s, holding %s', (free, previous, level, holding) =>
  expect(hostFreeLevel(free, previous)).toEqual({ level, holding }),
);

// The null reading never gets to `hostAlert`, so 'urgent' is still remembered and 600 MiB gives
// the holding text. 3 GiB then sets the memory back to 'none'.
it('remembers the warning over a reading that failed', () => {
  expect([100 * MIB, null, 600 * MIB, 3 * GIB].map((free) => viewOf(0, free)?.alert)).toEqual([
    { severity: 'error', text: lookup('assets.storage.host-urgent') },
    null,
    { severity: 'error', text: lookup('assets.storage.host-urgent-holding') },
    null,
  ]);
});

it('gives each figure a line of its own where one is missing, and explains only what it shows', () => {
  expect(viewOf(GIB, 9 * GIB)).toMatchObject({
    lines: [lookup('assets.storage.summary', { x: '1.00 GiB', y: '9.00 GiB' })],
    note: lookup('assets.storage.note'),
  });
  expect(viewOf(null, 9 * GIB)).toMatchObject({
    lines: [lookup('assets.storage.assets-failed'), lookup('assets.storage.free', { y: '9.00 GiB' })],
    note: null,
  });
  expect(vaultStorageView({ state: 'not-ready' })).toBeNull();
});

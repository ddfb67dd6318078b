// @vitest-environment jsdom
import { render, screen } from '@testing-library/react';
import userEvent from '@testing-library/user-event';
import { expect, it, vi } from 'vitest';
import type { SpaceStatus } from '#shared/space';
import { formatGB, INITIAL_SPACE_VIEW, type SpaceView, StatusCard, spaceStatusToView, usedPercent } from '.';

/**
 * Used both in the statuses and in the expected views, so the numbers must come through unchanged.
 */
const capacity = { usedBytes: 1, totalBytes: 4 };

// A row lists only what differs from the initial view with the status's own kind as its state. The
// empty row for 'needs-setup' thus checks that the kind passes through and its `reason` is
// dropped. The strict comparison also fails on a key that is present but undefined.
it.each<[string, SpaceStatus, Partial<SpaceView>]>([
  ['the card pulled out of an open space', { kind: 'no-card', notice: 'closed' }, { notice: 'closed' }],
  [
    'a card that has to be reset',
    { kind: 'unrecognized', needsReset: true },
    { state: 'unrecognized-reset' },
  ],
  ['waking up', { kind: 'pin-required', afterSleep: true }, { state: 'pin-required-after-sleep' }],
  ['no room to open it', { kind: 'open-failed', diskFull: true }, { state: 'open-failed-disk-full' }],
  ['a long closing', { kind: 'open-unknown', delay: 'closing' }, { state: 'closing' }],
  ['no room to close it', { kind: 'open-unknown', delay: 'disk-full' }, { state: 'close-failed-disk-full' }],
  ['setup missing on this computer', { kind: 'needs-setup', reason: 'computer' }, {}],
  ['a verified card, not opened', { kind: 'not-open' }, { facts: { verified: true, opened: false } }],
  [
    'an open space',
    { kind: 'open', drive: 'M:', capacity },
    { facts: { verified: true, opened: true }, drive: 'M:', capacity: { kind: 'known', ...capacity } },
  ],
  [
    'an open space that tells no capacity',
    { kind: 'open', drive: 'M:', capacity: null },
    { facts: { verified: true, opened: true }, drive: 'M:', capacity: { kind: 'unreadable' } },
  ],
])('views %s', (_case, status, expected) =>
  expect(spaceStatusToView(status)).toStrictEqual({ ...INITIAL_SPACE_VIEW, state: status.kind, ...expected }),
);

it('writes capacities as people say them', () => {
  const GB = 1024 ** 3;
  // 1.04 GB is 10.4 tenths, rounds to 10 and is written as 1 without a decimal; 1.5 GB is 15
  // tenths and keeps it.
  expect([0, GB / 2, 1.04 * GB, 1.5 * GB, 12 * GB].map(formatGB)).toEqual([
    '0 GB',
    '0.5 GB',
    '1 GB',
    '1.5 GB',
    '12 GB',
  ]);
  // In order: no total to measure against, a negative use, more used than there is, and 12.5
  // rounded up.
  expect([usedPercent(5, 0), usedPercent(-1, 10), usedPercent(15, 10), usedPercent(1, 8)]).toEqual([
    null,
    null,
    100,
    13,
  ]);
});

it('offers its action once, and not while it runs', async () => {
  const onClick = vi.fn();
  // Both drawings share one `onClick`, so its count covers the card before and during loading.
  const card = (loading: boolean) => (
    <StatusCard title="Locked" action={{ label: 'Open', onClick, loading }} />
  );
  const { rerender } = render(card(false));
  // The title has to serve as the accessible name of the card's region.
  expect(screen.getByRole('region', { name: 'Locked' })).toBeTruthy();
  await userEvent.click(screen.getByRole('button', { name: 'Open' }));
  rerender(card(true));
  // The button must still be found by its name while loading; the count below then shows that this
  // second click did nothing.
  await userEvent.click(screen.getByRole('button', { name: 'Open' }));
  expect(onClick).toHaveBeenCalledTimes(1);
});

/*
 * Checks when the service's list of computers may be shown: only if it agrees with the card's
 * count and with the card's view of this computer.
 */
import { expect, it } from 'vitest';
import { authorizedPcsOf } from './computers';

/**
 * An active binding unless told otherwise; the binding's id is made from the device's, so "this"
 * becomes "of this".
 */
const row = (accountDeviceId: string, deviceLabel = 'DESK', bindingStatus = 'active') => ({
  cardPcBindingId: `of ${accountDeviceId}`,
  accountDeviceId,
  deviceLabel,
  bindingStatus,
});

it('lists the active computers, and takes blanks for no name', () => {
  // The revoked row must be gone before counting, or three rows would contradict the card's two.
  const rows = [row('gone', 'OLD', 'revoked'), row('other', '  '), row('this')];
  expect(authorizedPcsOf(rows, { boundCount: 2, currentMacIndexOneBased: 1 }, 'this')).toEqual({
    kind: 'known',
    computers: [
      { id: 'of other', name: null, current: false },
      { id: 'of this', name: 'DESK', current: true },
    ],
  });
});

// Each case breaks one condition and keeps the others: the count, this computer's presence from
// either side, or the maximum.
it.each([
  ['the card counts fewer', ['this', 'other'], 1, 1],
  ['only the card knows this computer', ['other'], 1, 1],
  ['only the service knows this computer', ['this'], 1, 0],
  ['both count more than a card can hold', ['this', 'a', 'b', 'c', 'd', 'e'], 6, 1],
])('shows no list when %s', (_case, devices, boundCount, currentMacIndexOneBased) => {
  const rows = devices.map((device) => row(device));
  expect(authorizedPcsOf(rows, { boundCount, currentMacIndexOneBased }, 'this')).toEqual({ kind: 'unknown' });
});

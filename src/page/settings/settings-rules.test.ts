/*
 * Checks the rules behind the settings screens with tables of inputs and expected results: which
 * PIN field gets which error, how an update's state becomes a view, what the self-check says for a
 * card's status, and how a local time is written. The tables compare whole results, so an error
 * under one field too many fails just as a missing one does.
 */
import { FACTORY_PIN } from '@corvel/card-defaults';
import { expect, it } from 'vitest';
import type { SpaceStatus } from '#shared/space';
import { INITIAL_UPDATE_STATE } from '#shared/update';
import { formatLocalTime } from '../lib/format-date';
import { validateForcedPin, validatePinChange } from './card/pin-rules';
import { runSelfCheck } from './info/self-check';
import { updateView } from './info/update-view';

const OLD = '11112222';
const NEW = '33334444';
const FORMAT = 'activation.pin.error.format';
const MISMATCH = 'activation.pin.error.mismatch';
const NO_NEW = 'settings.pin.error.new-required';
const NO_CONFIRM = 'settings.pin.error.confirm-required';

// One bad field doesn't hide another: '1234567' and '123' both get the format error. The repeat is
// held only against a new PIN that passes its own checks, so NEW beside '123' is no mismatch.
it.each([
  [OLD, NEW, NEW, {}],
  ['', '', '', { current: 'settings.pin.error.current-required', next: NO_NEW, confirm: NO_CONFIRM }],
  ['1234567', '123', NEW, { current: FORMAT, next: FORMAT }],
  [OLD, FACTORY_PIN, FACTORY_PIN, { next: 'activation.pin.error.factory' }],
  [OLD, OLD, NEW, { next: 'settings.pin.error.same' }],
  [OLD, NEW, OLD, { confirm: MISMATCH }],
])('changing "%s" to "%s", repeated as "%s"', (current, next, confirm, errors) =>
  expect(validatePinChange({ current, next, confirm })).toEqual(errors),
);

// No current PIN is asked for here, and an empty repeat counts only once the new PIN is
// acceptable: two empty fields give one error.
it.each([
  [NEW, NEW, {}],
  ['', '', { next: NO_NEW }],
  [FACTORY_PIN, '', { next: 'activation.pin.error.factory' }],
  [NEW, '', { confirm: NO_CONFIRM }],
  [NEW, OLD, { confirm: MISMATCH }],
])('after a reset, "%s" repeated as "%s"', (next, confirm, errors) =>
  expect(validateForcedPin(next, confirm)).toEqual(errors),
);

// Percentages round down and stop at 100: 999 of 1000 bytes give 99, and 12 of 10 give 100.
// Without a total there is no percentage.
it.each([
  [
    { phase: 'available', latestVersion: '2.0.0', releaseNotes: '' },
    { kind: 'available', version: '2.0.0' },
  ],
  [
    { phase: 'downloading', downloadedBytes: 999, totalBytes: 1000 },
    { kind: 'downloading', percent: 99 },
  ],
  [
    { phase: 'downloading', downloadedBytes: 12, totalBytes: 10 },
    { kind: 'downloading', percent: 100 },
  ],
  [{ phase: 'downloading', downloadedBytes: 12 }, { kind: 'downloading' }],
  [{ phase: 'error', failedDuring: 'check' }, { kind: 'check-failed' }],
  [{ phase: 'error', failedDuring: 'install', errorCode: 'UPDATE_CHECKSUM_MISMATCH' }, { kind: 'untrusted' }],
  [{ phase: 'error', failedDuring: 'download', errorCode: 'UPDATE_NETWORK_ERROR' }, { kind: 'failed' }],
] as const)('the update %j', (state, view) =>
  expect(updateView({ ...INITIAL_UPDATE_STATE, ...state })).toEqual(view),
);

// The third expected word stands for both the vault and the conversation, which get the same
// blocked state.
it.each<[SpaceStatus, string[]]>([
  [{ kind: 'no-card' }, ['not-run', 'not-run', 'not-run']],
  [{ kind: 'checking' }, ['incomplete', 'incomplete', 'not-run']],
  [{ kind: 'pin-locked' }, ['action', 'not-run', 'restricted']],
])('the self-check with the card %j', (status, [card, space, area]) => {
  const blocked = { kind: 'card', card: status } as const;
  expect(
    runSelfCheck({
      versionKnown: false,
      authState: 'Renewing',
      space: status,
      vault: blocked,
      conversation: blocked,
    }),
  ).toEqual({ software: 'unknown', account: 'incomplete', card, space, vault: area, conversation: area });
});

it('counts the first hour of a day as 00', () => {
  // Months count from 0, so 2 is March.
  expect(formatLocalTime(new Date(2026, 2, 8, 0, 5).getTime())).toBe('2026/03/08 00:05');
});

/*
 * Checks what the settings handlers refuse, and in which order they touch the space and the card
 * when they go ahead. `ask` builds hosts that note each effect in one list, calls a single handler
 * and returns its answer with the notes joined into one string. An empty string therefore proves
 * that nothing was done, and 'closed asked forgot rechecked' proves the order as well as the
 * steps.
 */
import { afterEach, expect, it, vi } from 'vitest';
import type { SpaceStatus } from '#shared/space';
import type { CardSettings } from '../activation/activation-host';
import { UnavailableActivationHost } from '../activation/unavailable-activation-host';
import { settingsHandlers } from './settings';

afterEach(() => vi.restoreAllMocks());

/**
 * 'closes' and 'stays' both start with a mounted drive; they differ in whether closing it
 * succeeds.
 */
type Drive = 'none' | 'closes' | 'stays';
type Method = keyof ReturnType<typeof settingsHandlers>;
/** Only with the first two has the card had its PIN. */
type Kind = 'open' | 'not-open' | 'pin-required' | 'old-file' | 'needs-setup' | 'needs-setup after a reset';

/** Gives the handler's answer, and what it had done on the way. `told` is what every host answers. */
async function ask(method: Method, kind: Kind, drive: Drive, told: object, pin = '24681357') {
  vi.spyOn(console, 'error').mockImplementation(() => undefined);
  const done: string[] = [];
  // The note is made as soon as the function is called, before its promise settles, so the list
  // shows the order of calls.
  const noting = (what: string) => async () => {
    done.push(what);
    return told as never;
  };
  // Every method of the activation host notes the same 'asked'. The tests thus see that the host
  // was reached, not which method was used.
  const host = Object.fromEntries(
    Object.keys(UnavailableActivationHost).map((name) => [name, noting('asked')]),
  );
  let letter = drive === 'none' ? null : 'M';
  const isVerified = kind === 'open' || kind === 'not-open';
  const handlers = settingsHandlers({
    account: () => ({ logout: noting('asked') }),
    activation: () => host as unknown as CardSettings,
    space: {
      verifiedSerial: () => (isVerified ? 'CARD' : null),
      isUnderMaintenance: () => false,
      mounted: {
        drive: () => letter,
        close: async () => {
          // Thrown before the letter is cleared and before any note, so a failed closing leaves
          // the drive mounted and `done` empty.
          if (drive === 'stays') throw new Error('a file is in use');
          letter = null;
          done.push('closed');
        },
      },
      host: {
        // Only the first word is the status: 'needs-setup after a reset' gives 'needs-setup', and
        // its ending sets `newPinDue` in the card access below.
        status: () => ({ kind: kind.split(' ')[0] }) as SpaceStatus,
        cardAccess: () =>
          isVerified
            ? { kind: 'verified', serial: 'CARD' }
            : { kind: 'pin-required', afterSleep: false, ...(kind.endsWith('reset') && { newPinDue: true }) },
        forgetVerification: () => void done.push('forgot'),
        recheckStatus: noting('rechecked'),
      },
    },
  });
  const answer = await handlers[method]({ pin }, { caller: 'renderer', senderPageId: 1 });
  return { answer, done: done.join(' ') };
}

const OK = { ok: true };
const refused = (reason: string) => ({ ok: false, reason });

// The hosts would all answer OK here, so each refusal is the handler's own. With an open space the
// PIN change is refused although the drive could be closed, and no closing is attempted. A drive
// that won't close has a different reason for each method: 'space-close-failed' for logging out
// and unbinding, 'space-open' for changing the PIN.
it.each<[Method, Kind, Drive, object]>([
  ['settings.logout', 'not-open', 'stays', refused('space-close-failed')],
  ['settings.unbindThisPc', 'not-open', 'stays', refused('space-close-failed')],
  ['settings.unbindThisPc', 'pin-required', 'none', refused('not-ready')],
  ['settings.changePin', 'open', 'closes', refused('space-open')],
  ['settings.changePin', 'not-open', 'stays', refused('space-open')],
  ['settings.changePin', 'pin-required', 'none', refused('not-ready')],
  ['settings.resetPinSms', 'not-open', 'none', refused('not-ready')],
  ['settings.resetPin', 'not-open', 'none', refused('not-ready')],
  ['settings.resetPin', 'needs-setup', 'none', refused('not-ready')],
  ['settings.authorizedPcs', 'pin-required', 'none', { kind: 'not-verified' }],
  ['settings.accountHandle', 'pin-required', 'none', { handle: null }],
])('refuses %s without doing anything: %s, drive %s', async (method, kind, drive, answer) => {
  expect(await ask(method, kind, drive, OK)).toEqual({ answer, done: '' });
});

// The card is verified in all these rows, and a mounted drive is closed before the host is asked.
// A failed PIN change still forgets the verification when its outcome is unknown or the card is
// locked, but not after 'wrong-pin'. Unbinding does forget it after 'pin-wrong', and recovering
// from a loss only rechecks.
it.each<[Method, Drive, object, string]>([
  ['settings.logout', 'none', OK, 'asked'],
  ['settings.logout', 'closes', OK, 'closed asked'],
  ['settings.unbindThisPc', 'closes', OK, 'closed asked forgot rechecked'],
  ['settings.unbindThisPc', 'none', refused('pin-wrong'), 'asked forgot rechecked'],
  ['settings.changePin', 'none', OK, 'asked forgot rechecked'],
  ['settings.changePin', 'closes', OK, 'closed asked forgot rechecked'],
  ['settings.changePin', 'none', refused('unknown'), 'asked forgot rechecked'],
  ['settings.changePin', 'none', refused('locked'), 'asked forgot rechecked'],
  ['settings.changePin', 'none', refused('wrong-pin'), 'asked'],
  ['settings.completeResetPin', 'none', OK, 'asked forgot rechecked'],
  ['settings.lossRecover', 'none', OK, 'asked rechecked'],
])('keeps the space in step with %s: drive %s, %j', async (method, drive, answer, done) => {
  expect(await ask(method, 'not-open', drive, answer)).toEqual({ answer, done });
});

// 'needs-setup' alone is refused in the table further up; the new PIN still due after a reset is
// what makes it pass here.
it.each(['pin-required', 'old-file', 'needs-setup after a reset'] as const)(
  'resets a forgotten PIN in the state "%s"',
  async (kind) => {
    // Each method gets hosts and notes of its own, so a single 'asked' is expected both times.
    for (const method of ['settings.resetPinSms', 'settings.resetPin'] as const)
      expect(await ask(method, kind, 'none', OK)).toEqual({ answer: OK, done: 'asked' });
  },
);

// The PIN here has seven digits, one fewer than the default of `ask`. With the default, the same
// refusal gives 'asked forgot rechecked' in the table above.
it('keeps the verification when the PIN for unbinding was too short to reach the card', async () => {
  const { done } = await ask('settings.unbindThisPc', 'not-open', 'none', refused('pin-wrong'), '1234567');
  expect(done).toBe('asked');
});

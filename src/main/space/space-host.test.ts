/*
 * Runs a real SpaceHost against faked surroundings and checks the statuses, access verdicts and
 * results it gives. The drive, its closing and its loss are plain variables that the fakes read at
 * each call, so a test changes the world by assigning to them and then asks the host again. Before
 * each test card A is inserted and inspected, which leaves the host waiting for a PIN. Time stands
 * still unless a test advances it, and calls to the card can be held open so that something else
 * happens in between.
 */
import { INITIAL_CARD_PRESENCE_VIEW } from '@corvel/shell-contract/card-presence';
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import type { CloseDelay, SpaceCapacity, SpacePinResult } from '#shared/space';
import type { CardPinCheck, DetectInspection } from '../activation/activation-host';
import {
  CARD_MISSED_MS,
  type MountOutcome,
  RECHECK_SETTLE_MS,
  SpaceHost,
  type SpaceHostDeps,
} from './space-host';

const PIN = '12345678';
/**
 * Names no card serial, so the host takes it as the answer for whichever card it asked about, A or
 * B.
 */
const OWN: DetectInspection = { result: { outcome: 'already-current-account', cardTail: 'AAAA' } };
const FLAGS = { fault: false, loggedIn: false, activated: true, locked: false, boundToThisPC: true };

let deps: SpaceHostDeps;
let host: SpaceHost;
let drive: string | null;
let isLost: boolean;
let isReadable: boolean;
let isClosing: boolean;
let delay: CloseDelay | null;
let closes: AbortController;
let published: string[];
let access: string[];

/**
 * Lets pending promises run on without moving the clock, so no time limit of the host runs out by
 * it.
 */
const settle = () => vi.advanceTimersByTimeAsync(0);
const pull = () => host.applyCardEvent({ type: 'removed', serial: 'A', durationMs: 0 });
async function insert(serial = 'A'): Promise<void> {
  host.applyCardEvent({
    type: 'inserted',
    card: { serial, state: 'present-ready', status: FLAGS, lastQueryAt: 0 },
  });
  await settle();
}

/** The next call waits for the test's answer. */
function hold<Answer>(call: (...args: never[]) => Promise<Answer>): (answer: Answer) => Promise<unknown> {
  // Set only when the held call is made: a test must let the host get that far before it answers.
  // Later calls get the usual answer again.
  let give: (answer: Answer) => void;
  vi.mocked(call).mockImplementationOnce(() => new Promise((done) => (give = done)));
  return (answer) => {
    give(answer);
    return settle();
  };
}

beforeEach(async () => {
  vi.useFakeTimers();
  [drive, isLost, isReadable, isClosing, delay, published, access] = [
    null,
    false,
    false,
    false,
    null,
    [],
    [],
  ];
  closes = new AbortController();
  deps = {
    presence: () => INITIAL_CARD_PRESENCE_VIEW,
    publish: ({ kind }) => published.push(kind),
    resyncPresence: vi.fn(),
    inspect: vi.fn(async () => OWN),
    newPinDue: vi.fn(() => false),
    hasSpace: vi.fn(() => true),
    hasUnregisteredSpaceFile: () => false,
    mountedDrive: () => drive,
    isDriveLost: () => isLost,
    // Clears the loss too, as the host expects. Otherwise each status would find the drive lost
    // anew and move the time of the loss forward.
    closeDrive: () => {
      [drive, isLost] = [null, false];
    },
    isDriveReadable: () => isReadable,
    isClosing: () => isClosing,
    closeDelay: () => delay,
    nextClose: () => closes.signal,
    verifyPin: vi.fn(async (): Promise<CardPinCheck> => ({ kind: 'ok' })),
    checkPcBound: vi.fn(async () => 'bound' as const),
    sessionActive: vi.fn(async () => true),
    mountSpace: vi.fn(async (): Promise<MountOutcome> => {
      // The host derives "open" from the mounted letter, not from the outcome of the mount, so the
      // fake has to set it.
      drive = 'M';
      return { kind: 'mounted', drive: 'M:' };
    }),
    readCapacity: vi.fn(async (): Promise<SpaceCapacity | null> => null),
    openExplorer: vi.fn(async () => true),
  };
  host = new SpaceHost(deps);
  // Subscribed before the card goes in, so the lists of both access verdicts and statuses begin
  // with the state before the inspection.
  host.onAccessChange(({ kind }) => access.push(kind));
  await insert();
});
afterEach(() => vi.useRealTimers());

it('tells each change once on the way to the open drive, and mounts once for two requests', async () => {
  expect(await host.open()).toEqual({ needsPin: true, status: { kind: 'pin-required' } });
  await host.verifyPin(PIN);
  const open = { needsPin: false, status: { kind: 'open', drive: 'M:' } };
  expect(await Promise.all([host.open({ explorer: false }), host.open()])).toMatchObject([open, open]);
  // A file manager that can't be shown is reported beside the status; the drive counts as open all
  // the same.
  vi.mocked(deps.openExplorer).mockRejectedValueOnce(new Error());
  expect(await host.open()).toMatchObject({ ...open, explorer: 'failed' });
  host.refresh();

  // The second time it is known how full it is.
  expect(published).toEqual(['checking', 'pin-required', 'not-open', 'opening', 'open', 'open']);
  expect(access).toEqual(['blocked', 'pin-required', 'verified']);
  expect(deps.mountSpace).toHaveBeenCalledOnce();
  expect(await host.verifyPin(PIN)).toEqual({ ok: false, reason: 'not-needed' });
});

it('reads no registry for the access verdict', () => {
  // Inserting the card has already derived a status, which does look into the registry.
  vi.mocked(deps.hasSpace).mockClear();
  host.cardAccess();
  expect(deps.hasSpace).not.toHaveBeenCalled();
});

// Counts up to 3 are told, so 4 is left out and 3 is passed on. With 0 left, a wrong PIN is
// answered as a locked card.
it.each<[CardPinCheck, SpacePinResult]>([
  [
    { kind: 'wrong', leftRetryCnt: 4 },
    { ok: false, reason: 'wrong' },
  ],
  [
    { kind: 'wrong', leftRetryCnt: 3 },
    { ok: false, reason: 'wrong', remaining: 3 },
  ],
  [
    { kind: 'wrong', leftRetryCnt: 0 },
    { ok: false, reason: 'locked' },
  ],
  [{ kind: 'wrong' }, { ok: false, reason: 'wrong' }],
  [{ kind: 'locked' }, { ok: false, reason: 'locked' }],
  [{ kind: 'card-changed' }, { ok: false, reason: 'card-changed' }],
  [{ kind: 'error' }, { ok: false, reason: 'unknown' }],
])('answers a PIN check of %j with %j', async (check, result) => {
  vi.mocked(deps.verifyPin).mockResolvedValue(check);
  // Strict, so that an untold count must be absent and not merely undefined.
  expect(await host.verifyPin(PIN)).toStrictEqual(result);
  expect(host.cardAccess().kind).toBe('pin-required');
});

it('gives no PIN to a card that was reset after it had been asked for', async () => {
  vi.mocked(deps.newPinDue).mockReturnValue(true);
  host.refresh();
  expect(await host.verifyPin(PIN)).toEqual({ ok: false, reason: 'card-changed' });
  expect(deps.verifyPin).not.toHaveBeenCalled();
  // The kind stays the same, but the status is published again because a new PIN is due by now.
  expect(published).toEqual(['checking', 'pin-required', 'pin-required']);
});

it('spends no try on a malformed PIN, a second press or a look at the session', async () => {
  for (const pin of ['1234567', '1234567a', ''])
    expect(await host.verifyPin(pin)).toEqual({ ok: false, reason: 'invalid' });
  // An error without "untried" may still have logged the card in. The host notes the current login
  // for it, which is what allows checkSession to ask the card afterwards. The first look fails and
  // counts as no session, the second finds one.
  vi.mocked(deps.verifyPin).mockResolvedValue({ kind: 'error' });
  await Promise.all([host.verifyPin(PIN), host.verifyPin(PIN)]);
  vi.mocked(deps.sessionActive).mockRejectedValueOnce(new Error());
  expect([await host.checkSession(), await host.checkSession()]).toEqual([
    { verified: false },
    { verified: true },
  ]);
  expect(deps.verifyPin).toHaveBeenCalledOnce();
  expect(host.status()).toEqual({ kind: 'not-open' });
});

/**
 * Each of these raises the host's login count, by which it tells that an answer under way is out
 * of date.
 */
const interruptions: Record<string, () => unknown> = {
  sleep: () => host.onSuspend(),
  'another account': () => host.onAccountChanged(),
  'a login that somebody ended': () => host.forgetVerification(),
  'the same card pulled and put back': () => {
    pull();
    return insert();
  },
};

it.each(Object.keys(interruptions))('wants the PIN again after %s, whatever was under way', async (name) => {
  const interrupt = interruptions[name]!;
  const answerPin = hold(deps.verifyPin);
  const verifying = host.verifyPin(PIN);
  await interrupt();
  await answerPin({ kind: 'ok' });
  expect([(await verifying).ok, host.status().kind]).toEqual([false, 'pin-required']);

  await host.verifyPin(PIN);
  // The second half interrupts a mount instead of a PIN check. The settle below lets the opening
  // get through its recheck to the held call.
  const answerMount = hold(deps.mountSpace);
  const opening = host.open();
  await settle();
  await interrupt();
  // The count has risen since the mount began, so its failure isn't recorded as a failed opening:
  // the PIN is due instead.
  await answerMount({ kind: 'failed' });
  expect(await opening).toMatchObject({ needsPin: true });
});

it.each(Object.keys(interruptions))('takes no session from before %s for the PIN', async (name) => {
  await host.verifyPin(PIN);
  await interruptions[name]!();
  await settle();
  // The card still reports a live session, but the PIN was given in login 0 and the count is 1 by
  // now.
  expect(await host.checkSession()).toEqual({ verified: false });
  // An untried PIN proves nothing, so the noted login stays the old one and the session is refused
  // again.
  vi.mocked(deps.verifyPin).mockResolvedValueOnce({ kind: 'error', untried: true });
  await host.verifyPin(PIN);
  expect([await host.checkSession(), host.status().kind]).toEqual([{ verified: false }, 'pin-required']);
});

it('lets the drive be opened again at once, however long an opening takes that was given up', async () => {
  await host.verifyPin(PIN);
  const answerMount = hold(deps.mountSpace);
  const opening = host.open();
  await settle();
  pull();
  // The fake closeDrive doesn't raise the signal, so the test does. It ends the wait for the
  // mount, which is still unanswered.
  closes.abort();
  await insert();
  expect(await opening).toEqual({ needsPin: true, status: { kind: 'pin-required' } });

  // An aborted signal stays aborted, so the next opening needs a fresh one.
  closes = new AbortController();
  await host.verifyPin(PIN);
  expect((await host.open()).status.kind).toBe('open');
  // The first opening has long returned, and its late failure must not touch the drive that the
  // second one opened.
  await answerMount({ kind: 'failed' });
  expect(host.status().kind).toBe('open');
});

it('asks again whether this computer is bound, when that got no answer after the PIN', async () => {
  vi.mocked(deps.checkPcBound).mockResolvedValueOnce('unknown');
  await host.verifyPin(PIN);
  expect([host.status(), await host.recheckStatus()]).toEqual([{ kind: 'unknown' }, { kind: 'not-open' }]);
  // The computer is known to be bound by now, so this look adds no third call.
  await host.recheckStatus();
  expect(deps.checkPcBound).toHaveBeenCalledTimes(2);
});

it('wants the PIN again after an opening that found the card logged out', async () => {
  await host.verifyPin(PIN);
  // A failed mount makes the host ask for the session. Finding none, it ends the login, which
  // shows once the recheck has cleared the failure.
  vi.mocked(deps.sessionActive).mockResolvedValue(false);
  vi.mocked(deps.mountSpace).mockResolvedValueOnce({ kind: 'failed' });
  expect((await host.open()).status).toEqual({ kind: 'open-failed' });
  expect(await host.recheckStatus()).toEqual({ kind: 'pin-required' });
});

it('inspects a card anew that was put back while its inspection ran', async () => {
  const answer = hold(deps.inspect);
  void host.recheckStatus();
  pull();
  await insert();
  // The removal gave this inspection up, and a newer one has taken its place. Its "no-card" would
  // otherwise stick to the card that is there.
  await answer({ result: { outcome: 'no-card' } });
  expect(host.status()).toEqual({ kind: 'pin-required' });
});

it('does not take what was found for one account as true of the next', async () => {
  const answer = hold(deps.inspect);
  const recheck = host.recheckStatus();
  vi.mocked(deps.inspect).mockResolvedValue({ result: { outcome: 'belongs-to-another-user' } });
  host.onAccountChanged();
  // This answer is dropped, and the recheck returns only when no inspection of the card is running
  // any more.
  await answer(OWN);
  expect(await recheck).toEqual({ kind: 'account-mismatch' });
});

it('keeps an open drive through a look without an answer, and no other way', async () => {
  await host.verifyPin(PIN);
  await host.open();
  const answers: DetectInspection['result'][] = [
    { outcome: 'unknown' },
    { outcome: 'unrecognized' },
    { outcome: 'lost-or-blocked', blockedReason: 'loss-unverifiable' },
  ];
  // None of these is a verdict about the card. canReopen says no without a recheck, and the
  // recheck within open keeps the earlier result because the drive is open.
  for (const result of answers) {
    vi.mocked(deps.inspect).mockResolvedValue({ result });
    expect([await host.canReopen(), await host.open()]).toMatchObject([false, { explorer: 'opened' }]);
  }
  expect(access.at(-1)).toBe('verified');

  const lost = { outcome: 'lost-or-blocked', blockedReason: 'lost' } as const;
  vi.mocked(deps.inspect).mockResolvedValue({ result: lost });
  expect([await host.canReopen(), host.status()]).toEqual([false, { kind: 'card-lost' }]);

  vi.mocked(deps.inspect).mockResolvedValueOnce(OWN).mockRejectedValue(new Error());
  await host.recheckStatus();
  // Without an open drive, silence is no longer outlasted: canReopen still changes nothing, but
  // the recheck within open replaces the result with "unknown".
  drive = null;
  expect([await host.canReopen(), host.status().kind]).toEqual([false, 'not-open']);
  expect((await host.open()).status).toEqual({ kind: 'unknown' });
});

it('drops an inspection of another card, and calls one that failed unknown', async () => {
  pull();
  vi.mocked(deps.inspect)
    .mockResolvedValueOnce({ ...OWN, cardSn: 'B' })
    .mockRejectedValueOnce(new Error());
  // The answer names card B while A is inserted, so it isn't kept and the status remains
  // "checking" until somebody looks again.
  await insert();
  expect([host.status(), await host.recheckStatus()]).toEqual([{ kind: 'checking' }, { kind: 'unknown' }]);
});

it('shows a mount that failed until somebody looks again', async () => {
  await host.verifyPin(PIN);
  vi.mocked(deps.mountSpace).mockResolvedValueOnce({ kind: 'failed' }).mockRejectedValueOnce(new Error());
  expect([(await host.open()).status, (await host.open()).status]).toEqual([
    { kind: 'open-failed' },
    { kind: 'open-unknown' },
  ]);
  // A refresh keeps the failure of the same card; a recheck, a new opening or a change of account
  // clears it.
  host.refresh();
  expect([host.status().kind, host.cardAccess().kind]).toEqual(['open-unknown', 'verified']);
  expect(await host.recheckStatus()).toEqual({ kind: 'not-open' });

  vi.mocked(deps.mountSpace).mockResolvedValueOnce({ kind: 'failed' });
  await host.open();
  host.onAccountChanged();
  await settle();
  expect(host.status()).toEqual({ kind: 'pin-required' });
});

it('explains the PIN by the sleep for the card that slept, or any when there was none', async () => {
  const seen = [];
  for (const next of ['A', 'B', 'A']) {
    // The computer sleeps only before the first card. B then clears the memory of it, so A gets no
    // such explanation when it returns.
    if (seen.length === 0) host.onSuspend();
    pull();
    await insert(next);
    seen.push('afterSleep' in host.status());
  }
  pull();
  // Asleep with no card inserted, the host remembers no serial, and the next card counts as the
  // one that slept, whichever it is.
  host.onSuspend();
  await insert('B');
  expect([...seen, 'afterSleep' in host.status()]).toEqual([true, false, false, true]);
});

it('opens the drive for everybody before it is known how full it is', async () => {
  await host.verifyPin(PIN);
  // Capacity is read only from a mounted drive, so the held answer is the one for this opening.
  const count = hold(deps.readCapacity);
  const open = { kind: 'open', drive: 'M:', capacity: 'counting' };
  expect(await host.open({ explorer: false })).toEqual({ needsPin: false, status: open });
  expect(published.slice(-2)).toEqual(['opening', 'open']);
  const capacity = { usedBytes: 1, totalBytes: 9 };
  await count(capacity);
  expect([host.status(), published.slice(-2)]).toEqual([{ ...open, capacity }, ['open', 'open']]);
});

it('keeps access over a close for growth, when only the open drive gave it', () => {
  drive = 'M';
  // No PIN was given here. The verdict is "verified" through the drive alone, and is remembered
  // before the drive goes.
  host.keepVerified();
  drive = null;
  expect(host.status()).toEqual({ kind: 'not-open' });

  host.onSuspend();
  // Keeps what there is and grants nothing: after the sleep there is no access to carry over.
  host.keepVerified();
  expect(host.cardAccess().kind).toBe('pin-required');
});

it('tells of a drive for as long as it may be open, with and without the card', async () => {
  [drive, isClosing] = ['M', true];
  // The host notes that the card went with its drive open, but gives no "closed" notice while the
  // close is still running.
  pull();
  expect(host.status()).toEqual({ kind: 'no-card' });
  delay = 'closing';
  expect(host.status()).toEqual({ kind: 'no-card', notice: 'closing' });
  // As long as the close runs, putting the card back doesn't clear that note, so the next removal
  // can still end in "closed".
  await insert();
  expect(host.status()).toEqual({ kind: 'open-unknown', delay: 'closing' });
  expect(host.cardAccess().kind).toBe('pin-required');
  pull();
  [isClosing, delay] = [false, null];
  expect(host.status()).toEqual({ kind: 'no-card', notice: 'closed' });

  await insert();
  pull();
  expect(host.status()).toEqual({ kind: 'no-card' });
});

/** The driver takes the drive away, and somebody asks for it before anybody misses the card. */
function loseDrive(): void {
  isLost = true;
  // More than a check: deriving the status is what makes the host notice the loss, note its time
  // and close the drive.
  expect(host.status().kind).not.toBe('open');
}

it.each<[string, 'warns' | 'does not warn', () => unknown]>([
  ['is open', 'warns', () => undefined],
  [
    'is being closed, and still there',
    'warns',
    () => {
      [drive, isReadable] = [null, true];
    },
  ],
  [
    'has gone a second earlier',
    'warns',
    () => {
      loseDrive();
      vi.advanceTimersByTime(1000);
    },
  ],
  [
    'was ejected long before',
    'does not warn',
    () => {
      loseDrive();
      // The limit is exclusive: a loss 1000 ms ago still counts as open, one exactly 5000 ms ago
      // doesn't.
      vi.advanceTimersByTime(CARD_MISSED_MS);
    },
  ],
  [
    'was closed',
    'does not warn',
    () => {
      drive = null;
    },
  ],
  [
    'has gone with the card before it',
    'does not warn',
    async () => {
      loseDrive();
      // This removal does warn, but inserting B clears the note, and the time of the loss went
      // with card A.
      pull();
      await insert('B');
    },
  ],
])('of a pulled card whose drive %s: %s', async (_case, outcome, before) => {
  drive = 'M';
  expect(host.status().kind).toBe('open');
  await before();
  pull();
  expect(host.status()).toEqual({ kind: 'no-card', ...(outcome === 'warns' && { notice: 'closed' }) });
});

it('opens the drive behind its closing, once the PIN is known', async () => {
  delay = 'closing';
  expect(await host.open()).toEqual({ needsPin: true, status: { kind: 'open-unknown', delay } });
  expect(await host.verifyPin(PIN)).toEqual({ ok: true });
  // The delay still says "closing" here; the mounted letter takes precedence over it.
  expect(await host.open()).toMatchObject({ needsPin: false, status: { kind: 'open' } });
});

it('rechecks the connection until something changes', async () => {
  pull();
  let recheck = host.recheckConnection();
  // With no event, the wait ends by its limit of 3000 ms. Below, the inserted card ends it at
  // once.
  await vi.advanceTimersByTimeAsync(RECHECK_SETTLE_MS);
  expect(await recheck).toEqual({ kind: 'no-card' });
  recheck = host.recheckConnection();
  await insert();
  expect((await recheck).kind).not.toBe('no-card');
  // The refresh that ended the wait has cleared its time limit as well.
  expect(vi.getTimerCount()).toBe(0);
});

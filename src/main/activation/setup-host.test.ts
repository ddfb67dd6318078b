/*
 * Runs `SetupHost` together with its real collaborators against a fake card, chain and workspace.
 * The tests follow one run of setup from detection through the PIN and activation to the drive.
 * Between the steps they swap the card, move the clock or make a fake fail, then check what the
 * run still allows. Many end with one more `activate`, since its answer shows whether the run and
 * its PIN have survived.
 */
import { FACTORY_PIN } from '@corvel/card-defaults';
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import type { ActivationDetectResult } from '#shared/activation';
import type { WorkspaceSetup } from '../space/client-space';
import type { Detection } from './card-detection';
import { OnboardError } from './onboard-chain';
import { SetupHost, type SetupHostDeps } from './setup-host';

const PIN = '24681357';
const MINUTE = 60_000;
/**
 * `partial: false` marks the card as new to the account, which makes setup look for the factory
 * PIN and ask for the consent. `OWN` has no such field, and the host then takes it as partial.
 */
const FRESH: ActivationDetectResult = { outcome: 'not-activated', partial: false, cardTail: 'CARD' };
const OWN: ActivationDetectResult = { outcome: 'already-current-account', cardTail: 'CARD' };
const CARD_CHANGED = { ok: false, reason: 'card-changed' };

beforeEach(() => void vi.spyOn(console, 'warn').mockImplementation(() => undefined));
afterEach(() => vi.restoreAllMocks());

/**
 * By default everything succeeds, so a test states only what differs. `world` is read at each
 * call: assigning another detection or adding to `nowMs` takes effect at the host's next look,
 * without a new host.
 */
function setUp(result = FRESH) {
  const world = { nowMs: 0, detection: { result, cardSn: 'CARD' } as Detection };
  type Card = SetupHostDeps['card'];
  const deps = {
    card: {
      readCard: vi.fn<Card['readCard']>(async () => ({
        kind: 'ok',
        cardSn: 'CARD',
        activated: true,
        locked: false,
      })),
      isInserted: async () => true,
      probeFactoryPin: vi.fn<Card['probeFactoryPin']>(async () => 'factory'),
      setPinFromFactory: vi.fn<Card['setPinFromFactory']>(async () => 'ok'),
      verifyPin: vi.fn<Card['verifyPin']>(async () => ({ kind: 'ok' })),
    },
    newPinDue: vi.fn(() => false),
    completeResetPin: vi.fn<SetupHostDeps['completeResetPin']>(async () => ({ ok: true })),
    detectCard: async () => world.detection,
    recoveryDisclosure: vi.fn<SetupHostDeps['recoveryDisclosure']>(async () => ({ state: 'confirmed' })),
    runChain: vi.fn<SetupHostDeps['runChain']>(async () => undefined),
    workspace: {
      precheckWorkspace: vi.fn<WorkspaceSetup['precheckWorkspace']>(() => ({
        kind: 'ok',
        capacityGb: 30,
        drive: 'M',
      })),
      buildWorkspace: vi.fn<WorkspaceSetup['buildWorkspace']>(async () => ({
        kind: 'ok',
        capacityGb: 30,
        drive: 'M',
      })),
    },
    localData: {
      hasUnusedArea: async () => true,
      canAdopt: async () => true,
      adoptLocalData: vi.fn(async (_oldSn: string, _newSn: string) => true),
    },
    predecessors: vi.fn<SetupHostDeps['predecessors']>(async () => ({ ok: true, value: [] })),
    accountLabel: () => '138****0001',
    computerLabel: 'DESK',
    nowMs: () => world.nowMs,
  };
  const host = new SetupHost(deps);
  // The least that `activate` needs: detection creates the run, and a verified PIN is then held by
  // it.
  const enterPin = async () => {
    await host.detect();
    await host.verifyPin(PIN);
  };
  return { ...deps, host, world, enterPin };
}

it('spends one try on looking for the factory PIN, however often setup begins', async () => {
  const { host, card } = setUp();
  card.probeFactoryPin.mockResolvedValue('not-factory');
  await host.detect();
  // The two calls take turns. The second starts when the first has already noted the card as not
  // having the factory PIN, so only the first reports a used attempt.
  expect(await Promise.all([host.preparePin(), host.preparePin()])).toEqual([
    { ok: true, mode: 'verify', attemptUsed: true },
    { ok: true, mode: 'verify' },
  ]);
  // The reset ends the run, hence the refusal next. The note about the card belongs to the host's
  // `SetupPin`, so after a new detection the probe is still not repeated.
  host.reset();
  expect(await host.preparePin()).toEqual(CARD_CHANGED);
  await host.detect();
  expect(await host.preparePin()).toEqual({ ok: true, mode: 'verify' });
  expect(card.probeFactoryPin).toHaveBeenCalledTimes(1);
});

it('has a card in use given the new PIN that a reset has left due, and asks for no old one', async () => {
  const { host, card, newPinDue, completeResetPin } = setUp(OWN);
  // A due PIN outranks everything else in `prepare`. Without it this card, being in use, would get
  // the mode `verify`.
  newPinDue.mockReturnValue(true);
  await host.detect();
  expect(await host.preparePin()).toEqual({ ok: true, mode: 'set' });
  // The PIN is still due after this failure, so its reason is passed on and the same entry can be
  // repeated.
  completeResetPin.mockResolvedValueOnce({ ok: false, reason: 'unknown' });
  expect(await host.setPin(PIN)).toEqual({ ok: false, reason: 'unknown' });
  expect(await host.setPin(PIN)).toEqual({ ok: true });
  expect(await host.activate()).toEqual({ ok: true });

  // It has been given a PIN elsewhere.
  completeResetPin.mockImplementationOnce(async () => {
    // The PIN stops being due while the attempt fails. The host asks again after the failure and
    // therefore answers `not-factory` instead of a plain failure.
    newPinDue.mockReturnValue(false);
    return { ok: false, reason: 'failed' };
  });
  expect(await host.setPin(PIN)).toEqual({ ok: false, reason: 'not-factory' });
  expect(await host.preparePin()).toEqual({ ok: true, mode: 'verify' });
  // Neither way of using the factory PIN directly was taken: a PIN that is due after a reset goes
  // through `completeResetPin` alone.
  expect([card.probeFactoryPin, card.setPinFromFactory].map(({ mock }) => mock.calls)).toEqual([[], []]);
});

// Seven digits, a letter among eight characters, and the factory PIN itself. All are refused
// before the card is touched.
it.each(['1234567', '1234567a', FACTORY_PIN])('keeps %s from the card as a new PIN', async (pin) => {
  const { host, card } = setUp();
  await host.detect();
  expect(await host.setPin(pin)).toEqual({ ok: false, reason: 'invalid' });
  expect(card.setPinFromFactory).not.toHaveBeenCalled();
});

it.each([
  [4, {}],
  [3, { remainingAttempts: 3 }],
])('names the tries only once few are left: %i', async (leftRetryCnt, told) => {
  const { host, card } = setUp();
  card.verifyPin.mockResolvedValue({ kind: 'wrong', leftRetryCnt });
  await host.detect();
  expect(await host.verifyPin(PIN)).toEqual({ ok: false, reason: 'wrong', ...told });
  // A refused PIN is not held, so there is nothing to activate with.
  expect(await host.activate()).toEqual({ ok: false, reason: 'pin-expired' });
});

it('holds the PIN for fifteen minutes after its last use', async () => {
  const { host, world, enterPin } = setUp();
  await enterPin();
  // Each activation starts the time anew: 28 minutes pass in total, but never more than 14 between
  // two uses.
  for (const waited of [14, 14]) {
    world.nowMs += waited * MINUTE;
    expect(await host.activate()).toEqual({ ok: true });
  }
  // Exactly fifteen minutes is already too long.
  world.nowMs += 15 * MINUTE;
  expect(await host.activate()).toEqual({ ok: false, reason: 'pin-expired' });
});

it("never gives one card's PIN, or its activation, to the next", async () => {
  const { host, world, enterPin } = setUp();
  await enterPin();
  await host.activate();
  // Another serial number makes `detect` start a new run. The PIN and the activation stay with the
  // old one, so both requests below are refused.
  world.detection = { result: FRESH, cardSn: 'NEXT' };
  await host.detect();
  expect(host.summary()).toEqual({
    accountLabel: '138****0001',
    cardLabel: '•••• NEXT',
    computerLabel: 'DESK',
  });
  expect(await host.activate()).toEqual({ ok: false, reason: 'pin-expired' });
  expect(await host.precheckSpace()).toEqual({ kind: 'card-changed' });
});

// The last row shows that a missing consent doesn't hold up a card already in use by the account:
// the host doesn't even ask for the disclosure then.
it.each([
  [FRESH, 'required', { ok: false, reason: 'consent-required' }],
  [FRESH, 'unknown', { ok: false, reason: 'unknown' }],
  [OWN, 'required', { ok: true }],
] as const)(
  'wants the consent for a card that is new to the account: %j, %s',
  async (card, state, answer) => {
    const { host, recoveryDisclosure, runChain, enterPin } = setUp(card);
    recoveryDisclosure.mockResolvedValue({ state });
    await enterPin();
    expect(await host.activate()).toEqual(answer);
    // A refusal over the consent must come before the chain, so that nothing has been done to the
    // card.
    expect(runChain).toHaveBeenCalledTimes(answer.ok ? 1 : 0);
  },
);

const LOST: ActivationDetectResult = { outcome: 'lost-or-blocked', blockedReason: 'lost' };

// Each row gives what the second look finds, the refusal that follows, and whether the run
// outlives it. Only the last two, where no clear answer came, leave the run standing.
it.each<[Detection, object, 'stands' | 'ends']>([
  [{ result: { outcome: 'no-card' } }, { reason: 'card-changed' }, 'ends'],
  [{ result: FRESH, cardSn: 'NEXT' }, { reason: 'card-changed' }, 'ends'],
  [{ result: { ...LOST, blockedReason: 'locked' }, cardSn: 'CARD' }, { reason: 'locked' }, 'ends'],
  [{ result: LOST, cardSn: 'CARD' }, { reason: 'blocked', detect: LOST }, 'ends'],
  [{ result: { outcome: 'unknown' }, cardSn: 'CARD' }, { reason: 'unknown' }, 'stands'],
  [{ result: { outcome: 'unrecognized' } }, { reason: 'unknown' }, 'stands'],
])('looks at the card again before the chain: %j', async (found, refusal, run) => {
  const { host, world, enterPin } = setUp();
  await enterPin();
  const before = world.detection;
  // Set without another `detect`, so it is `activate` itself that has to notice the change.
  world.detection = found;
  expect(await host.activate()).toEqual({ ok: false, ...refusal });
  // With the first card back, a run that stands succeeds with the PIN it still holds. One that has
  // ended answers `card-changed`, although the right card is there.
  world.detection = before;
  expect(await host.activate()).toEqual(run === 'stands' ? { ok: true } : CARD_CHANGED);
});

it('does not try a PIN again that the card has refused', async () => {
  const { host, runChain, enterPin } = setUp();
  // This error makes the host drop the PIN but keep the run. The second press therefore ends at
  // `pin-expired` and doesn't offer the card the same wrong PIN, which would cost another try.
  runChain.mockRejectedValue(new OnboardError('F42_PIN_INVALID'));
  await enterPin();
  expect(await host.activate()).toEqual({ ok: false, reason: 'failed', retryable: false });
  expect(await host.activate()).toEqual({ ok: false, reason: 'pin-expired' });
});

it('runs one chain for two presses, and lets no chain that was given up end the next run', async () => {
  const { host, runChain, enterPin } = setUp();
  // A placeholder until the fake chain below puts its own `reject` here.
  let fail = (_error: Error) => {};
  // Only the first chain hangs. The run that follows gets the default, which succeeds.
  runChain.mockImplementationOnce((_card, _pin, onStep) => {
    onStep('computer');
    return new Promise((_resolve, reject) => {
      fail = reject;
    });
  });
  await enterPin();
  const presses = [host.activate(), host.activate()];
  // Waits until the chain has really started. Before that, `fail` would still be the placeholder
  // and the chain would never end.
  await vi.waitFor(() => expect(host.progress()).toEqual({ step: 'computer' }));

  host.reset();
  await host.detect();
  // Not awaited here: it queues behind the abandoned chain and can't finish until `fail` is
  // called.
  const entered = host.verifyPin(PIN);
  fail(new OnboardError('F42_CARD_NOT_PRESENT'));
  // Both presses share one result. It is `card-changed`, which normally ends a run, but the run it
  // belongs to is no longer the current one, so the new PIN is accepted and kept.
  expect(await Promise.all([...presses, entered])).toEqual([CARD_CHANGED, CARD_CHANGED, { ok: true }]);
  expect(host.progress()).toEqual({ step: null });
  expect(await host.activate()).toEqual({ ok: true });
  // One call for the two presses together, and one for the new run.
  expect(runChain).toHaveBeenCalledTimes(2);
});

it.each<[string, Awaited<ReturnType<SetupHostDeps['card']['readCard']>>]>([
  ['another card', { kind: 'ok', cardSn: 'NEXT', activated: true, locked: false }],
  ['no card', { kind: 'none' }],
])('builds no space while the reader holds %s', async (_what, card) => {
  const { host, card: reader, workspace, enterPin } = setUp();
  await enterPin();
  await host.activate();
  // The card is swapped only after activation. `buildSpace` reads the card once more and must stop
  // there.
  reader.readCard.mockResolvedValueOnce(card);
  expect(await host.buildSpace({ capacityGb: 30, drive: 'M:' })).toEqual(CARD_CHANGED);
  expect(workspace.buildWorkspace).not.toHaveBeenCalled();
});

it('builds only the space that the user has seen, and then forgets the PIN', async () => {
  const { host, workspace, enterPin } = setUp();
  await enterPin();
  // The PIN is entered, but the run isn't activated yet, and a space is built only for an
  // activated one.
  expect(await host.buildSpace({ capacityGb: 30, drive: 'M:' })).toEqual(CARD_CHANGED);
  await host.activate();
  // One differs in size and one in drive. Either is enough to refuse, and the answer carries the
  // values that hold now, for the user to agree to.
  for (const seen of [
    { capacityGb: 40, drive: 'M:' },
    { capacityGb: 30, drive: 'N:' },
  ]) {
    expect(await host.buildSpace(seen)).toEqual({
      ok: false,
      reason: 'changed',
      capacityGb: 30,
      drive: 'M:',
    });
  }
  expect(workspace.buildWorkspace).not.toHaveBeenCalled();
  // The drive is compared by its letter: `m:\` agrees with `M`, and the answer names it `M:`.
  expect(await host.buildSpace({ capacityGb: 30, drive: 'm:\\' })).toEqual({
    ok: true,
    workspace: { capacityGb: 30, drive: 'M:' },
  });
  expect(await host.activate()).toEqual({ ok: false, reason: 'pin-expired' });
});

it("fails a replacement card whose predecessor's data can't be moved, and moves it at the next press", async () => {
  const { host, world, localData, enterPin } = setUp();
  world.detection = {
    result: { outcome: 'replacement-card', replacementStage: 'ready', partial: false, cardTail: 'CARD' },
    cardSn: 'CARD',
    replacement: { caseId: 'case', oldCardSn: 'OLD' },
  };
  // The chain succeeds, but the first move of the data doesn't. That makes the whole activation a
  // failure that can be retried.
  localData.adoptLocalData.mockResolvedValueOnce(false);
  await enterPin();
  expect(await host.activate()).toEqual({ ok: false, reason: 'failed', retryable: true });
  // The card now counts as the account's, and the detection no longer names a predecessor. The run
  // has remembered `OLD` from the first detection, which is why the second press still moves its
  // data.
  world.detection = { result: OWN, cardSn: 'CARD' };
  expect(await host.activate()).toEqual({ ok: true });
  expect(localData.adoptLocalData.mock.calls).toEqual([
    ['OLD', 'CARD'],
    ['OLD', 'CARD'],
  ]);
});

// The drive can fail to open in two ways, by a returned conflict or by a thrown error. Neither may
// turn a finished activation into a failure.
it.each([{ kind: 'conflict' }, new Error('broken')])(
  "tells of the predecessor's drive, though it does not open: %j",
  async (outcome) => {
    const { host, world, workspace, enterPin } = setUp();
    world.detection = { result: OWN, cardSn: 'CARD', replacement: { caseId: 'case', oldCardSn: 'OLD' } };
    // `existing` is what makes the host try to open the drive at all after the move.
    workspace.precheckWorkspace.mockReturnValue({ kind: 'ok', capacityGb: 30, drive: 'M:', existing: true });
    workspace.buildWorkspace.mockImplementation(async () => {
      if (outcome instanceof Error) throw outcome;
      return outcome as { kind: 'conflict' };
    });
    await enterPin();
    expect(await host.activate()).toEqual({ ok: true, localData: 'adopted' });
    expect(workspace.buildWorkspace).toHaveBeenCalledWith('CARD');
  },
);

it("asks before it moves a predecessor's data on another computer", async () => {
  const { host, predecessors, localData, enterPin } = setUp(OWN);
  // This predecessor comes from the account's list and not from the detection, so its data is only
  // offered.
  predecessors.mockResolvedValue({ ok: true, value: ['OLD'] });
  await enterPin();
  expect(await host.activate()).toEqual({ ok: true, localData: 'adoptable' });
  expect(localData.adoptLocalData).not.toHaveBeenCalled();
  // No serial number is passed in: the activated run supplies `CARD`.
  expect(await host.adoptPendingLocalData(null)).toEqual({ ok: true });
  expect(localData.adoptLocalData).toHaveBeenCalledWith('OLD', 'CARD');
});

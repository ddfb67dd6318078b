/*
 * Runs the verifier against a mocked client and mocked area checks. `setUp` builds both around one
 * verified card and a case whose keys are done, and takes overrides for the case and for what each
 * area finds. Unless a test says otherwise, the case loads, a further rewrap fails with a network
 * reason and a report completes the case. Tests that call `verify` repeatedly on one verifier rely
 * on the findings it remembers between runs.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import type { AreaCheck, RecoveryArea } from '#shared/recovery';
import type { CardAccess } from '#shared/space';
import type { RecoveryCase } from './data-recovery-client';
import { RecoveryVerifier, type RecoveryVerifierDeps } from './recovery-verifier';

type Client = RecoveryVerifierDeps['client'];

/**
 * Awaits verification, with both keys done and a revision, so an unchanged `setUp` goes through
 * the checks straight to a report.
 */
const OPEN: RecoveryCase = {
  caseId: 'case',
  state: 'device-activated',
  createdAt: 'then',
  stateRev: 4,
  rewrap: { total: 2, done: 2, failed: 0 },
};
const DONE: RecoveryCase = { ...OPEN, state: 'completed', updatedAt: 'now' };
const ALL_OK = { space: 'ok', vault: 'ok', conversation: 'ok', cloud: 'ok' };

beforeEach(() => void vi.spyOn(console, 'warn').mockImplementation(() => undefined));
afterEach(() => vi.restoreAllMocks());

function setUp(open: Partial<RecoveryCase> = {}, found: Partial<Record<RecoveryArea, AreaCheck>> = {}) {
  // The verifier reads this object through a closure each time, so a test can swap the card in the
  // middle of a run.
  const world = { access: { kind: 'verified', serial: 'CARD' } as CardAccess };
  const client = {
    currentCase: vi.fn<Client['currentCase']>(async () => ({ ok: true, value: { ...OPEN, ...open } })),
    continueRewrap: vi.fn<Client['continueRewrap']>(async () => ({ ok: false, reason: 'network' })),
    reportVerification: vi.fn<Client['reportVerification']>(async () => ({ ok: true, value: DONE })),
  };
  const check = vi.fn(async (area: RecoveryArea) => {
    // An unknown finding is played by a throw, because the verifier itself turns a rejected check
    // into 'unknown'.
    if (found[area] === 'unknown') throw new Error('unreadable');
    return found[area] ?? 'ok';
  });
  return {
    verifier: new RecoveryVerifier({
      client,
      access: () => world.access,
      checks: {
        space: () => check('space'),
        vault: () => check('vault'),
        conversation: () => check('conversation'),
        cloud: () => check('cloud'),
      },
    }),
    client,
    check,
    world,
  };
}

/**
 * One key of two is done, and the default `continueRewrap` fails, so the keys stay pending unless
 * a test changes that mock.
 */
const PENDING = { rewrap: { total: 2, done: 1, failed: 0 } };

// Each row holds the case overrides, the area findings, the expected state and the expected
// materials. Pending keys outrank an unreadable area: one key of two with cloud 'unknown' ends as
// 'incomplete'. Once the keys are ready, 'unknown' outranks 'incomplete', and 'none' holds nothing
// back. An override of undefined really removes the value, since spreading copies it over the one
// in `OPEN`; without a revision the state is 'unknown' though every area is fine.
it.each<[Partial<RecoveryCase>, Partial<Record<RecoveryArea, AreaCheck>>, string, string]>([
  [{}, { cloud: 'none' }, 'completed', 'ready'],
  [{ state: 'verified', rewrap: undefined }, {}, 'completed', 'ready'],
  [{}, { vault: 'incomplete' }, 'incomplete', 'ready'],
  [{}, { vault: 'incomplete', cloud: 'unknown' }, 'unknown', 'ready'],
  [PENDING, { cloud: 'unknown' }, 'incomplete', 'pending'],
  [{ rewrap: { total: 2, done: 2, failed: 1 } }, {}, 'incomplete', 'pending'],
  [{ rewrap: undefined }, {}, 'incomplete', 'pending'],
  [{ stateRev: undefined }, {}, 'unknown', 'ready'],
])('reports success only when everything is reached: %j, %j', async (open, found, state, materials) => {
  const { verifier, client } = setUp(open, found);
  expect(await verifier.verify()).toMatchObject({ state, materials, areas: { ...ALL_OK, ...found } });
  expect(client.reportVerification).toHaveBeenCalledTimes(state === 'completed' ? 1 : 0);
});

it('has the keys made ready first, and reports once with the revision that followed', async () => {
  const { verifier, client, check } = setUp(PENDING);
  client.continueRewrap.mockResolvedValue({ ok: true, value: { ...OPEN, stateRev: 5 } });
  // The second call starts before the first has settled and joins its run: the same result object,
  // four checks instead of eight, one report.
  const [first, second] = await Promise.all([verifier.verify(), verifier.verify()]);
  expect(second).toBe(first);
  expect(check).toHaveBeenCalledTimes(4);
  // Revision 5 comes from the continued case; the case loaded first had 4.
  expect(client.reportVerification.mock.calls).toEqual([['case', 5, true]]);
});

it('waits for all keys, as long as the service gets further with them', async () => {
  const { verifier, client } = setUp({ rewrap: { total: 9, done: 0, failed: 0 } });
  // The count of done keys goes 0, 4, 8 and 8 again. The third answer brings no progress, so
  // asking stops with one key still open.
  for (const done of [4, 8, 8]) {
    client.continueRewrap.mockResolvedValueOnce({
      ok: true,
      value: { ...OPEN, rewrap: { total: 9, done, failed: 0 } },
    });
  }
  expect(await verifier.verify()).toMatchObject({ state: 'incomplete', materials: 'pending' });
  expect(client.continueRewrap).toHaveBeenCalledTimes(3);
  // The next run starts over from the loaded case with none of nine done, and a single answer with
  // all keys done is enough.
  client.continueRewrap.mockResolvedValueOnce({ ok: true, value: { ...OPEN, stateRev: 7 } });
  expect(await verifier.verify()).toMatchObject({ state: 'completed', materials: 'ready' });
});

it('stops when another card is verified in the middle', async () => {
  const { verifier, client, check, world } = setUp();
  // The card changes while the first area is being checked, so the comparison before the next area
  // ends the run.
  check.mockImplementationOnce(async () => {
    world.access = { kind: 'verified', serial: 'OTHER' };
    return 'ok';
  });
  expect(await verifier.verify()).toEqual({ state: 'not-ready' });
  expect(client.reportVerification).not.toHaveBeenCalled();
});

it('settles a report without an answer by reading the case, and tells it from one that was refused', async () => {
  const { verifier, client } = setUp();
  const findings = { areas: ALL_OK, materials: 'ready' };
  // Nothing has been checked yet, so a failed load gives a bare 'not-ready'. The same failure
  // further down gives 'unknown' with the remembered findings.
  client.currentCase.mockResolvedValueOnce({ ok: false, reason: 'network' });
  expect(await verifier.verify()).toEqual({ state: 'not-ready' });
  // The reason 'failed' counts as a refusal, whereas 'unknown' below leaves open whether the
  // report arrived.
  client.reportVerification.mockResolvedValueOnce({ ok: false, reason: 'failed' });
  expect(await verifier.verify()).toEqual({ state: 'incomplete', ...findings });
  client.reportVerification.mockResolvedValueOnce({ ok: false, reason: 'unknown' });
  expect(await verifier.verify()).toEqual({ state: 'unknown', ...findings });
  client.currentCase.mockResolvedValueOnce({ ok: false, reason: 'network' });
  expect(await verifier.verify()).toEqual({ state: 'unknown', ...findings });

  // The case now reads as completed, so the remembered findings settle the result and the number
  // of reports stays at two.
  client.currentCase.mockResolvedValue({ ok: true, value: DONE });
  expect(await verifier.verify()).toEqual({
    state: 'completed',
    record: { caseId: 'case', completedAt: 'now' },
    ...findings,
  });
  expect(client.reportVerification).toHaveBeenCalledTimes(2);
  expect(await verifier.entry()).toEqual({ state: 'apply' });
});

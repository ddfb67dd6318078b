/*
 * Exercises the loss client against a scripted server: how failed reports are coded, what each
 * loss status admits, when an earlier reading may stand in for a fresh one, and how the delivery
 * state splits into flags. Each case builds its own client, so no remembered reading passes from
 * one to the next.
 */
import { expect, it } from 'vitest';
import { answer, NO_ANSWER, refusal, scriptedServer } from '../frame/scripted-server';
import { CardLossClient } from './card-loss-client';

const stateOf = (lossState: object) => answer({ lossState: { serverCheckedAt: 'noon', ...lossState } });
const clientOf = (scripted: Parameters<typeof scriptedServer>[0][string]) =>
  new CardLossClient(scriptedServer({ '*': scripted }).options);

// Status 0 stands for a request that brought no answer. The 503 keeps its status but loses its own
// code NOT_READY, while the 401 gets a code that tells it apart.
it.each([
  [NO_ANSWER, 'F43_REPORT_SERVER_UNREACHABLE', 0],
  [refusal(503, 'NOT_READY'), 'F43_REPORT_SERVER_UNREACHABLE', 503],
  [refusal(401), 'F43_FORCED_LOGOUT', 401],
])('says why a report failed: %j', async (scripted, code, status) => {
  await expect(clientOf(scripted).reportLost('card')).rejects.toMatchObject({ code, status });
});

it.each([
  ['lost', 'destructive', { decision: 'deny-lost', lossStatus: 'lost', code: 'F43_LOST_CARD_OP_FORBIDDEN' }],
  ['lost', 'recovery', { decision: 'allow', lossStatus: 'lost' }],
  [undefined, 'destructive', { decision: 'allow', lossStatus: 'active' }],
  ['active', 'recovery', { decision: 'deny-not-lost', lossStatus: 'active', code: 'F43_NOT_LOST' }],
  ['found', 'readonly', { decision: 'observe', lossStatus: 'found' }],
] as const)('a card that is %s, %s work', async (lossStatus, opClass, decision) => {
  expect(await clientOf(stateOf({ lossStatus })).getLossGateDecision('card', opClass)).toEqual({
    opClass,
    freshness: 'fresh',
    serverCheckedAt: 'noon',
    ...decision,
  });
});

// An answer without a `lossState` has to count as a failed reading, just like silence.
it.each([NO_ANSWER, answer()])('lets only a view rest on an earlier reading after %j', async (failure) => {
  const { options, script } = scriptedServer({ '*': stateOf({ lossStatus: 'active' }) });
  const client = new CardLossClient(options);
  // Fills the client's memory for 'card', on which the readonly decision below rests.
  await client.getLossState('card');
  script['*'] = failure;
  expect(await client.getLossGateDecision('card', 'destructive')).toMatchObject({ decision: 'fail-closed' });
  expect(await client.getLossGateDecision('card', 'readonly')).toMatchObject({
    freshness: 'stale-offline',
    serverCheckedAt: 'noon',
  });
  // Nothing was ever read for 'other', so even a view has no state to fall back on and the failure
  // comes through.
  await expect(client.getLossGateDecision('other', 'readonly')).rejects.toMatchObject({ name: 'F43Error' });
});

it.each([
  ['none', true, false, false],
  ['lost-acked', true, false, false],
  ['lost-push-pending', false, true, false],
  ['recover-push-pending', false, false, true],
])('reads the delivery state %s', async (cardPushSyncState, isOnline, pushPending, recoverPending) => {
  const notice = await clientOf(stateOf({ cardPushSyncState })).getGraceNotice('card');
  expect(notice).toEqual({ cardId: 'card', isOnline, pushPending, recoverPending });
});

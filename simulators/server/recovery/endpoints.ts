/*
 * Puts the recovery of a person's data behind HTTP: consent, SMS code, application, delivery of
 * the new card, rewrapping of the keys and the final verification. Handlers work for the account
 * of the caller's session and leave the states of a case to `recoveries`; what they add is mainly
 * the SMS code and the order of the checks around it. A code is checked first, and spent only
 * together with the change that it allows.
 */
import { z } from 'zod';
import { id, ofSerial } from '../cards/fields';
import { type Endpoint, endpoint, nothing } from '../frame/endpoint';
import type { World } from '../world';
import { notThatFar } from './recovery-cases';

const DISCLOSURE_VERSION = 'rc-2026-11';
/** One kind of code, for the application and for the delivery. */
const SMS_PURPOSE = 'data-recovery';

const ofCase = z.object({ caseId: id });
/**
 * `rewrap` is absent until the new card is activated, which is when the case gets its counts.
 */
const recoveryCase = ofCase.extend({
  state: z.string(),
  stateRev: z.number(),
  createdAt: z.string(),
  updatedAt: z.string(),
  rewrap: z.object({ total: z.number(), done: z.number(), failed: z.number() }).optional(),
});

export function recoveryEndpoints(world: World): Endpoint[] {
  const { recoveries, cards, accounts, sms, store } = world;

  // The number comes from the account, not from the request, so a caller can't name another phone.
  const checkCode = (userId: string, code: string) =>
    sms.check(accounts.get(userId).phone, SMS_PURPOSE, code, 'DATA_RECOVERY_SMS_INVALID');
  const spendCode = (userId: string) => sms.spend(accounts.get(userId).phone, SMS_PURPOSE);

  return [
    endpoint({
      method: 'GET',
      path: '/data-recovery/readiness',
      needs: 'session',
      answer: z.object({
        state: z.string(),
        disclosureVersion: z.string(),
        consentAt: z.string().nullable(),
        missing: z.array(z.string()),
      }),
      // Any stored consent makes the account ready, whatever its version: one to 'older' is
      // answered as 'older'. The current version is named only where there is no consent.
      handle: ({ caller }) => {
        const consent = recoveries.consentOf(caller.userId);
        return consent
          ? {
              state: 'ready',
              disclosureVersion: consent.disclosureVersion,
              consentAt: consent.confirmedAt,
              missing: [],
            }
          : {
              state: 'not-ready',
              disclosureVersion: DISCLOSURE_VERSION,
              consentAt: null,
              missing: ['consent'],
            };
      },
    }),
    endpoint({
      method: 'POST',
      path: '/data-recovery/consent',
      needs: 'session',
      body: z.object({ disclosureVersion: id }),
      answer: z.object({ disclosureVersion: z.string(), confirmedAt: z.string() }),
      handle: ({ body, caller }) => recoveries.consent(caller.userId, body.disclosureVersion),
    }),
    endpoint({
      method: 'POST',
      path: '/data-recovery/sms',
      needs: 'session',
      answer: nothing,
      handle: ({ caller }) => {
        sms.send(accounts.get(caller.userId).phone, SMS_PURPOSE);
        return {};
      },
    }),
    endpoint({
      method: 'POST',
      path: '/data-recovery/cases',
      needs: 'session',
      // No request id for the frame: an application comes again with another code.
      body: z.object({
        clientRequestId: z.string().regex(/^[\w-]{8,64}$/),
        smsCode: z.string(),
        problemType: z.enum(['lost', 'damaged', 'pin-locked']),
        ackVersion: id,
      }),
      answer: z.object({ outcome: z.string(), case: recoveryCase }),
      // A repeated request is answered before its code is looked at, because the first one has
      // used that code up. An open case, which includes one in state 'failed', is given back
      // without spending the code. `smsCode` is split off so that it isn't stored with the case.
      handle: ({ body: { smsCode, ...application }, caller: { userId } }) => {
        const known = recoveries.byRequest(userId, application.clientRequestId);
        if (known) return { outcome: 'replayed', case: known };
        checkCode(userId, smsCode);
        const open = recoveries.openCase(userId);
        if (open) return { outcome: 'open-exists', case: open };
        return store.atomically(() => {
          spendCode(userId);
          return { outcome: 'created', case: recoveries.create(userId, application) };
        });
      },
    }),
    endpoint({
      method: 'GET',
      path: '/data-recovery/cases/current',
      needs: 'session',
      answer: z.object({ case: recoveryCase.nullable() }),
      // Unlike `openCase` this gives a completed case too, so a client can still see that it
      // ended.
      handle: ({ caller }) => ({ case: recoveries.newest(caller.userId) ?? null }),
    }),
    endpoint({
      method: 'GET',
      path: '/data-recovery/replacement',
      needs: 'session',
      query: ofSerial,
      answer: z.object({
        status: z.string(),
        case: recoveryCase.nullable(),
        oldCardSn: z.string().optional(),
      }),
      handle: ({ query: { cardSn }, caller: { userId } }) => {
        // Without a reviewer, the first serial that belongs to no registered card is taken for the
        // card that was sent, as long as the case is 'submitted'. This has to come before
        // `replacement`, which then answers the same request with 'needs-delivery-verification'.
        const waits = recoveries.openCase(userId)?.state === 'submitted';
        if (world.unattended && waits && !cards.bySerial(cardSn)) recoveries.approve(userId, cardSn);
        return recoveries.replacement(userId, cardSn);
      },
    }),
    endpoint({
      method: 'GET',
      path: '/data-recovery/predecessors',
      needs: 'session',
      query: ofSerial,
      answer: z.object({ cardSns: z.array(z.string()) }),
      handle: ({ query, caller }) => {
        const card = cards.bySerial(query.cardSn);
        // Someone else's card gives the same empty list as an unknown one.
        const predecessors = card?.userId === caller.userId ? cards.predecessorsOf(card) : [];
        return { cardSns: predecessors.map(({ serial }) => serial) };
      },
    }),
    endpoint({
      method: 'POST',
      path: '/data-recovery/cases/:caseId/delivery-verification',
      needs: 'session',
      params: ofCase,
      body: z.object({ smsCode: z.string() }),
      answer: recoveryCase,
      handle: ({ params, body, caller: { userId } }) => {
        const found = recoveries.owned(params.caseId, userId);
        if (found.state === 'submitted') throw notThatFar();
        // The answer before got lost, and the code is used up.
        if (found.state !== 'card-sent') return found;
        checkCode(userId, body.smsCode);
        return store.atomically(() => {
          spendCode(userId);
          return recoveries.deliveryVerified(found);
        });
      },
    }),
    endpoint({
      method: 'POST',
      path: '/data-recovery/cases/:caseId/rewrap',
      needs: 'session',
      params: ofCase,
      answer: recoveryCase,
      // Answers after about five seconds even if keys are left, and a client that wants the rest
      // asks again. A case whose new card isn't activated yet is refused.
      handle: ({ params, caller }) => recoveries.rewrap(recoveries.owned(params.caseId, caller.userId)),
    }),
    endpoint({
      method: 'POST',
      path: '/data-recovery/cases/:caseId/verification',
      needs: 'session',
      params: ofCase,
      body: z.object({ expectedRev: z.number(), ok: z.boolean() }),
      answer: recoveryCase,
      // `expectedRev` has to be the current `stateRev`: if a verification fails at 7, the case
      // moves to 8 and the next attempt must send 8. A completed case is returned as it is,
      // whatever the revision.
      handle: ({ params, body, caller }) =>
        recoveries.verify(recoveries.owned(params.caseId, caller.userId), body.expectedRev, body.ok),
    }),
  ];
}

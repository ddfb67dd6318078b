import { expect, it } from 'vitest';
import { AuthErrorRouter, type AuthRouteDecision, type RequestScope } from './auth-error-router';

const ACCOUNT = 'account-scoped';
const COMPUTER = 'pc-binding-owner-mutating';

it.each<[number, unknown, RequestScope, AuthRouteDecision, string?]>([
  [401, { reason: 'session-cap-exceeded', code: 'OTHER' }, COMPUTER, 'forced-logout', 'session-cap-exceeded'],
  [401, { reason: 'tired', code: 'F50_REFRESH_INVALID' }, ACCOUNT, 'forced-logout', 'invalid'],
  [401, { code: 'F40_SESSION_EXPIRED' }, COMPUTER, 'forced-logout', 'expired'],
  [401, { code: 'F40_BAD_CREDENTIALS' }, COMPUTER, 'pass-through'],
  [401, { code: '' }, ACCOUNT, 'malformed-probe'],
  [401, undefined, COMPUTER, 'forced-logout', 'invalid'],
  [403, { code: 'F44_BINDING_REVOKED' }, COMPUTER, 'card-binding-revoked'],
  [409, { code: 'F50_PC_BINDING_REVOKED' }, COMPUTER, 'card-binding-revoked'],
  [403, { code: 'F44_BINDING_REVOKED' }, ACCOUNT, 'pass-through'],
  [409, { code: 'F40_SESSION_EXPIRED' }, COMPUTER, 'pass-through'],
  [500, { reason: 'expired' }, ACCOUNT, 'pass-through'],
])('%i with %j in the scope %s: %s', (status, body, scope, decision, reason) => {
  const ended: string[] = [];
  const router = new AuthErrorRouter((why, authToken) => ended.push(`${authToken} ${why}`));
  const context = { scope, authToken: 't1', probeOnMalformed: scope === ACCOUNT };
  expect(router.route({ status, body }, context)).toBe(decision);
  expect(ended).toEqual(reason ? [`t1 ${reason}`] : []);
});

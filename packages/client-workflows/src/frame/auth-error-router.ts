import type { TransportAnswer } from '@corvel/account-host';
import { recordOf } from '@corvel/contract';

/** What a request acts for: only in a card's scope can an answer revoke that card's binding. */
export const CARD_SCOPES = [
  'card-user-binding-bootstrap',
  'card-user-binding-owner',
  'card-activation-bootstrap',
  'card-unlock-owner',
  'card-loss-owner',
  'pc-binding-bootstrap',
  'pc-binding-bootstrap-prepare',
  'pc-binding-bootstrap-commit',
  'pc-binding-owner-readonly',
  'pc-binding-owner-mutating',
  'pin-reset-owner',
  'card-scoped',
] as const;

export type RequestScope = (typeof CARD_SCOPES)[number] | 'account-scoped';

export const BINDING_REVOKED_CODES: readonly unknown[] = [
  'F44_BINDING_REVOKED',
  'F40_BINDING_EPOCH_MISMATCH',
  'F50_BINDING_EPOCH_MISMATCH',
  'F50_PC_BINDING_REVOKED',
];

export const REVOKED_REASONS = [
  'account-device-revoked',
  'session-cap-exceeded',
  'expired',
  'invalid',
] as const;

/** Why the server no longer accepts a session. */
export type RevokedReason = (typeof REVOKED_REASONS)[number];

export const SESSION_CODE_TO_REASON: Readonly<Record<string, RevokedReason>> = {
  F40_SESSION_EXPIRED: 'expired',
  F40_ACCOUNT_DEVICE_REVOKED: 'account-device-revoked',
  F40_SESSION_CAP_EXCEEDED: 'session-cap-exceeded',
  F50_REFRESH_INVALID: 'invalid',
};

export type AuthRouteDecision = 'forced-logout' | 'card-binding-revoked' | 'malformed-probe' | 'pass-through';

export interface RouteContext {
  scope: RequestScope;
  /** The token that the request carried: only its session can be ended by the answer. */
  authToken: string;
  /** Whether the caller asks the server again when a 401 says nothing about the session. */
  probeOnMalformed?: boolean;
}

export type ForcedLogout = (reason: RevokedReason, authToken: string) => void;

/** Tells an answer that ends the session, or a card's binding, from an ordinary refusal. */
export class AuthErrorRouter {
  constructor(private readonly onForcedLogout: ForcedLogout) {}

  route(answer: TransportAnswer, context: RouteContext): AuthRouteDecision {
    const { reason, code } = recordOf(answer.body);
    if (answer.status === 401) {
      const revoked = REVOKED_REASONS.find((known) => known === reason) ?? reasonOf(code);
      if (!revoked && isCode(code)) return 'pass-through';
      if (!revoked && context.probeOnMalformed) return 'malformed-probe';
      this.onForcedLogout(revoked ?? 'invalid', context.authToken);
      return 'forced-logout';
    }
    const ofCard = CARD_SCOPES.some((scope) => scope === context.scope);
    const refused = answer.status === 403 || answer.status === 409;
    return refused && ofCard && BINDING_REVOKED_CODES.includes(code)
      ? 'card-binding-revoked'
      : 'pass-through';
  }
}

function reasonOf(code: unknown): RevokedReason | undefined {
  return isCode(code) && Object.hasOwn(SESSION_CODE_TO_REASON, code)
    ? SESSION_CODE_TO_REASON[code]
    : undefined;
}

function isCode(code: unknown): code is string {
  return typeof code === 'string' && code !== '';
}

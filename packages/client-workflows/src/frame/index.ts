export {
  AuthErrorRouter,
  type AuthRouteDecision,
  type ForcedLogout,
  type RequestScope,
  type RevokedReason,
} from './auth-error-router';
export { base64url, type CardPublicKeys } from './encodings';
export type { PinVerifyOutcome } from './pin-verify-outcome';
export { codeOf, WorkflowError } from './workflow-error';
export {
  type LossGate,
  type SessionAccessor,
  sessionOfThisAccount,
  type WorkflowClientOptions,
} from './workflow-frame';

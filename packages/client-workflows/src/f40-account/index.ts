export { AccountClient, type AuthState } from './account-client';
export {
  AuthErrorRouter,
  type AuthRouteDecision,
  type ForcedLogout,
  type RequestScope,
  type RevokedReason,
} from './auth-error-router';
export { F40Error } from './f40-error';

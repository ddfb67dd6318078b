export { AccountClient, type AuthState } from './account-client';
export { F40Error } from './f40-error';

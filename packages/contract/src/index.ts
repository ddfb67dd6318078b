export { CONNECT_FAILURE_CODES, isConnectFailure } from './connect-failures';
export * from './requests';
export * from './server-errors';

export { CONNECT_FAILURE_CODES, isConnectFailure } from './connect-failures';

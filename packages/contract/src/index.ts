export * from './answers';
export * from './app-update';
export { CONNECT_FAILURE_CODES, classifyTransportError } from './connect-failures';
export * from './requests';
export * from './server-errors';

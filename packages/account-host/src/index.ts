export {
  createHttpTransport,
  type HttpTransport,
  type TransportAnswer,
  type TransportRequest,
} from './http-transport';
export { InstallationIdStore, installationIdKeychainFromCodec } from './installation-id-store';
export { PersistentSessionStore } from './persistent-session-store';
export { canProtect, type ProtectedStorageCodec } from './protected-storage';
export {
  type AccountDeviceSession,
  type AccountSession,
  type CardFlowSession,
  cardFlowSessionOf,
  InMemorySessionStore,
  isFreshSession,
  isValidSession,
  REMEMBER_MAX_AGE_MS,
  type SessionStore,
  sessionHeaders,
} from './session';

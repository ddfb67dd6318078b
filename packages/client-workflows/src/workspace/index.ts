export * from './delete-transaction';
export * from './device-indexes';
export { F02aError, F02bError, type VolumeErrorKind, WorkspaceVolumeError } from './errors';
export * from './lifecycle-client';
export * from './ports';
export * from './records';
export * from './registry';
export * from './sidecar';

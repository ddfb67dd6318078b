export { type CardAdapter, createCardAdapter } from './adapter';
export { asDriveLetter, GM_MAX_CALL_BYTES, GM_SLOTS, GM_SM3_CTX_LEN, GM_UNIT } from './checks';
export type { BoundComputers } from './computers';
export type {
  CardAdapterEvent,
  CardAdapterOptions,
  CardInfo,
  ChallengeHandle,
  LoginSession,
  MountKind,
  PresenceIdentity,
} from './core';
export * from './errors';
export type { CardSession } from './session';
export { SOFT_MOUNT_DEADLINE_MS, type SoftDecryptKey } from './soft-recovery';
export { withTimeLimit } from './time-limit';
export {
  CARD_VOLUME_DEVICE_INDEX,
  type VolumeState,
  type VolumeStateLabel,
  type VolumeTarget,
} from './volume';

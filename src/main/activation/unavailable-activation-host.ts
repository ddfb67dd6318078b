/*
 * Answers the whole activation interface with constants, without touching a card, the network or
 * any stored state. Queries say unknown, null or not available, and operations say that they did
 * not succeed. Callers can therefore use this host and a working one in the same way.
 */
import type { ActivationHost } from './activation-host';

/**
 * The const assertion keeps false and 'failed' as literal types, which lets one function fit the
 * differing result types of many members.
 */
const failed = async () => ({ ok: false, reason: 'failed' }) as const;
const unknown = async () => ({ ok: false, reason: 'unknown' }) as const;

/** Until the desktop is ready, and for good without the card host or the service: answers that offer nothing. */
export const UnavailableActivationHost: ActivationHost = {
  inspect: async () => ({ result: { outcome: 'unknown' } }),
  newPinDue: () => false,
  verifyPinForSpace: async () => ({ kind: 'error' }),
  checkPcBound: async () => 'unknown',
  ownCardId: async () => null,
  // The one member that rejects; the other asynchronous ones resolve to a refusal, so its caller
  // needs a catch.
  signInCard: () => Promise.reject(new Error('card-unavailable')),

  detect: async () => ({ outcome: 'unknown' }),
  preparePin: unknown,
  setPin: failed,
  verifyPin: failed,
  summary: () => ({ accountLabel: null, cardLabel: null, computerLabel: null }),
  activate: unknown,
  progress: () => ({ step: null }),
  precheckSpace: async () => ({ kind: 'card-changed' }),
  buildSpace: async () => ({ ok: false, reason: 'card-changed' }),
  adoptStatus: async () => ({ available: false }),
  adoptPendingLocalData: failed,
  // There is no run to clear, so a reset has nothing to do.
  reset: () => undefined,

  recoveryDisclosure: async () => ({ state: 'unknown' }),
  confirmRecoveryDisclosure: failed,
  recoveryReadiness: async () => ({ state: 'unknown' }),
  recoverySendSms: failed,
  recoveryVerifyDelivery: failed,

  listAuthorizedPcs: async () => ({ kind: 'unknown' }),
  changePin: async () => ({ ok: false, reason: 'not-ready' }),
  unbindThisPc: failed,
  resetPinSms: failed,
  resetPin: failed,
  completeResetPin: failed,
  lossState: async () => ({ kind: 'unknown' }),
  lossReport: failed,
  lossRecoverSms: failed,
  lossRecover: failed,
  accountCard: async () => 'unknown',
  accountHandle: async () => null,
};

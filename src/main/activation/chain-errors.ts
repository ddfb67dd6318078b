import type { ActivateFailure, BlockedReason } from '#shared/activation';
import { TRANSIENT_CODES } from './card-steps';
import { errorCodeOf } from './error-code';

export interface ChainErrorMapping {
  result: ActivateFailure;
  /** The card has refused the held PIN: trying it again would only spend the card's tries. */
  dropPin: boolean;
}

const keepingPin = (result: ActivateFailure): ChainErrorMapping => ({ result, dropPin: false });
const because = (reason: 'card-changed' | 'computer-limit' | 'unknown') => keepingPin({ ok: false, reason });
const blocked = (blockedReason: BlockedReason) =>
  keepingPin({ ok: false, reason: 'blocked', detect: { outcome: 'lost-or-blocked', blockedReason } });

const BINDING_PIN = 'F41_PIN_VERIFY_FAILED';
const FINAL: ActivateFailure = { ok: false, reason: 'failed', retryable: false };
const PIN_REFUSED: ChainErrorMapping = { result: FINAL, dropPin: true };

const BY_CODE = new Map<string, ChainErrorMapping>([
  ['F01_CARD_NOT_PRESENT', because('card-changed')],
  ['F42_CARD_NOT_PRESENT', because('card-changed')],
  [
    'F41_BOUND_OTHER_USER',
    keepingPin({ ok: false, reason: 'blocked', detect: { outcome: 'belongs-to-another-user' } }),
  ],
  ['F43_LOST_CARD_OP_FORBIDDEN', blocked('lost')],
  ['F42_CARD_LOST_OP_FORBIDDEN', blocked('lost')],
  ['F44_CARD_LOST_OP_FORBIDDEN', blocked('lost')],
  ['F43_LOSS_STATE_UNVERIFIABLE', blocked('loss-unverifiable')],
  ['F44_LOSS_GATE_UNAVAILABLE', blocked('loss-unverifiable')],
  ['F42_CARD_UNBINDING_IN_PROGRESS', blocked('unbinding')],
  ['F42_CARD_LOCKED', { result: { ok: false, reason: 'locked' }, dropPin: true }],
  ['F42_PIN_INVALID', PIN_REFUSED],
  ['F42_CARD_RESET_DESYNC', PIN_REFUSED],
  ['F44_PIN_INVALID', PIN_REFUSED],
  ['F44_PC_LIMIT_REACHED', because('computer-limit')],
  ['F44_MAC_BIND_FAILED', because('computer-limit')],
  // Only a factory reset of the card helps here.
  ['F42_ACTIVATION_ESCROW_DESYNC', keepingPin(FINAL)],
  ['F41_CARD_ID_UNRESOLVED', keepingPin(FINAL)],
]);

/** The card gave no answer, or has gone: the workflows can't tell. */
export function isWithoutAnswer(error: unknown): boolean {
  const code = errorCodeOf(error);
  // The binding workflow names the tries left only when the card has refused the PIN.
  if (code === BINDING_PIN) return String(error).endsWith('left=?');
  return code === 'F42_CARD_NOT_PRESENT' || code === 'CARD_UNREACHABLE';
}

/** What the user is told of a chain that failed. */
export function mapChainError(error: unknown): ChainErrorMapping {
  const code = errorCodeOf(error);
  const listed = BY_CODE.get(code);
  if (listed) return listed;
  const unanswered = code === '' || isWithoutAnswer(error) || TRANSIENT_CODES.has(code);
  if (unanswered || /TIMEOUT|UNREACHABLE|NETWORK/.test(code)) return because('unknown');
  return { result: { ok: false, reason: 'failed', retryable: true }, dropPin: code === BINDING_PIN };
}

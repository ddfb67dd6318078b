/*
 * Checks how `mapChainError` turns whatever the chain threw into a result for the caller, and
 * whether the PIN is to be dropped with it. Each row gives an error, the expected result without
 * its `ok: false`, and the fate of the PIN.
 */
import { CardAdapterError } from '@corvel/card-adapter';
import { F41Error } from '@corvel/client-workflows';
import { expect, it } from 'vitest';
import { mapChainError } from './chain-errors';

/**
 * The message says nothing, so the mapping has to go by `code`. One row below does the reverse,
 * with its code only at the start of the message.
 */
const coded = (code: string) => Object.assign(new Error('detail'), { code });
const blocked = (blockedReason: string) => ({
  reason: 'blocked',
  detect: { outcome: 'lost-or-blocked', blockedReason },
});
/**
 * Stands for an outcome nobody can tell, such as a cut request, and so makes no statement on
 * `retryable`.
 */
const UNKNOWN = { reason: 'unknown' };
const FINAL = { reason: 'failed', retryable: false };
const AGAIN = { reason: 'failed', retryable: true };

// The PIN is dropped where the card is locked or the PIN no longer fits. The two
// F41_PIN_VERIFY_FAILED rows differ in their detail alone: "left=4" is a refusal, which drops the
// PIN and allows another try, while "left=?" is no answer, so the result is unknown and the PIN
// stays.
it.each<[string, unknown, object, 'keeps' | 'drops']>([
  ['the card is gone', coded('F42_CARD_NOT_PRESENT'), { reason: 'card-changed' }, 'keeps'],
  [
    "it is another's",
    coded('F41_BOUND_OTHER_USER'),
    { reason: 'blocked', detect: { outcome: 'belongs-to-another-user' } },
    'keeps',
  ],
  ['it is lost', coded('F43_LOST_CARD_OP_FORBIDDEN'), blocked('lost'), 'keeps'],
  ['it may be lost', coded('F44_LOSS_GATE_UNAVAILABLE'), blocked('loss-unverifiable'), 'keeps'],
  ['it is being unbound', coded('F42_CARD_UNBINDING_IN_PROGRESS'), blocked('unbinding'), 'keeps'],
  ['it is locked', coded('F42_CARD_LOCKED'), { reason: 'locked' }, 'drops'],
  ['its PIN was changed elsewhere', coded('F42_CARD_RESET_DESYNC'), FINAL, 'drops'],
  ['the code begins the message', new Error('F44_PIN_INVALID: leftRetryCnt=4'), FINAL, 'drops'],
  ['it has five computers', coded('F44_PC_LIMIT_REACHED'), { reason: 'computer-limit' }, 'keeps'],
  ['the service has no key of it', coded('F42_ACTIVATION_ESCROW_DESYNC'), FINAL, 'keeps'],
  ['the binding has its PIN refused', new F41Error('F41_PIN_VERIFY_FAILED', 0, 'left=4'), AGAIN, 'drops'],
  [
    'the binding has no answer to its PIN',
    new F41Error('F41_PIN_VERIFY_FAILED', 0, 'left=?'),
    UNKNOWN,
    'keeps',
  ],
  ['the link to the card fails', new CardAdapterError('COMM_FAIL'), UNKNOWN, 'keeps'],
  ['a request is cut', new TypeError('fetch failed'), UNKNOWN, 'keeps'],
  ['a request times out', new DOMException('This operation was aborted', 'AbortError'), UNKNOWN, 'keeps'],
  ['the service names a time-out', coded('GATEWAY_TIMEOUT'), UNKNOWN, 'keeps'],
  ['what is thrown is no error', undefined, UNKNOWN, 'keeps'],
  ['any other code', coded('F42_ACTIVATION_KEY_IMPORT_FAILED'), AGAIN, 'keeps'],
])('tells why the chain failed: %s', (_case, error, result, pin) => {
  expect(mapChainError(error)).toEqual({ result: { ok: false, ...result }, dropPin: pin === 'drops' });
});

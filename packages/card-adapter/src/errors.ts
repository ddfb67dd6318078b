/** The driver's failure statuses by number. */
const STATUS_CODES = {
  1: 'FAIL',
  2: 'CARD_NOT_EXIST',
  3: 'INVALID_PARAM',
  4: 'SPACE_INSUFFICIENT',
  5: 'NOT_EXIST',
  6: 'CARD_NOT_LOGIN',
  7: 'CARD_NOT_ACTIVED',
  8: 'CARD_LOCKED',
  9: 'CARD_NOT_BIND',
  10: 'MAC_HAS_BIND',
  11: 'GET_MAC_ERR',
  12: 'NO_MAC_SPACE',
  13: 'MAC_NOT_BIND',
  14: 'CARD_HAS_LOGIN',
  15: 'HAS_LOGIN_BUT_NOT_BIND',
  16: 'NO_BUF',
  17: 'COMM_FAIL',
  18: 'DEV_ERR',
  19: 'ROM_ERR',
  20: 'VERIFY_PIN_FAIL',
  21: 'SM2_ENC_FAIL',
  22: 'SM2_DEC_FAIL',
  23: 'SM2_SIGN_FAIL',
  24: 'SM2_VRF_FAIL',
  25: 'CARD_NOT_LOCKED',
  26: 'CLG_VRF_FAIL',
  27: 'NO_SK_SPACE',
  28: 'KEY_NOT_EXIST',
  29: 'KEY_ERR',
  30: 'PIN_ERR',
  31: 'DRIVER_VERSION_MISMATCH',
} as const;

export type CardAdapterErrorCode =
  | (typeof STATUS_CODES)[keyof typeof STATUS_CODES]
  /** A status that is not in the table. */
  | 'ADAPTER_UNKNOWN_QCRD_STATUS'
  /** No reply within the time limit. */
  | 'ADAPTER_TIMEOUT'
  /** The card host ended during the call or could not carry it out. */
  | 'ADAPTER_NATIVE_CRASH'
  | 'ADAPTER_DESTROYED'
  /** The link is lost for good. Never said here, where the link starts a new card host. */
  | 'ADAPTER_DISCONNECTED'
  /** Nobody can say what a soft-recovery mount left behind. */
  | 'ADAPTER_RECOVERY_UNSAFE'
  /** No single card, or another one than before. */
  | 'ADAPTER_CARD_CHANGED';

export const QCRD_CODE_TO_ADAPTER: Readonly<Record<number, CardAdapterErrorCode>> = STATUS_CODES;

export function qcrdCodeToAdapterCode(status: number): CardAdapterErrorCode {
  return QCRD_CODE_TO_ADAPTER[status] ?? 'ADAPTER_UNKNOWN_QCRD_STATUS';
}

/** "read" changes nothing on card or disk; of every other kind a lost answer leaves the outcome open. */
export type OperationKind = 'read' | 'cardMutating' | 'volume' | 'envelope' | 'recovery';

export interface CardAdapterErrorDetails {
  /** The call may or may not have taken effect: settle that by a read, never by repeating the call. */
  stateUnknown?: true;
  requiresReconcile?: true;
  operationKind?: OperationKind;
  nativeMessage?: string;
  /** Tries left, after a failed PIN check or PIN change. */
  leftRetryCount?: number;
  /** What went wrong in a soft-recovery mount, and whether that was recorded. */
  recoveryIncident?: unknown;
  incidentDelivery?: unknown;
  /** The incident was recorded nowhere: the process must not go on as if nothing had happened. */
  requiresProcessFailClosed?: true;
}

/** The failure of every card operation. */
export class CardAdapterError extends Error {
  override readonly name = 'CardAdapterError';

  constructor(
    readonly code: CardAdapterErrorCode,
    message: string = code,
    readonly details?: CardAdapterErrorDetails,
    /** The driver's status, when one is behind the failure. */
    readonly qcrdRaw?: number,
  ) {
    super(message);
  }
}

export const isSideEffectKind = (kind: OperationKind): boolean => kind !== 'read';

/** Details of a call that ended without an answer. */
export function lostAnswer(operationKind: OperationKind): CardAdapterErrorDetails {
  return isSideEffectKind(operationKind)
    ? { stateUnknown: true, requiresReconcile: true, operationKind }
    : { operationKind };
}

export function mapQcrdFailure(
  status: number,
  nativeMessage: string | undefined,
  kind: OperationKind,
  leftRetryCount?: number,
): CardAdapterError {
  const code = qcrdCodeToAdapterCode(status);
  const lost = isSideEffectKind(kind) && (code === 'COMM_FAIL' || code === 'ADAPTER_UNKNOWN_QCRD_STATUS');
  const details: CardAdapterErrorDetails = {
    ...(leftRetryCount !== undefined && { leftRetryCount }),
    ...(lost && lostAnswer(kind)),
    ...(nativeMessage && { nativeMessage }),
  };
  return new CardAdapterError(
    code,
    nativeMessage || code,
    Object.keys(details).length > 0 ? details : undefined,
    status,
  );
}

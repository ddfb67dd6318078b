/*
 * Holds the numbers and result shapes with which a simulated card answers: a success with or
 * without a value, or a failure that carries its number as `qcrdCode`.
 */
import type { QcrdResult } from '@corvel/native-card/protocol';

/** The driver's statuses that a card answers by itself. */
export const STATUS = {
  fail: 1,
  cardNotExist: 2,
  invalidParam: 3,
  spaceInsufficient: 4,
  notExist: 5,
  cardNotLogin: 6,
  cardLocked: 8,
  cardNotBind: 9,
  macHasBind: 10,
  noMacSpace: 12,
  macNotBind: 13,
  cardHasLogin: 14,
  hasLoginButNotBind: 15,
  commFail: 17,
  verifyPinFail: 20,
  sm2EncFail: 21,
  sm2DecFail: 22,
  cardNotLocked: 25,
  clgVrfFail: 26,
  noSkSpace: 27,
  keyNotExist: 28,
} as const;

export type Failure = Extract<QcrdResult, { ok: false }>;

export const done = { ok: true, value: undefined } as const;
export const give = <Value>(value: Value) => ({ ok: true, value }) as const;
export const refuse = (qcrdCode: number): Failure => ({ ok: false, qcrdCode });
/**
 * Only an `ok` of exactly false counts, so objects without `ok` pass as values.
 */
export const isRefusal = (value: object): value is Failure => 'ok' in value && value.ok === false;

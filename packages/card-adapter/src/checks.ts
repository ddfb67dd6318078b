/*
 * Turns bad arguments into `CardAdapterError` failures with the code `INVALID_PARAM`, thrown
 * through one shared helper. The checks are synchronous and keep no state, so a caller can finish
 * them before its first await. Some also narrow the argument's type for the compiler, and the
 * limits that callers need are exported beside them.
 */
import { CardAdapterError } from './errors';

/** Arguments are tested before anything reaches the card. */
function require(condition: boolean, message: string): asserts condition {
  if (!condition) throw new CardAdapterError('INVALID_PARAM', message);
}

/**
 * `typeof null` is "object", so null gets its own word in the messages.
 */
const kindOf = (value: unknown) => (value === null ? 'null' : typeof value);

export function checkPin(pin: unknown): asserts pin is string {
  require(typeof pin === 'string', 'pin must be a string');
  // The limit counts UTF-8 bytes, not characters: eight letters "é" make 16 bytes and pass, nine
  // make 18 and fail. The message gives only the length, never the PIN.
  const length = new TextEncoder().encode(pin).length;
  require(length >= 8 && length <= 16, `pin byte length must be in [8,16] (got ${length})`);
}

export function checkBytes(name: string, value: unknown, length: number): asserts value is Uint8Array {
  const got = value instanceof Uint8Array ? `${value.length} bytes` : kindOf(value);
  require(value instanceof Uint8Array &&
    value.length === length, `${name} must be ${length} bytes (got ${got})`);
}

export const SOFT_KEY_BYTES = 32;

export function checkSoftKey({ byteLength }: { byteLength: number }): void {
  require(byteLength === SOFT_KEY_BYTES, `soft decrypt key must be ${SOFT_KEY_BYTES} bytes`);
}

export function checkPath(name: string, path: unknown): asserts path is string {
  require(typeof path === 'string' && path !== '', `${name} must be a non-empty string`);
  // A C string ends at its first NUL, so native code could otherwise take a shorter path than the
  // one tested here.
  require(!path.includes('\0'), `${name} must not contain NUL`);
}

export function checkDistinctPaths(plainPath: string, cipherPath: string): void {
  require(plainPath !== cipherPath, 'plain and cipher paths must differ');
}

export function checkDeviceIndex(index: unknown): void {
  require(Number.isInteger(index) &&
    (index as number) >= 0, `deviceIndex must be a non-negative integer (got ${index})`);
}

export function checkAllocSize(size: unknown): void {
  require(typeof size === 'bigint' && size > 0n, `allocSize must be a positive bigint (got ${size})`);
}

export function checkNewSize(size: unknown): void {
  // The type test must come first, since `%` between a plain number and 512n throws a TypeError.
  // 1024n passes; 1000n leaves 488n and fails.
  const whole = typeof size === 'bigint' && size > 0n && size % 512n === 0n;
  require(whole, 'newSize must be a positive multiple of 512');
}

export function checkSignData(data: unknown): void {
  require(data instanceof Uint8Array && data.length > 0, 'sm2SignIn data must be a non-empty Uint8Array');
}

export const GM_UNIT = 4096;
export const GM_MAX_CALL_BYTES = 4 * 1024 * 1024;
export const GM_SM3_CTX_LEN = 104;
export const GM_SLOTS = 128;

export function checkSlot(slot: number): void {
  require(Number.isInteger(slot) && slot >= 1 && slot <= GM_SLOTS, 'session key slot must be 1..128');
}

export function checkFirstUnit(unit: number): void {
  // Beyond the safe integers neighbouring numbers can't be told apart, so a unit number could
  // silently mean another unit.
  require(Number.isSafeInteger(unit) && unit >= 0, 'firstUnit must be a non-negative safe integer');
}

export function checkUnitData(data: Uint8Array): void {
  // Empty data needs its own test, because 0 % 4096 is 0 as well. 8192 bytes pass as two units;
  // the largest call holds 1024.
  require(data.length > 0 &&
    data.length % GM_UNIT === 0 &&
    data.length <= GM_MAX_CALL_BYTES, 'data length must be n * 4096 and at most 4 MiB');
}

export function checkChunk(data: Uint8Array): void {
  require(data.length <= GM_MAX_CALL_BYTES, 'sm3 chunk at most 4 MiB');
}

/** Gives the letter back when it is exactly one of A to Z. */
export function asDriveLetter(value: unknown): string {
  // Lower case and "C:" fail. Without the m flag `$` matches only at the very end, so "C" with a
  // line break after it fails too.
  const letter = typeof value === 'string' && /^[A-Z]$/.test(value);
  require(letter, `invalid drive letter: ${JSON.stringify(value)}`);
  return value as string;
}

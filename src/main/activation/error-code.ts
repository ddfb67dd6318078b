import { recordOf } from '@corvel/contract';

/** A whole word: the capital that begins a sentence is no code. */
const LEADING_CODE = /^[A-Z][A-Z0-9_]+\b/;

/** The error's own code, else the one that its message begins with, else the empty text. */
export function errorCodeOf(error: unknown): string {
  const { code, message } = recordOf(error);
  if (typeof code === 'string' && code !== '') return code;
  return LEADING_CODE.exec(String(message ?? ''))?.[0] ?? '';
}

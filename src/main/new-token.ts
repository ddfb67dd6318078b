import { randomBytes } from 'node:crypto';

/** A token that stands for a path, or the id of an operation. */
export function newToken(prefix: string): string {
  return `${prefix}-${randomBytes(12).toString('hex')}`;
}

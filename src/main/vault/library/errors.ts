import { CardAdapterError } from '@corvel/card-adapter';
import { GmCardUnavailableError } from '@corvel/card-host';
import { GmKeyError } from '../../gm/key-error';
import { GmIntegrityError } from '../../gm/object-format';

/** The vault's own files can't be read. Never the fault of card, service or a disk that doesn't answer. */
export class VaultReadError extends Error {
  override readonly name = 'VaultReadError';

  constructor(
    readonly reason: 'missing' | 'decrypt' | 'schema',
    message: string = reason,
    cause?: unknown,
  ) {
    super(message, { cause });
  }
}

/** The vault was closed before the step began. */
export class VaultClosedError extends Error {
  override readonly name = 'VaultClosedError';
}

/** The bytes themselves are wrong, as opposed to anything that may work next time. */
export function isDamage(error: unknown): boolean {
  return error instanceof GmIntegrityError || error instanceof SyntaxError;
}

export function isCardFault(error: unknown): boolean {
  return [GmKeyError, CardAdapterError, GmCardUnavailableError].some((kind) => error instanceof kind);
}

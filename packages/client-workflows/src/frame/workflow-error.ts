import type { TransportAnswer } from '@corvel/account-host';
import { isServerCode, recordOf } from '@corvel/contract';

/**
 * What every client of this package throws. `code` is its own or the server's; `status` is that of the server's
 * answer, 401 without a session, and 0 where the failure lies in the card or in the client.
 */
export class WorkflowError extends Error {
  constructor(
    readonly code: string,
    readonly status: number,
    message: string = code,
  ) {
    super(message);
  }
}

/** The server's own code, where the answer has one. */
export function codeOf(answer: TransportAnswer, otherwise: string): string {
  const { code } = recordOf(answer.body);
  return isServerCode(code) ? code : otherwise;
}

export function messageOf(error: unknown): string {
  return error instanceof Error ? error.message : String(error);
}

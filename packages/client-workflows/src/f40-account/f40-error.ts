import { recordOf, type TransportAnswer } from '@corvel/account-host';

/** An account request that the server refused, or that needs a session where there is none. */
export class F40Error extends Error {
  override readonly name = 'F40Error';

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
  return typeof code === 'string' ? code : otherwise;
}

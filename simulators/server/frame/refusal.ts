/** What an endpoint answers when it doesn't do what was asked: an error status and {code, message, ...details}. */
export class Refusal extends Error {
  constructor(
    readonly status: number,
    readonly code: string,
    message: string,
    readonly details: Record<string, unknown> = {},
  ) {
    super(message);
  }

  get body(): object {
    return { code: this.code, message: this.message, ...this.details };
  }
}

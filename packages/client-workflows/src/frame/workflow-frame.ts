import type { CardFlowSession, HttpTransport, TransportAnswer } from '@corvel/account-host';
import { AuthErrorRouter, type ForcedLogout, type RequestScope } from './auth-error-router';
import { type AuthedRequest, callAuthed } from './call-authed';
import { Reply } from './reply';
import { codeOf, messageOf, type WorkflowError } from './workflow-error';

/** The account that is signed in now. */
export type SessionAccessor = () => CardFlowSession | null | undefined;

export interface WorkflowClientOptions {
  transport: HttpTransport;
  session: SessionAccessor;
  router?: AuthErrorRouter;
  /** Without a `router`: told when the server no longer accepts the session. */
  onForcedLogout?: ForcedLogout;
}

export type LossGate = (cardId: string) => 'allow' | 'deny-lost' | 'fail-closed';

/** Of the clients that change a card. */
export interface CardChangingOptions extends WorkflowClientOptions {
  lossGate?: LossGate;
  nowMs?: () => number;
}

/** What sets one client's frame apart from the others'. */
export interface WorkflowKind {
  prefix: 'F41' | 'F42' | 'F43' | 'F44' | 'F45';
  ErrorClass: new (code: string, status: number, message?: string) => WorkflowError;
  /** On every request. */
  headers?: Readonly<Record<string, string>>;
  /** The client's own word for a code of the server; without it codes pass unchanged. */
  translate?: (code: string) => string;
  /** The failure for an answer that revokes the card's binding; without it that is a refusal like any other. */
  bindingRevoked?: (status: number) => WorkflowError;
}

/** What the card workflows share: the session of the moment, requests made with it, and errors of their class. */
export class WorkflowFrame {
  private readonly router: AuthErrorRouter;

  constructor(
    private readonly kind: WorkflowKind,
    private readonly options: CardChangingOptions,
  ) {
    this.router = options.router ?? new AuthErrorRouter(options.onForcedLogout ?? (() => undefined));
  }

  nowMs(): number {
    return (this.options.nowMs ?? Date.now)();
  }

  requireSession(): CardFlowSession {
    const session = this.options.session();
    if (session) return session;
    throw new this.kind.ErrorClass(`${this.kind.prefix}_NOT_AUTHENTICATED`, 401, 'no active session');
  }

  /** `unavailable`: the code for a gate that can't tell. */
  assertLossAllowed(cardId: string, unavailable = `${this.kind.prefix}_LOSS_GATE_UNAVAILABLE`): void {
    const decision = this.options.lossGate?.(cardId) ?? 'allow';
    if (decision === 'allow') return;
    const code = decision === 'deny-lost' ? `${this.kind.prefix}_CARD_LOST_OP_FORBIDDEN` : unavailable;
    throw new this.kind.ErrorClass(code, 0);
  }

  /** The answer, whatever its status, unless it ends the session. A failure of the transport passes unchanged. */
  async call(
    scope: RequestScope,
    request: AuthedRequest,
    session = this.requireSession(),
  ): Promise<TransportAnswer> {
    const { prefix, ErrorClass, headers, bindingRevoked } = this.kind;
    const { answer, decision } = await callAuthed(
      { transport: this.options.transport, router: this.router, session },
      { ...request, headers: { ...request.headers, ...headers } },
      { scope },
    );
    if (decision === 'forced-logout') {
      throw new ErrorClass(codeOf(answer, `${prefix}_FORCED_LOGOUT`), answer.status, 'forced logout');
    }
    if (decision === 'card-binding-revoked' && bindingRevoked) throw bindingRevoked(answer.status);
    return answer;
  }

  /** The record of an accepted answer; any other fails with the server's code, else with `defaultCode`. */
  read(answer: TransportAnswer, defaultCode: string, accepted: readonly number[] = [200]): Reply {
    const { ErrorClass } = this.kind;
    const { status } = answer;
    if (!accepted.includes(status)) throw this.refusal(answer, defaultCode);
    return new Reply(
      answer.body,
      status,
      (what) => new ErrorClass(defaultCode, status, `answer without ${what}`),
    );
  }

  refusal(answer: TransportAnswer, defaultCode: string): WorkflowError {
    const code = codeOf(answer, defaultCode);
    return new this.kind.ErrorClass(this.kind.translate?.(code) ?? code, answer.status);
  }

  async ask(
    scope: RequestScope,
    request: AuthedRequest,
    defaultCode: string,
    accepted?: readonly number[],
  ): Promise<Reply> {
    return this.read(await this.call(scope, request), defaultCode, accepted);
  }

  /** Any failure of the step becomes `code`, with its message as the detail. */
  async failingAs<Result>(code: string, step: () => Result | Promise<Result>): Promise<Result> {
    try {
      return await step();
    } catch (error) {
      throw new this.kind.ErrorClass(code, 0, messageOf(error));
    }
  }
}

/**
 * For work of several steps: the session of the account that is signed in now, and none from the moment it is
 * seen signed out or replaced by another.
 */
export function sessionOfThisAccount(session: SessionAccessor): SessionAccessor {
  let userId = session()?.userId ?? null;
  return () => {
    const current = session();
    if (current?.userId !== userId) userId = null;
    return userId === null ? null : current;
  };
}

/** A path whose ids, which the server made, stay one segment each. */
export function pathWith(parts: TemplateStringsArray, ...ids: string[]): string {
  return String.raw({ raw: parts }, ...ids.map(encodeURIComponent));
}

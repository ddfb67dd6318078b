import { type CardFlowSession, sessionHeaders } from '@corvel/account-host';
import {
  type CardRequestSigner,
  classifyHttpFailure,
  classifyTransportError,
  isLine,
  isServerCode,
  JSON_ANSWER_MAX_BYTES,
  jsonOfAnswer,
  readAnswer,
  type ServerApiReason,
  XCARDSIG_HEADERS,
} from '@corvel/contract';
import { log } from '@corvel/log';

const TIMEOUT_MS = 15_000;
/** In place of an id, the empty text, "." and ".." lead to another endpoint, however they are encoded. */
const STRAYING_PATH = /\/\.{0,2}(?:\/|$)/;

export interface ServerApiClientOptions {
  baseUrl: string;
  session: () => CardFlowSession | null;
  signCard: CardRequestSigner;
  fetchImpl?: typeof fetch;
  /** For a whole request. */
  timeoutMs?: number;
  /** For downloads of bytes, in place of `timeoutMs`: how long nothing may arrive. */
  stallMs?: number;
}

export type ServerApiResult<T> = { ok: true; value: T } | { ok: false; reason: ServerApiReason };

/** For clients that ask for no card signature. */
export const NO_CARD_SIGNATURE: CardRequestSigner = {
  sign: () => Promise.reject(new Error('card signature not used')),
};

export interface CallExtras {
  /** Gives the request up; whether the server acted on it stays open. */
  signal?: AbortSignal;
  timeoutMs?: number;
  /** The most that the answer may hold; for JSON 1 MiB without it. A longer one counts as none. */
  maxBytes?: number;
  /** For an error status that means something else in answer to this request. */
  reasonOf?(status: number, code: unknown): ServerApiReason | undefined;
}

interface Exchange {
  url: string;
  init: RequestInit;
  binary: boolean;
  extras: CallExtras;
}

interface Answer {
  status: number;
  body: Uint8Array;
}

/**
 * What all clients of the server have in common: one request with the credentials of the signed-in account. It never
 * throws, and it never repeats a request: what follows from a failure is for the caller to decide.
 */
export abstract class ServerApiClient {
  private readonly baseUrl: string;

  constructor(protected readonly options: ServerApiClientOptions) {
    this.baseUrl = options.baseUrl.replace(/\/+$/, '');
  }

  /**
   * `path` with its query. `body`: null, bytes, or what is sent as JSON. `signed`: with the card's signature.
   * `parse` gets the answer's JSON, undefined when there is none, or its bytes when the answer is `binary`; it
   * throws on what the server should never have sent.
   */
  protected call<T>(
    method: string,
    path: string,
    body: unknown,
    signed: boolean,
    parse: (json: unknown) => T,
    binary?: false,
    extras?: CallExtras,
  ): Promise<ServerApiResult<T>>;
  protected call<T>(
    method: string,
    path: string,
    body: unknown,
    signed: boolean,
    parse: (bytes: Uint8Array) => T,
    binary: true,
    extras: CallExtras & { maxBytes: number },
  ): Promise<ServerApiResult<T>>;
  protected async call<T>(
    method: string,
    path: string,
    body: unknown,
    signed: boolean,
    parse: (answer: never) => T,
    binary = false,
    extras: CallExtras = {},
  ): Promise<ServerApiResult<T>> {
    const session = this.options.session();
    if (!session) return refusal('unauthenticated');
    const headers = sessionHeaders(session);
    const bodyBytes = bytesOf(body);
    if (bodyBytes) {
      headers['content-type'] = body === bodyBytes ? 'application/octet-stream' : 'application/json';
    }

    const pathOnly = path.split('?', 1)[0]!;
    if (STRAYING_PATH.test(pathOnly)) return refusal('not-found');
    if (signed) {
      try {
        headers[XCARDSIG_HEADERS.cardSig] = await this.options.signCard.sign({
          method,
          path: pathOnly,
          bodyBytes: bodyBytes ?? new Uint8Array(),
        });
      } catch {
        return refusal('card-signature');
      }
    }
    if (extras.signal?.aborted) return refusal('unknown');

    const warn = (text: string, fault?: unknown) =>
      log.warn(`[conv-api] ${method} ${pathOnly} → ${text}`, fault);
    let answer: Answer;
    try {
      // Credentials are for this server, not for one that it may point to.
      const init: RequestInit = { method, headers, body: bodyBytes, redirect: 'manual' };
      answer = await this.exchange({ url: this.baseUrl + path, init, binary, extras });
    } catch (error) {
      warn(`无响应 · ${(error as Error).name || 'Error'}`);
      return refusal(classifyTransportError(error));
    }

    const { status } = answer;
    const content = binary && isSuccess(status) ? answer.body : jsonOfAnswer(answer.body);
    if (!isSuccess(status)) {
      const { code, message } = (content ?? {}) as { code?: unknown; message?: unknown };
      warn(`${status} ${isServerCode(code) ? code : ''} ${isLine(message) ? message.slice(0, 120) : ''}`);
      return refusal(extras.reasonOf?.(status, code) ?? this.reasonOf(status, code));
    }
    try {
      return { ok: true, value: parse(content as never) };
    } catch (error) {
      warn(`${status} 响应无法解析`, error);
      return refusal(signed ? 'unknown' : 'failed');
    }
  }

  /** Of an answer with an error status; `code` is the one in its body. */
  protected reasonOf(status: number, code: unknown): ServerApiReason {
    return classifyHttpFailure(status, code);
  }

  private async exchange({ url, init, binary, extras }: Exchange): Promise<Answer> {
    const { fetchImpl = fetch, timeoutMs = TIMEOUT_MS, stallMs } = this.options;
    const untilStalled = binary && stallMs !== undefined;
    const patience = new AbortController();
    const timer = setTimeout(
      () => patience.abort(),
      untilStalled ? stallMs : (extras.timeoutMs ?? timeoutMs),
    );
    const signal = extras.signal ? AbortSignal.any([patience.signal, extras.signal]) : patience.signal;
    try {
      const response = await fetchImpl(url, { ...init, signal });
      const { status } = response;
      // A refusal is JSON, however small the bytes that were asked for.
      const maxBytes = (isSuccess(status) ? extras.maxBytes : undefined) ?? JSON_ANSWER_MAX_BYTES;
      const arrived = () => untilStalled && timer.refresh();
      arrived();
      return { status, body: await readAnswer(response, maxBytes, arrived) };
    } finally {
      clearTimeout(timer);
    }
  }
}

function refusal(reason: ServerApiReason): { ok: false; reason: ServerApiReason } {
  return { ok: false, reason };
}

function isSuccess(status: number): boolean {
  return status >= 200 && status < 300;
}

/** null without a body. */
function bytesOf(body: unknown): Uint8Array<ArrayBuffer> | null {
  if (body === null || body === undefined) return null;
  return body instanceof Uint8Array
    ? (body as Uint8Array<ArrayBuffer>)
    : new TextEncoder().encode(JSON.stringify(body));
}

import { JSON_ANSWER_MAX_BYTES, jsonOfAnswer, readAnswer } from '@corvel/contract';

export interface TransportRequest {
  method: string;
  /** Begins with "/", without the version in front. */
  path: string;
  headers: Readonly<Record<string, string>>;
  /** Sent as JSON. */
  body?: unknown;
  query?: Readonly<Record<string, string>>;
  /** The most that the answer may hold, 1 MiB without it. A longer one counts as none. */
  maxBytes?: number;
}

export interface TransportAnswer {
  status: number;
  /** Absent when the answer is empty or isn't JSON. */
  body?: unknown;
}

/** One request to the server. Every status is an answer; it fails only when no answer came. */
export type HttpTransport = (request: TransportRequest) => Promise<TransportAnswer>;

export interface HttpTransportOptions {
  baseUrl: string;
  timeoutMs?: number;
  fetch?: typeof fetch;
}

export function createHttpTransport(options: HttpTransportOptions): HttpTransport {
  const { timeoutMs = 15_000, fetch: send = fetch } = options;
  const base = `${options.baseUrl.replace(/\/+$/, '')}/v1`;

  return async ({ method, path, headers, body, query = {}, maxBytes = JSON_ANSWER_MAX_BYTES }) => {
    const url = new URL(base + path);
    for (const [name, value] of Object.entries(query)) url.searchParams.set(name, value);
    const content =
      body === undefined || method === 'GET'
        ? { headers }
        : { headers: { ...headers, 'content-type': 'application/json' }, body: JSON.stringify(body) };
    const patience = new AbortController();
    const timer = setTimeout(() => patience.abort(), timeoutMs);
    try {
      // Credentials are for this server, not for one that it may point to.
      const answer = await send(url, { method, ...content, signal: patience.signal, redirect: 'manual' });
      return { status: answer.status, body: jsonOfAnswer(await readAnswer(answer, maxBytes)) };
    } finally {
      clearTimeout(timer);
    }
  };
}

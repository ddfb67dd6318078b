export interface TransportRequest {
  method: string;
  /** Begins with "/", without the version in front. */
  path: string;
  headers: Readonly<Record<string, string>>;
  /** Sent as JSON. */
  body?: unknown;
  query?: Readonly<Record<string, string>>;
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

  return async ({ method, path, headers, body, query = {} }) => {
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
      return { status: answer.status, body: jsonOf(await answer.text()) };
    } finally {
      clearTimeout(timer);
    }
  };
}

function jsonOf(text: string): unknown {
  try {
    return JSON.parse(text);
  } catch {
    return undefined;
  }
}

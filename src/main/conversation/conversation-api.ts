import {
  API_VERSION_PREFIX,
  isLine,
  isServerCode,
  isToken,
  recordOf,
  type ServerApiReason,
} from '@corvel/contract';
import { ServerApiClient, type ServerApiResult } from '../server-api/server-api-client';

/** Records asked for at once. */
export const PAGE_LIMIT = 100;
/** Pages read in one sync. */
export const MAX_PAGES = 50;

export type Answer<T> = Promise<ServerApiResult<T>>;
export type Fields = Readonly<Record<string, unknown>>;

/** What has changed since a cursor. */
export interface SyncPage<T> {
  records: T[];
  /** Goes on after this page. */
  syncCursor: string;
  /** Not null while another page follows. */
  nextCursor: string | null;
}

/** The kinds of request that contacts, messages and profiles make. None is ever repeated. */
export abstract class ConversationApi extends ServerApiClient {
  protected read<T>(path: string, parse: (answer: Fields) => T, maxBytes?: number): Answer<T> {
    return this.call('GET', path, null, false, (json) => parse(recordOf(json)), false, { maxBytes });
  }

  protected readBytes(path: string, maxBytes: number): Answer<Uint8Array> {
    return this.call('GET', path, null, false, (bytes) => bytes, true, { maxBytes });
  }

  protected readChanges<T>(path: string, cursor: string, name: string, parse: (record: Fields) => T) {
    const query = new URLSearchParams({ limit: String(PAGE_LIMIT), ...(cursor && { cursor }) });
    return this.read<SyncPage<T>>(`${path}?${query}`, (page) => ({
      records: listOf(page[name]).map(parse),
      syncCursor: tokenOrNull(page.syncCursor) ?? cursor,
      nextCursor: tokenOrNull(page.nextCursor),
    }));
  }

  protected post<T>(path: string, body: object, parse: (answer: Fields) => T): Answer<T> {
    return this.call('POST', path, body, false, (json) => parse(recordOf(json)));
  }

  /** With the card's signature. A gateway that gives up may have passed the request on. */
  protected signed<T>(
    method: string,
    path: string,
    body: object | null,
    parse: (answer: Fields) => T,
  ): Answer<T> {
    return this.call(method, path, body, true, (json) => parse(recordOf(json)), false, {
      reasonOf: (status) => (status === 502 || status === 504 ? 'unknown' : undefined),
    });
  }

  /** A 404 without a code doesn't come from the service, and says nothing of what was asked for. */
  protected override reasonOf(status: number, code: unknown): ServerApiReason {
    return status === 404 && !isServerCode(code) ? 'failed' : super.reasonOf(status, code);
  }
}

/** A path of the service, with its values percent-encoded. */
export function api(parts: TemplateStringsArray, ...values: (string | number)[]): string {
  // Half a character can't be encoded.
  const encoded = values.map((value) => encodeURIComponent(String(value).toWellFormed()));
  return API_VERSION_PREFIX + String.raw(parts, ...encoded);
}

export function listOf(json: unknown): Fields[] {
  return ((json ?? []) as unknown[]).map(recordOf);
}

/** For ids and times. */
export function tokenOrNull(value: unknown): string | null {
  return isToken(value) ? value : null;
}

/** For what people call themselves. */
export function lineOrNull(value: unknown): string | null {
  return isLine(value) ? value : null;
}

export function textOrNull(value: unknown): string | null {
  return typeof value === 'string' ? value : null;
}

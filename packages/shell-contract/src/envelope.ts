/** The field `v` of every request, response and event. */
export const PROTOCOL_VERSION = 1;

/** The two channels between page and main process. */
export const IPC = {
  /** Page to main: carries an `IpcRequest`, answered with an `IpcResponse`. */
  invoke: 'cvl:invoke',
  /** Main to every page: carries an `IpcEvent`, never answered. */
  event: 'cvl:event',
} as const;

export type Lane = 'control' | 'data';

export interface IpcRequest {
  v: typeof PROTOCOL_VERSION;
  lane: Lane;
  kind: 'request';
  /** Chosen by the sender, unique per page; the response carries it back. */
  id: string;
  /** A family and a name joined by a dot. */
  method: string;
  params?: unknown;
}

export interface IpcError {
  code: string;
  /** "protocol" when no handler ran, "unknown" when one threw. */
  category: 'protocol' | 'unknown';
  retriable: boolean;
  message: string;
}

interface ResponseBase {
  v: typeof PROTOCOL_VERSION;
  lane: Lane;
  kind: 'response';
  source: 'main';
  /** The request's id; empty when what came in held none. */
  id: string;
}

export type IpcResponse =
  | (ResponseBase & { ok: true; result?: unknown })
  | (ResponseBase & { ok: false; error: IpcError });

/** Sequence numbers rise within one scope; another scope counts on its own. */
export interface SequenceScope {
  kind: 'eventbus-instance';
  id: string;
  generationId?: string;
}

export interface IpcEvent {
  v: typeof PROTOCOL_VERSION;
  lane: 'data';
  kind: 'event';
  source: 'main';
  topic: string;
  seq: number;
  sequenceScope: SequenceScope;
  /** Given by publishers whose bursts may be merged. */
  coalesceKey?: string;
  payload?: unknown;
}

/** What a page's listener learns of an event beside its payload. */
export interface EventMeta {
  topic: string;
  seq: number;
  sequenceScope: SequenceScope;
}

export function ok(id: string, lane: Lane, result: unknown): IpcResponse {
  const base = { v: PROTOCOL_VERSION, lane, kind: 'response', source: 'main', id, ok: true } as const;
  return result === undefined ? base : { ...base, result };
}

export function err(id: string, lane: Lane, error: IpcError): IpcResponse {
  return { v: PROTOCOL_VERSION, lane, kind: 'response', source: 'main', id, ok: false, error };
}

export function isIpcRequest(value: unknown): value is IpcRequest {
  if (typeof value !== 'object' || value === null) return false;
  const request = value as Record<string, unknown>;
  return (
    request.v === PROTOCOL_VERSION &&
    (request.lane === 'control' || request.lane === 'data') &&
    request.kind === 'request' &&
    typeof request.id === 'string' &&
    typeof request.method === 'string'
  );
}

/** The id to answer under, also for a value that is no request. */
export function extractId(value: unknown): string {
  if (typeof value !== 'object' || value === null) return '';
  const id = (value as Record<string, unknown>).id;
  return typeof id === 'string' ? id : '';
}

/** Length of the value's JSON text: 0 for what has none, infinite for what cannot be serialised. */
export function approxEnvelopeBytes(value: unknown): number {
  try {
    return JSON.stringify(value)?.length ?? 0;
  } catch {
    return Number.POSITIVE_INFINITY;
  }
}

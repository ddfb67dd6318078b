/*
 * Sends raw values through `dispatchRequest` with one shared route table and one handler table,
 * then compares whole responses. Each row holds a case name, the raw value and the fields in which
 * the answer differs from a common base, with an id or a call context only where the defaults do
 * not fit. The rows cover the refusals made before a handler runs as well as results and failures
 * of the handlers themselves.
 */
import { describe, expect, it } from 'vitest';
import { type CallContext, dispatchRequest, type HandlerTable, type MethodRoute } from './index';

const page: CallContext = { caller: 'renderer', senderPageId: 1 };

/**
 * `more` is spread last, so a row states only what differs from a fast control method open to both
 * callers.
 */
function route(method: string, more: Partial<MethodRoute> = {}): MethodRoute {
  return { method, allowedCaller: ['renderer', 'main'], lane: 'control', timeoutClass: 'fast', ...more };
}

/**
 * Returns a plain object rather than an `IpcRequest`, so `more` can put a wrong type or value in
 * any field.
 */
const request = (method: string, more: object = {}) => ({
  v: 1,
  lane: 'control',
  kind: 'request',
  id: 'r0-x',
  method,
  ...more,
});

const sized = request('vault.sized', { params: 'x' });
/**
 * Taken from the request itself, so it meets its limit exactly, and only a greater length is
 * refused. `vault.tooSmall` has the same limit, but its name is three characters longer than
 * `vault.sized`, so its request is three over.
 */
const sizedLength = JSON.stringify(sized).length;

const routes = Object.fromEntries(
  [
    route('app.ping'),
    route('app.bare'),
    route('app.nothing'),
    route('app.throws'),
    route('app.throwsText'),
    route('card.native', { nativeOnly: true, allowedCaller: ['main'] }),
    route('card.main', { allowedCaller: ['main'] }),
    route('card.capable', { requiresCapability: 'draw' }),
    route('vault.sized', { maxEnvelopeBytes: sizedLength }),
    route('vault.tooSmall', { maxEnvelopeBytes: sizedLength }),
  ].map((row) => [row.method, row]),
);

/**
 * `app.bare` has a route but no handler here, and `app.unrouted` has a handler but no route; they
 * end in different errors.
 */
const handlers: HandlerTable = {
  'app.ping': (params) => ({ pong: params }),
  'app.nothing': () => undefined,
  'app.throws': () => Promise.reject(new Error('broken')),
  'app.throwsText': () => {
    // Thrown synchronously and not an `Error`, so the message comes from `String(failure)`.
    throw 'broken text';
  },
  'card.capable': () => 'drawn',
  'vault.sized': () => 'fits',
  'app.unrouted': () => 'never',
};

const protocol = (code: string, message: string) => ({
  error: { code, category: 'protocol', retriable: false, message },
});
const notEnvelope = protocol('E_NOT_ENVELOPE', 'not a valid IPC envelope');
const unknownMethod = protocol('E_UNKNOWN_METHOD', 'unknown method');
const oversize = protocol('E_OVERSIZE', 'envelope exceeds size limit');
const cycle: Record<string, unknown> = {};
// `JSON.stringify` throws on a cycle, which counts as infinite length. That shows only on a route
// with a size limit, since others are never measured.
cycle.self = cycle;

describe('dispatchRequest', () => {
  it.each<[string, unknown, object, string?, CallContext?]>([
    ['null', null, notEnvelope, ''],
    ['a text', 'app.ping', notEnvelope, ''],
    ['a number as id', request('app.ping', { id: 5 }), notEnvelope, ''],
    ['a text as version', request('app.ping', { v: '1' }), notEnvelope],
    ['another lane', request('app.ping', { lane: 'bulk' }), notEnvelope],
    ['a response', request('app.ping', { kind: 'response' }), notEnvelope],
    ['no method', request('app.ping', { method: undefined }), notEnvelope],
    ['other letter case', request('App.ping'), unknownMethod],
    ['a handler without route', request('app.unrouted'), unknownMethod],
    ['an inherited name', request('toString'), unknownMethod],
    ['native only', request('card.native'), protocol('E_NATIVE_ONLY', 'method is native-host only')],
    ['another caller', request('card.main'), protocol('E_CALLER_DENIED', 'caller not allowed for method')],
    ['no capability', request('card.capable'), protocol('E_CAPABILITY', 'missing required capability')],
    [
      'the capability',
      request('card.capable'),
      { ok: true, result: 'drawn' },
      'r0-x',
      { ...page, capabilities: new Set(['draw']) },
    ],
    ['exactly the size limit', sized, { ok: true, result: 'fits' }],
    ['over the size limit', request('vault.tooSmall', { params: 'x' }), oversize],
    ['what cannot be measured', request('vault.sized', { params: cycle }), oversize],
    ['no handler', request('app.bare'), protocol('E_NO_HANDLER', 'no handler registered for app.bare')],
    ['the data lane', request('app.ping', { lane: 'data', params: 7 }), { ok: true, result: { pong: 7 } }],
    ['a handler that gives nothing', request('app.nothing'), { ok: true }],
    [
      'a failing handler',
      request('app.throws'),
      { error: { code: 'E_HANDLER', category: 'unknown', retriable: false, message: 'broken' } },
    ],
    [
      'a thrown text',
      request('app.throwsText'),
      { error: { code: 'E_HANDLER', category: 'unknown', retriable: false, message: 'broken text' } },
    ],
  ])('answers %s', async (_case, raw, outcome, id = 'r0-x', context = page) => {
    const response = await dispatchRequest(raw, context, routes, handlers);
    // The lane stays `control` even for the request sent on `data`, because the answer takes its
    // lane from the route.
    const base = { v: 1, lane: 'control', kind: 'response', source: 'main', id, ok: false };
    // Strict equality tells a missing key from one set to undefined, so a handler that gives
    // nothing must leave `result` out altogether.
    expect(response).toStrictEqual({ ...base, ...outcome });
  });
});

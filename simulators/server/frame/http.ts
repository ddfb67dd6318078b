/*
 * Turns endpoint descriptions into Fastify routes and gives them shared rules. A request passes
 * the host check, then `handle`, which looks at the session, the card signature, the media type
 * and the schemas in that order before the endpoint's own code runs. The answer is cut to the
 * described fields and held back until the store has flushed. Refusals and other errors end up in
 * one error handler, which chooses the status.
 */
import { isLost } from '@corvel/windows-files';
import fastify, { type FastifyInstance, type FastifyRequest } from 'fastify';
import type { z } from 'zod';
import type { World } from '../world';
import { AnsweredRequests } from './answered-requests';
import { bytes, type Endpoint, nothing } from './endpoint';
import { Refusal } from './refusal';
import { spoilAnswers } from './spoil-answers';
import { pathOf, type Traffic } from './traffic';

/** Large enough for a part of an upload. */
const BODY_LIMIT = 64 * 2 ** 20;
const OWN_NAMES = ['127.0.0.1', 'localhost'];
const NO_BYTES = Buffer.alloc(0);

/** Serves the endpoints under "/v1", with the rules that they share. */
export function serve(endpoints: readonly Endpoint[], world: World, traffic?: Traffic): FastifyInstance {
  const app = fastify({ bodyLimit: BODY_LIMIT, forceCloseConnections: true });
  // Card signatures cover the body as sent, so it is taken as it is.
  app.removeAllContentTypeParsers();
  // Takes any media type; `handle` compares it with what the endpoint describes.
  app.addContentTypeParser('*', { parseAs: 'buffer' }, (_request, body, done) => done(null, body));
  if (traffic) spoilAnswers(app, traffic);
  // A web page can make its own name lead to this computer, but can't hide that name.
  app.addHook('onRequest', async ({ hostname }) => {
    if (!OWN_NAMES.includes(hostname)) throw new Refusal(421, 'FOREIGN_HOST', 'meant for another server');
  });

  const answered = new AnsweredRequests(world.store, world.now);
  for (const endpoint of endpoints) {
    app.route({
      method: endpoint.method,
      url: `/v1${endpoint.path}`,
      handler: async (request, reply) => {
        // An answer, a refusal too, can tell of changes: of its own, or of those that others have just made.
        const answer = await handle(endpoint, request, world, answered).finally(() => world.store.flushed());
        reply.code(endpoint.status ?? 200);
        if (answer instanceof Uint8Array) {
          reply.type('application/octet-stream');
          // Wraps the same memory without a copy. Offset and length matter, as the array can be a
          // view of part of a larger buffer.
          return Buffer.from(answer.buffer, answer.byteOffset, answer.byteLength);
        }
        return answer;
      },
    });
  }
  app.setNotFoundHandler(() => {
    throw new Refusal(404, 'NO_SUCH_ENDPOINT', 'there is no such endpoint');
  });
  app.setErrorHandler((error: Error & { statusCode?: number }, request, reply) => {
    if (error instanceof Refusal) return reply.code(error.status).send(error.body);
    // A full disk has undone the request: it may succeed later. Of other failures the outcome is open.
    const status = isLost(error) ? 503 : (error.statusCode ?? 500);
    // A body over the limit comes from Fastify with 413: it isn't reported, and it gets the code
    // BAD_REQUEST.
    if (status >= 500) world.report(`[service] ${request.method} ${pathOf(request.url)}: ${error.stack}`);
    return reply
      .code(status)
      .send({ code: status < 500 ? 'BAD_REQUEST' : 'INTERNAL', message: error.message });
  });
  return app;
}

async function handle(
  endpoint: Endpoint,
  request: FastifyRequest,
  world: World,
  answered: AnsweredRequests,
): Promise<unknown> {
  if (!world.store.isOpen) throw new Refusal(503, 'NOT_READY', 'the service is starting or ending');
  const headers = request.headers as Record<string, string | undefined>;
  const path = pathOf(request.url);
  const sent = (request.body as Buffer | undefined) ?? NO_BYTES;
  const caller =
    endpoint.needs === 'nothing'
      ? undefined
      : world.sessions.caller(headers.authorization, headers['x-account-device-id']);
  // Needs the bytes as sent, so it comes before the body is parsed.
  const card =
    endpoint.needs === 'card' && caller
      ? world.cardSignatures.check({ method: request.method, path, body: sent, headers }, caller.userId)
      : undefined;
  const type = endpoint.body === bytes ? 'application/octet-stream' : 'application/json';
  // "application/json; charset=utf-8" counts as "application/json". An empty body needs no type.
  if (sent.length > 0 && headers['content-type']?.split(';', 1)[0] !== type) {
    throw new Refusal(415, 'UNSUPPORTED_MEDIA_TYPE', `the body must be sent as ${type}`);
  }
  const read = (part: string, schema: z.ZodType, value: unknown) => {
    const { data, error } = schema.safeParse(value);
    // Zod drops unknown fields without a word, so a value that fits is still compared with what
    // was read. Only the first issue is told.
    const [issue] = error ? error.issues : unknownFields(value, data);
    if (!issue) return data;
    const message = `${[part, ...issue.path].join('.')}: ${issue.message}`;
    throw new Refusal(400, endpoint.invalid ?? 'BAD_REQUEST', message);
  };
  // An endpoint without a query or body schema gets `nothing`, so that a field sent to it is
  // refused rather than ignored.
  const given = {
    params: endpoint.params && read('path', endpoint.params, request.params),
    query: read('query', endpoint.query ?? nothing, request.query),
    body: read('body', endpoint.body ?? nothing.optional(), endpoint.body === bytes ? sent : jsonOf(sent)),
    headers,
    caller,
    card,
  } as Parameters<Endpoint['handle']>[0];
  const id = endpoint.requestId?.(given);
  // Without an id the work runs each time. `once` keeps the answer as `handle` gave it, so a
  // repeat is parsed again below.
  const answer = id
    ? answered.once(`${caller?.userId} ${request.method} ${path} ${id}`, sent, () => endpoint.handle(given))
    : await endpoint.handle(given);
  // An answer that doesn't fit its schema throws here, after the work is done, and ends as a 500.
  return endpoint.answer.parse(answer);
}

/** The fields that a schema left out when it read what was sent. */
function unknownFields(sent: unknown, read: unknown): { path: string[]; message: string }[] {
  if (!hasFields(sent) || !hasFields(read)) return [];
  // Sent {parts: [{size: 1, name: 'a'}]} and read {parts: [{size: 1}]} give the path parts, 0,
  // name: arrays are walked by index.
  return Object.keys(sent).flatMap((name) =>
    Object.hasOwn(read, name)
      ? unknownFields(sent[name], read[name]).map((inner) => ({ ...inner, path: [name, ...inner.path] }))
      : [{ path: [name], message: 'there is no such field' }],
  );
}

/**
 * Bytes are left out, or each would be compared as a field of its own.
 */
function hasFields(value: unknown): value is Record<string, unknown> {
  return typeof value === 'object' && value !== null && !(value instanceof Uint8Array);
}

function jsonOf(body: Buffer): unknown {
  // Undefined lets an optional body pass, where parsing an empty text would throw.
  if (body.length === 0) return undefined;
  try {
    return JSON.parse(body.toString());
  } catch {
    throw new Refusal(400, 'BAD_REQUEST', 'the body is not JSON');
  }
}

import fastify, { type FastifyInstance, type FastifyRequest } from 'fastify';
import type { z } from 'zod';
import type { World } from '../world';
import { AnsweredRequests } from './answered-requests';
import { bytes, type Endpoint } from './endpoint';
import { Refusal } from './refusal';
import { spoilAnswers } from './spoil-answers';
import { pathOf, type Traffic } from './traffic';

/** Large enough for a part of an upload. */
const BODY_LIMIT = 64 * 2 ** 20;
const NO_BYTES = Buffer.alloc(0);

/** Serves the endpoints under "/v1", with the rules that they share. */
export function serve(endpoints: readonly Endpoint[], world: World, traffic?: Traffic): FastifyInstance {
  const app = fastify({ bodyLimit: BODY_LIMIT, forceCloseConnections: true });
  // Card signatures cover the body as sent, so it is taken as it is.
  app.removeAllContentTypeParsers();
  app.addContentTypeParser('*', { parseAs: 'buffer' }, (_request, body, done) => done(null, body));
  if (traffic) spoilAnswers(app, traffic);

  const answered = new AnsweredRequests(world.store, world.now);
  for (const endpoint of endpoints) {
    app.route({
      method: endpoint.method,
      url: `/v1${endpoint.path}`,
      handler: async (request, reply) => {
        const answer = await handle(endpoint, request, world, answered);
        reply.code(endpoint.status ?? 200);
        if (answer instanceof Uint8Array) {
          reply.type('application/octet-stream');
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
    const status = error.statusCode ?? 500;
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
  const card =
    endpoint.needs === 'card' && caller
      ? world.cardSignatures.check({ method: request.method, path, body: sent, headers }, caller.userId)
      : undefined;
  const read = (part: string, schema: z.ZodType | undefined, value: unknown) => {
    const result = schema?.safeParse(value);
    if (!result || result.success) return result?.data;
    const [issue] = result.error.issues;
    const message = `${[part, ...(issue?.path ?? [])].join('.')}: ${issue?.message}`;
    throw new Refusal(400, endpoint.invalid ?? 'BAD_REQUEST', message);
  };
  const given = {
    params: read('path', endpoint.params, request.params),
    query: read('query', endpoint.query, request.query),
    body: read('body', endpoint.body, endpoint.body === bytes ? sent : jsonOf(sent)),
    headers,
    caller,
    card,
  } as Parameters<Endpoint['handle']>[0];
  const id = endpoint.requestId?.(given);
  const answer = id
    ? answered.once(`${caller?.userId} ${request.method} ${path} ${id}`, sent, () => endpoint.handle(given))
    : await endpoint.handle(given);
  return endpoint.answer.parse(answer);
}

function jsonOf(body: Buffer): unknown {
  if (body.length === 0) return undefined;
  try {
    return JSON.parse(body.toString());
  } catch {
    throw new Refusal(400, 'BAD_REQUEST', 'the body is not JSON');
  }
}

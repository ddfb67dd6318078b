/*
 * Hooks into the start and the end of Fastify's request cycle to log requests and fake network
 * trouble. The traffic gives a log entry and perhaps a mishap on arrival, and both are kept until
 * the answer is about to leave. A cut before handling or a prescribed status ends the request
 * early; the other mishaps act on the finished answer.
 */
import type { OutgoingHttpHeaders } from 'node:http';
import { setTimeout as pause } from 'node:timers/promises';
import type { FastifyInstance, FastifyRequest } from 'fastify';
import { LATE_MS, type LoggedRequest, type Mishap, pathOf, type Traffic } from './traffic';

/** Enters every request in the log, and does to it what the traffic has in store. */
export function spoilAnswers(app: FastifyInstance, traffic: Traffic): void {
  const arrivals = new WeakMap<FastifyRequest, { entry: LoggedRequest; mishap: Mishap | undefined }>();

  app.addHook('onRequest', async (request, reply) => {
    const arrival = traffic.arrived(request.method, pathOf(request.url));
    arrivals.set(request, arrival);
    // The hijack keeps Fastify from going on to the handler or answering on the destroyed socket.
    if (arrival.mishap === 'cut-before') {
      request.raw.socket.destroy();
      return reply.hijack();
    }
    if (typeof arrival.mishap !== 'object') return;
    const { status, code } = arrival.mishap;
    return reply.code(status).send(code ? { code, message: code } : undefined);
  });

  app.addHook('onSend', async (request, reply, payload) => {
    const { entry, mishap } = arrivals.get(request)!;
    if (mishap === 'late') await pause(LATE_MS, undefined, { ref: false });
    if (mishap === 'cut-after') {
      request.raw.socket.destroy();
      return payload;
    }
    // Comes after both cuts, so a request whose connection was cut keeps status 0 in the log.
    entry.status = reply.statusCode;
    if (mishap !== 'half') return payload;
    const whole = Buffer.from(payload as string);
    const headers = reply.getHeaders() as OutgoingHttpHeaders;
    // Announces the full length but sends half, rounded up: of 5 bytes 3 leave, and the client
    // sees the body break off.
    reply.raw.writeHead(reply.statusCode, { ...headers, 'content-length': whole.length });
    reply.raw.write(whole.subarray(0, Math.ceil(whole.length / 2)), () => request.raw.socket.destroy());
    // Nothing more leaves.
    return new Promise<never>(() => undefined);
  });
}

/**
 * The service as a program. What it has to say, the SMS codes above all, goes to its terminal; with
 * CVL_SERVER_SHARED to everyone who reads "/console" instead, and it ends soon after the last of them has left.
 */
import type { ServerResponse } from 'node:http';
import { homedir } from 'node:os';
import { join } from 'node:path';
import { z } from 'zod';
import { type Service, startService } from './service';
import { whyNotStarted } from './why-not-started';

const UNUSED_MS = 5_000;
/** Tells `scripts/service.mjs` that another one may be serving there. */
const PORT_TAKEN = 2;
const GIVEN_CARD = z.object({ phone: z.string(), serial: z.string(), signKey: z.hex(), encKey: z.hex() });

const port = Number(process.env.CVL_SERVER_PORT || 8443);
const folder = dataFolder();
const shared = process.env.CVL_SERVER_SHARED === '1';
const greeting = `[service] http://127.0.0.1:${port}, its SMS codes appear here\n`;
const readers = new Set<ServerResponse>();
let unused: NodeJS.Timeout | undefined;

function say(line: string): void {
  if (!shared) console.log(line);
  for (const reader of readers) reader.write(`${line}\n`);
}

function countReaders(): void {
  clearTimeout(unused);
  if (shared && readers.size === 0) unused = setTimeout(() => process.exit(), UNUSED_MS);
}

/** Each port has data of its own, since two services can't write the same. */
function dataFolder(): string {
  if (process.env.CVL_SERVER_FOLDER) return process.env.CVL_SERVER_FOLDER;
  const data = process.env.LOCALAPPDATA ?? join(homedir(), '.local', 'share');
  return join(data, 'corvel', 'server', String(port));
}

// Whoever started it reads this, for as long as they are there.
process.stderr.on('error', () => undefined);
process.on('uncaughtException', (error: NodeJS.ErrnoException) => {
  const instance = process.env.CVL_INSTANCE;
  console.error(`[service] ${whyNotStarted(error, { port, folder, platform: process.platform, instance })}`);
  // Those who listen already start it anew.
  for (const reader of readers)
    reader.write(`[service] ended by an error, and starts again: ${error.stack}\n`);
  // What was written leaves only after this turn.
  setImmediate(() => process.exit(error.code === 'EADDRINUSE' ? PORT_TAKEN : 1));
});

const starting: Promise<Service> = startService({
  folder,
  port,
  deliverSms: ({ phone, code }) => say(`[sms] code for ${phone}: ${code}`),
  report: say,
  unattended: true,
  prepare: (app) => {
    app.get('/console', async (_request, reply) => {
      reply.hijack();
      await starting;
      if (reply.raw.destroyed) return;
      reply.raw.writeHead(200, { 'content-type': 'text/plain; charset=utf-8', 'x-service': 'corvel' });
      reply.raw.write(greeting);
      readers.add(reply.raw);
      countReaders();
      reply.raw.on('close', () => {
        readers.delete(reply.raw);
        countReaders();
      });
    });
    // For `npm run card -- put-into-service`.
    app.post('/console/give-card', async (request, reply) => {
      const service = await starting;
      const { phone, ...card } = GIVEN_CARD.parse(JSON.parse(String(request.body)));
      const account = service.world.accounts.byPhone(phone);
      if (account) service.world.cards.register({ ...card, userId: account.userId });
      await service.world.store.flushed();
      reply.code(account ? 200 : 404).send({});
    });
  },
});
await starting;
// Not while it starts, which takes a slow computer longer than that.
countReaders();
if (!shared) console.log(greeting.trimEnd());

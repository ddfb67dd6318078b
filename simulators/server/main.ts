/**
 * The service as a program. What it has to say, the SMS codes above all, goes to its terminal; with
 * CVL_SERVER_SHARED to everyone who reads "/console" instead, and it ends soon after the last of them has left.
 */
import type { ServerResponse } from 'node:http';
import { homedir } from 'node:os';
import { join } from 'node:path';
import { startService } from './service';

const UNUSED_MS = 5_000;

const port = Number(process.env.CVL_SERVER_PORT || 8443);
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

countReaders();
await startService({
  folder: dataFolder(),
  port,
  deliverSms: ({ phone, code }) => say(`[sms] code for ${phone}: ${code}`),
  report: say,
  unattended: true,
  prepare: (app) => {
    app.get('/console', (_request, reply) => {
      reply.hijack();
      reply.raw.writeHead(200, { 'content-type': 'text/plain; charset=utf-8', 'x-service': 'corvel' });
      reply.raw.write(greeting);
      readers.add(reply.raw);
      countReaders();
      reply.raw.on('close', () => {
        readers.delete(reply.raw);
        countReaders();
      });
    });
  },
});
if (!shared) console.log(greeting.trimEnd());

/**
 * Two whole clients on one service, whose owners know each other:
 *
 *   const { li, wu, conversationId, stop } = await startContacts();
 *   await ask(li, 'conversation.sendText', { conversationId, text: '你好' });
 *   await timelineOf(wu, conversationId, 1);      // waits until the newest message is number 1
 *
 * `startStrangers` stops before the contact request. Both are in service, with their drives open.
 */
import { expect, vi } from 'vitest';
import type { TimelineItem } from '#shared/conversation';
import { ask, startInService } from '../client/in-service';
import { startServer } from '../client/server';
import type { Client } from '../client/start-client';

export const LI_PHONE = '13800000001';
export const WU_PHONE = '13800000002';

const WAIT = { timeout: 30_000, interval: 50 };

export interface Strangers {
  li: Client;
  wu: Client;
  stop(): Promise<void>;
}

export async function conversationsAreReady(client: Client): Promise<void> {
  await vi.waitFor(
    async () => expect(await ask(client, 'conversation.status')).toMatchObject({ kind: 'ready' }),
    WAIT,
  );
}

export async function startStrangers(): Promise<Strangers> {
  const server = await startServer();
  const starts = await Promise.allSettled(
    [LI_PHONE, WU_PHONE].map((phone) => startInService({ server, phone })),
  );
  const clients = starts.flatMap((start) => (start.status === 'fulfilled' ? [start.value] : []));
  const stop = async () => {
    await Promise.all(clients.map((client) => client.kill()));
    await server.stop();
  };
  try {
    for (const start of starts) if (start.status === 'rejected') throw start.reason;
    await Promise.all(clients.map(conversationsAreReady));
  } catch (error) {
    await stop();
    throw error;
  }
  return { li: clients[0]!, wu: clients[1]!, stop };
}

/** One asks, the other accepts, and both know of it. Gives the id of their conversation. */
export async function makeContacts(asking: Client, asked: Client, askedPhone = WU_PHONE): Promise<string> {
  const found = await ask(asking, 'conversation.search', { by: 'phone', query: askedPhone });
  if (found.state !== 'done') throw new Error(`nobody was found: ${JSON.stringify(found)}`);
  await ask(asking, 'conversation.sendRequest', { userId: found.candidate.userId });
  const firstOf = (client: Client, list: 'incoming' | 'contacts') =>
    vi.waitUntil(async () => {
      const read = await ask(client, 'conversation.contacts');
      return read.ok && read.book[list][0];
    }, WAIT);
  const { requestId } = await firstOf(asked, 'incoming');
  await ask(asked, 'conversation.respond', { requestId, action: 'accept' });
  return (await firstOf(asking, 'contacts')).conversationId!;
}

export async function startContacts(): Promise<Strangers & { conversationId: string }> {
  const strangers = await startStrangers();
  try {
    return { ...strangers, conversationId: await makeContacts(strangers.li, strangers.wu) };
  } catch (error) {
    await strangers.stop();
    throw error;
  }
}

/** The newest page, once it reaches that number. */
export function timelineOf(
  client: Client,
  conversationId: string,
  lastSeq: number,
): Promise<readonly TimelineItem[]> {
  return vi.waitUntil(async () => {
    const page = await ask(client, 'conversation.timeline', { conversationId });
    return page.ok && (page.items.at(-1)?.seq ?? 0) >= lastSeq && page.items;
  }, WAIT);
}

/*
 * Measures how the cost of a conversation depends on its length: the time to read the newest page,
 * and the bytes sealed when messages arrive. One person owns three conversations of different
 * lengths, which `withHistory` writes straight into the store instead of sending each message. The
 * console is silenced during the work, and the saved `log` prints the results.
 */
import { randomUUID } from 'node:crypto';
import type { LocalMessage } from '../../src/main/conversation/local-message';
import { RemarkStore } from '../../src/main/conversation/remark-store';
import { type Server, startServer } from '../client/server';
import { forge, numbered } from '../conversation/forge';
import { introduce, type Person, startPerson } from '../conversation/people';

const ROUNDS = 30;
/**
 * Reads in one timing, so that a sample is long enough to compare.
 */
const READS = 200;

/** What a long conversation costs. */
export default async function bench(): Promise<void> {
  const { log, info } = console;
  console.log = console.info = () => undefined;
  const server = await startServer();
  const people = await Promise.all([0, 1, 2, 3].map(() => startPerson(server)));
  try {
    const [li, ...others] = people as [Person, Person, Person, Person];
    // Made one after another, since each of them restarts the same owner.
    const [short, long, busy] = [
      await withHistory(server, li, others[0], 1000),
      await withHistory(server, li, others[1], 100_000),
      await withHistory(server, li, others[2], 10_000),
    ];

    // In turns, and the best of each: other programs disturb single rounds by more than the limit.
    const best = [Number.POSITIVE_INFINITY, Number.POSITIVE_INFINITY];
    for (let round = 0; round < ROUNDS; round++) {
      for (const [at, id] of [short, long].entries())
        best[at] = Math.min(best[at]!, await timeOfNewest(li, id));
    }
    log(`newest 50 of 100,000 against 1,000: ${(best[1]! / best[0]!).toFixed(2)} (1.5)`);

    const { written } = li.run.levers;
    // Emptied in place, since the run holds this same array; what it lists afterwards comes from
    // the arrivals alone.
    written.length = 0;
    await forge(server, others[2], busy, numbered(100));
    // As the push channel and the page would.
    await Promise.all([li.sync(), li.sync(), li.page(busy), li.sync().then(() => li.page(busy))]);
    // The last of the numbered texts is '100', so seeing it shows that the batch has come in
    // before the bytes are added up.
    if ((await li.entry(busy))?.lastText !== '100') throw new Error('the messages have not arrived');
    const sealed = written.reduce((sum, bytes) => sum + bytes, 0);
    // The last write stands for the size of the file: a ratio of 3 means that all writes together
    // come to three times that.
    log(
      `100 arriving among 10,000, bytes sealed against the file: ${(sealed / written.at(-1)!).toFixed(2)} (3)`,
    );
  } finally {
    // The people stop before the server they are connected to, also when a measurement has thrown.
    await Promise.all(people.map((person) => person.stop()));
    await server.stop();
    Object.assign(console, { log, info });
  }
}

/** A conversation whose messages the owner has stored and confirmed. */
async function withHistory(server: Server, owner: Person, other: Person, count: number): Promise<string> {
  const { conversations } = server.world;
  const conversationId = introduce(server, owner, other);
  const createdAt = new Date().toISOString();
  // Numbers run from 1, so the last `seq` equals `count`, the value given to the server as
  // `lastSeq` below.
  const records = Array.from(
    { length: count },
    (_, at): LocalMessage => ({
      ...{ seq: at + 1, messageId: randomUUID(), fromMe: false, senderUserId: other.userId, createdAt },
      ...{ clientMessageId: randomUUID(), kind: 'text', text: `第 ${at} 条：明天下午三点见。`, file: null },
    }),
  );
  // The store is filled and closed within the restart, before the callback ends. The server is
  // then told that the owner has everything up to `count`; with a lower number the two sides would
  // disagree about what is still to be delivered.
  await owner.restart(async () => {
    const area = await RemarkStore.open(owner.areaDir(), owner.keyrings.create(), 'bench');
    await area.messages().put(owner.userId, conversationId, records);
    await area.close();
    const conversation = conversations.get(conversationId, owner.userId);
    conversations.save({ ...conversation, lastSeq: count, delivered: { [owner.userId]: count } });
  });
  return conversationId;
}

async function timeOfNewest(person: Person, conversationId: string): Promise<number> {
  // This read is not timed: it checks that the page is full and keeps the cost of a first access
  // out of the figure.
  if ((await person.page(conversationId)).items.length !== 50) throw new Error('the page is not full');
  const begun = performance.now();
  for (let read = 0; read < READS; read++) await person.page(conversationId);
  return performance.now() - begun;
}

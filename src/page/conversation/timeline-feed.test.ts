/*
 * Checks how a TimelineFeed joins pages, drops late answers and follows sends. The bridge's
 * answers look at the variables below each time they are asked, so a test changes those and calls
 * the feed again. Each test starts with the newest page of a hundred messages already read, which
 * is 51 to 100.
 */
import { beforeEach, expect, it } from 'vitest';
import type { PendingSend, TimelineItem, TimelinePage } from '#shared/conversation';
import { BridgeStandIn } from '../runtime/bridge-stand-in';
import { messageOf, messagesUpTo, pageOf } from './sample-conversations';
import { TimelineFeed } from './timeline-feed';

let messages: TimelineItem[];
let pending: PendingSend[];
let online: boolean;
let bridge: BridgeStandIn;
let feed: TimelineFeed;

beforeEach(async () => {
  [messages, pending, online] = [messagesUpTo(100), [], true];
  bridge = new BridgeStandIn({
    'conversation.pending': () => pending,
    'conversation.timeline': ({ beforeSeq }) =>
      online || !beforeSeq ? pageOf(messages, beforeSeq, pending) : { ...pageOf([]), complete: false },
  }).install();
  feed = new TimelineFeed('c');
  await feed.reload();
});

// At 150 the newest page is 101 to 150 and joins on to 100. At 151 it begins at 102, so a second
// read has to bring 101. At 260 the pages begin at 211, 161, 111 and 61, which makes four reads.
it.each([
  [101, 1],
  [150, 1],
  [151, 2],
  [260, 4],
])('has no gap when the conversation has grown to %i, after %i reads', async (count, reads) => {
  await feed.loadOlder();
  const [before, asked] = [feed.state.items, bridge.requests.length];
  messages = messagesUpTo(count);
  await feed.reload();
  expect(feed.state).toMatchObject({ items: messages, hasMore: false, complete: true });
  // Compares identity, not content: rows are remembered by item object, so an unchanged message
  // must stay the same object.
  expect(before.every((item, at) => item === feed.state.items[at])).toBe(true);
  expect(bridge.requests.length - asked).toBe(reads);
});

it('says so while a gap or an older page cannot be read, and closes the gap later', async () => {
  // Offline, only reads with beforeSeq come back empty. The newest page, 121 to 170, still arrives
  // and leaves 101 to 120 open.
  [messages, online] = [messagesUpTo(170), false];
  await feed.reload();
  await feed.loadOlder();
  expect(feed.state).toMatchObject({ complete: false, hasMore: true, older: 'failed' });
  online = true;
  await feed.reload();
  expect(feed.state).toMatchObject({ items: messages.slice(50), complete: true, hasMore: true });
});

it('shows a message as delivered that has left the newest page before it was', async () => {
  messages.push(messageOf(101, { fromMe: true }));
  await feed.reload();
  // Message 101 now lies just outside the newest page of 102 to 151 and isn't read again, so its
  // delivery has to follow from that of 151.
  messages = [...messagesUpTo(150), messageOf(151, { fromMe: true, delivered: true })];
  await feed.reload();
  expect(feed.state.items.find(({ seq }) => seq === 101)?.delivered).toBe(true);
});

it('drops a read that a later one has overtaken', async () => {
  let answer: (page: TimelinePage) => void = () => undefined;
  bridge.answer({
    'conversation.timeline': () =>
      new Promise((resolve) => {
        answer = resolve;
      }),
  });
  const slow = feed.reload();
  // The reload in beforeEach was the first request. A second one means that the slow read holds
  // the old answer, and only then may the answer be replaced.
  await expect.poll(() => bridge.requests.length).toBe(2);
  bridge.answer({ 'conversation.timeline': () => pageOf(messages) });
  await feed.reload();
  answer(pageOf(messages, undefined, [{ clientMessageId: 'old', text: 'a', state: 'sending' }]));
  expect([await slow, feed.state.pending]).toEqual([false, []]);
});

it("keeps a file's row until its message takes the place", async () => {
  pending = [{ clientMessageId: 'f', text: 'a.pdf', state: 'sending' }];
  await feed.pollPending();
  const rows: number[] = [];
  feed.subscribe(() => rows.push(feed.state.items.length + feed.state.pending.length));
  [messages, pending] = [messagesUpTo(101), []];
  await feed.pollPending();
  // One change with 51 rows: 50 messages and the file before, 51 messages and no send after.
  // Dropping the send ahead of the reload would add a 50.
  expect([rows, feed.state.pending]).toEqual([[51], []]);
});

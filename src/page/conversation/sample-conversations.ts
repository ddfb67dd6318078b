/** For tests and the gallery: what the main process would answer about some invented people. */

import type { Contact, PendingSend, TimelineItem, TimelinePage } from '#shared/conversation';
import type { MyProfileRead } from '#shared/profile';
import { bookOf, contactOf, entryOf, openDrive } from '../overview/sample-answers';
import type { Answers } from '../runtime/bridge-stand-in';

const PAGE_SIZE = 50;

/**
 * Reckoned at the moment of the call. The constants below call it while the module loads, so their
 * times stay fixed and grow older as the page stays open.
 */
const minutesAgo = (minutes: number) => new Date(Date.now() - minutes * 60_000).toISOString();

/**
 * The order of the spreads matters: `fields` comes last, so whatever is passed wins, even null.
 * `messageOf(1, { text: null })` is thus a message of kind 'text' without text. A file turns the
 * kind to 'file' and drops the default text, and `delivered` is null for the other side's messages
 * but false for the user's own.
 */
export function messageOf(seq: number, fields: Partial<TimelineItem> = {}): TimelineItem {
  const { fromMe = false, file = null } = fields;
  return {
    ...{ seq, messageId: `m-${seq}`, fromMe, createdAt: '2026-03-02T02:00:00.000Z', file },
    ...(file ? { kind: 'file', text: null } : { kind: 'text', text: `消息 ${seq}` }),
    delivered: fromMe ? false : null,
    ...fields,
  };
}

/**
 * Positions count from zero and `seq` from one, which is the numbering `pageOf` relies on.
 */
export const messagesUpTo = (count: number) => Array.from({ length: count }, (_, at) => messageOf(at + 1));

/** Of a conversation that has these messages, from the first. */
export function pageOf(
  messages: readonly TimelineItem[],
  beforeSeq = messages.length + 1,
  pending: readonly PendingSend[] = [],
): TimelinePage & { ok: true } {
  // `beforeSeq` is exclusive, and message n sits at index n - 1. Of 120 messages the first page
  // starts at 121 - 1 - 50 = 70 and holds 71 to 120; asking before 71 gives 21 to 70, and before
  // 21 gives 1 to 20 with `hasMore` false. Without the floor of 0 a negative start would make
  // `slice` count from the end.
  const from = Math.max(0, beforeSeq - 1 - PAGE_SIZE);
  return { ok: true, items: messages.slice(from, beforeSeq - 1), hasMore: from > 0, complete: true, pending };
}

/**
 * The id doubles as the conversation id. `fields` is spread last, so requests can set another
 * state and clear the conversation.
 */
const person = (id: string, handle: string, displayName: string, fields: Partial<Contact> = {}) =>
  contactOf(id, {
    ...{ handle, displayName, state: 'active', conversationId: id },
    ...{
      requestId: `request-${id}`,
      requestedAt: minutesAgo(3000),
      establishedAt: '2026-01-08T04:00:00.000Z',
    },
    ...fields,
  });

/**
 * The contacts differ in how they are named: one has a remark, and one has its own handle as the
 * displayed name. Incoming and outgoing requests have no conversation yet.
 */
export const SAMPLE_BOOK = bookOf({
  contacts: [
    person('shen', '2048816305', '沈知远', { remark: '沈总' }),
    person('lin', '3170492258', '林晚晴'),
    person('zhou', '5529034471', '5529034471'),
    person('gu', '7781203964', 'Gu Qinghe'),
  ],
  incoming: [person('xu', '6602147730', '许望舒', { state: 'incoming', conversationId: null })],
  outgoing: [
    person('lu', '9035571286', '陆行舟', { state: 'outgoing', conversationId: null }),
    person('su', '4418862097', '苏见微', { state: 'outgoing', conversationId: null, requestUnknown: true }),
  ],
  ended: [person('he', '1290457763', '何一川', { state: 'ended' })],
});

/**
 * `seq` comes from the position, so entries must stay in order of time, oldest first. The last one
 * leaves `delivered` out and so stays undelivered.
 */
export const SAMPLE_MESSAGES: readonly TimelineItem[] = [
  {
    text: '方案我看过了，整体没有问题。第三部分的预算想再核对一下，方便把明细发我吗？',
    createdAt: minutesAgo(1500),
  },
  { text: '好的，稍等。', fromMe: true, delivered: true, createdAt: minutesAgo(1490) },
  {
    file: { name: '预算明细.xlsx', ext: 'xlsx', size: 48_300 },
    fromMe: true,
    delivered: true,
    createdAt: minutesAgo(1485),
  },
  { file: { name: '项目方案（修订版）.pdf', ext: 'pdf', size: 2_460_000 }, createdAt: minutesAgo(20) },
  { text: '收到 👍 下午三点见。', fromMe: true, createdAt: minutesAgo(12) },
].map((fields, at) => messageOf(at + 1, fields));

export const SAMPLE_PROFILE: MyProfileRead & { ok: true } = {
  ok: true,
  profile: {
    displayName: '李明',
    company: '远山科技',
    department: null,
    title: null,
    avatar: null,
    rev: 1,
    updatedAt: null,
  },
  ...{ onboarding: 'completed', refreshFailed: false, saveUnknown: false },
};

/**
 * Names and state are taken from the book, so the list and the contacts agree. The id must be
 * among the contacts or the ended ones; any other leaves nothing to destructure and throws while
 * the module loads.
 */
const listed = (id: string, minutes: number, lastText: string, unread = 0, lastFromMe = false) => {
  const { contacts, ended } = SAMPLE_BOOK.book;
  const { displayName, remark, state } = [...contacts, ...ended].find(({ userId }) => userId === id)!;
  return entryOf(id, {
    displayName,
    remark,
    relationState: state,
    lastSeq: 1,
    lastText,
    lastFromMe,
    unread,
    lastMessageAt: minutesAgo(minutes),
  });
};

/**
 * The first entry repeats the text and age of the last sample message. The last is 900,000 minutes
 * old, which is 625 days and therefore always falls in an earlier year.
 */
const SAMPLE_LIST = [
  listed('shen', 12, '收到 👍 下午三点见。', 0, true),
  listed('lin', 45, '合同第四条我改好了，你再看一下有没有遗漏的地方', 3),
  listed('zhou', 4000, '会议纪要已经整理好了', 120),
  listed('he', 900_000, '谢谢'),
];

/**
 * The timeline answer ignores its request, so each conversation shows the same five messages on a
 * single page. A peer's name is sought among the contacts only and is empty for anyone else.
 */
export const SAMPLE_CONVERSATIONS: Answers = {
  'space.status': () => openDrive(12),
  'vault.status': () => ({ kind: 'ready', empty: false }),
  'conversation.status': () => ({ kind: 'ready', revision: 0 }),
  'conversation.contacts': () => SAMPLE_BOOK,
  'conversation.list': () => ({ ok: true, conversations: SAMPLE_LIST }),
  'conversation.timeline': () => pageOf(SAMPLE_MESSAGES),
  'conversation.pending': () => [],
  'conversation.pendingSummary': () => [],
  'conversation.markRead': () => true,
  'conversation.releasePicked': () => undefined,
  'conversation.myProfile': () => SAMPLE_PROFILE,
  'conversation.peerProfile': ({ relationshipId: userId }) => ({
    ok: true,
    refreshFailed: false,
    profile: {
      ...{ userId, company: '临江设计院', department: '建筑一所', title: '总工程师', avatar: null, rev: 1 },
      displayName: SAMPLE_BOOK.book.contacts.find((contact) => contact.userId === userId)?.displayName ?? '',
    },
  }),
  'conversation.search': () => ({
    state: 'done',
    candidate: { userId: 'tang', handle: '8024466135', displayName: '唐以宁', existing: null },
  }),
  'conversation.pickFileForSend': () => ({
    ...{ state: 'picked', token: 'picked-1', source: 'local' },
    ...{ fileName: '2026 年度审计报告（终稿）.pdf', extension: 'pdf', size: 8_400_000 },
  }),
};

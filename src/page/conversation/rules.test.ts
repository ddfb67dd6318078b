/*
 * Checks the rules behind the conversation page without rendering it: names and search, times, the
 * order of the list, what the contacts gate offers, and the rows built for contact info and the
 * timeline. Inputs come from the sample helpers or stand inline, and the clock is handed in as
 * `NOW` where a rule needs it, so results do not depend on the day of the run.
 */
import { lookup } from '@corvel/i18n';
import { expect, it } from 'vitest';
import type { ConversationStatus } from '#shared/conversation';
import type { PeerProfileRead } from '#shared/profile';
import { bookOf, contactOf, entryOf } from '../overview/sample-answers';
import { buildContactInfoSections } from './contact-info';
import { buildConversationIndex, buildConversationRows } from './conversation-index';
import { contactsGateView, needsConversationPin } from './gate-view';
import { contactDisplayName, contactSecondaryLine, filterContacts } from './names';
import type { OpenSend } from './outbox';
import { messageOf } from './sample-conversations';
import { messageRowsFor, pendingRow } from './timeline-rows';
import { formatListTime, formatMessageTime } from './times';

const HANDLE = '1234567890';
/**
 * Local time, with months counted from zero: 10 March 2026, 00:30. So soon after midnight, 23:59
 * is only 31 minutes back and must still read as yesterday.
 */
const NOW = new Date(2026, 2, 10, 0, 30);
const nothing = () => undefined;

// A remark wins over the name. The handle, grouped 3-3-4, stands in where the name is the handle
// itself, and is then not repeated in the second line.
it.each([
  [null, HANDLE, '123 456 7890', ''],
  [null, 'Lin', 'Lin', '123 456 7890'],
  ['Boss', 'Lin', 'Boss', 'Lin · 123 456 7890'],
  ['Boss', HANDLE, 'Boss', '123 456 7890'],
])('names somebody with remark %s and name %s', (remark, displayName, name, second) => {
  const contact = { remark, displayName, handle: HANDLE };
  expect([contactDisplayName(contact), contactSecondaryLine(contact)]).toEqual([name, second]);
});

// Separators do not count against the handle, so '123-456' matches as 123456. A lone '-' must find
// nothing, although stripping it leaves an empty string that any handle contains.
it.each([
  ['123 4567', true],
  ['123-456', true],
  [' LIN ', true],
  ['boss', true],
  ['-', false],
  ['wu', false],
])('searching for "%s" finds the contact: %s', (query, found) => {
  expect(filterContacts([{ remark: 'Boss', displayName: 'lin', handle: HANDLE }], query).length > 0).toBe(
    found,
  );
});

// Columns are the moment, its text in the timeline and its text in the list. The day decides, not
// the distance in hours, and the year appears only when it differs from that of `NOW`.
it.each([
  [new Date(2026, 2, 10, 0, 5), '00:05', '00:05'],
  [new Date(2026, 2, 9, 23, 59), '昨天 23:59', '03-09'],
  [new Date(2026, 2, 11, 8, 0), '03-11 08:00', '03-11'],
  [new Date(2025, 0, 2, 9, 7), '2025-01-02 09:07', '2025-01-02'],
  [new Date(Number.NaN), '', ''],
])('writes the time %s', (at, inTimeline, inList) => {
  // `toJSON` gives null for an invalid Date; 'soon' then stands for text that is no date, and both
  // formats must answer with an empty string.
  const iso = at.toJSON() ?? 'soon';
  expect([formatMessageTime(iso, NOW), formatListTime(iso, NOW)]).toEqual([inTimeline, inList]);
});

it('lists the latest conversation first, and one without messages only while it is open', () => {
  const contacts = ['old', 'silent'].map((id) =>
    contactOf(id, { conversationId: id, handle: HANDLE, state: 'active' }),
  );
  // 'old' is in both the list and the book, 'new' only in the list and 'silent' only in the book,
  // so the index has to join the two by id.
  const index = buildConversationIndex(
    [
      entryOf('old', { lastMessageAt: '2026-01-01T00:00:00Z', lastText: 'a', lastFromMe: true }),
      entryOf('new', { lastMessageAt: '2026-02-01T00:00:00Z', displayName: 'Lin', unread: 2 }),
    ],
    bookOf({ contacts }).book,
  );
  expect(buildConversationRows(index, 'silent', '', NOW)).toMatchObject([
    { id: 'silent' },
    { id: 'new', unreadCount: 2, summary: '' },
    { id: 'old', name: '123 456 7890', summary: '我：a', unread: false },
  ]);
  // With 'old' open, 'silent' has neither messages nor the selection to keep it listed.
  expect(buildConversationRows(index, 'old', '', NOW)).toHaveLength(2);
  expect(buildConversationRows(index, null, ' LI', NOW)).toMatchObject([{ id: 'new' }]);
});

it.each<[ConversationStatus, string | undefined, boolean]>([
  [{ kind: 'unavailable' }, undefined, false],
  [{ kind: 'card', card: { kind: 'no-card' } }, 'recheck-connection', false],
  [{ kind: 'card', card: { kind: 'unknown' } }, 'recheck-card', true],
  [{ kind: 'card', card: { kind: 'pin-locked' } }, undefined, true],
  [{ kind: 'card', card: { kind: 'not-open' } }, undefined, false],
  [{ kind: 'pin-required', afterSleep: true }, 'verify-pin', true],
  [{ kind: 'read-failed' }, 'recheck-contacts', false],
])('at %j offers %s; a PIN dialog stays: %s', (status, action, pin) => {
  // A view of another kind puts false in the first place, not undefined, so the rows expecting
  // undefined also prove that a status view was chosen.
  const view = contactsGateView(status);
  expect([view.kind === 'status' && view.status.action, needsConversationPin(status)]).toEqual([action, pin]);
});

const NAME_ONLY: PeerProfileRead = {
  ok: true,
  refreshFailed: false,
  profile: {
    userId: 'u',
    displayName: 'Lin',
    company: null,
    department: null,
    title: null,
    avatar: null,
    rev: 1,
  },
};

// Brackets mark a muted row. An ended contact gets no name or card row even when a profile was
// read.
it.each<['active' | 'ended', PeerProfileRead | null, string]>([
  ['active', null, '(card) account state (remark)'],
  ['active', NAME_ONLY, 'name (card) account state (remark)'],
  ['active', { ok: false, reason: 'not-active' }, 'account state (remark)'],
  ['ended', NAME_ONLY, 'account (state) (remark)'],
])('tells of a contact that is %s, with the profile %j', (state, read, rows) => {
  const [section] = buildContactInfoSections(contactOf('u', { state, handle: HANDLE }), read);
  expect(section?.rows.map(({ key, muted }) => (muted ? `(${key})` : key)).join(' ')).toBe(rows);
});

// Progress is rounded down, so 2 of 3 gives 66%, and a total of 0 must give 0% instead of NaN. The
// extension is what follows the last dot: 'gz' for 'a.tar.gz'.
it.each<[Partial<OpenSend>, object]>([
  [
    { progress: { phase: 'preparing', done: 0, total: 0 } },
    { status: '正在准备文件 · 0%', file: { ext: 'gz', size: 0 } },
  ],
  [
    { progress: { phase: 'uploading', done: 2, total: 3 } },
    { status: '正在发送文件 · 66%', file: { size: null } },
  ],
  [{ state: 'unknown' }, { statusWarning: true, action: { label: lookup('conv.status.check'), busy: true } }],
  [{ state: 'paused' }, { statusWarning: false, action: { label: lookup('conv.status.open-tasks') } }],
  [{ state: 'attention' }, { statusWarning: true, status: lookup('conv.status.task-attention') }],
])('makes a row of the open send %j', (fields, row) => {
  const send: OpenSend = { clientMessageId: 'c', text: 'a.tar.gz', state: 'sending', ...fields };
  expect(
    pendingRow(send, { onCheck: nothing, onOpenTasks: nothing, checking: new Set(['c']) }),
  ).toMatchObject(row);
});

it('makes a row anew only for a message that has changed, or whose file is being saved', () => {
  const rowsOf = messageRowsFor(
    { name: 'Lin' },
    { onOpenFile: nothing, onSave: nothing, onSaveToSpace: nothing },
    NOW,
  );
  const items = [
    messageOf(1, { text: null }),
    messageOf(2, { file: { name: 'a.pdf', ext: 'pdf', size: 1 } }),
  ];
  const [first, second] = [rowsOf(items, new Set()), rowsOf(items, new Set([2]))];
  // `toBe` compares identity: the untouched message must keep the very same row object between
  // calls.
  expect(second[0]).toBe(first[0]);
  expect(second).toMatchObject([
    { muted: true },
    {
      tools: [
        { key: 'save', busy: true },
        { key: 'space', busy: true },
      ],
    },
  ]);
  // Once the save is over the earlier object has to come back, so the busy row may not displace
  // the idle one.
  expect(rowsOf(items, new Set())[1]).toBe(first[1]);
});

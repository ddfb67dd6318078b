/*
 * Checks `buildNotices` and `noticeAge` on plain data. The helpers fill complete records from the
 * few fields a test cares about, and `nothing` is a set of sources that gives no notice, so
 * whatever appears comes from what the test added. Expected texts go through the same `lookup` as
 * the code, which leaves the wording free to change.
 */
import { lookup } from '@corvel/i18n';
import { describe, expect, it } from 'vitest';
import type { Contact, ConversationEntry } from '#shared/conversation';
import type { TaskStatus, TaskView } from '#shared/tasks';
import { INITIAL_UPDATE_STATE, type UpdateState } from '#shared/update';
import { buildNotices, type ConversationData, type NoticeSources, noticeAge } from './notices';

/**
 * Gives no notice as it stands: `requestId` is null and `requestUnknown` false, so a test must set
 * one of them.
 */
function contact(change: Partial<Contact>): Contact {
  return {
    relationshipId: 'r',
    userId: 'u',
    handle: null,
    displayName: null,
    remark: null,
    state: 'active',
    requestId: null,
    requestedAt: null,
    conversationId: null,
    establishedAt: null,
    endedAt: null,
    endedByMe: false,
    requestUnknown: false,
    ...change,
  };
}

/**
 * Unlike a bare contact, a bare entry does give a notice, since `unread` is 1.
 */
function entry(change: Partial<ConversationEntry>): ConversationEntry {
  return {
    conversationId: 'c',
    relationshipId: null,
    counterpartUserId: 'u',
    lastSeq: 1,
    lastMessageAt: null,
    lastText: null,
    lastFromMe: null,
    unread: 1,
    displayName: null,
    remark: null,
    relationState: 'active',
    ...change,
  };
}

function conversations(change: {
  list?: ConversationEntry[];
  pending?: ConversationData['pending'];
  contacts?: Contact[];
  incoming?: Contact[];
  outgoing?: Contact[];
}): ConversationData {
  const { list = [], pending = [], contacts = [], incoming = [], outgoing = [] } = change;
  return {
    list,
    pending,
    book: { contacts, incoming, outgoing, ended: [], refreshFailed: false, remarks: 'ok' },
  };
}

/**
 * Only the two fields that go into the fingerprint are filled in, hence the cast.
 */
const job = (id: string, status: TaskStatus) => ({ id, status }) as TaskView;
const jobs = (...tasks: TaskView[]) => ({ kind: 'ready', version: 1, tasks, partial: false }) as const;
/**
 * Needs the version as well as the phase, because `updateNotices` gives nothing without
 * `latestVersion`.
 */
const offer: UpdateState = { ...INITIAL_UPDATE_STATE, phase: 'available', latestVersion: '2.0.0' };

const nothing: NoticeSources = {
  conv: null,
  card: 'READY',
  update: INITIAL_UPDATE_STATE,
  tasks: { kind: 'restricted', version: 0 },
};
const idsOf = (sources: Partial<NoticeSources>) =>
  buildNotices({ ...nothing, ...sources }).map(({ id }) => id);

describe('buildNotices', () => {
  it('puts the newest first, what has no time last, the card and the update before everything', () => {
    const conv = conversations({
      list: [
        entry({ conversationId: 'old', lastMessageAt: '2026-01-01T00:00:00Z' }),
        entry({ conversationId: 'new', lastMessageAt: '2026-01-03T00:00:00Z' }),
      ],
      incoming: [contact({ requestId: 'q', requestedAt: '2026-01-02T00:00:00Z' })],
      pending: [{ conversationId: 'new', unknown: 1, sending: 0 }],
    });
    const tasks = jobs(job('1', 'unknown'));
    // The dates run 3, 2, 1 January. The last two have no time, count as 0 and keep the order in
    // which they were built, conversations before tasks.
    const dated = ['message:new', 'request:q', 'message:old', 'send-unknown:new', 'tasks-attention'];
    expect(idsOf({ conv, tasks })).toEqual(dated);
    expect(idsOf({ conv, tasks, update: offer })).toEqual(['update', ...dated]);
    expect(idsOf({ conv, tasks, update: offer, card: 'PIN-REQUIRED' })).toEqual(['card', 'update', ...dated]);
  });

  it('leaves out what needs nobody', () => {
    // Each record fails one condition: nothing unread, no request id, an outgoing request whose
    // fate is known, and messages still being sent but none unknown.
    const conv = conversations({
      list: [entry({ unread: null }), entry({ unread: 0 })],
      incoming: [contact({ requestId: null })],
      outgoing: [contact({})],
      pending: [{ conversationId: 'c', unknown: 0, sending: 2 }],
    });
    expect(idsOf({ conv, card: 'CONNECTED-CHECKING', tasks: jobs(job('1', 'running')) })).toEqual([]);
    // The offer keeps its version here; the phase alone silences it.
    expect(idsOf({ card: 'NOT-CONNECTED', update: { ...offer, phase: 'idle' } })).toEqual([]);
  });

  it('names people as the user knows them, or speaks without a name', () => {
    // In 'a' the remark wins over the display name. In 'b' the remark is empty, so the display
    // name is used, grouped as a handle, and the relationship is found through the contact. 'gone'
    // has no entry in the list, so it gets the text without a name.
    const conv = conversations({
      list: [
        entry({ conversationId: 'a', remark: 'Lin', displayName: 'x' }),
        entry({ conversationId: 'b', remark: '', displayName: '2048163577' }),
      ],
      contacts: [contact({ relationshipId: 'r-b', conversationId: 'b' })],
      pending: [
        { conversationId: 'a', unknown: 1, sending: 0 },
        { conversationId: 'gone', unknown: 1, sending: 0 },
      ],
    });
    const notices = buildNotices({ ...nothing, conv });
    // No entry has a time, so the order is that of building: messages first, then unknown sends.
    expect(notices.map(({ name, text, relationshipId }) => [name, text, relationshipId])).toEqual([
      ['Lin', lookup('notice.v12.message'), null],
      ['204 816 3577', lookup('notice.v12.message'), 'r-b'],
      ['Lin', lookup('notice.v12.send-unknown'), null],
      [null, lookup('notice.v12.unknown-generic'), null],
    ]);
  });

  // Each row changes one source in a way that the user should hear about again.
  it.each<[string, Partial<NoticeSources>, Partial<NoticeSources>]>([
    [
      'another message',
      { conv: conversations({ list: [entry({ lastSeq: 1 })] }) },
      { conv: conversations({ list: [entry({ lastSeq: 2 })] }) },
    ],
    [
      'a job that needs something else',
      { tasks: jobs(job('1', 'unknown')) },
      { tasks: jobs(job('1', 'needs-action')) },
    ],
    ['another state of the card', { card: 'PIN-REQUIRED' }, { card: 'PIN-LOCKED' }],
    ['a finished download', { update: offer }, { update: { ...offer, phase: 'ready' } }],
  ])('is new again after %s', (_case, before, after) => {
    const [first, second] = [before, after].map((sources) => buildNotices({ ...nothing, ...sources })[0]!);
    // The same id says it is still the same item; the changed fingerprint no longer matches the
    // mark in the store's `seen`, so it counts as unseen.
    expect(second!.id).toBe(first!.id);
    expect(second!.fingerprint).not.toBe(first!.fingerprint);
  });
});

// Each row sits at an edge: 59 s is 0 whole minutes, a time 500 s ahead is raised to 0, 3599 s is
// 59 minutes, 86399 s is 23 hours, and 47 hours is 1 whole day.
it.each([
  [59, lookup('notice.v12.time.now')],
  [-500, lookup('notice.v12.time.now')],
  [59 * 60 + 59, lookup('notice.v12.time.minutes', { n: 59 })],
  [24 * 3600 - 1, lookup('notice.v12.time.hours', { n: 23 })],
  [47 * 3600, lookup('notice.v12.time.days', { n: 1 })],
])('%d seconds ago reads %s', (seconds, text) => {
  // A fixed moment passed as `now`, so the result doesn't depend on the clock.
  const now = Date.parse('2026-05-05T12:00:00Z');
  expect(noticeAge(new Date(now - seconds * 1000).toISOString(), now)).toBe(text);
});

// 'soon' parses to NaN, which `noticeTime` turns into 0, the same as a missing time.
it('has no age without a time that can be read', () => {
  expect([noticeAge(null), noticeAge('soon')]).toEqual(['', '']);
});

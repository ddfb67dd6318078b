/*
 * Builds full shared-data values from a few chosen fields and joins them into one set of bridge
 * answers. The contact, book and entry builders lay down quiet defaults and spread the caller's
 * fields last, so a case names just what differs. `CALM_DAY` maps call names to functions, so
 * spreading it and replacing one key changes one answer and keeps the others.
 */
import type { Contact, ContactBook, ConversationEntry } from '#shared/conversation';
import type { SpaceStatus } from '#shared/space';
import { GIB } from '#shared/storage-sizes';
import type { Answers } from '../runtime/bridge-stand-in';
import { snapshotOf } from '../tasks/sample-tasks';

// For tests and the gallery.

export const openDrive = (usedGiB: number, totalGiB = 100): SpaceStatus => ({
  kind: 'open',
  drive: 'M:',
  capacity: { usedBytes: usedGiB * GIB, totalBytes: totalGiB * GIB },
});

/**
 * One id serves as both user and relationship. The state is 'incoming' unless `fields` says
 * otherwise, so a contact meant for another list needs its own state.
 */
export const contactOf = (userId: string, fields: Partial<Contact> = {}): Contact => ({
  ...{ relationshipId: userId, userId, handle: null, displayName: null, remark: null, state: 'incoming' },
  ...{ requestId: null, requestedAt: null, conversationId: null, establishedAt: null, endedAt: null },
  ...{ endedByMe: false, requestUnknown: false },
  ...fields,
});

/**
 * The lists are independent: a contact passed in `incoming` isn't added to `contacts` as well.
 */
export const bookOf = (fields: Partial<ContactBook> = {}) => ({
  ok: true as const,
  book: {
    contacts: [],
    incoming: [],
    outgoing: [],
    ended: [],
    refreshFailed: false,
    remarks: 'ok' as const,
    ...fields,
  },
});

/**
 * The counterpart gets the conversation's id as user id, which keeps entries distinct without a
 * second argument.
 */
export const entryOf = (
  conversationId: string,
  fields: Partial<ConversationEntry> = {},
): ConversationEntry => ({
  ...{ conversationId, relationshipId: null, counterpartUserId: conversationId, relationState: 'active' },
  ...{
    lastSeq: 0,
    lastMessageAt: null,
    lastText: null,
    lastFromMe: null,
    unread: 0,
    displayName: null,
    remark: null,
  },
  ...fields,
});

/**
 * What is available follows from the other numbers: `quotaOf(1.2e9)` leaves 3.8e9 of 5e9. Nothing
 * stops it at zero, so using more than the total gives a negative amount.
 */
export const quotaOf = (usedBytes: number, reservedBytes = 0, totalBytes = 5e9) => ({
  kind: 'ready' as const,
  quota: {
    usedBytes,
    reservedBytes,
    totalBytes,
    availableBytes: totalBytes - usedBytes - reservedBytes,
    maxFileBytes: 1e9,
  },
});

/** Every area is open, and nothing waits. */
export const CALM_DAY: Answers = {
  'space.status': () => openDrive(12.4, 50),
  'tasks.snapshot': () => snapshotOf([]),
  'vault.status': () => ({ kind: 'ready', empty: false }),
  'vault.storage': () => ({
    state: 'ready',
    assetBytes: 1.8 * GIB,
    hostFreeBytes: 212 * GIB,
    hostLabel: 'install',
  }),
  'vault.overview': () => ({
    ok: true,
    overview: {
      stats: { assetCount: 128, folderCount: 6, totalBytes: 1.8 * GIB, lastImportedAt: null },
      folders: [],
      recent: [],
    },
  }),
  'cloud.status': () => quotaOf(1.2e9),
  'conversation.status': () => ({ kind: 'ready', revision: 1 }),
  'conversation.contacts': () => bookOf(),
  'conversation.list': () => ({ ok: true, conversations: [] }),
  'conversation.pendingSummary': () => [],
  'conversation.myProfile': () => ({ ok: false, reason: 'failed' }),
};

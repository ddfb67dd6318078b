import type { Request, Undescribed } from './requests';
import type { SpaceStatus } from './space';

export type ConversationStatus =
  /** Nobody is signed in. */
  | { kind: 'unavailable' }
  | { kind: 'card'; card: SpaceStatus }
  | { kind: 'pin-required'; afterSleep?: true }
  /** `revision` grows with every change of the data. */
  | { kind: 'ready'; revision: number }
  | { kind: 'read-failed' }
  | { kind: 'loading' };

export const CONVERSATION_STATUS_TOPIC = 'host.conversation.status';
export const INITIAL_CONVERSATION_STATUS: ConversationStatus = Object.freeze({
  kind: 'card',
  card: Object.freeze({ kind: 'checking' }),
});

export type RelationState = 'incoming' | 'outgoing' | 'active' | 'ended';

/** A row of the conversation list. Times are ISO texts. */
export interface ConversationEntry {
  conversationId: string;
  relationshipId: string | null;
  counterpartUserId: string;
  lastSeq: number;
  lastMessageAt: string | null;
  lastText: string | null;
  lastFromMe: boolean | null;
  /** Null while not every message up to `lastSeq` is known on this computer. */
  unread: number | null;
  displayName: string | null;
  /** The owner's private name for the other person. */
  remark: string | null;
  relationState: RelationState | null;
}

/** One relationship as the page sees it. */
export interface Contact {
  relationshipId: string;
  userId: string;
  handle: string | null;
  displayName: string | null;
  remark: string | null;
  state: RelationState;
  requestId: string | null;
  requestedAt: string | null;
  conversationId: string | null;
  establishedAt: string | null;
  endedAt: string | null;
  endedByMe: boolean;
  /** An own request to this user has an outcome that is not known yet. */
  requestUnknown: boolean;
}

export interface ContactBook {
  contacts: readonly Contact[];
  incoming: readonly Contact[];
  outgoing: readonly Contact[];
  ended: readonly Contact[];
  refreshFailed: boolean;
  remarks: 'ok' | 'unavailable';
}

/** Sends of one conversation that have not settled. */
export interface PendingSendSummary {
  conversationId: string;
  /** Sends whose outcome is not known. */
  unknown: number;
  sending: number;
}

export type RelationshipActionResult =
  | { state: 'done'; contact: Contact }
  | { state: 'unknown' }
  | { state: 'failed'; reason: string };

export interface ConversationEvents {
  'host.conversation.status': ConversationStatus;
}

export interface ConversationRequests {
  'conversation.status': Request<undefined, ConversationStatus>;
  'conversation.list': Request<
    undefined,
    { ok: true; conversations: readonly ConversationEntry[] } | { ok: false; reason: 'not-ready' }
  >;
  'conversation.contacts': Request<
    undefined,
    { ok: true; book: ContactBook } | { ok: false; reason: 'not-ready' }
  >;
  'conversation.pendingSummary': Request<undefined, readonly PendingSendSummary[]>;
  'conversation.respond': Request<
    { requestId: string; action: 'accept' | 'decline' | 'withdraw' },
    RelationshipActionResult
  >;
  'conversation.recheck': Request<undefined, Undescribed>;
  'conversation.myProfile': Request<undefined, Undescribed>;
  'conversation.checkProfileSave': Request<undefined, Undescribed>;
  'conversation.deferOnboarding': Request<undefined, Undescribed>;
  'conversation.verifyPin': Request<Undescribed, Undescribed>;
  'conversation.search': Request<Undescribed, Undescribed>;
  'conversation.sendRequest': Request<Undescribed, Undescribed>;
  'conversation.checkRequest': Request<Undescribed, Undescribed>;
  'conversation.endRelationship': Request<Undescribed, Undescribed>;
  'conversation.setRemark': Request<Undescribed, Undescribed>;
  'conversation.timeline': Request<Undescribed, Undescribed>;
  'conversation.sendText': Request<Undescribed, Undescribed>;
  'conversation.checkSend': Request<Undescribed, Undescribed>;
  'conversation.sendFile': Request<Undescribed, Undescribed>;
  'conversation.saveFile': Request<Undescribed, Undescribed>;
  'conversation.pickFileForSend': Request<Undescribed, Undescribed>;
  'conversation.pickAssetForSend': Request<Undescribed, Undescribed>;
  'conversation.releasePicked': Request<Undescribed, Undescribed>;
  'conversation.sendPicked': Request<Undescribed, Undescribed>;
  'conversation.pending': Request<Undescribed, Undescribed>;
  'conversation.markRead': Request<Undescribed, Undescribed>;
  'conversation.saveToVault': Request<Undescribed, Undescribed>;
  'conversation.saveProfile': Request<Undescribed, Undescribed>;
  'conversation.peerProfile': Request<Undescribed, Undescribed>;
}

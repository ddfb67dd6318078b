import type { ServerApiReason } from '@corvel/contract/server-errors';
import {
  type LineCheck,
  type MyProfileRead,
  normalizeLine,
  type OnboardingResult,
  type PeerProfileRead,
  type ProfileCheckResult,
  type ProfileSaveInput,
  type ProfileSaveResult,
} from './profile';
import type { Request } from './requests';
import type { SpacePinResult, SpaceStatus } from './space';
import { GIB } from './storage-sizes';
import type { AssetWire } from './vault';

/** In Unicode code points. */
export const TEXT_MAX_CHARS = 5000;
export const REMARK_MAX_LENGTH = 32;
export const FILE_MAX_BYTES = GIB;

export type TextCheck = { ok: true } | { ok: false; reason: 'empty' | 'too-long' };

/** Whether a text can be sent. */
export function checkText(text: string): TextCheck {
  if (text.trim() === '') return { ok: false, reason: 'empty' };
  return [...text].length > TEXT_MAX_CHARS ? { ok: false, reason: 'too-long' } : { ok: true };
}

/** A value of null removes the remark. */
export function normalizeRemark(input: string | null | undefined): LineCheck {
  return normalizeLine(input, REMARK_MAX_LENGTH);
}

export type ConversationStatus =
  /** Nobody is signed in. */
  | { kind: 'unavailable' }
  | { kind: 'card'; card: SpaceStatus }
  | { kind: 'pin-required'; afterSleep?: true }
  /** `revision` grows with every change of the data; not with a file's progress, which the page polls. */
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

type Failed<Reason> = { state: 'failed'; reason: Reason };
type NotReady = { ok: false; reason: 'not-ready' };

/** Why something was certainly not done: the service's word, or the card or the account went meanwhile. */
export type ConversationRefusal = Exclude<ServerApiReason, 'unknown'> | 'not-ready';

/** "unknown": it may have been done. Only a read can tell. */
export type Attempt<Done, Reason = ConversationRefusal> =
  | ({ state: 'done' } & Done)
  | { state: 'unknown' }
  | Failed<Reason>;

export interface SearchCandidate {
  userId: string;
  handle: string | null;
  displayName: string | null;
  existing: RelationState | null;
}

export type SearchResult = Attempt<{ candidate: SearchCandidate }>;

/** `contact` is null where nothing is left, as after a first request that was declined. */
export type RelationshipActionResult = Attempt<
  { contact: Contact | null },
  ConversationRefusal | 'search-again'
>;

/** `request`: "pending", "accepted", "not-sent", or the service's word for a request that was closed. */
export type RequestCheckResult = Attempt<{ request: string }>;

export const REQUEST_ANSWERS = ['accept', 'decline', 'withdraw'] as const;
export type RequestAnswer = (typeof REQUEST_ANSWERS)[number];

export type RemarkSaveResult =
  | { state: 'saved'; remark: string | null }
  | { state: 'unknown' }
  | Failed<'not-ready' | 'unavailable' | 'invalid' | 'too-long' | 'not-saved'>;

export type MessageKind = 'text' | 'file';

export interface TimelineFile {
  /** A plain file name, with its extension. */
  name: string;
  /** In lower case, without its dot. */
  ext: string;
  size: number;
}

/** With neither `text` nor `file` the message could not be decrypted. */
export interface TimelineItem {
  /** From 1, without holes. */
  seq: number;
  messageId: string;
  fromMe: boolean;
  createdAt: string;
  kind: MessageKind;
  text: string | null;
  file: TimelineFile | null;
  /** null for the other person's messages. */
  delivered: boolean | null;
}

/** In bytes. */
export interface SendProgress {
  phase: 'preparing' | 'uploading';
  done: number;
  total: number;
}

/** A message that isn't known to be with the service. It is never in the same page as its own `TimelineItem`. */
export interface PendingSend {
  clientMessageId: string;
  /** Absent for one that only its job still knows. */
  conversationId?: string;
  /** For a file its name. */
  text: string;
  /** "unknown" is settled by "conversation.checkSend"; the last three are a file's job, settled in the task center. */
  state: 'sending' | 'unknown' | 'paused' | 'task-unknown' | 'attention';
  /** Files alone have it: while their job is at work, and when they are "unknown". */
  progress?: SendProgress;
}

export type TimelinePage =
  | {
      ok: true;
      /** The oldest first. */
      items: readonly TimelineItem[];
      hasMore: boolean;
      /** False when the service could not be asked: messages may be missing. */
      complete: boolean;
      pending: readonly PendingSend[];
    }
  | NotReady;

export type SendFailure =
  | ConversationRefusal
  | 'empty'
  | 'too-long'
  | 'source-changed'
  | 'source-unreadable'
  | 'cancelled';

export type SendResult =
  /** For a file `seq` is 0 and `messageId` empty: its message comes with the timeline. */
  | { state: 'sent'; seq: number; messageId: string }
  | { state: 'unknown'; clientMessageId: string }
  | Failed<SendFailure>;

export type SendCheckResult =
  | { state: 'sent'; seq: number }
  | { state: 'not-sent' }
  | { state: 'unknown' }
  | Failed<ConversationRefusal>;

/** Where a system dialog opens: anywhere on this computer, or in the encrypted space. */
export type FilePlace = 'local' | 'space';

export interface PickedForSend {
  state: 'picked';
  /** Good for one "conversation.sendPicked". */
  token: string;
  fileName: string;
  /** In lower case, without its dot. */
  extension: string;
  size: number;
  /** Where it really lies, wherever the dialog began. */
  source: FilePlace | 'assets';
}

export type PickForSendResult =
  | PickedForSend
  | { state: 'cancelled' }
  | Failed<'not-ready' | 'space-not-open' | 'source-unreadable' | 'too-large' | 'source-uncertain'>;

export type FileSaveFailure =
  | 'not-ready'
  | 'space-not-open'
  | 'undecryptable'
  | 'not-found'
  | 'cancelled'
  | 'outside-space'
  | 'target-exists'
  | 'integrity'
  | 'disk-full'
  | 'network';

export type FileSaveResult = { state: 'saved' } | Failed<FileSaveFailure>;

export interface VaultSaveRequest {
  conversationId: string;
  seq: number;
  /** Without the extension. */
  name: string;
  folderId: string | null;
}

export type VaultSaveFailure =
  | 'name-conflict'
  | 'folder-not-found'
  | 'source-unreadable'
  | 'disk-space'
  | 'space-unknown'
  | 'io-failed';

export type VaultSaveResult =
  | { state: 'completed'; asset: AssetWire }
  /** "vault.checkImport" settles it. */
  | { state: 'unknown'; opId: string }
  /** Without `opId` nothing was begun. */
  | { state: 'interrupted'; opId?: string }
  | Failed<VaultSaveFailure>;

export type ConversationListRead = { ok: true; conversations: readonly ConversationEntry[] } | NotReady;
export type ContactBookRead = { ok: true; book: ContactBook } | NotReady;

export interface ConversationEvents {
  'host.conversation.status': ConversationStatus;
}

type OfConversation = { conversationId: string };

export interface ConversationRequests {
  'conversation.status': Request<undefined, ConversationStatus>;
  /** Reads everything from the service again. */
  'conversation.recheck': Request<undefined, ConversationStatus>;
  'conversation.verifyPin': Request<{ pin: string }, SpacePinResult>;

  'conversation.contacts': Request<undefined, ContactBookRead>;
  'conversation.search': Request<{ by: 'account' | 'phone'; query: string }, SearchResult>;
  'conversation.sendRequest': Request<{ userId: string }, RelationshipActionResult>;
  'conversation.checkRequest': Request<{ userId: string }, RequestCheckResult>;
  'conversation.respond': Request<{ requestId: string; action: RequestAnswer }, RelationshipActionResult>;
  'conversation.endRelationship': Request<{ relationshipId: string }, RelationshipActionResult>;
  'conversation.setRemark': Request<{ userId: string; remark: string | null }, RemarkSaveResult>;

  'conversation.list': Request<undefined, ConversationListRead>;
  /** 50 messages: the newest, or those before `beforeSeq`. */
  'conversation.timeline': Request<OfConversation & { beforeSeq?: number }, TimelinePage>;
  'conversation.markRead': Request<OfConversation & { upToSeq: number }, boolean>;
  'conversation.sendText': Request<OfConversation & { text: string }, SendResult>;
  'conversation.checkSend': Request<{ clientMessageId: string }, SendCheckResult>;
  /** Reads neither card nor disk nor service, so it may be polled. */
  'conversation.pending': Request<OfConversation, readonly PendingSend[]>;
  'conversation.pendingSummary': Request<undefined, readonly PendingSendSummary[]>;

  'conversation.pickFileForSend': Request<{ at: FilePlace }, PickForSendResult>;
  'conversation.pickAssetForSend': Request<{ assetId: string }, PickForSendResult>;
  'conversation.releasePicked': Request<{ token: string }, void>;
  /** Answers when the job has stopped. */
  'conversation.sendPicked': Request<OfConversation & { token: string }, SendResult>;
  /** Picks a file of this computer and sends it. */
  'conversation.sendFile': Request<OfConversation, SendResult>;
  'conversation.saveFile': Request<OfConversation & { seq: number; at: FilePlace }, FileSaveResult>;
  'conversation.saveToVault': Request<VaultSaveRequest, VaultSaveResult>;

  'conversation.myProfile': Request<undefined, MyProfileRead>;
  'conversation.saveProfile': Request<ProfileSaveInput, ProfileSaveResult>;
  'conversation.checkProfileSave': Request<undefined, ProfileCheckResult>;
  'conversation.deferOnboarding': Request<undefined, OnboardingResult>;
  'conversation.peerProfile': Request<{ relationshipId: string }, PeerProfileRead>;
}

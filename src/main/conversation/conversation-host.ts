/*
 * Gates reads and actions on one status, worked out from the account, the card access and the
 * relationship snapshot. ready hands out the snapshot as a permit: reads that wait compare it
 * again before they answer, while actions check it only before they begin. recheck first clears
 * away what belongs to others, then publishes, then syncs relationships and inbox. Pages hear of
 * changes through publishIfChanged, which stays silent while the status reads the same.
 */
import type {
  ConversationListRead,
  ConversationStatus,
  PendingSend,
  PendingSendSummary,
  SendCheckResult,
  SendResult,
  TimelinePage,
} from '#shared/conversation';
import type {
  MyProfileRead,
  OnboardingResult,
  PeerProfileRead,
  ProfileCheckResult,
  ProfileSaveInput,
  ProfileSaveResult,
} from '#shared/profile';
import type { CardAccess } from '#shared/space';
import { failed } from '../results';
import { conversationStatusOf } from './conversation-status';
import type { MessageService } from './message-service';
import type { ProfileService } from './profile-service';
import type { RelationshipSnapshot, RelationshipSync } from './relationship-sync';
import type { RemarkStore } from './remark-store';
import { NOT_READY } from './results';

export interface ConversationHostDeps {
  userId(): string | null;
  cardAccess(): CardAccess;
  relationships: Pick<RelationshipSync, 'snapshot' | 'sync'>;
  messages: Pick<MessageService, 'syncInbox' | 'reads' | 'sends'>;
  profiles: ProfileService;
  /** Null when the area can't be opened. */
  remarks(): Promise<RemarkStore | null>;
  /** Has everybody let go of what belongs to another account or card. */
  checkScopes(): void;
  publish(status: ConversationStatus): void;
}

/** Says how the conversations stand, and lets reads and actions through only while they are ready. */
export class ConversationHost {
  private revision = 0;
  /**
   * The last status sent, kept as JSON because each call of status() may build a new object that
   * can't be compared by identity.
   */
  private published = '';

  constructor(private readonly deps: ConversationHostDeps) {}

  status(): ConversationStatus {
    const { userId, cardAccess, relationships } = this.deps;
    return conversationStatusOf(userId(), cardAccess(), relationships.snapshot(), this.revision);
  }

  /** Null unless the status is "ready". It stays the same object for as long as account and card do. */
  ready(): RelationshipSnapshot | null {
    return this.status().kind === 'ready' ? this.deps.relationships.snapshot() : null;
  }

  /** After a change of the account or of card access, and when the server says that something has changed. */
  refresh(): void {
    // The caller doesn't wait for the syncs. Use recheck where the status after them is needed.
    void this.recheck();
  }

  async recheck(): Promise<ConversationStatus> {
    const { checkScopes, relationships, messages } = this.deps;
    // This comes first, so that neither the status published next nor the syncs work with what
    // belongs to another account or card.
    checkScopes();
    this.publishIfChanged();
    await Promise.all([relationships.sync(), messages.syncInbox()]);
    return this.status();
  }

  onDataChanged(): void {
    // A new revision makes a ready status differ from the last one sent: revision 3 becomes 4, and
    // the pages are told to read again. In the other states the status carries no revision, so
    // this alone publishes nothing.
    this.revision += 1;
    this.publishIfChanged();
  }

  async conversations(): Promise<ConversationListRead> {
    const { messages, remarks, userId } = this.deps;
    const [snapshot, owner] = [this.ready(), userId()];
    if (!snapshot || !owner) return NOT_READY;
    const entries = await messages.reads.list();
    // An empty list needs no remarks, so their area isn't opened for it.
    const store = entries.length > 0 ? await remarks() : null;
    // Checked after the last wait, because the entries and remarks may have been read for an
    // account or card that has gone since.
    if (snapshot !== this.ready()) return NOT_READY;
    const conversations = entries.map((entry) => {
      // A conversation without a known relationship falls back to 'none' and is shown with a null
      // relationState, just like one whose relationship is in that state. Only the former lacks a
      // display name for want of a counterpart.
      const { counterpart, state = 'none' } = snapshot.byConversation.get(entry.conversationId) ?? {};
      return {
        ...entry,
        displayName: counterpart?.displayName ?? null,
        remark: store?.get(owner, entry.counterpartUserId) ?? null,
        relationState: state === 'none' ? null : state,
      };
    });
    return { ok: true, conversations };
  }

  timeline(conversationId: string, beforeSeq?: number): Promise<TimelinePage> {
    return this.read(() => this.deps.messages.reads.timeline(conversationId, { beforeSeq }));
  }

  async markRead(conversationId: string, upToSeq: number): Promise<boolean> {
    // While not ready this answers false without calling markRead.
    return this.ready() !== null && this.deps.messages.reads.markRead(conversationId, upToSeq);
  }

  pending(conversationId: string): PendingSend[] {
    // While not ready the list is empty, which doesn't mean that nothing is pending.
    return this.ready() ? this.deps.messages.sends.pendingFor(conversationId) : [];
  }

  pendingSummary(): PendingSendSummary[] {
    return this.ready() ? this.deps.messages.sends.pendingSummary() : [];
  }

  sendText(conversationId: string, text: string): Promise<SendResult> {
    return this.act(() => this.deps.messages.sends.sendText(conversationId, text));
  }

  checkSend(clientMessageId: string): Promise<SendCheckResult> {
    return this.act(() => this.deps.messages.sends.checkSend(clientMessageId));
  }

  myProfile(): Promise<MyProfileRead> {
    return this.read(() => this.deps.profiles.mine());
  }

  peerProfile(relationshipId: string): Promise<PeerProfileRead> {
    // The relationship is looked up in the snapshot that read() has just checked. Unless it is
    // active, the profile service isn't asked at all.
    return this.read(async ({ relationships }) =>
      relationships.get(relationshipId)?.state === 'active'
        ? this.deps.profiles.peer(relationshipId)
        : { ok: false, reason: 'not-active' },
    );
  }

  saveProfile(input: ProfileSaveInput): Promise<ProfileSaveResult> {
    return this.act(() => this.deps.profiles.save(input));
  }

  checkProfileSave(): Promise<ProfileCheckResult> {
    return this.act(() => this.deps.profiles.checkSave());
  }

  deferOnboarding(): Promise<OnboardingResult> {
    return this.act(() => this.deps.profiles.deferOnboarding());
  }

  /** What was read under one account or card is never handed out under another. */
  private async read<Read>(
    read: (snapshot: RelationshipSnapshot) => Promise<Read>,
  ): Promise<Read | typeof NOT_READY> {
    const snapshot = this.ready();
    // Skipped without a snapshot. Afterwards the snapshots are compared by identity, so a mere
    // rise of the revision during the wait doesn't discard the result, while a change of account
    // or card does.
    const result = snapshot && (await read(snapshot));
    return result && snapshot === this.ready() ? result : NOT_READY;
  }

  /** What became of an action is told even when the card has gone meanwhile. */
  private async act<Result>(action: () => Promise<Result>) {
    // The action comes as a function, so that nothing has begun when the host turns out not to be
    // ready.
    return this.ready() ? action() : failed('not-ready');
  }

  private publishIfChanged(): void {
    const status = this.status();
    const text = JSON.stringify(status);
    if (text === this.published) return;
    // Remembered before publishing, so that a call back into this method from publish doesn't send
    // the same status again.
    this.published = text;
    this.deps.publish(status);
  }
}

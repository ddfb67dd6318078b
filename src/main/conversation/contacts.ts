/*
 * Joins the relationship snapshot with the owner's remarks into the contact book, and passes
 * searches, requests, answers and endings on to the relationship actions. The host's ready
 * snapshot works as the permit: nothing is done without it, and where remarks are read or written
 * it is compared again after the wait, because another object means another account or card. A
 * saved remark or a settled request is announced through host.onDataChanged.
 */
import type {
  Contact,
  ContactBookRead,
  RelationState,
  RelationshipActionResult,
  RemarkSaveResult,
  RequestAnswer,
  RequestCheckResult,
  SearchResult,
} from '#shared/conversation';
import { compareTexts } from '../compare-texts';
import { failed } from '../results';
import type { ConversationHost } from './conversation-host';
import type { RelationshipActions, RelationshipChange } from './relationship-actions';
import type { RelationshipView } from './relationship-client';
import type { RelationshipSnapshot } from './relationship-sync';
import type { RemarkStore } from './remark-store';
import { NOT_READY } from './results';

export interface ContactsDeps {
  host: Pick<ConversationHost, 'ready' | 'onDataChanged'>;
  userId(): string | null;
  actions: RelationshipActions;
  /** Null when the area can't be opened. */
  remarks(): Promise<RemarkStore | null>;
}

/** The contact book: relationships with the owner's remarks, and what can be done to them. */
export class Contacts {
  constructor(private readonly deps: ContactsDeps) {}

  async contacts(): Promise<ContactBookRead> {
    const { host, remarks } = this.deps;
    const snapshot = host.ready();
    // Remarks are opened only when the host is ready. A null store doesn't stop the book: its
    // contacts then come without remarks, and the book says 'unavailable'.
    const store = snapshot && (await remarks());
    if (!snapshot || snapshot !== host.ready()) return NOT_READY;
    // The latest update comes first, and equal times go by id, so that the order is the same at
    // each read. With updatedAt "T1" in a and "T2" in b, compareTexts("T2", "T1") gives 1, which
    // puts b first.
    const all = [...snapshot.relationships.values()]
      .sort(
        (a, b) => compareTexts(b.updatedAt, a.updatedAt) || compareTexts(a.relationshipId, b.relationshipId),
      )
      .flatMap((view) => this.contactOf(view, store) ?? []);
    const inState = (wanted: RelationState) => all.filter(({ state }) => state === wanted);
    return {
      ok: true,
      book: {
        contacts: inState('active'),
        incoming: inState('incoming'),
        outgoing: inState('outgoing'),
        ended: inState('ended'),
        refreshFailed: snapshot.lastFailed,
        remarks: store?.hasRemarks() ? 'ok' : 'unavailable',
      },
    };
  }

  async search(by: 'account' | 'phone', query: string): Promise<SearchResult> {
    const snapshot = this.deps.host.ready();
    if (!snapshot) return failed('not-ready');
    // The candidate's existing state comes from the snapshot taken before the search, and is null
    // when there is no relationship with that user.
    const result = await this.deps.actions.search(by, query);
    if (result.state !== 'done') return result;
    return {
      state: 'done',
      candidate: { ...result.candidate, existing: stateWith(snapshot, result.candidate.userId) },
    };
  }

  sendRequest(userId: string): Promise<RelationshipActionResult> {
    // The request is wrapped in a function so that it goes out only after change has found the
    // host ready.
    return this.change(() => this.settling(this.deps.actions.openRequest(userId)));
  }

  async checkRequest(userId: string): Promise<RequestCheckResult> {
    return this.deps.host.ready()
      ? this.settling(this.deps.actions.checkRequest(userId))
      : failed('not-ready');
  }

  respond(requestId: string, action: RequestAnswer): Promise<RelationshipActionResult> {
    return this.change(() => this.deps.actions.resolveRequest(requestId, action));
  }

  endRelationship(relationshipId: string): Promise<RelationshipActionResult> {
    return this.change(() => this.deps.actions.end(relationshipId));
  }

  async setRemark(userId: string, remark: string | null): Promise<RemarkSaveResult> {
    const { host, remarks } = this.deps;
    const [snapshot, owner] = [host.ready(), this.deps.userId()];
    // A remark needs a relationship in some state other than 'none'. For anybody else the answer
    // is 'not-ready' too.
    if (!snapshot || !owner || !stateWith(snapshot, userId)) return failed('not-ready');
    const store = await remarks();
    // Opening the store took time, and a remark meant for one account or card must not be written
    // under the next.
    if (snapshot !== host.ready()) return failed('not-ready');
    if (!store) return failed('unavailable');
    const result = await store.set(owner, userId, remark);
    if (result.state === 'saved') host.onDataChanged();
    return result;
  }

  private async change(action: () => Promise<RelationshipChange>): Promise<RelationshipActionResult> {
    const { host, remarks } = this.deps;
    const snapshot = host.ready();
    if (!snapshot) return failed('not-ready');
    const result = await action();
    if (result.state !== 'done') return result;
    // The action is done by now, so its result is told even if the card has changed meanwhile. The
    // contact then comes without its remark.
    const store = await remarks();
    return {
      state: 'done',
      contact: this.contactOf(result.relationship, snapshot === host.ready() ? store : null),
    };
  }

  /** A contact shows whether its request is open, which can change while its relationship doesn't. */
  private settling<Result>(request: Promise<Result>): Promise<Result> {
    // Runs whether the request succeeds or throws, and passes on its result or error unchanged.
    return request.finally(() => this.deps.host.onDataChanged());
  }

  /**
   * Drops the two fields that serve syncing and ordering, and lays the counterpart's fields flat
   * into the contact. State 'none' gives null, which contacts() leaves out of the book.
   */
  private contactOf(view: RelationshipView, store: RemarkStore | null): Contact | null {
    const { syncRev: _syncRev, updatedAt: _updatedAt, counterpart, state, ...rest } = view;
    if (state === 'none') return null;
    return {
      ...rest,
      ...counterpart,
      state,
      remark: store?.get(this.deps.userId() ?? '', counterpart.userId) ?? null,
      requestUnknown: this.deps.actions.hasUnknownRequest(counterpart.userId),
    };
  }
}

/**
 * The map is keyed by relationship, not by user, so its values are searched. A 'none' entry is
 * passed over, so it can't hide another relationship with the same user.
 */
function stateWith({ relationships }: RelationshipSnapshot, userId: string): RelationState | null {
  for (const { counterpart, state } of relationships.values()) {
    if (counterpart.userId === userId && state !== 'none') return state;
  }
  return null;
}

/*
 * Keeps what two people are to each other: strangers, contacts or former contacts, with at most
 * one open request between them. `searchToken` gives the proof that `request` later asks for,
 * `ask` opens a request or settles it at once, and `answer` and `end` move the standing on.
 * Requests have a collection of their own, so a closed one can still be found by its idempotency
 * key after the relationship has dropped it. Changes to a relationship go through `save`, which
 * numbers them and tells both people.
 */
import { randomUUID } from 'node:crypto';
import { Refusal } from '../frame/refusal';
import { newToken, tokenHash } from '../frame/secrets';
import type { Collection, Store } from '../frame/store';
import { type Changes, otherOf, PAIR_INDEXES, type Pair, pairsOf } from './changes';
import type { Conversations } from './conversations';
import type { Push } from './push';

/**
 * How long a person whose request was declined waits before asking the same person again.
 */
const COOLDOWN_MS = 60_000;

/** One for each pair, for good. */
export interface Relationship extends Pair {
  relationshipId: string;
  /** What holds while no request is open, and again when one is declined or withdrawn. */
  standing: 'none' | 'active' | 'ended';
  /**
   * Null whenever the standing is active: accepting clears it, and `ask` opens none between
   * contacts.
   */
  request: { requestId: string; fromUserId: string; at: string } | null;
  /**
   * Names the sender of the declined request, not who declined it, since the wait binds the sender
   * alone.
   */
  declined: { fromUserId: string; atMs: number } | null;
  /**
   * Null until the first acceptance, then kept through an end, so that a later acceptance goes on
   * with the same conversation.
   */
  conversationId: string | null;
  establishedAt: string | null;
  ended: { byUserId: string; at: string } | null;
  updatedAt: string;
  syncRev: number;
}

const CLOSED_AS = { accept: 'accepted', decline: 'declined', withdraw: 'withdrawn' } as const;
export type RequestAnswer = keyof typeof CLOSED_AS;

interface ContactRequest {
  relationshipId: string;
  fromUserId: string;
  state: 'pending' | (typeof CLOSED_AS)[RequestAnswer];
}

export interface RequestStanding {
  state: ContactRequest['state'];
  relationship: Readonly<Relationship>;
}

export interface NewRequest {
  targetUserId: string;
  searchResolutionToken: string;
  idempotencyKey: string;
}

export class Relationships {
  private readonly relationships: Collection<Relationship, keyof typeof PAIR_INDEXES>;
  private readonly requests: Collection<ContactRequest>;
  /** By user id and idempotency key. */
  private readonly requestKeys: Collection<{ requestId: string }>;
  /** By the hash of their token. */
  private readonly searches: Collection<{ userId: string; foundUserId: string }>;

  constructor(
    private readonly store: Store,
    private readonly now: () => number,
    private readonly changes: Changes,
    private readonly conversations: Conversations,
    private readonly push: Push,
  ) {
    this.relationships = store.collection<Relationship, keyof typeof PAIR_INDEXES>(
      'relationships',
      PAIR_INDEXES,
    );
    this.requests = store.collection('contact-requests');
    this.requestKeys = store.collection('contact-request-keys');
    this.searches = store.collection('searches');
  }

  of(userId: string): Readonly<Relationship>[] {
    return pairsOf(this.relationships, userId);
  }

  /** The other person, while the relationship is active and this one's. */
  contactOf(relationshipId: string, userId: string): string | undefined {
    const relationship = this.relationships.get(relationshipId);
    const isContact = relationship?.standing === 'active' && relationship.userIds.includes(userId);
    return isContact ? otherOf(relationship, userId) : undefined;
  }

  /** What proves that this person has found that one. */
  searchToken(userId: string, foundUserId: string): string {
    const token = newToken();
    this.searches.put(tokenHash(token), { userId, foundUserId });
    return token;
  }

  /**
   * Gives the state as it is now, not as it was when the key was first used. The assertions hold
   * because a key is put only after its request, in one atomic step, and nothing here deletes
   * either.
   */
  requestByKey(userId: string, idempotencyKey: string): RequestStanding | undefined {
    const known = this.requestKeys.get(`${userId} ${idempotencyKey}`);
    if (!known) return undefined;
    const { state, relationshipId } = this.requests.get(known.requestId)!;
    return { state, relationship: this.relationships.get(relationshipId)! };
  }

  request(
    userId: string,
    { targetUserId, searchResolutionToken, idempotencyKey }: NewRequest,
  ): RequestStanding {
    // Comes before the proof is looked at, so a repeat gets its request back whatever token and
    // target it brings.
    const repeated = this.requestByKey(userId, idempotencyKey);
    if (repeated) return repeated;
    const search = this.searches.get(tokenHash(searchResolutionToken));
    if (search?.userId !== userId || search.foundUserId !== targetUserId) {
      throw new Refusal(403, 'F51_ADD_PROOF_INVALID', 'search for this person first');
    }
    return this.store.atomically(() => {
      // `ask` runs before the key is put. If it refuses, no key is kept, and the same key can be
      // used for another try.
      this.requestKeys.put(`${userId} ${idempotencyKey}`, { requestId: this.ask(userId, targetUserId) });
      return this.requestByKey(userId, idempotencyKey)!;
    });
  }

  /** Only its sender withdraws a request, only the other person accepts or declines it. */
  answer(requestId: string, userId: string, answer: RequestAnswer): Readonly<Relationship> {
    const request = this.requests.get(requestId);
    const relationship = request && this.relationships.get(request.relationshipId);
    // With a request from A to B, A withdrawing gives true === true and B accepting gives false
    // === false; A accepting or B withdrawing gives a mismatch. An outsider's accept passes too,
    // which is why the next line also looks at `userIds`.
    const mayAnswer = (request?.fromUserId === userId) === (answer === 'withdraw');
    if (!request || !relationship?.userIds.includes(userId) || !mayAnswer) throw notFound();
    if (request.state !== 'pending') {
      throw new Refusal(409, 'F51_RELATIONSHIP_REQUEST_CLOSED', 'this request was answered already');
    }
    return this.store.atomically(() => {
      this.requests.put(requestId, { ...request, state: CLOSED_AS[answer] });
      const closed = { ...relationship, request: null };
      // Leaves the standing and any earlier `declined` as they were, so withdrawing starts no
      // wait.
      if (answer === 'withdraw') return this.save(closed);
      if (answer === 'decline') {
        return this.save({ ...closed, declined: { fromUserId: request.fromUserId, atMs: this.now() } });
      }
      const { userIds, relationshipId } = relationship;
      const conversationId = relationship.conversationId ?? this.conversations.begin(userIds, relationshipId);
      return this.save({
        ...closed,
        standing: 'active',
        conversationId,
        establishedAt: this.time(),
        ended: null,
      });
    });
  }

  end(relationshipId: string, userId: string): Readonly<Relationship> {
    const relationship = this.relationships.get(relationshipId);
    if (!relationship?.userIds.includes(userId)) throw notFound();
    if (relationship.standing !== 'active') throw notActive();
    // The conversation and `establishedAt` stay on record; the next acceptance clears `ended`.
    return this.save({ ...relationship, standing: 'ended', ended: { byUserId: userId, at: this.time() } });
  }

  /** Everybody who knows this person reads the relationship again. Its place in their lists stays. */
  nameChanged(userId: string): void {
    for (const relationship of this.of(userId)) this.save(relationship, relationship.updatedAt);
  }

  /** Gives the id of the request that stands for this wish, which may be an earlier one or the other's. */
  private ask(fromUserId: string, targetUserId: string): string {
    // A new relationship is only a draft until `save` puts it. Its `declined` is null, so a first
    // request never meets the wait.
    const relationship = this.of(fromUserId).find(({ userIds }) => userIds.includes(targetUserId)) ?? {
      relationshipId: randomUUID(),
      userIds: [fromUserId, targetUserId] as const,
      standing: 'none' as const,
      ...{ request: null, declined: null, conversationId: null, establishedAt: null, ended: null },
    };
    const { relationshipId, standing, request, declined } = relationship;
    if (request) {
      // Both want it, so the other's open request is accepted instead of a second one being
      // opened. An own open request is given back as it is, so two keys can lead to one request.
      if (request.fromUserId !== fromUserId) this.answer(request.requestId, fromUserId, 'accept');
      return request.requestId;
    }
    const requestId = randomUUID();
    // Between contacts there is nothing to ask: the request is recorded as accepted and the
    // relationship isn't saved again.
    const state = standing === 'active' ? 'accepted' : 'pending';
    if (state === 'pending') {
      // Declined at 1,000,000 ms, the sender is refused at 1,059,999 and let through at 1,060,000.
      // The other person may ask in the meantime.
      if (declined?.fromUserId === fromUserId && this.now() < declined.atMs + COOLDOWN_MS) {
        throw new Refusal(409, 'F51_RELATIONSHIP_COOLDOWN', 'the last request was declined a moment ago');
      }
      this.save({ ...relationship, request: { requestId, fromUserId, at: this.time() } });
    }
    this.requests.put(requestId, { relationshipId, fromUserId, state });
    return requestId;
  }

  private save(
    relationship: Omit<Relationship, 'syncRev' | 'updatedAt'>,
    updatedAt = this.time(),
  ): Readonly<Relationship> {
    this.push.tell(relationship.userIds, 'relationship-changed');
    return this.store.atomically(() => {
      const changed = { ...relationship, updatedAt, syncRev: this.changes.next() };
      this.relationships.put(changed.relationshipId, changed);
      return changed;
    });
  }

  private time(): string {
    return new Date(this.now()).toISOString();
  }
}

/**
 * Given back, not thrown, so that TypeScript narrows the types after the caller's `throw`.
 */
export function notFound(): Refusal {
  return new Refusal(404, 'F51_RELATIONSHIP_NOT_FOUND', 'there is no such relationship or request');
}

export function notActive(): Refusal {
  return new Refusal(409, 'F51_RELATIONSHIP_NOT_ACTIVE', 'the two are not contacts');
}

import { randomUUID } from 'node:crypto';
import type { ServerApiReason } from '@corvel/contract';
import type { Attempt, ConversationRefusal, RequestAnswer } from '#shared/conversation';
import { failed } from '../results';
import type { Answer } from './conversation-api';
import type { Person, RelationshipClient, RelationshipView } from './relationship-client';
import type { RelationshipSync } from './relationship-sync';
import { notDone } from './results';
import { perScope, type ScopeOf } from './scope';

/** After these the request has certainly not reached the service. */
const NOT_SENT: readonly ServerApiReason[] = ['network', 'card-signature', 'unauthenticated'];

export type RelationshipChange = Attempt<
  { relationship: RelationshipView },
  ConversationRefusal | 'search-again'
>;

/** Both by the other person's user id. */
interface Wishes {
  searchTokens: Map<string, string>;
  /** Of requests whose outcome is open. */
  pendingKeys: Map<string, string>;
}

export interface RelationshipActionsDeps {
  client: RelationshipClient;
  sync: Pick<RelationshipSync, 'sync' | 'apply'>;
  scope: ScopeOf;
}

/** Searches, requests and their answers. What stays open is settled by reading, never by doing it again. */
export class RelationshipActions {
  private readonly wishes: () => Wishes | null;

  constructor(private readonly deps: RelationshipActionsDeps) {
    this.wishes = perScope(deps.scope, () => ({ searchTokens: new Map(), pendingKeys: new Map() }));
  }

  /** Forgets the searches and open requests of a scope that has ended. */
  checkScope(): void {
    this.wishes();
  }

  hasUnknownRequest(targetUserId: string): boolean {
    return this.wishes()?.pendingKeys.has(targetUserId) ?? false;
  }

  async search(by: 'account' | 'phone', typed: string): Promise<Attempt<{ candidate: Person }>> {
    const { client } = this.deps;
    const wishes = this.wishes();
    if (!wishes) return failed('not-ready');
    // Numbers are written in groups, by this client too.
    const query = /^[\d\s-]*$/.test(typed) ? typed.replace(/\D/g, '') : typed.trim();
    if (query === '') return failed('not-found');
    const answer = await (by === 'phone' ? client.searchPhone(query) : client.searchAccount(query));
    if (wishes !== this.wishes()) return failed('not-ready');
    if (!answer.ok) return notDone(answer.reason);
    const { searchResolutionToken, ...candidate } = answer.value;
    wishes.searchTokens.set(candidate.userId, searchResolutionToken);
    return { state: 'done', candidate };
  }

  async openRequest(targetUserId: string): Promise<RelationshipChange> {
    const wishes = this.wishes();
    if (!wishes) return failed('not-ready');
    const searchResolutionToken = wishes.searchTokens.get(targetUserId) ?? '';
    const earlierKey = wishes.pendingKeys.get(targetUserId);
    if (!searchResolutionToken && !earlierKey) return failed('search-again');
    const idempotencyKey = earlierKey ?? randomUUID();
    wishes.pendingKeys.set(targetUserId, idempotencyKey);

    const answer = await this.deps.client.openRequest({
      targetUserId,
      searchResolutionToken,
      idempotencyKey,
    });
    if (answer.ok) {
      forget(wishes, targetUserId);
      return this.done(wishes, answer.value.relationship);
    }
    if (NOT_SENT.includes(answer.reason)) {
      if (!earlierKey) wishes.pendingKeys.delete(targetUserId);
    } else if (answer.reason !== 'unknown') forget(wishes, targetUserId);
    return notDone(answer.reason);
  }

  async checkRequest(targetUserId: string): Promise<Attempt<{ request: string }>> {
    const wishes = this.wishes();
    if (!wishes) return failed('not-ready');
    const idempotencyKey = wishes.pendingKeys.get(targetUserId);
    if (!idempotencyKey) return failed('not-found');
    const answer = await this.deps.client.checkRequest(idempotencyKey);
    if (wishes !== this.wishes()) return failed('not-ready');
    if (!answer.ok && answer.reason !== 'not-found') return notDone(answer.reason);
    forget(wishes, targetUserId);
    if (answer.ok) this.deps.sync.apply(answer.value.relationship);
    return { state: 'done', request: answer.ok ? answer.value.state : 'not-sent' };
  }

  resolveRequest(requestId: string, action: RequestAnswer): Promise<RelationshipChange> {
    return this.change(() => this.deps.client.resolveRequest(requestId, action));
  }

  end(relationshipId: string): Promise<RelationshipChange> {
    return this.change(() => this.deps.client.end(relationshipId));
  }

  private async change(send: () => Answer<RelationshipView>): Promise<RelationshipChange> {
    const wishes = this.wishes();
    if (!wishes) return failed('not-ready');
    const answer = await send();
    if (answer.ok) return this.done(wishes, answer.value);
    // If it was done after all, it shows.
    if (answer.reason === 'unknown') void this.deps.sync.sync();
    return notDone(answer.reason);
  }

  /** Whoever asked is told, though the card may have gone meanwhile; another's contacts don't learn of it. */
  private done(wishes: Wishes, relationship: RelationshipView): RelationshipChange {
    if (wishes === this.wishes()) this.deps.sync.apply(relationship);
    return { state: 'done', relationship };
  }
}

function forget({ searchTokens, pendingKeys }: Wishes, userId: string): void {
  searchTokens.delete(userId);
  pendingKeys.delete(userId);
}

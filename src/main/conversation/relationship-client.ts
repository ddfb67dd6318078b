import { answerField, isCount, isToken, recordOf } from '@corvel/contract';
import type { RelationState, RequestAnswer } from '#shared/conversation';
import {
  type Answer,
  api,
  ConversationApi,
  type Fields,
  lineOrNull,
  listOf,
  type SyncPage,
  tokenOrNull,
} from './conversation-api';

const STATES: readonly unknown[] = ['none', 'active', 'incoming', 'outgoing', 'ended'];

export interface Person {
  userId: string;
  handle: string | null;
  displayName: string | null;
}

export interface RelationshipView {
  relationshipId: string;
  /** The record with the higher one holds. */
  syncRev: number;
  state: RelationState | 'none';
  counterpart: Person;
  requestId: string | null;
  requestedAt: string | null;
  conversationId: string | null;
  establishedAt: string | null;
  endedAt: string | null;
  endedByMe: boolean;
  updatedAt: string;
}

export interface SearchHit extends Person {
  /** Lets the finder ask this person. It never leaves the main process. */
  searchResolutionToken: string;
}

export interface ContactRequestInput {
  targetUserId: string;
  searchResolutionToken: string;
  idempotencyKey: string;
}

export class RelationshipClient extends ConversationApi {
  list(cursor: string): Answer<SyncPage<RelationshipView>> {
    return this.readChanges(api`/relationships`, cursor, 'relationships', relationshipOf);
  }

  get(relationshipId: string): Answer<RelationshipView> {
    return this.read(api`/relationships/${relationshipId}`, relationshipIn);
  }

  searchAccount(handle: string): Answer<SearchHit> {
    return this.read(api`/search/account?handle=${handle}`, hitOf);
  }

  async searchPhone(phone: string): Answer<SearchHit> {
    const answer = await this.post(api`/search/contact`, { phone }, ({ results }) => {
      const [first] = listOf(results);
      return first && hitOf(first);
    });
    if (!answer.ok) return answer;
    return answer.value ? { ok: true, value: answer.value } : { ok: false, reason: 'not-found' };
  }

  openRequest(input: ContactRequestInput): Answer<{ outcome: unknown; relationship: RelationshipView }> {
    return this.signed('POST', api`/relationships/requests`, input, (answer) => ({
      outcome: answer.outcome,
      relationship: relationshipIn(answer),
    }));
  }

  checkRequest(idempotencyKey: string): Answer<{ state: string; relationship: RelationshipView }> {
    return this.read(api`/relationships/requests/by-key/${idempotencyKey}`, (answer) => ({
      state: answerField(answer.request, 'state', isToken),
      relationship: relationshipIn(answer),
    }));
  }

  resolveRequest(requestId: string, action: RequestAnswer): Answer<RelationshipView> {
    return this.signed('POST', api`/relationships/requests/${requestId}/${action}`, null, relationshipIn);
  }

  end(relationshipId: string): Answer<RelationshipView> {
    return this.signed('POST', api`/relationships/${relationshipId}/end`, null, relationshipIn);
  }
}

function relationshipIn({ relationship }: Fields): RelationshipView {
  return relationshipOf(recordOf(relationship));
}

function relationshipOf(record: Fields): RelationshipView {
  return {
    relationshipId: answerField(record, 'relationshipId', isToken),
    syncRev: answerField(record, 'syncRev', isCount),
    state: answerField(record, 'state', (state): state is RelationshipView['state'] =>
      STATES.includes(state),
    ),
    counterpart: personOf(recordOf(record.counterpart)),
    requestId: tokenOrNull(record.requestId),
    requestedAt: tokenOrNull(record.requestedAt),
    conversationId: tokenOrNull(record.conversationId),
    establishedAt: tokenOrNull(record.establishedAt),
    endedAt: tokenOrNull(record.endedAt),
    endedByMe: record.endedByMe === true,
    updatedAt: tokenOrNull(record.updatedAt) ?? '',
  };
}

function personOf(record: Fields): Person {
  const userId = answerField(record, 'userId', isToken);
  return { userId, handle: tokenOrNull(record.handle), displayName: lineOrNull(record.displayName) };
}

function hitOf(answer: Fields): SearchHit {
  const searchResolutionToken = answerField(answer, 'searchResolutionToken', isToken);
  return { ...personOf(recordOf(answer.result)), searchResolutionToken };
}

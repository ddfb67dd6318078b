/*
 * Answers requests to find people and to manage relationships with them. A search by handle or
 * phone yields a person and a token, which the client sends back with the target's id to make a
 * request; that request can then be accepted, declined or withdrawn, and a relationship ended. The
 * records live in the areas of the world; the handlers pass on the caller's id and turn each
 * record into the caller's own view, so the two sides of one relationship read it differently.
 */
import { z } from 'zod';
import type { Account } from '../account/accounts';
import { type Endpoint, endpoint } from '../frame/endpoint';
import { Refusal } from '../frame/refusal';
import type { World } from '../world';
import { changedSince, otherOf } from './changes';
import { changesAsked, cursors, id } from './fields';
import { notFound, type Relationship } from './relationships';

/**
 * Twenty in 60,000 ms, which is one minute, for searches by handle and by phone together.
 */
const SEARCHES = { times: 20, withinMs: 60_000 };

const person = z.object({ userId: z.string(), handle: z.string(), displayName: z.string() });
const hit = z.object({ result: person, searchResolutionToken: z.string() });
const relationship = z.object({
  relationshipId: z.string(),
  syncRev: z.number(),
  state: z.string(),
  counterpart: person,
  requestId: z.string().nullable(),
  requestedAt: z.string().nullable(),
  conversationId: z.string().nullable(),
  establishedAt: z.string().nullable(),
  endedAt: z.string().nullable(),
  endedByMe: z.boolean(),
  updatedAt: z.string(),
});

export function contactEndpoints({ accounts, limits, profiles, relationships }: World): Endpoint[] {
  function personOf(userId: string) {
    return { userId, handle: accounts.get(userId).handle, displayName: profiles.of(userId).displayName };
  }

  // The spread also carries fields that the schema doesn't name, such as `request` and `ended`; a
  // zod object drops unknown keys when it parses.
  function viewOf(record: Relationship, userId: string): z.input<typeof relationship> {
    const { request, ended } = record;
    // While a request is open it decides the state: if A asked B, A reads "outgoing" and B
    // "incoming". Without a request this value goes unused and the record's standing counts.
    const direction = request?.fromUserId === userId ? 'outgoing' : 'incoming';
    return {
      ...record,
      state: request ? direction : record.standing,
      counterpart: personOf(otherOf(record, userId)),
      requestId: request?.requestId ?? null,
      requestedAt: request?.at ?? null,
      endedAt: ended?.at ?? null,
      endedByMe: ended?.byUserId === userId,
    };
  }

  /** A search that finds nobody counts too. */
  function hitsOf(found: Account | undefined, userId: string): z.input<typeof hit>[] {
    // The key holds the searcher alone, so both kinds of search draw on one allowance. Both calls
    // stand before the tests below, so that a miss and a search for oneself are counted as well.
    limits.check(`search ${userId}`, SEARCHES, 'F51_SEARCH_RATE_LIMITED');
    limits.count(`search ${userId}`);
    if (!found) return [];
    if (found.userId === userId) throw new Refusal(409, 'F51_CONTACT_SELF', 'this is your own account');
    // Made for this searcher and this person; it comes back in the body of POST
    // /relationships/requests.
    const searchResolutionToken = relationships.searchToken(userId, found.userId);
    return [{ result: personOf(found.userId), searchResolutionToken }];
  }

  return [
    endpoint({
      method: 'GET',
      path: '/relationships',
      needs: 'session',
      query: changesAsked,
      answer: z.object({ relationships: z.array(relationship), ...cursors }),
      handle: ({ query, caller: { userId } }) => {
        // With limit 2, cursor 5 and revisions 6, 8 and 9, this gives 6 and 8 and sets both
        // cursors to "8"; asking again from 8 gives 9, with `nextCursor` null.
        const { records, ...rest } = changedSince(relationships.of(userId), query);
        return { relationships: records.map((record) => viewOf(record, userId)), ...rest };
      },
    }),
    endpoint({
      method: 'GET',
      path: '/search/account',
      needs: 'session',
      query: z.object({ handle: z.string() }),
      answer: hit,
      // One hit or a 404, whereas the search by phone answers a miss with an empty list.
      handle: ({ query, caller }) => {
        const [found] = hitsOf(accounts.byHandle(query.handle), caller.userId);
        if (!found) throw new Refusal(404, 'F51_SEARCH_NOT_FOUND', 'there is no such account');
        return found;
      },
    }),
    endpoint({
      method: 'POST',
      path: '/search/contact',
      needs: 'session',
      body: z.object({ phone: z.string() }),
      answer: z.object({ results: z.array(hit) }),
      handle: ({ body, caller }) => ({ results: hitsOf(accounts.byPhone(body.phone), caller.userId) }),
    }),
    endpoint({
      method: 'POST',
      path: '/relationships/requests',
      needs: 'card',
      body: z.object({ targetUserId: id, searchResolutionToken: z.string(), idempotencyKey: id }),
      answer: z.object({ outcome: z.string(), relationship }),
      handle: ({ body, caller: { userId } }) => {
        const request = relationships.request(userId, body);
        return { outcome: request.state, relationship: viewOf(request.relationship, userId) };
      },
    }),
    endpoint({
      method: 'GET',
      path: '/relationships/requests/by-key/:idempotencyKey',
      needs: 'session',
      params: z.object({ idempotencyKey: id }),
      answer: z.object({ request: z.object({ state: z.string() }), relationship }),
      handle: ({ params, caller: { userId } }) => {
        // Lets a client that never got the answer to its request learn what became of it, by the
        // key it chose itself.
        const request = relationships.requestByKey(userId, params.idempotencyKey);
        if (!request) throw notFound();
        return { request, relationship: viewOf(request.relationship, userId) };
      },
    }),
    ...(['accept', 'decline', 'withdraw'] as const).map((answer) =>
      endpoint({
        method: 'POST',
        path: `/relationships/requests/:requestId/${answer}`,
        needs: 'card',
        params: z.object({ requestId: z.string() }),
        answer: z.object({ relationship }),
        // The last word of the path is handed on as the answer, so the three endpoints differ in
        // nothing else.
        handle: ({ params, caller: { userId } }) => ({
          relationship: viewOf(relationships.answer(params.requestId, userId, answer), userId),
        }),
      }),
    ),
    endpoint({
      method: 'POST',
      path: '/relationships/:relationshipId/end',
      needs: 'card',
      params: z.object({ relationshipId: z.string() }),
      answer: z.object({ relationship }),
      handle: ({ params, caller: { userId } }) => ({
        relationship: viewOf(relationships.end(params.relationshipId, userId), userId),
      }),
    }),
  ];
}

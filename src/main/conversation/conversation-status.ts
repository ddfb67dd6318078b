/*
 * Reduces account, card access and contacts to one status by testing them in a fixed order, so
 * that an earlier gap hides the later ones.
 */
import type { ConversationStatus } from '#shared/conversation';
import type { CardAccess } from '#shared/space';
import type { RelationshipSnapshot } from './relationship-sync';

/** The first thing that is missing: the account, the card, its PIN, the contacts. */
export function conversationStatusOf(
  userId: string | null,
  access: CardAccess,
  snapshot: Pick<RelationshipSnapshot, 'complete' | 'lastFailed'> | null,
  revision: number,
): ConversationStatus {
  if (userId === null) return { kind: 'unavailable' };
  if (access.kind === 'blocked') return { kind: 'card', card: access.status };
  if (access.kind === 'pin-required')
    return { kind: 'pin-required', ...(access.afterSleep && { afterSleep: true }) };
  // A complete snapshot stays ready even when its last sync failed. lastFailed decides only while
  // the snapshot is incomplete.
  if (snapshot?.complete) return { kind: 'ready', revision };
  return { kind: snapshot?.lastFailed ? 'read-failed' : 'loading' };
}

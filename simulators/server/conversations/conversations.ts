import { randomUUID } from 'node:crypto';
import type { Collection, Store } from '../frame/store';

interface Conversation {
  userIds: readonly [string, string];
}

export class Conversations {
  private readonly conversations: Collection<Conversation>;

  constructor(store: Store) {
    this.conversations = store.collection('conversations');
  }

  /** Gives its id. */
  begin(userIds: readonly [string, string]): string {
    const conversationId = randomUUID();
    this.conversations.put(conversationId, { userIds });
    return conversationId;
  }

  /** The other person; undefined where this one takes no part. */
  counterpart(conversationId: string, userId: string): string | undefined {
    const userIds = this.conversations.get(conversationId)?.userIds;
    return userIds?.includes(userId) ? userIds.find((other) => other !== userId) : undefined;
  }
}

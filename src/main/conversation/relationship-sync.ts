import { coalesced } from '../order/coalesced';
import { MAX_PAGES } from './conversation-api';
import type { RelationshipClient, RelationshipView } from './relationship-client';
import { perScope, type ScopeOf } from './scope';

export interface RelationshipSnapshot {
  /** A sync has reached the last page. It stays so when a later one fails. */
  readonly complete: boolean;
  readonly lastFailed: boolean;
  /** By their ids. */
  readonly relationships: ReadonlyMap<string, RelationshipView>;
  /** Whom a conversation is named after is also whose messages it shows. */
  readonly byConversation: ReadonlyMap<string, RelationshipView>;
}

interface Known {
  cursor: string;
  complete: boolean;
  lastFailed: boolean;
  relationships: Map<string, RelationshipView>;
  byConversation: Map<string, RelationshipView>;
}

export interface RelationshipSyncDeps {
  client: Pick<RelationshipClient, 'list'>;
  scope: ScopeOf;
  onChange(): void;
}

/** The owner's relationships, in memory; each sync reads what has changed since the last. */
export class RelationshipSync {
  readonly sync = coalesced(() => this.pass());
  private readonly known: () => Known | null;

  constructor(private readonly deps: RelationshipSyncDeps) {
    this.known = perScope(deps.scope, () => ({
      cursor: '',
      complete: false,
      lastFailed: false,
      relationships: new Map(),
      byConversation: new Map(),
    }));
  }

  /** Null without a scope. */
  snapshot(): RelationshipSnapshot | null {
    return this.known();
  }

  /** Takes what a change has answered; the caller has seen to it that the scope is still the same. */
  apply(view: RelationshipView): void {
    const known = this.known();
    if (known && merge(known, view)) this.deps.onChange();
  }

  private async pass(): Promise<'ok' | 'failed' | 'inactive'> {
    const known = this.known();
    if (!known) return 'inactive';
    let hasChanged = false;
    let isAtEnd = false;
    for (let pages = 0; pages < MAX_PAGES && !isAtEnd; pages++) {
      const page = await this.deps.client.list(known.cursor);
      if (known !== this.known()) return 'inactive';
      if (!page.ok) break;
      for (const view of page.value.records) hasChanged = merge(known, view) || hasChanged;
      known.cursor = page.value.syncCursor;
      isAtEnd = page.value.nextCursor === null;
    }
    hasChanged ||= isAtEnd ? known.lastFailed || !known.complete : !known.lastFailed;
    known.complete ||= isAtEnd;
    known.lastFailed = !isAtEnd;
    if (hasChanged) this.deps.onChange();
    return isAtEnd ? 'ok' : 'failed';
  }
}

/** Whether it was news. */
function merge({ relationships, byConversation }: Known, view: RelationshipView): boolean {
  const kept = relationships.get(view.relationshipId);
  if (kept && kept.syncRev >= view.syncRev) return false;
  relationships.set(view.relationshipId, view);
  if (view.conversationId) byConversation.set(view.conversationId, view);
  return true;
}

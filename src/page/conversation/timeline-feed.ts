import type { PendingSend, TimelineItem, TimelinePage } from '#shared/conversation';
import { sameData } from '../lib/same-data';
import { Store } from '../lib/store';

export interface Timeline {
  phase: 'loading' | 'failed' | 'ready';
  /** All that was read so far, the oldest first. What hasn't changed stays the same object. */
  items: readonly TimelineItem[];
  pending: readonly PendingSend[];
  /** False while messages may be missing at the end or in between. */
  complete: boolean;
  hasMore: boolean;
  older: 'idle' | 'loading' | 'failed';
}

const EMPTY = { items: [], pending: [], complete: true, hasMore: false, older: 'idle' } as const;

/** The messages of one conversation, for as long as it is open. */
export class TimelineFeed extends Store<Timeline> {
  private latestReload = 0;
  private reloading = false;

  constructor(private readonly conversationId: string) {
    super({ phase: 'loading', ...EMPTY });
  }

  /** Reads the newest page, and back from there to what is known. True if this read is what is now shown. */
  async reload(): Promise<boolean> {
    const mine = ++this.latestReload;
    this.reloading = true;
    const page = await this.read();
    let read = page.ok ? page.items : [];
    while (page.ok && page.complete && mine === this.latestReload) {
      const beforeSeq = seqAboveHole(mergeBySeq(this.state.items, read));
      if (beforeSeq === null) break;
      const earlier = await this.read(beforeSeq);
      if (!earlier.ok || earlier.items.at(-1)?.seq !== beforeSeq - 1) break;
      read = mergeBySeq(earlier.items, read);
    }
    if (mine !== this.latestReload) return false;
    this.reloading = false;
    if (!page.ok) {
      this.change({ phase: 'failed', ...EMPTY, complete: false });
      return false;
    }
    const items = withDelivered(mergeBySeq(this.state.items, read));
    this.change({
      phase: 'ready',
      items,
      pending: keptIfSame(this.state.pending, page.pending),
      complete: page.complete && seqAboveHole(items) === null,
      hasMore: items[0]?.seq === page.items[0]?.seq ? page.hasMore : items[0]?.seq !== 1,
    });
    return true;
  }

  async loadOlder(): Promise<void> {
    const first = this.state.items[0];
    if (!first || this.state.older === 'loading') return;
    this.change({ older: 'loading' });
    const page = await this.read(first.seq);
    if (this.state.phase !== 'ready') return;
    // Without the service a page holds only what this computer has.
    if (!page.ok || (!page.complete && page.items.length === 0)) return this.change({ older: 'failed' });
    const items = mergeBySeq(page.items, this.state.items);
    const complete = this.state.complete && seqAboveHole(items) === null;
    this.change({ items, complete, hasMore: page.hasMore, older: 'idle' });
  }

  /** Follows the progress of sends. One that has ended keeps its row until its message can take the place. */
  async pollPending(): Promise<void> {
    const { conversationId } = this;
    const open = await cvlClient.conversation.pending({ conversationId }).catch(() => null);
    if (open === null) return;
    const sends = new Map([...this.state.pending, ...open].map((send) => [send.clientMessageId, send]));
    const pending = keptIfSame(this.state.pending, [...sends.values()]);
    if (pending !== this.state.pending) this.change({ pending });
    if (pending.length > open.length && !this.reloading) await this.reload();
  }

  private read(beforeSeq?: number): Promise<TimelinePage> {
    return cvlClient.conversation
      .timeline({ conversationId: this.conversationId, ...(beforeSeq !== undefined && { beforeSeq }) })
      .catch(() => ({ ok: false, reason: 'not-ready' }));
  }
}

const keptIfSame = <Value>(known: Value, read: Value): Value => (sameData(known, read) ? known : read);

/** Both in order. The newer wins; where it says nothing new, the older object stays, and so does the list. */
export function mergeBySeq(
  older: readonly TimelineItem[],
  newer: readonly TimelineItem[],
): readonly TimelineItem[] {
  const from = newer[0]?.seq ?? Number.POSITIVE_INFINITY;
  const untouched = older.findLastIndex(({ seq }) => seq < from) + 1;
  const bySeq = new Map(older.slice(untouched).map((item) => [item.seq, item]));
  const changed = newer.filter((item) => !sameData(bySeq.get(item.seq), item));
  if (changed.length === 0) return older;
  for (const item of changed) bySeq.set(item.seq, item);
  return older.slice(0, untouched).concat([...bySeq.values()].sort((a, b) => a.seq - b.seq));
}

/** The first message after the last gap; null without one. */
function seqAboveHole(items: readonly TimelineItem[]): number | null {
  if (items.length === 0 || items.at(-1)!.seq - items[0]!.seq === items.length - 1) return null;
  return items.findLast(({ seq }, at) => at > 0 && items[at - 1]!.seq !== seq - 1)?.seq ?? null;
}

/** Messages are delivered in order, and those that have left the newest page aren't read again. */
function withDelivered(items: readonly TimelineItem[]): readonly TimelineItem[] {
  const upToSeq = items.findLast(({ delivered }) => delivered)?.seq ?? 0;
  const isBehind = ({ seq, delivered }: TimelineItem) => delivered === false && seq < upToSeq;
  return items.some(isBehind)
    ? items.map((item) => (isBehind(item) ? { ...item, delivered: true } : item))
    : items;
}

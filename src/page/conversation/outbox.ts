import type { TextKey } from '@corvel/i18n';
import type { StateAtom } from '@corvel/page-runtime';
import type { ConversationStatus, PendingSend, TimelineItem } from '#shared/conversation';
import { Store } from '../lib/store';

interface WrittenText {
  /** Names its row. */
  key: string;
  conversationId: string;
  text: string;
  /** Its message, once there is one, comes after this. While it waits for its turn, none can be its own. */
  afterSeq: number;
}

/** A text from the press of the button until a timeline read after the answer shows what became of it. */
export type OwnText = WrittenText & { clientMessageId?: string } & (
    | { state: 'sending' | 'unknown' | 'not-sent' }
    | { state: 'sent'; seq: number }
  );

/** A row below the messages: a send that is open, or a text that has arrived and isn't read back yet. */
export type OpenSend = Omit<PendingSend, 'state'> & { state: PendingSend['state'] | 'sent' };

interface OutboxState {
  /** What stands in each conversation's field. */
  drafts: ReadonlyMap<string, string>;
  texts: readonly OwnText[];
  /** Client message ids of the sends that are being checked. */
  checking: ReadonlySet<string>;
}

const NOTHING: OutboxState = { drafts: new Map(), texts: [], checking: new Set() };

/** What the user has written and the service doesn't have yet. It outlives every screen, but not the card. */
export class Outbox extends Store<OutboxState> {
  private keys = 0;
  private generation = 0;
  /** For each conversation with a text on its way, those that wait behind it. */
  private readonly queues = new Map<string, WrittenText[]>();

  constructor() {
    super(NOTHING);
  }

  write(conversationId: string, text: string): void {
    this.change({ drafts: new Map(this.state.drafts).set(conversationId, text) });
  }

  /**
   * Empties the field and shows the text at once; it leaves when those before it have been answered. Gives what to tell
   * the user if something wasn't sent, once for all the texts that waited together.
   */
  async send(conversationId: string, text: string, lastSeq: number): Promise<TextKey | null> {
    const own = { key: `own-${++this.keys}`, conversationId, text, afterSeq: lastSeq };
    this.write(conversationId, '');
    this.keep({ ...own, afterSeq: Number.POSITIVE_INFINITY, state: 'sending' });
    const waiting = this.queues.get(conversationId);
    if (waiting) {
      waiting.push(own);
      return null;
    }
    return this.sendInTurn(conversationId, [own]);
  }

  /**
   * Asks what became of a send whose outcome is open, and gives what to tell the user. A text that never arrived is back
   * in its field, to be sent again. A file isn't: its row leads to its job, which can go on, and another would send it
   * twice.
   */
  async check(
    conversationId: string,
    { clientMessageId, text, progress }: OpenSend,
  ): Promise<TextKey | null> {
    const { generation } = this;
    this.change({ checking: new Set(this.state.checking).add(clientMessageId) });
    const result = await cvlClient.conversation
      .checkSend({ clientMessageId })
      .catch(() => ({ state: 'unknown' }) as const);
    this.change({ checking: new Set([...this.state.checking].filter((id) => id !== clientMessageId)) });
    // It was settled by itself meanwhile, and the timeline shows how.
    if (result.state === 'failed' && result.reason === 'not-found') return null;
    if (result.state !== 'sent' && result.state !== 'not-sent') return 'conv.contacts.op.unknown';
    const isFile = progress !== undefined;
    if (isFile) return null;
    if (generation === this.generation) {
      const key =
        this.state.texts.find((own) => own.clientMessageId === clientMessageId)?.key ?? clientMessageId;
      this.keep({ key, conversationId, text, afterSeq: 0, clientMessageId, ...result });
      if (result.state === 'not-sent') this.putBack(conversationId, text);
    }
    return result.state === 'not-sent' ? 'conv.status.not-sent' : null;
  }

  textsOf(conversationId: string): OwnText[] {
    return this.state.texts.filter((own) => own.conversationId === conversationId);
  }

  /** The timeline speaks for these from now on. */
  forget(told: readonly OwnText[]): void {
    if (told.length > 0) this.change({ texts: this.state.texts.filter((own) => !told.includes(own)) });
  }

  clear(): void {
    this.generation++;
    this.queues.clear();
    this.change(NOTHING);
  }

  /** None overtakes a text that failed: those behind it go back into the field with it. */
  private async sendInTurn(conversationId: string, queue: WrittenText[]): Promise<TextKey | null> {
    const { generation } = this;
    this.queues.set(conversationId, queue);
    for (let next = queue.shift(); next; next = queue.shift()) {
      const sentSeqs = this.textsOf(conversationId).map((own) => (own.state === 'sent' ? own.seq : 0));
      const own = { ...next, afterSeq: Math.max(next.afterSeq, ...sentSeqs) };
      this.keep({ ...own, state: 'sending' });
      const result = await cvlClient.conversation
        .sendText({ conversationId, text: own.text })
        .catch(() => ({ state: 'unknown', clientMessageId: '' }) as const);
      if (generation !== this.generation)
        return result.state === 'failed' || queue.length > 0 ? 'conv.status.not-sent' : null;
      if (result.state === 'failed') {
        this.queues.delete(conversationId);
        const unsent = [own, ...queue];
        for (const each of unsent) this.keep({ ...each, state: 'not-sent' });
        this.putBack(conversationId, unsent.map(({ text }) => text).join('\n'));
        return result.reason === 'rate-limited' ? 'conv.compose.rate-limited' : 'conv.compose.failed';
      }
      this.keep({ ...own, ...result });
    }
    this.queues.delete(conversationId);
    return null;
  }

  private keep(own: OwnText): void {
    const { texts } = this.state;
    const known = texts.some(({ key }) => key === own.key);
    this.change({
      texts: known ? texts.map((other) => (other.key === own.key ? own : other)) : [...texts, own],
    });
  }

  /** Before whatever was written meanwhile. */
  private putBack(conversationId: string, text: string): void {
    const written = this.state.drafts.get(conversationId);
    this.write(conversationId, written ? `${text}\n${written}` : text);
  }
}

const outboxes = new WeakMap<StateAtom<ConversationStatus>, Outbox>();

/** The page's one outbox. It is emptied whenever conversations stop being ready, whichever screen is shown then. */
export function outboxOf(status: StateAtom<ConversationStatus>): Outbox {
  const known = outboxes.get(status);
  if (known) return known;
  const outbox = new Outbox();
  outboxes.set(status, outbox);
  status.subscribe(() => status.get().kind === 'ready' || outbox.clear());
  return outbox;
}

/** Each send once, in the newest state that is known of it, whether the timeline or the answer came first. */
export function openSends(
  items: readonly TimelineItem[],
  pending: readonly PendingSend[],
  texts: readonly OwnText[],
): OpenSend[] {
  const others = pending.filter((send) => !texts.some((own) => isSameSend(own, send)));
  const shown = texts.flatMap((own): OpenSend[] =>
    own.state === 'not-sent' || isAmong(items, own)
      ? []
      : [{ clientMessageId: own.clientMessageId || own.key, text: own.text, state: own.state }],
  );
  return [...others, ...shown];
}

/** The page learns a send's id only when its outcome is open. */
function isSameSend(own: OwnText, send: PendingSend): boolean {
  if (own.clientMessageId === send.clientMessageId) return true;
  return send.state === 'sending' && !send.progress && send.text === own.text;
}

function isAmong(items: readonly TimelineItem[], own: OwnText): boolean {
  for (let at = items.length - 1; at >= 0; at--) {
    const { seq, fromMe, text } = items[at]!;
    if (seq <= own.afterSeq) break;
    if (own.state === 'sent' ? seq === own.seq : fromMe && text === own.text) return true;
  }
  return false;
}

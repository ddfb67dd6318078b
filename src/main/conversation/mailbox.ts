import type { PendingSend, SendProgress } from '#shared/conversation';
import type { GmKeyring } from '../gm/key-service';
import { type SerialChain, serialChain } from '../order/serial-chain';
import { History } from './history';
import type { MessageContent } from './local-message';
import type { ConversationSummary, MessageHead, ServerMessage } from './message-client';
import { MessageCrypto } from './message-crypto';
import type { MessageStore } from './message-store';

export interface OpenSend extends Pick<PendingSend, 'clientMessageId' | 'text'> {
  conversationId: string;
  state: 'sending' | 'unknown';
  progress?: SendProgress;
  /** What is stored once it is sent; a file has it from the moment its message leaves. */
  content?: MessageContent;
  /** Its message, when that was fetched before the service had answered. */
  arrived?: MessageHead;
}

/** What is known of one conversation without the card. */
export interface Thread {
  summary: ConversationSummary;
  /** Fetched and not yet stored, by `seq`. */
  inbox: Map<number, ServerMessage>;
  /** The highest number fetched. */
  fetched: number;
}

/** All that the message service holds for one signed-in account, in memory alone. */
export class Mailbox {
  cursor = '';
  /** A request of the last sync has failed, or the card has over what it brought. */
  isBehind = false;
  /** By conversation id. */
  readonly threads = new Map<string, Thread>();
  /** By client message id, the oldest first. */
  readonly sends = new Map<string, OpenSend>();
  /** By client message id, the texts that the service didn't have when it was asked. Their requests may only be late. */
  readonly missing = new Map<string, Pick<OpenSend, 'conversationId' | 'text'>>();
  /** By conversation id: texts leave in the order in which they were written. */
  private readonly turns = new Map<string, SerialChain>();

  constructor(readonly owner: string) {}

  /** Answers can overtake each other, and none of the numbers ever falls. */
  learn(summary: ConversationSummary): void {
    const thread = this.threads.get(summary.conversationId);
    if (!thread) {
      this.threads.set(summary.conversationId, {
        summary,
        inbox: new Map(),
        fetched: summary.myDeliveredUpToSeq,
      });
      return;
    }
    const kept = thread.summary;
    thread.summary = {
      ...(summary.lastSeq < kept.lastSeq ? kept : summary),
      myDeliveredUpToSeq: Math.max(kept.myDeliveredUpToSeq, summary.myDeliveredUpToSeq),
      peerDeliveredUpToSeq: Math.max(kept.peerDeliveredUpToSeq, summary.peerDeliveredUpToSeq),
    };
  }

  turnOf(conversationId: string): SerialChain {
    const turn = this.turns.get(conversationId) ?? serialChain();
    this.turns.set(conversationId, turn);
    return turn;
  }
}

/** The mailbox with the verified card: what reading and sending take. */
export class Desk {
  readonly crypto: MessageCrypto;
  private readonly histories = new Map<string, History>();

  constructor(
    readonly mailbox: Mailbox,
    readonly store: MessageStore,
    ring: GmKeyring,
    /** False once the account or the card is another. */
    readonly isCurrent: () => boolean,
  ) {
    this.crypto = new MessageCrypto(ring, isCurrent);
  }

  historyOf(conversationId: string): History {
    const history =
      this.histories.get(conversationId) ?? new History(this.store, this.mailbox.owner, conversationId);
    this.histories.set(conversationId, history);
    return history;
  }
}

export interface MailboxesDeps {
  userId(): string | null;
  /** Of the verified card. */
  gm(): GmKeyring | null;
  /** Of the verified card's area. */
  store(): Promise<MessageStore | null>;
}

/** Follows the account and the card: another account gets another mailbox, another card another desk. */
export class Mailboxes {
  private mailbox: Mailbox | null = null;
  private lastDesk: Desk | null = null;

  constructor(private readonly deps: MailboxesDeps) {}

  current(): Mailbox | null {
    const owner = this.deps.userId();
    if (owner !== (this.mailbox?.owner ?? null)) {
      this.mailbox = owner === null ? null : new Mailbox(owner);
      this.lastDesk = null;
    }
    return this.mailbox;
  }

  hasCard(): boolean {
    return this.deps.gm() !== null;
  }

  /** Null without a verified card, or while its area can't be opened. */
  async desk(): Promise<Desk | null> {
    const [mailbox, ring] = [this.current(), this.deps.gm()];
    if (!mailbox || !ring) return null;
    const isCurrent = () => mailbox === this.current() && ring === this.deps.gm();
    const store = await this.deps.store();
    if (!store || !isCurrent()) return null;
    if (this.lastDesk?.store !== store || !this.lastDesk.isCurrent()) {
      this.lastDesk = new Desk(mailbox, store, ring, isCurrent);
    }
    return this.lastDesk;
  }

  /** Forgets the keys, and all that was decrypted with them. */
  resetKeys(): void {
    this.lastDesk = null;
  }
}

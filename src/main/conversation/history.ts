import { log } from '@corvel/log';
import { type SerialChain, serialChain } from '../order/serial-chain';
import { isReadable, type LocalMessage, type LocalMessages, merged, recordAt } from './local-message';
import type { ServerMessage } from './message-client';
import type { MessageCrypto } from './message-crypto';
import type { MessageStore } from './message-store';

/**
 * One conversation as this computer can read it: what the store holds, and what was decrypted and isn't there yet. So
 * nothing waits for a write before it shows, and a full disk hides nothing.
 */
export class History {
  private unstored: LocalMessages = [];
  private readonly decrypting: SerialChain = serialChain();

  constructor(
    private readonly store: Pick<MessageStore, 'load' | 'put'>,
    private readonly owner: string,
    private readonly conversationId: string,
  ) {}

  async records(): Promise<LocalMessages> {
    // Taken first: what is stored during the wait leaves it.
    const { unstored } = this;
    return merged(await this.store.load(this.owner, this.conversationId), [...unstored, ...this.unstored]);
  }

  add(records: readonly LocalMessage[]): void {
    this.unstored = merged(this.unstored, records);
  }

  /** Adds those that can't be read here yet, each once however many ask. Tells whether that brought news. */
  decrypt(messages: readonly ServerMessage[], crypto: MessageCrypto): Promise<boolean> {
    if (messages.length === 0) return Promise.resolve(false);
    return this.decrypting(async () => {
      const known = await this.records();
      const due = messages.filter(
        (message) => !isReadable(recordAt(known, message.seq)) && !crypto.isGivenUp(message),
      );
      const records = await crypto.decrypt(this.conversationId, due);
      this.add(records);
      return merged(known, records) !== known;
    });
  }

  /** Whether all that was added before is on disk now. */
  async save(): Promise<boolean> {
    const saving = new Set(this.unstored);
    if (saving.size === 0) return true;
    try {
      await this.store.put(this.owner, this.conversationId, saving);
    } catch (error) {
      log.warn(`[conversation] messages up to ${this.unstored.at(-1)?.seq} could not be stored`, error);
      return false;
    }
    this.unstored = this.unstored.filter((record) => !saving.has(record));
    return true;
  }
}

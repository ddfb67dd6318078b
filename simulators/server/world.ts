import { Accounts } from './account/accounts';
import { Sessions } from './account/sessions';
import { SmsCodes, type SmsMessage } from './account/sms';
import { Tickets } from './account/tickets';
import { CardSignatures } from './cards/card-signature';
import { Cards } from './cards/cards';
import { Conversations } from './conversations/conversations';
import { RateLimits } from './frame/rate-limit';
import { Store } from './frame/store';
import { Keys } from './keys/keys';
import { Updates } from './updates/updates';

export interface WorldOptions {
  /** Native path of the folder that holds everything the service remembers. */
  folder: string;
  deliverSms(message: SmsMessage): void;
  /** Takes a line about a failure of the service itself. */
  report?(line: string): void;
  /** Milliseconds since the epoch. */
  now?(): number;
}

/** What the areas of the service share: each finds here what the others know. */
export type World = ReturnType<typeof createWorld>;

export function createWorld({ folder, deliverSms, report = console.error, now = Date.now }: WorldOptions) {
  const store = new Store(folder);
  const limits = new RateLimits(now);
  const cards = new Cards(store);
  const conversations = new Conversations(store);
  return {
    store,
    now,
    report,
    limits,
    updates: new Updates(store),
    accounts: new Accounts(store, now),
    sessions: new Sessions(store, now),
    sms: new SmsCodes(store, now, limits, deliverSms),
    tickets: new Tickets(store, now),
    cards,
    cardSignatures: new CardSignatures(cards, now),
    conversations,
    keys: new Keys(store, cards, conversations),
  };
}

import { Accounts } from './account/accounts';
import { Sessions } from './account/sessions';
import { SmsCodes, type SmsMessage } from './account/sms';
import { Tickets } from './account/tickets';
import { Activations } from './cards/activations';
import { CardSignatures } from './cards/card-signature';
import { Cards } from './cards/cards';
import { Computers } from './cards/computers';
import { PinResets } from './cards/pin-resets';
import { createCloud } from './cloud/cloud';
import { Attachments } from './conversations/attachments';
import { Changes } from './conversations/changes';
import { Conversations } from './conversations/conversations';
import { Messages } from './conversations/messages';
import { Profiles } from './conversations/profiles';
import { Push } from './conversations/push';
import { Relationships } from './conversations/relationships';
import { RateLimits } from './frame/rate-limit';
import { Store } from './frame/store';
import { Keys } from './keys/keys';
import { RecoveryCases } from './recovery/recovery-cases';
import { Updates } from './updates/updates';

export interface WorldOptions {
  /** Native path of the folder that holds everything the service remembers. */
  folder: string;
  deliverSms(message: SmsMessage): void;
  /** Takes a line about a failure of the service itself. */
  report?(line: string): void;
  /** Milliseconds since the epoch. */
  now?(): number;
  /** Nobody reviews applications for a replacement: the first new card that asks counts as the one sent. */
  unattended?: boolean;
}

/** What the areas of the service share: each finds here what the others know. */
export type World = ReturnType<typeof createWorld>;

export function createWorld({
  folder,
  deliverSms,
  report = console.error,
  now = Date.now,
  unattended = false,
}: WorldOptions) {
  const store = new Store(folder);
  const limits = new RateLimits(now);
  const cards = new Cards(store);
  const accounts = new Accounts(store, now);
  const sessions = new Sessions(store, now);
  const push = new Push(sessions);
  const changes = new Changes(store);
  const conversations = new Conversations(store, changes, push);
  const relationships = new Relationships(store, now, changes, conversations, push);
  const attachments = new Attachments(store);
  const sms = new SmsCodes(store, now, limits, deliverSms);
  const keys = new Keys(store, cards, conversations);
  const recoveries = new RecoveryCases(store, now, cards, keys);
  return {
    store,
    now,
    report,
    unattended,
    limits,
    updates: new Updates(store),
    accounts,
    sessions,
    sms,
    tickets: new Tickets(store, now),
    cards,
    cardSignatures: new CardSignatures(cards, now),
    activations: new Activations(store, cards, recoveries),
    computers: new Computers(store, now),
    pinResets: new PinResets(store, sms),
    push,
    conversations,
    relationships,
    attachments,
    messages: new Messages(store, now, { conversations, relationships, attachments, keys }),
    profiles: new Profiles(store, now, { accounts, relationships, push }),
    keys,
    recoveries,
    cloud: createCloud(store, now),
  };
}

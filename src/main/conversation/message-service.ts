/*
 * Builds the parts that handle the owner's messages, and hands them out as fields without adding
 * any logic of its own.
 */
import { InboxSync } from './inbox-sync';
import { Mailboxes, type MailboxesDeps } from './mailbox';
import type { MessageClient } from './message-client';
import { MessageReads, type MessageReadsDeps } from './message-reads';
import { MessageSends, type MessageSendsDeps } from './message-sends';

export interface MessageServiceDeps
  extends MailboxesDeps,
    Pick<MessageSendsDeps, 'taskSends' | 'checkTask' | 'onChange'>,
    Pick<MessageReadsDeps, 'relationshipOf'> {
  client: MessageClient;
}

/** The signed-in owner's messages, by subject. It has no timer: the host says when to look. */
export class MessageService {
  readonly mailboxes: Mailboxes;
  readonly sends: MessageSends;
  readonly reads: MessageReads;
  readonly syncInbox: () => Promise<void>;

  constructor(deps: MessageServiceDeps) {
    // Sends, reads and sync have to share this one instance: open sends and threads live in its
    // mailbox, and what one part changes there the others must see.
    const mailboxes = new Mailboxes(deps);
    const sends = new MessageSends({ ...deps, mailboxes });
    this.mailboxes = mailboxes;
    this.sends = sends;
    this.reads = new MessageReads({ ...deps, mailboxes, sends });
    this.syncInbox = new InboxSync({ ...deps, mailboxes, sends }).sync;
  }
}

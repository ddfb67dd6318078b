import { randomUUID } from 'node:crypto';
import { log } from '@corvel/log';
import {
  checkText,
  type PendingSend,
  type PendingSendSummary,
  type SendCheckResult,
  type SendFailure,
  type SendResult,
} from '#shared/conversation';
import type { TaskStatus } from '#shared/tasks';
import { GmKeyError } from '../gm/key-error';
import { MESSAGE_SUITE } from '../gm/message-seal';
import { failed } from '../results';
import { localMessageOf, type MessageContent } from './local-message';
import type { Desk, Mailbox, Mailboxes, OpenSend } from './mailbox';
import type { MessageClient, MessageHead } from './message-client';
import type { SealedPayload } from './message-crypto';
import { notDone } from './results';

/** How a file's job shows in its conversation while it isn't at work here; null: not at all. */
const JOB_STATES: Record<TaskStatus, PendingSend['state'] | null> = {
  queued: 'sending',
  running: 'sending',
  'waiting-card': 'sending',
  'waiting-network': 'sending',
  pausing: 'paused',
  paused: 'paused',
  'needs-action': 'attention',
  unknown: 'task-unknown',
  cancelling: null,
  completed: null,
  cancelled: null,
  ended: null,
};

export interface TaskSend {
  id: string;
  clientMessageId: string;
  name: string;
  status: TaskStatus;
}

export interface MessageSendsDeps {
  client: Pick<MessageClient, 'sendText' | 'byClientId'>;
  mailboxes: Pick<Mailboxes, 'current' | 'desk'>;
  /** The jobs that send files in that conversation. */
  taskSends(conversationId: string): TaskSend[];
  checkTask(id: string): Promise<unknown>;
  onChange(): void;
}

type ReadySend = OpenSend & { content: MessageContent };

/** The messages that aren't known to be with the service. None is ever sent twice unless the user asks for it. */
export class MessageSends {
  constructor(private readonly deps: MessageSendsDeps) {}

  async sendText(conversationId: string, text: string): Promise<SendResult> {
    const check = checkText(text);
    if (!check.ok) return failed(check.reason);
    const desk = await this.deps.mailboxes.desk();
    if (!desk) return failed('not-ready');
    const { owner, missing, sends } = desk.mailbox;
    // Sent again under its first id, the service takes the two for one, whichever comes first.
    const first = [...missing].find(
      ([id, earlier]) => earlier.conversationId === conversationId && earlier.text === text && !sends.has(id),
    );
    const clientMessageId = first?.[0] ?? randomUUID();
    const identity = { conversationId, senderUserId: owner, clientMessageId };
    const send: ReadySend = {
      conversationId,
      clientMessageId,
      text,
      state: 'sending',
      content: { text, file: null },
    };
    return this.runSend(desk, send, () => desk.crypto.sealText(identity, text));
  }

  /** Texts and files alike. */
  async runSend(desk: Desk, send: ReadySend, seal: () => Promise<SealedPayload>): Promise<SendResult> {
    const { mailbox } = desk;
    const { conversationId, clientMessageId } = send;
    this.show(mailbox, send);
    const answer = await mailbox.turnOf(conversationId)(() => this.transmit(desk, send, seal));

    const outcome = send.arrived ?? answer;
    if (typeof outcome === 'object') {
      await this.recordSent(mailbox, desk, send, outcome);
      return { state: 'sent', seq: outcome.seq, messageId: outcome.messageId };
    }
    if (outcome !== 'unknown') {
      this.remove(mailbox, clientMessageId);
      return failed(outcome);
    }
    this.show(mailbox, { ...send, state: 'unknown' });
    return { state: 'unknown', clientMessageId };
  }

  async checkSend(clientMessageId: string): Promise<SendCheckResult> {
    const mailbox = this.deps.mailboxes.current();
    const send = mailbox?.sends.get(clientMessageId);
    if (!mailbox || send?.state !== 'unknown') return failed('not-found');
    let result = await this.lookUp(mailbox, send);
    // The sync may have brought it since the service was asked.
    if (result.state === 'not-sent' && send.arrived) result = { state: 'sent', seq: send.arrived.seq };
    if (result.state === 'not-sent' && !send.progress) mailbox.missing.set(clientMessageId, send);
    if (result.state === 'sent' || result.state === 'not-sent')
      await this.checkJobs(send.conversationId, [send]);
    return result;
  }

  /** Asks the service whether it has that message, and settles the send by its answer. */
  async lookUp(
    mailbox: Mailbox,
    send: Pick<OpenSend, 'conversationId' | 'clientMessageId' | 'content'>,
  ): Promise<SendCheckResult> {
    const { client, mailboxes } = this.deps;
    const answer = await client.byClientId(send.conversationId, send.clientMessageId);
    const desk = answer.ok ? await mailboxes.desk() : null;
    if (mailbox !== mailboxes.current()) return failed('not-ready');
    if (answer.ok) {
      // An earlier run of a file's job may have sent it, with another upload.
      const isSame = (send.content?.file?.attachmentId ?? null) === answer.value.attachmentId;
      await this.recordSent(mailbox, desk, isSame ? send : { ...send, content: undefined }, answer.value);
      return { state: 'sent', seq: answer.value.seq };
    }
    if (answer.reason !== 'not-found') return notDone(answer.reason);
    this.remove(mailbox, send.clientMessageId);
    return { state: 'not-sent' };
  }

  /** The service has these messages, so whichever of them is still open here is settled. */
  settle(mailbox: Mailbox, conversationId: string, messages: readonly MessageHead[]): void {
    const own = messages.filter(({ fromMe }) => fromMe);
    for (const message of own) {
      mailbox.missing.delete(message.clientMessageId);
      const send = mailbox.sends.get(message.clientMessageId);
      if (send) send.arrived = message;
      if (send?.state === 'unknown') this.remove(mailbox, send.clientMessageId);
    }
    const files = own.filter(({ kind }) => kind === 'file');
    if (files.length > 0) void this.checkJobs(conversationId, files);
  }

  /** Nothing is read for it. */
  pendingFor(conversationId: string): PendingSend[] {
    const live = [...(this.deps.mailboxes.current()?.sends.values() ?? [])]
      .filter((send) => send.conversationId === conversationId)
      .map(({ clientMessageId, text, state, progress }) => ({
        clientMessageId,
        conversationId,
        text,
        state,
        ...(progress && { progress }),
      }));
    return mergeTaskSends(live, this.deps.taskSends(conversationId));
  }

  pendingSummary(): PendingSendSummary[] {
    const summaries = new Map<string, PendingSendSummary>();
    for (const { conversationId, state } of this.deps.mailboxes.current()?.sends.values() ?? []) {
      const summary = summaries.get(conversationId) ?? { conversationId, unknown: 0, sending: 0 };
      summary[state] += 1;
      summaries.set(conversationId, summary);
    }
    return [...summaries.values()];
  }

  jobsChanged(): void {
    this.deps.onChange();
  }

  show(mailbox: Mailbox, send: OpenSend): void {
    mailbox.sends.set(send.clientMessageId, send);
    this.deps.onChange();
  }

  remove(mailbox: Mailbox | null, clientMessageId: string): void {
    mailbox?.sends.delete(clientMessageId);
    this.deps.onChange();
  }

  private async transmit(
    desk: Desk,
    { conversationId, clientMessageId, content: { file } }: ReadySend,
    seal: () => Promise<SealedPayload>,
  ): Promise<MessageHead | SendFailure | 'unknown'> {
    if (!desk.isCurrent()) return 'not-ready';
    const payload = await seal().catch(sealingFailure);
    if (typeof payload === 'string') return payload;
    if (!desk.isCurrent()) return 'not-ready';
    const answer = await this.deps.client.sendText(conversationId, {
      clientMessageId,
      suite: MESSAGE_SUITE,
      ...payload,
      ...(file ? { kind: 'file', attachmentId: file.attachmentId } : { kind: 'text' }),
    });
    if (answer.ok) return answer.value;
    if (answer.reason === 'unknown' || file) return answer.reason;
    // The key may be what was refused, as after the other person has got a new card.
    desk.crypto.dropTextKey(conversationId);
    if (answer.reason !== 'conflict') return answer.reason;
    // Its first request has arrived before, sealed on its own.
    const first = await this.deps.client.byClientId(conversationId, clientMessageId);
    return first.ok ? first.value : 'unknown';
  }

  /** Where it can't be stored, the next sync brings it. */
  private async recordSent(
    mailbox: Mailbox,
    desk: Desk | null,
    {
      conversationId,
      clientMessageId,
      content,
    }: Pick<OpenSend, 'conversationId' | 'clientMessageId' | 'content'>,
    message: MessageHead,
  ): Promise<void> {
    const history = desk?.historyOf(conversationId);
    const own = { ...message, fromMe: true, senderUserId: mailbox.owner, clientMessageId };
    if (content) history?.add([localMessageOf(own, content)]);
    const summary = mailbox.threads.get(conversationId)?.summary;
    if (summary) mailbox.learn({ ...summary, lastSeq: message.seq, lastMessageAt: message.createdAt });
    mailbox.missing.delete(clientMessageId);
    this.remove(mailbox, clientMessageId);
    await history?.save();
  }

  private async checkJobs(
    conversationId: string,
    settled: readonly { clientMessageId: string }[],
  ): Promise<void> {
    for (const { id, clientMessageId, status } of this.deps.taskSends(conversationId)) {
      if (status !== 'unknown' || !settled.some((send) => send.clientMessageId === clientMessageId)) continue;
      await this.deps.checkTask(id);
    }
  }
}

/** The live sends first, then the jobs that have outlived theirs. */
function mergeTaskSends(live: readonly PendingSend[], jobs: readonly TaskSend[]): PendingSend[] {
  const others = jobs.flatMap(({ clientMessageId, name, status }) => {
    const state = JOB_STATES[status];
    const isLive = live.some((send) => send.clientMessageId === clientMessageId);
    return state && !isLive ? [{ clientMessageId, text: name, state }] : [];
  });
  return [...live, ...others];
}

/** Nothing was sent, even where nobody knows what became of the key. */
function sealingFailure(error: unknown): SendFailure {
  log.warn('[conversation] a message could not be sealed', error);
  if (!(error instanceof GmKeyError) || error.reason === 'card') return 'card-signature';
  return error.reason === 'unknown' ? 'failed' : error.reason;
}

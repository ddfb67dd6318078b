import type { TextKey } from '@corvel/i18n';
import type { FilePlace, FileSaveFailure, SendFailure } from '#shared/conversation';
import type { Tell } from '../kit';
import { Store } from '../lib/store';

/** Of a send without a job. Any other stands in its conversation, and sending anew would send it twice. */
const SEND_FAILURE_KEYS: Partial<Record<SendFailure, TextKey>> = {
  'not-ready': 'conv.contacts.op.failed',
  'source-changed': 'conv.file.err.changed',
  'too-large': 'conv.file.err.too-large',
};

const SAVE_FAILURE_KEYS: Partial<Record<FileSaveFailure, TextKey>> = {
  'space-not-open': 'conv.file.save.space-closed',
  'outside-space': 'conv.file.save.outside',
  'target-exists': 'conv.file.save.exists',
  integrity: 'conv.file.save.integrity',
  'disk-full': 'tasks.reason.disk-full',
  network: 'conv.file.save.network',
};

const NONE: ReadonlySet<number> = new Set();

interface TransfersState {
  /** Files on their way out. */
  sends: number;
  /** For each conversation, the `seq` of the messages whose file is being saved. */
  saves: ReadonlyMap<string, ReadonlySet<number>>;
}

export const savesOf = ({ saves }: TransfersState, conversationId: string) =>
  saves.get(conversationId) ?? NONE;

/** Sends and saves that wait for their job, whichever conversation is open meanwhile. */
export class FileTransfers extends Store<TransfersState> {
  constructor(private readonly tell: Tell) {
    super({ sends: 0, saves: new Map() });
  }

  /** Settles when the job has stopped. One that is stuck or open stays in the timeline, which says so. */
  async sendPicked(conversationId: string, token: string): Promise<void> {
    this.change({ sends: this.state.sends + 1 });
    const result = await cvlClient.conversation.sendPicked({ conversationId, token }).catch(() => null);
    this.change({ sends: this.state.sends - 1 });
    const failure = result?.state === 'failed' && SEND_FAILURE_KEYS[result.reason];
    if (failure) this.tell('error', failure);
  }

  async saveFile(conversationId: string, seq: number, at: FilePlace): Promise<void> {
    if (savesOf(this.state, conversationId).has(seq)) return;
    this.markSaving(conversationId, seq, true);
    const result = await cvlClient.conversation
      .saveFile({ conversationId, seq, at })
      .catch(() => ({ state: 'failed', reason: 'network' }) as const);
    this.markSaving(conversationId, seq, false);
    if (result.state === 'saved') this.tell('success', 'conv.file.saved');
    else if (result.reason !== 'cancelled')
      this.tell('error', SAVE_FAILURE_KEYS[result.reason] ?? 'conv.file.save.failed');
  }

  private markSaving(conversationId: string, seq: number, saving: boolean): void {
    const seqs = new Set(savesOf(this.state, conversationId));
    if (saving) seqs.add(seq);
    else seqs.delete(seq);
    this.change({ saves: new Map(this.state.saves).set(conversationId, seqs) });
  }
}

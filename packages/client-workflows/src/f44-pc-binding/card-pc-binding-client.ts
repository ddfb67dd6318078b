import type { CardChangingOptions } from '../frame/workflow-frame';
import { type BindJournalStore, InMemoryBindJournalStore } from './bind-journal';
import { BindTransaction, type PcBound } from './bind-transaction';
import { bareCommitSigner, type CommitCardSigner } from './commit-signer';
import {
  type F44CardPort,
  isActive,
  macEqual,
  maskMac,
  PcBindingSteps,
  type ServerPcBinding,
} from './pc-binding-steps';
import { PcUnbinding, type PcUnbound } from './pc-unbinding';

export interface CardPcBindingClientOptions extends CardChangingOptions {
  card: F44CardPort;
  journalStore?: BindJournalStore;
  commitCardSig?: CommitCardSigner;
  /** How long the handle of another computer serves. */
  handleTtlMs?: number;
}

type ReconcileAction = 'none' | 'consistent' | 'rolled-back';

export interface PcBindingRow {
  cardPcBindingId: string;
  pcMacMasked: string;
  isCurrentPc: boolean;
  /** Of other computers: names it for one revocation. */
  targetBindingHandle?: string;
}

/** Which computers may use a card: its own list and the server's have to agree. The caller logs the card in. */
export class CardPcBindingClient {
  private readonly steps: PcBindingSteps;
  private readonly journals: BindJournalStore;
  private readonly unbinding: PcUnbinding;

  constructor(private readonly options: CardPcBindingClientOptions) {
    this.steps = new PcBindingSteps(options);
    this.journals = options.journalStore ?? new InMemoryBindJournalStore();
    this.unbinding = new PcUnbinding(this.steps, options.handleTtlMs);
  }

  async bindCurrentPc(cardId: string): Promise<PcBound> {
    const { card, commitCardSig = bareCommitSigner(card) } = this.options;
    this.steps.frame.assertLossAllowed(cardId);
    return new BindTransaction(this.steps, this.journals, commitCardSig, cardId).run();
  }

  /** Settles a binding that was interrupted: it stands if the server shows it, and is undone on the card if not. */
  async resumeBindReconcile(cardId: string): Promise<{ action: ReconcileAction }> {
    const settled = (action: ReconcileAction) => {
      this.journals.clear(cardId);
      return { action };
    };
    const journal = this.journals.get(cardId);
    if (!journal) return { action: 'none' };
    if (journal.state === 'server-registered') return settled('none');
    const rows = journal.cardPcBindingId ? await this.fetchServerBindings(cardId) : [];
    if (rows.some((row) => row.cardPcBindingId === journal.cardPcBindingId && isActive(row))) {
      this.journals.put({ ...journal, state: 'server-registered' });
      return settled('consistent');
    }
    const mac = journal.pcMacSealed ?? (await this.steps.currentLocalMac())?.mac;
    if (!mac) return settled('none');
    await this.steps.card.unbindMac(mac);
    return settled('rolled-back');
  }

  /** By the card alone: a revocation on the server doesn't show. */
  async isCurrentPcMacBoundLocally(cardId: string): Promise<boolean> {
    return !this.isUnsettled(cardId) && (await this.steps.currentLocalMac()) !== null;
  }

  /**
   * By card and server, without unsealing. The server's row is known by this installation or, since a client that
   * was installed anew is another one, by the masked address.
   */
  async isCurrentPcRegistered(cardId: string): Promise<boolean> {
    const local = this.isUnsettled(cardId) ? null : await this.steps.currentLocalMac();
    if (!local) return false;
    const { accountDeviceId } = this.steps.frame.requireSession();
    const rows = (await this.fetchServerBindings(cardId)).filter(isActive);
    return rows.some(
      (row) => row.accountDeviceId === accountDeviceId || row.pcMacMasked === maskMac(local.mac),
    );
  }

  async isBoundToCurrentPc(cardId: string): Promise<boolean> {
    return !this.isUnsettled(cardId) && (await this.steps.joinCurrentServerBinding(cardId)) !== null;
  }

  async getCardLocalBindingView(_cardId: string) {
    const { currentMacIndexOneBased, boundCount, remainingCount, macs } =
      await this.steps.card.queryBindedMac();
    return { currentMacIndexOneBased, boundCount, remainingCount, bindedMacMasked: macs.map(maskMac) };
  }

  async getCurrentCardPcBinding(
    cardId: string,
  ): Promise<{ cardPcBindingId: string; bindingEpoch: number } | null> {
    const row = await this.steps.joinCurrentServerBinding(cardId);
    return row && { cardPcBindingId: row.cardPcBindingId, bindingEpoch: row.bindingEpoch };
  }

  /** The rows of every status, in the server's order. */
  fetchServerBindings(cardId: string): Promise<ServerPcBinding[]> {
    return this.steps.fetchServerBindings(cardId);
  }

  async listPcBindings(cardId: string): Promise<PcBindingRow[]> {
    const local = await this.steps.currentLocalMac();
    const listed: PcBindingRow[] = [];
    for (const row of await this.fetchServerBindings(cardId)) {
      const { pcMac } = await this.steps.card.unsealPcMac(row.encryptedPcMacForMain);
      const isCurrentPc = local !== null && macEqual(pcMac, local.mac);
      const handle = isCurrentPc
        ? {}
        : { targetBindingHandle: this.unbinding.issueHandle(cardId, row, pcMac) };
      listed.push({
        cardPcBindingId: row.cardPcBindingId,
        pcMacMasked: row.pcMacMasked,
        isCurrentPc,
        ...handle,
      });
    }
    return listed;
  }

  /** Only with this computer's row on the server. */
  unbindCurrentPc(cardId: string): Promise<PcUnbound> {
    return this.unbinding.unbindCurrent(cardId);
  }

  /** Whether or not the server can be reached, or the row be found. */
  unbindCurrentPcLocalFirst(cardId: string): Promise<PcUnbound> {
    return this.unbinding.unbindCurrentLocalFirst(cardId);
  }

  requestRevokeOtherSmsCode(cardId: string, targetHandle: string): Promise<{ cooldownSec: number }> {
    return this.unbinding.requestSmsCode(cardId, targetHandle);
  }

  unbindOtherPc(cardId: string, targetHandle: string, smsCode: string): Promise<PcUnbound> {
    return this.unbinding.unbindOther(cardId, targetHandle, smsCode);
  }

  private isUnsettled(cardId: string): boolean {
    const journal = this.journals.get(cardId);
    return journal !== null && journal.state !== 'server-registered';
  }
}

import { log } from '@corvel/log';
import type { AdoptLocalDataResult, AdoptStatus } from '#shared/activation';
import type { LocalData } from '../recovery/adopt-local-data';
import type { ServerApiResult } from '../server-api/server-api-client';

export interface AdoptionOfferDeps {
  localData: Pick<LocalData, 'hasUnusedArea' | 'canAdopt' | 'adoptLocalData'>;
  /** The cards that this one replaced, newest first. */
  predecessors(cardSn: string): Promise<ServerApiResult<string[]>>;
}

interface PendingAdoption {
  oldSn: string;
  newSn: string;
}

/** The offer to take over what an earlier card of the account has left on this computer. */
export class AdoptionOffer {
  private pendingAdopt: PendingAdoption | null = null;

  constructor(private readonly deps: AdoptionOfferDeps) {}

  /** A search that fails leaves the offer as it was. */
  async look(cardSn: string): Promise<AdoptStatus> {
    try {
      const oldSn = await this.candidateFor(cardSn);
      this.pendingAdopt = oldSn === null ? null : { oldSn, newSn: cardSn };
      return { available: oldSn !== null };
    } catch (error) {
      log.warn('[recovery] could not look for the data of earlier cards', error);
      return { available: null };
    }
  }

  /** After a failure everything lies where it lay, and the offer stands. */
  async accept(cardSn: string | null): Promise<AdoptLocalDataResult> {
    const offer = this.pendingAdopt;
    if (offer?.newSn !== cardSn || !(await this.deps.localData.adoptLocalData(offer.oldSn, offer.newSn))) {
      return { ok: false, reason: 'failed' };
    }
    if (this.pendingAdopt === offer) this.withdraw();
    return { ok: true };
  }

  withdraw(): void {
    this.pendingAdopt = null;
  }

  private async candidateFor(cardSn: string): Promise<string | null> {
    const { localData, predecessors } = this.deps;
    if (!(await localData.hasUnusedArea(cardSn))) return null;
    const earlier = await predecessors(cardSn);
    if (!earlier.ok) throw Object.assign(new Error('predecessors unknown'), { reason: earlier.reason });
    for (const oldSn of earlier.value) if (await localData.canAdopt(oldSn, cardSn)) return oldSn;
    return null;
  }
}

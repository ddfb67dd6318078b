/*
 * Keeps the computers bound to a card, at most five for each binding. `prepare` hands out an id
 * and a nonce for one card and device, and `commit` turns them into a computer if both match. Both
 * steps apply the same admission rules, since other devices may have been bound in between.
 */
import { randomUUID } from 'node:crypto';
import { Refusal } from '../frame/refusal';
import { newToken, tokenHash } from '../frame/secrets';
import type { Collection, Store } from '../frame/store';
import type { CardOnFile } from './cards';

const COMPUTERS_OF_A_CARD = 5;

interface Prepared {
  cardPcBindingId: string;
  /**
   * The nonce itself is given to the client only; here its hash is enough to compare.
   */
  nonceHash: string;
}

export interface Commit {
  cardPcBindingId: string;
  bindingNonce: string;
  /** The computer's address, which only the card can read. */
  encryptedPcMacForMain: string;
  pcMacMasked: string;
}

export interface Computer extends Omit<Commit, 'bindingNonce'> {
  cardBindingId: string;
  accountDeviceId: string;
  boundAt: string;
}

/** The computers that may use a card. They belong to its binding: a new owner begins without any. */
export class Computers {
  private readonly computers: Collection<Computer, 'binding'>;
  /** The last one of each card and device. */
  private readonly prepared: Collection<Prepared>;

  constructor(
    private readonly store: Store,
    private readonly now: () => number,
  ) {
    this.computers = store.collection('computers', {
      binding: (computer: Computer) => computer.cardBindingId,
    });
    this.prepared = store.collection('prepared-computers');
  }

  of(card: Readonly<CardOnFile>): readonly Readonly<Computer>[] {
    // Found by binding id, not card id. `Cards.bind` makes a new binding id, so after it this list
    // is empty.
    return this.computers.where('binding', card.cardBindingId);
  }

  prepare(
    card: Readonly<CardOnFile>,
    accountDeviceId: string,
  ): { cardPcBindingId: string; bindingNonce: string } {
    this.admit(card, accountDeviceId);
    const [cardPcBindingId, bindingNonce] = [randomUUID(), newToken()];
    // A second `prepare` by the same device overwrites the first, whose id and nonce then no
    // longer commit.
    this.prepared.put(keyOf(card, accountDeviceId), { cardPcBindingId, nonceHash: tokenHash(bindingNonce) });
    return { cardPcBindingId, bindingNonce };
  }

  commit(card: Readonly<CardOnFile>, accountDeviceId: string, commit: Commit): Readonly<Computer> {
    const { cardPcBindingId, bindingNonce, encryptedPcMacForMain, pcMacMasked } = commit;
    this.admit(card, accountDeviceId);
    const prepared = this.prepared.get(keyOf(card, accountDeviceId));
    // Without an entry the first comparison already fails, so the second one can rely on it.
    if (prepared?.cardPcBindingId !== cardPcBindingId || prepared.nonceHash !== tokenHash(bindingNonce)) {
      throw new Refusal(409, 'F50_PC_BINDING_NOT_PREPARED', 'no such binding was prepared for this computer');
    }
    const computer = {
      cardPcBindingId,
      encryptedPcMacForMain,
      pcMacMasked,
      cardBindingId: card.cardBindingId,
      accountDeviceId,
      boundAt: new Date(this.now()).toISOString(),
    };
    // The prepared entry goes as the computer comes, so each preparation commits once. A repeated
    // commit is stopped earlier, by `admit`, as already bound.
    this.store.atomically(() => {
      this.prepared.delete(keyOf(card, accountDeviceId));
      this.computers.put(cardPcBindingId, computer);
    });
    return computer;
  }

  private admit(card: Readonly<CardOnFile>, accountDeviceId: string): void {
    if (!card.activated) throw new Refusal(409, 'F50_CARD_NOT_ACTIVATED', 'the card is not activated');
    const bound = this.of(card);
    if (bound.some((computer) => computer.accountDeviceId === accountDeviceId)) {
      throw new Refusal(409, 'F50_PC_ALREADY_BOUND', 'this computer is bound to the card');
    }
    // With four bound a fifth may come; with five the next is refused. A device that is already
    // among them gets the refusal above instead.
    if (bound.length >= COMPUTERS_OF_A_CARD) {
      throw new Refusal(409, 'F50_PC_LIMIT_REACHED', 'the card has all the computers it may have');
    }
  }
}

function keyOf(card: Readonly<CardOnFile>, accountDeviceId: string): string {
  return `${card.cardBindingId} ${accountDeviceId}`;
}

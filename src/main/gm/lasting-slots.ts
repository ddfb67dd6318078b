import { createHash } from 'node:crypto';
import { CardAdapterError, type CardAdapterErrorCode, GM_SLOTS, withTimeLimit } from '@corvel/card-adapter';
import type { GmCardPort } from '@corvel/card-host';
import { serialChain } from '../order/serial-chain';
import { GmKeyError } from './key-error';
import { GM_UNIT } from './object-format';

/** So long other work waits for the answer to a key load; then it goes on without. */
const LOAD_PATIENCE_MS = 500;

/** A card port whose slots stand for one key each, for good. */
export interface LastingSlots extends GmCardPort {
  /** Whether the card still has the key of this slot, as far as anybody knows. */
  holds(slot: number): boolean;
  /** The card was taken out, and with it all its keys. Touches no card. */
  forgetSlots(): void;
}

/** One unit that only this key opens to the same plaintext. */
interface KeyProof {
  unit: number;
  sealed: Uint8Array;
  plainHash: string;
}

interface LoadedKey {
  /** The card's own slot. */
  own: number;
  /** From the key's first use, which comes before the next load begins. */
  proof?: KeyProof;
}

/**
 * A card that is pulled drops its session keys, and once it is back it gives their slots to other keys: whoever still
 * went by an old slot would encrypt under a foreign key. So the slots given out here are numbers that never come
 * again, and that no card has. One whose key is gone fails with "card", without a call.
 */
export function withLastingSlots(port: GmCardPort): LastingSlots {
  const slots = new SlotTable(port);
  return {
    ...port,
    holds: (slot) => slots.holds(slot),
    forgetSlots: () => slots.forget(),
    generateSessionKey: (pke) => slots.load(() => port.generateSessionKey(pke)),
    importSessionKey: (wrap) => slots.load(() => port.importSessionKey(wrap)),
    destroySessionKey: (slot) => slots.free(slot),
    xtsUnits: (slot, firstUnit, data, encrypt) => slots.xtsUnits(slot, firstUnit, data, encrypt),
  };
}

class SlotTable {
  private readonly keys = new Map<number, LoadedKey>();
  private lastGiven = GM_SLOTS;
  /** Loads without an answer so far. Each one's promise settles when nobody waits for it any longer. */
  private readonly unanswered = new Set<Promise<void>>();
  /** A load that is answered counts only if no slot has changed hands behind its back. */
  private upheavals = 0;
  /** How often leftovers were cleared away. A load under way then may have lost its slot with them. */
  private clearings = 0;
  private readonly inTurn = serialChain();
  private makingRoom: Promise<void> | null = null;

  constructor(private readonly port: GmCardPort) {}

  holds(slot: number): boolean {
    return this.keys.has(slot);
  }

  forget(): void {
    this.keys.clear();
    this.upheavals += 1;
  }

  load<Key extends { slot: number }>(ask: () => Promise<Key>): Promise<Key> {
    return this.port.batch(async () => {
      for (let hasMadeRoom = false; ; ) {
        try {
          const key = await this.loadInTurn(ask);
          if (key) return key;
        } catch (error) {
          if (hasMadeRoom || !hasCode(error, 'NO_SK_SPACE')) throw error;
          hasMadeRoom = true;
          this.makingRoom ??= this.inTurn(() => this.freeLeftovers()).finally(() => {
            this.makingRoom = null;
          });
          await this.makingRoom;
        }
      }
    });
  }

  async free(slot: number): Promise<void> {
    const key = this.keys.get(slot);
    this.keys.delete(slot);
    if (key) await this.port.destroySessionKey(key.own);
  }

  async xtsUnits(slot: number, firstUnit: number, data: Uint8Array, encrypt: boolean): Promise<Uint8Array> {
    const key = this.keyOf(slot);
    try {
      const result = await this.port.xtsUnits(key.own, firstUnit, data, encrypt);
      // The key may have gone before the call, and another taken its place, of which nobody has heard yet.
      const doubts = [...this.unanswered];
      await Promise.all(doubts);
      if (doubts.some((load) => this.unanswered.has(load))) await this.checkKey(this.keyOf(slot));
      this.keyOf(slot).proof ??= encrypt
        ? proofOf(firstUnit, data, result)
        : proofOf(firstUnit, result, data);
      return result;
    } catch (error) {
      if (!hasCode(error, 'KEY_NOT_EXIST')) throw error;
      // It went with all others.
      if (this.holds(slot)) this.forget();
      throw new GmKeyError('card', { cause: error });
    }
  }

  private keyOf(slot: number): LoadedKey {
    const key = this.keys.get(slot);
    if (!key) throw new GmKeyError('card');
    return key;
  }

  /** Forgets all keys unless the card still has this one in its place. */
  private async checkKey({ own, proof }: LoadedKey): Promise<void> {
    if (!proof) return;
    const plain = await this.port.xtsUnits(own, proof.unit, proof.sealed, false);
    if (hashOf(plain) !== proof.plainHash) this.forget();
    plain.fill(0);
  }

  /** One load after the other, but one that hangs keeps nobody waiting. Null: the card has to be asked again. */
  private async loadInTurn<Key extends { slot: number }>(ask: () => Promise<Key>): Promise<Key | null> {
    const { key } = await this.inTurn(async () => {
      const key = this.proveUnusedKeys().then(() => this.enter(ask));
      await patienceWith(key);
      return { key };
    });
    return key;
  }

  /** The coming load may stay unanswered, and then each key must be able to prove itself. */
  private async proveUnusedKeys(): Promise<void> {
    for (const [slot, { proof }] of [...this.keys]) {
      if (!proof)
        await this.xtsUnits(slot, 0, new Uint8Array(GM_UNIT), true).catch(() => this.keys.delete(slot));
    }
  }

  private async enter<Key extends { slot: number }>(ask: () => Promise<Key>): Promise<Key | null> {
    const { upheavals, clearings, lastGiven } = this;
    const entered = ask().then(
      (key) => {
        const [rival] = [...this.keys].find(([, { own }]) => own === key.slot) ?? [];
        // Of two loads that overlapped and got the same slot, nobody knows which has it now.
        const isSure = upheavals === this.upheavals && (rival === undefined || rival <= lastGiven);
        // The card would not give a slot twice: it was away, and nobody has noticed.
        if (rival !== undefined) this.forget();
        if (!isSure) throw new GmKeyError('card');
        if (clearings !== this.clearings) return null;
        this.lastGiven += 1;
        this.keys.set(this.lastGiven, { own: key.slot });
        return { ...key, slot: this.lastGiven };
      },
      (error) => {
        // The key may be on the card all the same, and in any slot.
        if (!isClearRefusal(error)) this.forget();
        throw error;
      },
    );
    const waiting = patienceWith(entered);
    this.unanswered.add(waiting);
    try {
      return await entered;
    } finally {
      this.unanswered.delete(waiting);
    }
  }

  /**
   * Slots outlast the client: one that was ended without freeing its keys leaves them on the card, and so does a card
   * that only seemed to be away. Once the card is full, whatever nobody goes by is such a leftover.
   */
  private async freeLeftovers(): Promise<void> {
    this.clearings += 1;
    const inUse = new Set([...this.keys.values()].map(({ own }) => own));
    for (let own = 1; own <= GM_SLOTS; own++) {
      if (inUse.has(own)) continue;
      await this.port.destroySessionKey(own).catch((error) => {
        // An empty slot is refused; without any answer the next ones would only wait in vain.
        if (!isClearRefusal(error)) throw error;
      });
    }
  }
}

/** Settles with the load, or when it has taken too long; never fails. */
async function patienceWith(load: Promise<unknown>): Promise<void> {
  await withTimeLimit(load, LOAD_PATIENCE_MS, () => new Error('overdue')).catch(() => undefined);
}

function proofOf(unit: number, plain: Uint8Array, sealed: Uint8Array): KeyProof {
  return { unit, sealed: new Uint8Array(sealed.subarray(0, GM_UNIT)), plainHash: hashOf(plain) };
}

function hashOf(plain: Uint8Array): string {
  return createHash('sha256').update(plain.subarray(0, GM_UNIT)).digest('hex');
}

function hasCode(error: unknown, code: CardAdapterErrorCode): boolean {
  return error instanceof CardAdapterError && error.code === code;
}

/** The card has said no, or the call never reached it for its arguments. */
function isClearRefusal(error: unknown): boolean {
  return (
    error instanceof CardAdapterError && error.code !== 'COMM_FAIL' && !error.code.startsWith('ADAPTER_')
  );
}

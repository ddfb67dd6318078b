import { sm2Decrypt, sm2Encrypt, sm2KeyPair } from '@corvel/gm-crypto';
import type { CardOnFile, Cards } from '../cards/cards';
import type { Conversations } from '../conversations/conversations';
import { Refusal } from '../frame/refusal';
import type { Collection, Store } from '../frame/store';

interface RecoveryKey {
  epoch: number;
  /** In hex. */
  privateKey: string;
  publicKey: string;
}

export interface KeyToRegister {
  keyId: string;
  purpose: string;
  objectRef: string;
  conversationId: string | null;
  /** Epoch of the recovery key, and the key encrypted to it, in base64url. */
  rEpoch: number;
  wrapR: string;
}

interface Key extends KeyToRegister {
  userId: string;
  /** The other person in the conversation, who may read the key as well. */
  peerId: string | null;
  /** The key encrypted to each card that may load it, in base64url, by card id. */
  wraps: Readonly<Record<string, string>>;
}

export interface CardWrap {
  keyId: string;
  cardKeyEpoch: number;
  wrap: string;
}

/** The session keys of all cards, readable only with a recovery key or on the cards they were wrapped for. */
export class Keys {
  private readonly keys: Collection<Key, 'user' | 'peer'>;
  private readonly recoveryKeys: Collection<RecoveryKey>;

  constructor(
    store: Store,
    private readonly cards: Cards,
    private readonly conversations: Conversations,
  ) {
    this.keys = store.collection('keys', {
      user: (key: Key) => key.userId,
      peer: (key: Key) => key.peerId,
    });
    this.recoveryKeys = store.collection('recovery-keys');
  }

  /** The one for new keys. */
  recoveryKey(): Readonly<RecoveryKey> {
    return [...this.recoveryKeys.entries()].at(-1)?.[1] ?? this.renewRecoveryKey();
  }

  /** From now on new keys need the next one. */
  renewRecoveryKey(): Readonly<RecoveryKey> {
    const epoch = [...this.recoveryKeys.entries()].length + 1;
    const pair = sm2KeyPair();
    const key = { epoch, privateKey: hex(pair.privateKey), publicKey: hex(pair.publicKey) };
    this.recoveryKeys.put(String(epoch), key);
    return key;
  }

  register(key: KeyToRegister, userId: string): CardWrap {
    const card = this.cards.inService(userId);
    if (!card) throw new Refusal(409, 'CARD_NOT_ACTIVE', 'the account has no card in service');
    const cards = [card];
    let peerId: string | null = null;
    if (key.conversationId !== null) {
      peerId = this.conversations.counterpart(key.conversationId, userId) ?? null;
      const peerCard = peerId && this.cards.inService(peerId);
      if (!peerCard)
        throw new Refusal(409, 'PEER_CARD_UNAVAILABLE', 'the other person has no card in service');
      cards.push(peerCard);
    }
    if (key.rEpoch !== this.recoveryKey().epoch) {
      throw new Refusal(409, 'RECOVERY_KEY_EPOCH_STALE', 'there is another recovery key by now');
    }
    if (this.keys.get(key.keyId)) throw new Refusal(409, 'KEY_ID_CONFLICT', 'this key id is taken');
    const opened = this.open(key);
    if (opened?.length !== 32) throw new Refusal(400, 'KEY_INVALID', 'not encrypted to the recovery key');
    const wraps = Object.fromEntries(cards.map((each) => [each.cardId, wrapped(opened, each)]));
    this.keys.put(key.keyId, { ...key, userId, peerId, wraps });
    return { keyId: key.keyId, cardKeyEpoch: card.keyEpoch, wrap: wraps[card.cardId]! };
  }

  /** For the caller's card in service. */
  wrapOf(keyId: string, userId: string): CardWrap {
    const key = this.keys.get(keyId);
    if (!key) throw new Refusal(404, 'KEY_NOT_FOUND', 'no such key was ever registered');
    const card = this.cards.inService(userId);
    const wrap = card && key.wraps[card.cardId];
    if (!wrap) throw new Refusal(409, 'KEY_WRAP_UNAVAILABLE', 'not available for this card');
    return { keyId, cardKeyEpoch: card.keyEpoch, wrap };
  }

  /** Whether the account's card in service can. */
  canLoad(keyId: string, userId: string): boolean {
    const card = this.cards.inService(userId);
    return card !== undefined && this.keys.get(keyId)?.wraps[card.cardId] !== undefined;
  }

  /** Of a key that the account has registered itself. */
  purposeOf(keyId: string, userId: string): string | undefined {
    const key = this.keys.get(keyId);
    return key?.userId === userId ? key.purpose : undefined;
  }

  /** Ids of the keys that the account may read, but not yet with the card that is in service. */
  awaitingWrap(userId: string): string[] {
    const card = this.cards.inService(userId);
    if (!card) return [];
    const readable = [...this.keys.where('user', userId), ...this.keys.where('peer', userId)];
    return readable.filter(({ wraps }) => !wraps[card.cardId]).map(({ keyId }) => keyId);
  }

  /** Wraps one of those for the card in service. */
  wrapAgain(keyId: string, userId: string): void {
    const key = this.keys.get(keyId)!;
    const card = this.cards.inService(userId)!;
    const wraps = { ...key.wraps, [card.cardId]: wrapped(this.open(key)!, card) };
    this.keys.put(keyId, { ...key, wraps });
  }

  private open({ rEpoch, wrapR }: KeyToRegister): Uint8Array | null {
    const { privateKey } = this.recoveryKeys.get(String(rEpoch))!;
    return sm2Decrypt(Buffer.from(privateKey, 'hex'), Buffer.from(wrapR, 'base64url'));
  }
}

function wrapped(key: Uint8Array, card: CardOnFile): string {
  return Buffer.from(sm2Encrypt(Buffer.from(card.encKey, 'hex'), key)).toString('base64url');
}

function hex(bytes: Uint8Array): string {
  return Buffer.from(bytes).toString('hex');
}

import { randomBytes } from 'node:crypto';
import type { GmCardPort } from '@corvel/card-host';
import type { ServerApiResult } from '../server-api/server-api-client';
import type { KeyClient, KeyPurpose, RecoveryKey } from './key-client';
import { GmKeyError } from './key-error';
import type { LastingSlots } from './lasting-slots';

/** Keys that stay loaded while nobody uses them. */
export const MAX_OPEN_SLOTS = 8;

/** What every user of encryption gets. */
export interface GmKeyring {
  card: GmCardPort;
  keys: GmKeyService;
}

/** How the owner of encrypted data keeps its key. The server has the wrap that counts. */
export interface GmKeyRef {
  keyId: string;
  /** The key for the card that was in use when it was stored. */
  wrap: Uint8Array;
}

export interface CreateKeyRequest {
  purpose: KeyPurpose;
  objectRef: string;
  conversationId?: string;
}

export interface CreatedKey {
  keyId: string;
  wrapSelf: Uint8Array;
  cardKeyEpoch: number;
}

export interface SlotHold {
  slot: number;
  /** Only the first call counts. */
  release(): void;
}

interface OpenSlot {
  slot: number;
  /** Who uses it right now. */
  pins: number;
  lastUsed: number;
}

/** The keys of one data scope: makes them, and keeps those in use loaded on the card. */
export class GmKeyService {
  private readonly open = new Map<string, OpenSlot>();
  private recovery: RecoveryKey | null = null;
  private tick = 0;
  /** Rises with each `clear`, so that what was begun before it ends there. */
  private generation = 0;

  constructor(private readonly deps: { card: LastingSlots; client: KeyClient }) {}

  async recoveryKey(force = false): Promise<RecoveryKey> {
    if (!this.recovery || force) this.recovery = orThrow(await this.deps.client.recoveryKey());
    return this.recovery;
  }

  /** Makes a key on the card and registers it. It stays loaded. */
  async createKey({ purpose, objectRef, conversationId }: CreateKeyRequest): Promise<CreatedKey> {
    const { card, client } = this.deps;
    const { generation } = this;
    const keyId = randomBytes(16).toString('hex');
    for (const isRetry of [false, true]) {
      const { epoch, publicKey } = await this.recoveryKey(isRetry);
      const { slot, wrap } = await onCard(card.generateSessionKey(publicKey));
      const key = { keyId, purpose, objectRef, conversationId, rEpoch: epoch, wrapR: wrap };
      const answer = await client.register(key);
      if (answer.ok) {
        await this.adopt(keyId, slot, generation, 0);
        return { keyId, wrapSelf: answer.value.wrap, cardKeyEpoch: answer.value.cardKeyEpoch };
      }
      await this.unload(slot);
      if (answer.reason !== 'key-stale') throw new GmKeyError(answer.reason);
    }
    throw new GmKeyError('key-stale');
  }

  /** The key for the card in use, from the server. */
  async fetchWrap(keyId: string): Promise<Uint8Array> {
    return orThrow(await this.deps.client.wrap(keyId)).wrap;
  }

  /**
   * Runs `work` with the key's slot. Without `wrapSelf` the server is asked for it, and once more when the card
   * refuses it; with null only once.
   */
  async withKey<T>(
    keyId: string,
    wrapSelf: Uint8Array | null | undefined,
    work: (slot: number) => Promise<T>,
  ): Promise<T> {
    const { slot, release } = await this.acquire(keyId, wrapSelf);
    try {
      return await work(slot);
    } finally {
      release();
    }
  }

  /** Keeps the key loaded until `release`. */
  async acquire(keyId: string, wrapSelf?: Uint8Array | null): Promise<SlotHold> {
    const loaded = this.find(keyId);
    if (loaded) this.use(loaded, 1);
    const entry = loaded ?? (await this.load(keyId, wrapSelf));
    let isHeld = true;
    const release = () => {
      if (!isHeld) return;
      isHeld = false;
      entry.pins -= 1;
      this.evict();
    };
    return { slot: entry.slot, release };
  }

  /** Unloads the key, unless it is in use. */
  async release(keyId: string): Promise<void> {
    const entry = this.find(keyId);
    if (!entry || entry.pins > 0) return;
    this.open.delete(keyId);
    await this.unload(entry.slot);
  }

  /** Unloads all keys, those in use too. */
  async clear(): Promise<void> {
    this.generation += 1;
    this.recovery = null;
    const entries = [...this.open.values()];
    this.open.clear();
    for (const { slot } of entries) await this.unload(slot);
  }

  openCount(): number {
    this.dropLost();
    return this.open.size;
  }

  /** Gives the entry with the caller's pin in it. */
  private async load(keyId: string, wrapSelf: Uint8Array | null | undefined): Promise<OpenSlot> {
    const { generation } = this;
    const load = async (wrap: Uint8Array) => (await onCard(this.deps.card.importSessionKey(wrap))).slot;
    const slot = await load(wrapSelf ?? (await this.fetchWrap(keyId))).catch(async (refusal) => {
      // Made for another card, perhaps: the server has one for each card that may read the key.
      const fresh = wrapSelf === null ? null : await this.fetchWrap(keyId).catch(() => null);
      if (!fresh) throw refusal;
      return load(fresh);
    });
    return this.adopt(keyId, slot, generation, 1);
  }

  /** Enters a key that has just been loaded. Its pins count before anything is unloaded to make room. */
  private async adopt(keyId: string, slot: number, generation: number, pins: 0 | 1): Promise<OpenSlot> {
    if (generation !== this.generation) {
      await this.unload(slot);
      throw new GmKeyError('card');
    }
    // Somebody else may have loaded the same key meanwhile.
    const known = this.find(keyId);
    const entry = known ?? { slot, pins: 0, lastUsed: 0 };
    this.open.set(keyId, entry);
    this.use(entry, pins);
    this.evict();
    if (known) await this.unload(slot);
    return entry;
  }

  private use(entry: OpenSlot, pins: 0 | 1): void {
    this.tick += 1;
    entry.lastUsed = this.tick;
    entry.pins += pins;
  }

  private find(keyId: string): OpenSlot | undefined {
    this.dropLost();
    return this.open.get(keyId);
  }

  /** Keys that went with their card are loaded again when they are needed. */
  private dropLost(): void {
    for (const [keyId, { slot }] of this.open) {
      if (!this.deps.card.holds(slot)) this.open.delete(keyId);
    }
  }

  /** Unloads what was not used for longest, until no more than the limit or only keys in use are left. */
  private evict(): void {
    this.dropLost();
    while (this.open.size > MAX_OPEN_SLOTS) {
      const idle = [...this.open].filter(([, { pins }]) => pins === 0);
      const [oldest] = idle.sort(([, a], [, b]) => a.lastUsed - b.lastUsed);
      if (!oldest) return;
      const [keyId, { slot }] = oldest;
      this.open.delete(keyId);
      void this.unload(slot);
    }
  }

  /** A key that can't be unloaded goes with its card at the latest. */
  private async unload(slot: number): Promise<void> {
    await this.deps.card.destroySessionKey(slot).catch(() => undefined);
  }
}

async function onCard<T>(call: Promise<T>): Promise<T> {
  try {
    return await call;
  } catch (error) {
    throw error instanceof GmKeyError ? error : new GmKeyError('card', { cause: error });
  }
}

function orThrow<T>(answer: ServerApiResult<T>): T {
  if (answer.ok) return answer.value;
  throw new GmKeyError(answer.reason);
}

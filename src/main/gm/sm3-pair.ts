import type { GmCardPort } from '@corvel/card-host';

/** The contexts of both digests, as the card left them. */
export interface Sm3State {
  ctx: Uint8Array;
  plain: Uint8Array | null;
}

/** Both digests in small hexadecimal. */
export interface Sm3Digests {
  /** Over the purpose context and the plaintext: the one that objects hold. */
  digest: string;
  /** Over the plaintext alone; null when nobody asked for it. */
  plainSm3: string | null;
}

/** The digests of one plaintext, computed on the card while it passes. */
export class Sm3Pair {
  private constructor(
    private readonly card: GmCardPort,
    private ctx: Uint8Array,
    private plain: Uint8Array | null,
  ) {}

  static async start(card: GmCardPort, context: string, plainDigest: boolean): Promise<Sm3Pair> {
    const ctx = await card.sm3Update(await card.sm3Init(), new TextEncoder().encode(context));
    return new Sm3Pair(card, ctx, plainDigest ? await card.sm3Init() : null);
  }

  /** Goes on where the contexts were saved. */
  static restore(card: GmCardPort, { ctx, plain }: Sm3State): Sm3Pair {
    return new Sm3Pair(card, ctx, plain);
  }

  state(): Sm3State {
    return { ctx: this.ctx, plain: this.plain };
  }

  /** Card calls of each update. */
  get calls(): number {
    return this.plain ? 2 : 1;
  }

  async update(data: Uint8Array): Promise<void> {
    if (data.length === 0) return;
    this.ctx = await this.card.sm3Update(this.ctx, data);
    if (this.plain) this.plain = await this.card.sm3Update(this.plain, data);
  }

  async finish(): Promise<{ digest: Uint8Array; plainSm3: Uint8Array | null }> {
    const digest = await this.card.sm3Final(this.ctx);
    return { digest, plainSm3: this.plain && (await this.card.sm3Final(this.plain)) };
  }
}

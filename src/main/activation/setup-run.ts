/** How long the PIN is kept after its last use. */
export const PIN_TTL_MS = 15 * 60_000;

interface HeldPin {
  value: string;
  touchedAt: number;
}

/**
 * What setup knows of one card, from its detection on. Work that ends late writes into the run that it began with,
 * so it can't disturb the run of another card or account.
 */
export class SetupRun {
  /** The card is the account's already. */
  partial = false;
  /** The chain has put it into service. */
  activated = false;
  /** The card that this one was sent to replace. */
  predecessorSn: string | undefined;
  private heldPin: HeldPin | null = null;

  constructor(
    readonly cardSn: string,
    private readonly nowMs: () => number,
  ) {}

  holdPin(value: string): void {
    this.heldPin = { value, touchedAt: this.nowMs() };
  }

  /** Each use gives the PIN its whole life again. */
  takePin(): string | null {
    if (this.heldPin === null || this.nowMs() - this.heldPin.touchedAt >= PIN_TTL_MS) {
      this.dropPin();
      return null;
    }
    this.heldPin.touchedAt = this.nowMs();
    return this.heldPin.value;
  }

  dropPin(): void {
    this.heldPin = null;
  }
}

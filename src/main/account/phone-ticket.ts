interface Ticket {
  phone: string;
  ticket: string;
  expiresAtMs: number;
}

/** The proof that a phone number was verified, between the two steps that need it. */
export class PhoneTicket {
  private kept: Ticket | null = null;

  constructor(private readonly nowMs: () => number) {}

  keep(phone: string, ticket: string, expiresInSeconds: number): void {
    this.kept = { phone, ticket, expiresAtMs: this.nowMs() + expiresInSeconds * 1000 };
  }

  /** The ticket for that number. One that is over, or another number's, is dropped. */
  of(phone: string): string | null {
    if (this.kept?.phone !== phone || this.nowMs() >= this.kept.expiresAtMs) this.kept = null;
    return this.kept?.ticket ?? null;
  }

  /** With a ticket: only that one, not the one of a later verification. */
  drop(ticket = this.kept?.ticket): void {
    if (this.kept?.ticket === ticket) this.kept = null;
  }
}

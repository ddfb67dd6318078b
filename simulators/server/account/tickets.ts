import { newToken, tokenHash } from '../frame/secrets';
import type { Collection, Store } from '../frame/store';

interface Ticket {
  purpose: string;
  /** Whom or what it was made out to: a phone number, a user. */
  holder: string;
  expiresAt: number;
}

export const TICKET_LIFE_SECONDS = 600;

/** Proofs that one step was taken, for the step after it. Only success uses one up. */
export class Tickets {
  private readonly tickets: Collection<Ticket>;

  constructor(
    store: Store,
    private readonly now: () => number,
  ) {
    this.tickets = store.collection('tickets');
  }

  issue(purpose: string, holder: string): string {
    for (const [id, ticket] of this.tickets.entries()) if (this.isOver(ticket)) this.tickets.delete(id);
    const ticket = newToken();
    const expiresAt = this.now() + TICKET_LIFE_SECONDS * 1000;
    this.tickets.put(tokenHash(ticket), { purpose, holder, expiresAt });
    return ticket;
  }

  holds(ticket: string, purpose: string, holder: string): boolean {
    const issued = this.tickets.get(tokenHash(ticket));
    return issued?.purpose === purpose && issued.holder === holder && !this.isOver(issued);
  }

  spend(ticket: string): void {
    this.tickets.delete(tokenHash(ticket));
  }

  private isOver(ticket: Readonly<Ticket>): boolean {
    return this.now() >= ticket.expiresAt;
  }
}

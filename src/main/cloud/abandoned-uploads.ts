import { serialChain } from '../serial-chain';

/** True once the server holds nothing of that upload any more, or never will let go of it. */
type Abort = () => Promise<boolean>;

/**
 * Uploads that the user has given up. Their sessions hold a name and capacity until the server hears of it, and an
 * upload is often given up just because the server is away: so each is tried again, while the client runs.
 */
export class AbandonedUploads {
  private readonly owed = new Set<Abort>();
  private readonly inTurn = serialChain();

  add(abort: Abort): Promise<void> {
    this.owed.add(abort);
    return this.abortAll();
  }

  /** Before anything that depends on free names or capacity. Never fails. */
  abortAll(): Promise<void> {
    return this.inTurn(async () => {
      for (const abort of this.owed) {
        if (await abort().catch(() => false)) this.owed.delete(abort);
      }
    });
  }
}

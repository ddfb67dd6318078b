import { serialChain } from '../order/serial-chain';

/** True once the server holds nothing of that upload any more, or never will let go of it. Never fails. */
type Abort = () => Promise<boolean>;

/**
 * Uploads that the user has given up. Their sessions hold a name and capacity until the server hears of it, and an
 * upload is often given up just because the server is away: so each is tried again.
 */
export class AbandonedUploads {
  /** With whom to tell. */
  private readonly owed = new Map<Abort, () => void>();
  private readonly inTurn = serialChain();

  /** Tries at once, and settles when this or a later try has succeeded. */
  add(abort: Abort): Promise<void> {
    return new Promise((tell) => {
      this.owed.set(abort, tell);
      void this.inTurn(() => this.tryOnce(abort));
    });
  }

  /** Before anything that depends on free names or capacity. Never fails. */
  async abortAll(): Promise<void> {
    await this.inTurn(() => Promise.all([...this.owed.keys()].map((abort) => this.tryOnce(abort))));
  }

  private async tryOnce(abort: Abort): Promise<void> {
    const tell = this.owed.get(abort);
    if (!tell || !(await abort())) return;
    this.owed.delete(abort);
    tell();
  }
}

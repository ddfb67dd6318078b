/**
 * Keeps presence reads and card operations apart: a read in the middle of a PIN check would see a card that looks
 * removed for a moment. Card operations may overlap and nest; each flow orders its own.
 */
export class NativeSessionGate {
  private depth = 0;
  private inFlightPoll: Promise<unknown> | null = null;
  private onIdle: () => void = () => undefined;

  isBusy(): boolean {
    return this.depth > 0;
  }

  /** Called when the last running card operation has ended, before its caller has the result. */
  setOnIdle(onIdle: () => void): void {
    this.onIdle = onIdle;
  }

  /** Runs a card operation, after a presence read that is under way. */
  async run<T>(operation: () => Promise<T>): Promise<T> {
    // Before any waiting: from now on no presence read may start.
    this.depth += 1;
    try {
      await this.inFlightPoll?.catch(() => undefined);
      return await operation();
    } finally {
      this.depth -= 1;
      if (this.depth === 0) this.reportIdle();
    }
  }

  /** Runs a presence read, unless a card operation is running: then it is skipped, and the answer empty. */
  async poll<T>(read: () => Promise<T>): Promise<T | undefined> {
    if (this.depth > 0) return undefined;
    const poll = read();
    this.inFlightPoll = poll;
    try {
      return await poll;
    } finally {
      if (this.inFlightPoll === poll) this.inFlightPoll = null;
    }
  }

  private reportIdle(): void {
    try {
      this.onIdle();
    } catch {
      // The operation's result stands, whatever becomes of the read after it.
    }
  }
}

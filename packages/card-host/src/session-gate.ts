import { withTimeLimit } from '@corvel/card-adapter';

/** A batch that leaves the card alone for so long has ended, as far as presence is concerned. */
const BATCH_PAUSE_MS = 500;
/** A call that takes longer is not waited for: the read is skipped, and the calls behind it go on. */
const CALL_PATIENCE_MS = 2000;

/**
 * Keeps presence reads and card operations apart: a read in the middle of a PIN check would see a card that looks
 * removed for a moment. Card operations may overlap and nest; each flow orders its own.
 *
 * No read comes into a flow (`run`). Encryption can go on for hours, so it enters call by call (`call`), and a read
 * that is due takes its turn between two of them.
 */
export class NativeSessionGate {
  private depth = 0;
  private batches = 0;
  /** The calls under way. Each one's promise tells whether it has ended in time. */
  private readonly calls = new Set<Promise<boolean>>();
  private pause: NodeJS.Timeout | undefined;
  private inFlightPoll: Promise<unknown> | null = null;
  private onIdle: () => void = () => undefined;

  isBusy(): boolean {
    return this.depth > 0 || this.calls.size > 0;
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
      return await this.afterPoll(operation);
    } finally {
      this.depth -= 1;
      this.reportIdle();
    }
  }

  /** Runs one call to the card that needs no other, after a presence read that is under way or waits. */
  async call<T>(operation: () => Promise<T>): Promise<T> {
    clearTimeout(this.pause);
    const answer = this.afterPoll(operation);
    const inTime = withTimeLimit(
      Promise.allSettled([answer]),
      CALL_PATIENCE_MS,
      () => new Error('overdue'),
    ).then(
      () => true,
      () => false,
    );
    this.calls.add(inTime);
    try {
      return await answer;
    } finally {
      this.calls.delete(inTime);
      this.onStepEnded();
    }
  }

  /** Joins the calls that `work` makes, so that idle is reported at its end and not after each of them. */
  async batch<T>(work: () => Promise<T>): Promise<T> {
    this.batches += 1;
    try {
      return await this.afterPoll(work);
    } finally {
      this.batches -= 1;
      this.onStepEnded();
    }
  }

  /** Runs a presence read, unless a flow is running or a call hangs: then it is skipped, and the answer empty. */
  async poll<T>(read: () => Promise<T>): Promise<T | undefined> {
    if (this.depth > 0) return undefined;
    const poll =
      this.calls.size === 0
        ? read()
        : Promise.all(this.calls).then((inTime) => (inTime.includes(false) ? undefined : read()));
    this.inFlightPoll = poll;
    try {
      return await poll;
    } finally {
      if (this.inFlightPoll === poll) this.inFlightPoll = null;
    }
  }

  private async afterPoll<T>(operation: () => Promise<T>): Promise<T> {
    await this.inFlightPoll?.catch(() => undefined);
    return operation();
  }

  private onStepEnded(): void {
    if (this.calls.size > 0) return;
    clearTimeout(this.pause);
    if (this.batches === 0) this.reportIdle();
    else this.pause = setTimeout(() => this.reportIdle(), BATCH_PAUSE_MS).unref();
  }

  private reportIdle(): void {
    if (this.depth > 0) return;
    try {
      this.onIdle();
    } catch {
      // The operation's result stands, whatever becomes of the read after it.
    }
  }
}

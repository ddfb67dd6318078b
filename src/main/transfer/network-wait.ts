import type { TaskContext } from '../task/task-executor';

const SLICE_MS = 100;

export interface NetworkTimes {
  /** From one try to the next. */
  probeMs: number;
  /** Without any progress. */
  maxWaitMs: number;
}

export const NETWORK_TIMES: NetworkTimes = { probeMs: 5_000, maxWaitMs: 600_000 };

/** One transfer's patience with a server that doesn't answer. */
export class NetworkWait {
  private deadlineMs: number | null = null;

  /** Without `isReachable` each wait ends after one period, and the transfer's next request is the try. */
  constructor(
    private readonly context: Pick<TaskContext, 'control' | 'waiting'>,
    private readonly times: NetworkTimes = NETWORK_TIMES,
    private readonly isReachable: () => Promise<boolean> = async () => true,
  ) {}

  /** Something got through: the time begins anew with the next failure. */
  progressed(): void {
    this.deadlineMs = null;
  }

  /** After a failure. The job shows as waiting meanwhile; "stopped" when it is to pause or be cancelled. */
  async waitForNetwork(): Promise<'back' | 'timeout' | 'stopped'> {
    const { context, times } = this;
    this.deadlineMs ??= Date.now() + times.maxWaitMs;
    const { deadlineMs } = this;
    if (Date.now() > deadlineMs) return 'timeout';
    context.waiting('network');
    try {
      do {
        for (let leftMs = times.probeMs; leftMs > 0 && context.control() === null; leftMs -= SLICE_MS) {
          await new Promise((resolve) => setTimeout(resolve, Math.min(leftMs, SLICE_MS)));
        }
        if (context.control() !== null) return 'stopped';
        if (await this.isReachable()) return 'back';
      } while (Date.now() <= deadlineMs);
      return 'timeout';
    } finally {
      context.waiting(null);
    }
  }
}

import type { ServerApiReason } from '@corvel/contract';
import type { ServerApiResult } from '../server-api/server-api-client';
import type { TaskContext } from '../task/task-executor';
import { NetworkWait } from '../transfer/network-wait';
import { isUnreachable } from '../transfer/outcomes';
import type { CloudClient } from './cloud-client';
import type { CloudTuning } from './job-deps';

const PARALLEL = 4;
const RETRIES = 2;

export interface PassesDeps {
  client: Pick<CloudClient, 'probe'>;
  tuning: Pick<CloudTuning, 'probeMs' | 'maxWaitMs' | 'stallMs'>;
}

export interface Pieces {
  /** Part numbers or offsets, in the order in which they are to go. Read one by one: there may be any number. */
  missing: Iterable<number>;
  /** One try. Whatever it throws ends the transfer, once the pieces under way have ended. */
  move(piece: number, signal: AbortSignal): Promise<ServerApiResult<unknown>>;
  /** For requests without a stall limit of their own: they are given up when the server doesn't answer a probe. */
  isWatched?: boolean;
}

type Context = Pick<TaskContext, 'control' | 'waiting'>;

/**
 * Moves the pieces four at a time, and waits for a lost network between passes. Gives why it gave up; null when all
 * are through, or the job is asked to stop.
 */
export async function movePieces(
  { client, tuning }: PassesDeps,
  context: Context,
  pieces: Pieces,
): Promise<ServerApiReason | null> {
  const isReachable = () => client.probe().then((answer) => answer.ok || !isUnreachable(answer.reason));
  const network = new NetworkWait(context, tuning, isReachable);
  const queue = new Queue(pieces.missing);
  for (;;) {
    const pass = new Pass(context, pieces, queue);
    const endWatch = pieces.isWatched ? pass.watch(tuning.stallMs, isReachable) : undefined;
    const failure = await pass.run().finally(endWatch);
    if (failure === null || queue.first() === undefined || context.control() !== null) return null;
    if (!isUnreachable(failure)) return failure;
    if (pass.hasMoved) network.progressed();
    const end = await network.waitForNetwork();
    if (end !== 'back') return end === 'timeout' ? failure : null;
  }
}

/** The pieces that are still to go. */
class Queue {
  private readonly next: number[] = [];
  private readonly rest: Iterator<number>;

  constructor(missing: Iterable<number>) {
    this.rest = missing[Symbol.iterator]();
  }

  first(): number | undefined {
    if (this.next.length === 0) {
      const { done, value } = this.rest.next();
      if (!done) this.next.push(value);
    }
    return this.next[0];
  }

  take(): number | undefined {
    const piece = this.first();
    this.next.shift();
    return piece;
  }

  putBack(piece: number): void {
    this.next.unshift(piece);
  }
}

/** Goes through the queue until a piece fails. What didn't get through is back in the queue afterwards. */
class Pass {
  hasMoved = false;
  private readonly abort = new AbortController();
  private failure: ServerApiReason | null = null;
  private progressAtMs = Date.now();

  constructor(
    private readonly context: Context,
    private readonly pieces: Pieces,
    private readonly queue: Queue,
  ) {}

  async run(): Promise<ServerApiReason | null> {
    const work = () =>
      this.work().catch((error) => {
        this.fail('failed');
        throw error;
      });
    const ends = await Promise.allSettled(Array.from({ length: PARALLEL }, work));
    for (const end of ends) if (end.status === 'rejected') throw end.reason;
    return this.failure;
  }

  /** Gives the end of the watch. */
  watch(stallMs: number, isReachable: () => Promise<boolean>): () => void {
    let isProbing = false;
    const look = async () => {
      if (isProbing || this.abort.signal.aborted || Date.now() - this.progressAtMs < stallMs) return;
      isProbing = true;
      if (await isReachable()) {
        this.progressAtMs = Date.now();
      } else {
        this.fail('network');
        this.abort.abort();
      }
      isProbing = false;
    };
    const timer = setInterval(look, Math.min(1000, Math.max(10, stallMs / 4)));
    return () => clearInterval(timer);
  }

  private async work(): Promise<void> {
    while (this.failure === null && this.context.control() === null) {
      const piece = this.queue.take();
      if (piece === undefined) return;
      const answer = await this.tryPiece(piece);
      if (answer.ok) {
        this.hasMoved = true;
        this.progressAtMs = Date.now();
      } else {
        this.queue.putBack(piece);
        this.fail(answer.reason);
      }
    }
  }

  private async tryPiece(piece: number): Promise<ServerApiResult<unknown>> {
    const { signal } = this.abort;
    for (let retries = 0; ; retries++) {
      const answer = await this.pieces.move(piece, signal);
      if (answer.ok || !isUnreachable(answer.reason) || signal.aborted || retries === RETRIES) return answer;
    }
  }

  /** A refusal outweighs a lost connection: waiting wouldn't help. */
  private fail(reason: ServerApiReason): void {
    if (this.failure === null || isUnreachable(this.failure)) this.failure = reason;
  }
}

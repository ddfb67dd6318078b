import { availableParallelism } from 'node:os';
import { Worker } from 'node:worker_threads';
import {
  sm2Decrypt,
  sm2Encrypt,
  sm2PublicKey,
  sm2Sign,
  sm2Verify,
  sm3Final,
  sm3Update,
  sm4XtsUnits,
  XTS_UNIT_BYTES,
} from '@corvel/gm-crypto';

/** What a card computes. */
const algorithms = {
  sm2Decrypt,
  sm2Encrypt,
  sm2PublicKey,
  sm2Sign,
  sm2Verify,
  sm3Final,
  sm3Update,
  sm4XtsUnits,
};

type Algorithms = typeof algorithms;
type Algorithm = keyof Algorithms;

export type Job = { [Name in Algorithm]: { name: Name; args: Parameters<Algorithms[Name]> } }[Algorithm];

export type JobResult = { value: unknown } | { error: unknown };

/** Runs an algorithm; rejects with what it throws. */
export type Compute = <Name extends Algorithm>(
  name: Name,
  ...args: Parameters<Algorithms[Name]>
) => Promise<ReturnType<Algorithms[Name]>>;

export function runJob({ name, args }: Job): unknown {
  return (algorithms[name] as (...args: unknown[]) => unknown)(...args);
}

interface Waiting {
  job: Job;
  resolve: (value: unknown) => void;
  reject: (error: unknown) => void;
}

/** Up to here the way to a thread and back costs more than the work. */
const SMALL_BYTES = 16 * XTS_UNIT_BYTES;
const MOST_THREADS = Math.max(1, Math.min(4, availableParallelism() - 1));

/** Keeps long work off the calling thread. Threads start when they are needed, and then stay. */
export class CardProcessor {
  private readonly idle: Worker[] = [];
  private readonly busy = new Map<Worker, Waiting>();
  private readonly queue: Waiting[] = [];
  private threads = 0;

  /** `script` answers a posted `Job` with its `JobResult`. */
  constructor(private readonly script: string) {}

  readonly compute = ((name: Algorithm, ...args: unknown[]) => this.take({ name, args } as Job)) as Compute;

  private async take(job: Job): Promise<unknown> {
    switch (job.name) {
      case 'sm3Final':
        return runJob(job);
      case 'sm3Update':
        return job.args[1].length <= SMALL_BYTES ? runJob(job) : this.enqueue(job);
      case 'sm4XtsUnits':
        return job.args[2].length <= SMALL_BYTES ? runJob(job) : this.units(...job.args);
      default:
        return this.enqueue(job);
    }
  }

  /** Units don't depend on each other: each thread takes a share. */
  private async units(key: Uint8Array, first: bigint, data: Uint8Array, encrypt: boolean) {
    const units = data.length / XTS_UNIT_BYTES;
    const share = Math.max(16, Math.ceil(units / MOST_THREADS));
    const parts: Promise<unknown>[] = [];
    for (let unit = 0; unit < units; unit += share) {
      const part = data.subarray(unit * XTS_UNIT_BYTES, (unit + share) * XTS_UNIT_BYTES);
      parts.push(this.enqueue({ name: 'sm4XtsUnits', args: [key, first + BigInt(unit), part, encrypt] }));
    }
    const all = new Uint8Array(data.length);
    let at = 0;
    for (const part of (await Promise.all(parts)) as Uint8Array[]) {
      all.set(part, at);
      at += part.length;
    }
    return all;
  }

  private enqueue(job: Job): Promise<unknown> {
    return new Promise((resolve, reject) => {
      this.queue.push({ job, resolve, reject });
      this.next();
    });
  }

  private next(): void {
    const thread = this.queue.length > 0 ? (this.idle.pop() ?? this.start()) : null;
    if (!thread) return;
    const waiting = this.queue.shift()!;
    this.busy.set(thread, waiting);
    // Copies of its own, without the larger buffers that the bytes may lie in; handed over, not copied again.
    const args = waiting.job.args.map((arg) => (arg instanceof Uint8Array ? new Uint8Array(arg) : arg));
    const buffers = args.flatMap((arg) => (arg instanceof Uint8Array ? [arg.buffer] : []));
    thread.postMessage({ name: waiting.job.name, args }, buffers);
  }

  private start(): Worker | null {
    if (this.threads === MOST_THREADS) return null;
    this.threads += 1;
    const thread = new Worker(this.script);
    thread.on('message', (result: JobResult) => {
      const { resolve, reject } = this.busy.get(thread)!;
      this.busy.delete(thread);
      this.idle.push(thread);
      if ('error' in result) reject(result.error);
      else resolve(result.value);
      this.next();
    });
    // The thread has ended; the next work starts another.
    thread.on('error', (error) => {
      this.threads -= 1;
      this.busy.get(thread)?.reject(error);
      this.busy.delete(thread);
      this.next();
    });
    return thread;
  }
}

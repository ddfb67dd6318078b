import { randomUUID } from 'node:crypto';
import { log } from '@corvel/log';
import { NativeHostCrashError, NativeHostTimeoutError } from './errors';
import type {
  DriverFunction,
  DriverValue,
  NativeHostCall,
  NativeHostReply,
  QcrdCommand,
  QcrdResult,
} from './protocol';
import type { NativeSecureKeyLease, RecoveryDeps, RecoverySupervisor } from './soft-recovery';

/** One running card host. */
export interface NativeHostTransport {
  readonly isolateId: string;
  /** Does nothing once the card host has ended. */
  postRequest(call: NativeHostCall): void;
  onMessage(listener: (message: NativeHostReply) => void): void;
  onExit(listener: (exit: NativeHostExit) => void): void;
  /** Settles when the card host has ended. */
  kill(): Promise<void>;
}

export interface NativeHostExit {
  code: number;
  reason: 'exit' | 'crash';
}

/** Starts a card host. */
export type SpawnNativeHost = () => NativeHostTransport;

/** What the card adapter needs of the link to the card host. */
export interface NativeHostBinding {
  readonly bindingInstanceId: string;
  /** Grows by one each time the card host ends. */
  readonly generationId: number;
  /** `timeoutMs` may be `Infinity`: then only the end of the card host ends the wait. */
  call<F extends DriverFunction>(
    cmd: QcrdCommand<F>,
    options: { timeoutMs: number; generation: number },
  ): Promise<QcrdResult<DriverValue<F>>>;
  /** Hands a key to the card host, for one soft-recovery mount. */
  createNativeSecureKeyLease(rawKey: Uint8Array): Promise<NativeSecureKeyLease>;
  dispose(): Promise<TerminationProof>;
}

/** Makes a link, which starts its card host at once. */
export interface NativeHostBindingFactory {
  create(): NativeHostBinding;
  createRecoverySupervisor(deps: RecoveryDeps): RecoverySupervisor;
}

/** How a card host ended. */
export interface TerminationProof {
  isolateId: string;
  generationBefore: number;
  generationAfter: number;
  terminated: true;
  /** "graceful": because the link was disposed of. */
  terminationKind: 'graceful' | 'killed';
  /** Whether processes of its own outlived it. */
  childHelpers: { status: 'unknown' };
}

export interface NativeHostBindingOptions {
  /** false: the link goes dead with its first card host. */
  restartOnCrash?: boolean;
}

interface PendingCall {
  fn: DriverFunction;
  /** None for a call that may take as long as it likes. */
  timer: NodeJS.Timeout | undefined;
  resolve: (result: QcrdResult<never>) => void;
  reject: (error: Error) => void;
}

/** A card host that ends this soon after its start is taken for one that cannot run. */
const SHORT_LIFE_MS = 1500;
/** So many short lives in a row are still followed by a start at once. */
const FREE_RESTARTS = 2;
const FIRST_PAUSE_MS = 500;
const LONGEST_PAUSE_MS = 30_000;

/**
 * The link to the card host: numbers calls, pairs replies with them, ends those that take too long, and starts
 * the next card host when one has ended. Calls may overlap.
 */
export class NativeHostBindingProxy implements NativeHostBinding {
  readonly bindingInstanceId = randomUUID();
  private generation = 0;
  private sequence = 0;
  private readonly pending = new Map<string, PendingCall>();
  /** Null between the end of a card host and the start of the next. */
  private transport: NativeHostTransport | null = null;
  private lastEnd = 'not started';
  private startedAt = 0;
  private shortLives = 0;
  private restart: NodeJS.Timeout | undefined;
  private disposed = false;
  private disposal: Promise<TerminationProof> | undefined;
  private isolateId = '';
  private lastProof: TerminationProof | undefined;

  constructor(
    private readonly spawn: SpawnNativeHost,
    private readonly options: NativeHostBindingOptions = {},
  ) {
    this.start();
  }

  get generationId(): number {
    return this.generation;
  }

  async call<F extends DriverFunction>(
    cmd: QcrdCommand<F>,
    { timeoutMs, generation }: { timeoutMs: number; generation: number },
  ): Promise<QcrdResult<DriverValue<F>>> {
    const fn: DriverFunction = cmd.fn;
    if (this.disposed) throw new Error('native binding disposed (terminal)');
    if (generation !== this.generation) {
      const fence = `generation fence: call gen=${generation} != current ${this.generation}`;
      throw new NativeHostCrashError(fn, fence);
    }
    const command = cmd as QcrdCommand;
    if (command.fn === 'QCRDMountVolume' && command.bSoft) {
      throw new Error('cross-process soft-recovery mount is not supported');
    }
    const transport = this.transport;
    if (transport === null) throw new NativeHostCrashError(fn, this.lastEnd);

    this.sequence += 1;
    const id = `${this.bindingInstanceId}#${generation}#${this.sequence}`;
    return new Promise((resolve, reject) => {
      const giveUp = () => {
        this.pending.delete(id);
        reject(new NativeHostTimeoutError(fn, timeoutMs));
      };
      // A timer takes `Infinity` for no time at all.
      const timer = timeoutMs === Number.POSITIVE_INFINITY ? undefined : setTimeout(giveUp, timeoutMs);
      this.pending.set(id, { fn, timer, resolve, reject });
      transport.postRequest({ kind: 'call', id, generation, timeoutMs, cmd: command });
    });
  }

  /** A key could only reach the card host encrypted, and there is no such way. */
  async createNativeSecureKeyLease(_rawKey: Uint8Array): Promise<never> {
    throw new Error('the main process never holds the raw 32-byte key');
  }

  /** Ends the card host for good; calls outstanding fail as at any other end. */
  dispose(): Promise<TerminationProof> {
    this.disposal ??= this.endForGood();
    return this.disposal;
  }

  private async endForGood(): Promise<TerminationProof> {
    const { generation } = this;
    this.disposed = true;
    clearTimeout(this.restart);
    await this.transport?.kill();
    return this.lastProof ?? this.proofSince(generation);
  }

  private proofSince(generationBefore: number): TerminationProof {
    return {
      isolateId: this.isolateId,
      generationBefore,
      generationAfter: this.generation,
      terminated: true,
      terminationKind: this.disposed ? 'graceful' : 'killed',
      childHelpers: { status: 'unknown' },
    };
  }

  private start(): void {
    this.startedAt = Date.now();
    const transport = this.spawn();
    this.transport = transport;
    this.isolateId = transport.isolateId;
    transport.onMessage((reply) => this.onReply(reply));
    transport.onExit(({ code, reason }) => this.onEnd(`native-host exit code=${code} (${reason})`));
  }

  private onReply(reply: NativeHostReply): void {
    if (reply.kind === 'disposed') return;
    // A reply that comes too late, or under another generation, answers nothing.
    const call = this.pending.get(reply.id);
    if (call === undefined || reply.generation !== this.generation) return;
    this.pending.delete(reply.id);
    clearTimeout(call.timer);
    if (reply.kind === 'callOk') {
      call.resolve(reply.result as QcrdResult<never>);
    } else if (reply.error.isNativeCrash) {
      call.reject(new NativeHostCrashError(reply.error.fn ?? 'unknown', reply.error.message));
    } else {
      call.reject(Object.assign(new Error(reply.error.message), { name: reply.error.name }));
    }
  }

  private onEnd(how: string): void {
    const restarts = !this.disposed && this.options.restartOnCrash !== false;
    // Without a restart calls still go to the old one: they end at their time limit.
    if (restarts) this.transport = null;
    this.lastEnd = how;
    this.generation += 1;
    this.lastProof = this.proofSince(this.generation - 1);
    const outstanding = [...this.pending.values()];
    this.pending.clear();
    for (const call of outstanding) {
      clearTimeout(call.timer);
      call.reject(new NativeHostCrashError(call.fn, how));
    }
    if (!this.disposed) log.warn(`[card-host] ended by itself: ${how}`);
    if (restarts) this.startAgain();
  }

  /** At once, unless card hosts keep ending as soon as they start: then after longer and longer pauses. */
  private startAgain(): void {
    this.shortLives = Date.now() - this.startedAt < SHORT_LIFE_MS ? this.shortLives + 1 : 0;
    const pauses = this.shortLives - FREE_RESTARTS;
    if (pauses <= 0) {
      this.tryStart();
    } else {
      const pause = Math.min(LONGEST_PAUSE_MS, FIRST_PAUSE_MS * 2 ** (pauses - 1));
      this.restart = setTimeout(() => this.tryStart(), pause);
    }
  }

  private tryStart(): void {
    try {
      this.start();
    } catch (error) {
      this.onEnd(`native-host start failed: ${error}`);
    }
  }
}

export function createNativeHostBindingFactory(
  spawn: SpawnNativeHost,
  options?: NativeHostBindingOptions,
): NativeHostBindingFactory {
  return {
    create: () => new NativeHostBindingProxy(spawn, options),
    createRecoverySupervisor: () => ({
      async proveSoftMountSafe() {
        throw new Error('cross-process recovery supervisor is not implemented');
      },
    }),
  };
}

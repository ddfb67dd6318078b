import {
  type DriverFunction,
  type DriverValue,
  type NativeHostBinding,
  type NativeHostBindingFactory,
  NativeHostTimeoutError,
  type QcrdCommand,
  type QcrdResult,
  type RecoveryDeps,
} from '@corvel/native-card';
import { type CardStatusProjection, projectCardStatus } from '@corvel/shell-contract/card-status';
import { CardAdapterError, lostAnswer, mapQcrdFailure, type OperationKind } from './errors';
import { convergeSoftMountTimeout } from './soft-recovery';
import { withTimeLimit } from './time-limit';

export const DEFAULT_TIMEOUT_MS = 30_000;
export const DEFAULT_PRESENCE_POLL_MS = 1000;

export interface CardAdapterOptions {
  bindingFactory: NativeHostBindingFactory;
  /** Only with them does the adapter offer soft-recovery mounts. */
  recoveryDeps?: RecoveryDeps;
  defaultTimeoutMs?: number;
  /** For mounts and dismounts, in place of the default. `Infinity`: they take as long as they take. */
  mountTimeoutMs?: number;
  /** How often the adapter looks for the card on its own; 0 where somebody else watches it. */
  presencePollMs?: number;
  eventSink?: { emit(event: CardAdapterEvent): void };
  /** Asked before each sensitive operation, with its name; a failure stops the operation. */
  beforeSensitiveOperation?: (operation: string) => Promise<void>;
}

export type CardAdapterEvent =
  | { type: 'card:presence-changed'; presenceEpoch: number; present: boolean }
  | { type: 'volume:dismounted'; kind: MountKind; driveLetter: string };

/** Opened with the card's own key, or with one from outside the card. */
export type MountKind = 'card' | 'softRecovery';

export interface MountRecord {
  kind: MountKind;
  status: 'mounted';
}

/** At the last look exactly one card was inserted: this one. */
export interface PresenceIdentity {
  presenceIdentityId: number;
  sn: string;
  /** Counts every change of what is inserted. */
  presenceEpoch: number;
}

/** The PIN was verified for the card of that serial, during that insertion. */
export interface LoginSession {
  sn: string;
  presenceEpoch: number;
  loginEpoch: number;
}

export interface CardInfo {
  /** Empty when the card reports none, which no sound card does. */
  sn: string;
  status: CardStatusProjection;
  rawCardStatusByte: number;
}

export type ChallengeKind = 'unlock' | 'resetPin' | 'factoryReset';

/** Only the adapter can set this mark. */
export const CHALLENGE_CAP = Symbol('challenge of the card');

/** A challenge of the card, good for one answer. Only the very object that was given out counts. */
export interface ChallengeHandle {
  readonly [CHALLENGE_CAP]: true;
  readonly kind: ChallengeKind;
  readonly rb: Uint8Array;
  readonly sn: string;
  readonly presenceEpoch: number;
}

interface ChallengeRecord {
  used: boolean;
  bindingInstanceId: string;
  presenceIdentityId: number;
}

/** What all card operations share: the call path, which card is meant, and whether its PIN was verified. */
export class AdapterCore {
  private binding: NativeHostBinding;
  /** An answer counts only while this is what it was at the call. */
  private generation = 0;
  private readonly defaultTimeoutMs: number;
  readonly mountTimeoutMs: number;
  private presenceIdentity: PresenceIdentity | null = null;
  private loginSession: LoginSession | null = null;
  private presenceEpoch = 0;
  private identityCount = 0;
  private loginEpoch = 0;
  private challengeRegistry = new WeakMap<ChallengeHandle, ChallengeRecord>();
  /** By drive letter. */
  private readonly mountRegistry = new Map<string, MountRecord>();
  private pollTimer: NodeJS.Timeout | undefined;
  private ended = false;

  constructor(private readonly options: CardAdapterOptions) {
    this.binding = options.bindingFactory.create();
    this.defaultTimeoutMs = options.defaultTimeoutMs ?? DEFAULT_TIMEOUT_MS;
    this.mountTimeoutMs = options.mountTimeoutMs ?? this.defaultTimeoutMs;
  }

  get destroyed(): boolean {
    return this.ended;
  }

  startPolling(): void {
    const pollMs = this.options.presencePollMs ?? DEFAULT_PRESENCE_POLL_MS;
    if (pollMs <= 0 || this.pollTimer !== undefined) return;
    this.pollTimer = setInterval(() => this.refreshPresence().catch(() => undefined), pollMs);
    this.pollTimer.unref();
  }

  stopPolling(): void {
    clearInterval(this.pollTimer);
    this.pollTimer = undefined;
  }

  activeBinding(): NativeHostBinding {
    if (this.ended) throw new CardAdapterError('ADAPTER_DESTROYED', 'card adapter destroyed');
    return this.binding;
  }

  currentGeneration(): number {
    return this.generation;
  }

  /** From now on no answer counts that is still under way. */
  bumpGeneration(): void {
    this.generation += 1;
  }

  /** Goes on with a new card host, which knows nothing of what the old one did. */
  recreateBinding(): void {
    this.binding = this.options.bindingFactory.create();
    this.forgetCard();
  }

  /** Nothing counts any more that was known or is still under way. */
  private forgetCard(): void {
    this.bumpGeneration();
    this.challengeRegistry = new WeakMap();
    this.presenceIdentity = null;
    this.loginSession = null;
  }

  /** Gives the driver's answer, a failure status too; fails only when there is no answer. */
  async callForResult<F extends DriverFunction>(
    cmd: QcrdCommand<F>,
    kind: OperationKind,
    timeoutMs = this.defaultTimeoutMs,
  ): Promise<QcrdResult<DriverValue<F>>> {
    const binding = this.activeBinding();
    const { generation } = this;
    let result: QcrdResult<DriverValue<F>>;
    try {
      const call = binding.call(cmd, { timeoutMs, generation: binding.generationId });
      // The link keeps the limit too; but whoever waits here must get an answer even if the link loses it.
      result = await withTimeLimit(call, timeoutMs, () => new NativeHostTimeoutError(cmd.fn, timeoutMs));
    } catch (error) {
      if (error instanceof NativeHostTimeoutError) {
        const message = `${cmd.fn} timed out after ${timeoutMs}ms`;
        throw new CardAdapterError('ADAPTER_TIMEOUT', message, lostAnswer(kind));
      }
      const message = (error instanceof Error && error.message) || `native crash in ${cmd.fn}`;
      throw new CardAdapterError('ADAPTER_NATIVE_CRASH', message, lostAnswer(kind));
    }
    if (generation !== this.generation) {
      const message = `late completion of ${cmd.fn} fenced by generation`;
      throw new CardAdapterError('ADAPTER_DESTROYED', message, lostAnswer(kind));
    }
    return result;
  }

  /** Gives the value of a successful call; a failure status fails. */
  async rawCall<F extends DriverFunction>(
    cmd: QcrdCommand<F>,
    kind: OperationKind,
    timeoutMs?: number,
  ): Promise<DriverValue<F>> {
    const result = await this.callForResult(cmd, kind, timeoutMs);
    if (!result.ok) throw mapQcrdFailure(result.qcrdCode, result.nativeMessage, kind);
    return result.value;
  }

  async runSensitiveGate(operation: string): Promise<void> {
    await this.options.beforeSensitiveOperation?.(operation);
  }

  async queryCardInfo(): Promise<CardInfo> {
    const { sSN, nSNLen, cardStatus } = await this.rawCall({ fn: 'QCRDQueryCardInfo' }, 'read');
    return {
      sn: canonicalSn(sSN, nSNLen),
      status: projectCardStatus(cardStatus),
      rawCardStatusByte: cardStatus,
    };
  }

  /** Looks which card is inserted; null unless it is exactly one. Another card ends the login. */
  async refreshPresence(): Promise<PresenceIdentity | null> {
    const { cnt } = await this.rawCall({ fn: 'QCRDGetCardCnt' }, 'read');
    if (cnt !== 1) {
      this.invalidatePresence();
      return null;
    }
    const { sn } = await this.queryCardInfo();
    // Without one it can't be told from another card, and counts as not read.
    if (sn === '') throw new CardAdapterError('COMM_FAIL', 'the card reports no serial');
    if (this.presenceIdentity?.sn !== sn) {
      this.presenceEpoch += 1;
      this.identityCount += 1;
      this.presenceIdentity = {
        presenceIdentityId: this.identityCount,
        sn,
        presenceEpoch: this.presenceEpoch,
      };
      this.loginSession = null;
      this.emit({ type: 'card:presence-changed', presenceEpoch: this.presenceEpoch, present: true });
    }
    return this.presenceIdentity;
  }

  /** The card of the last look, without a call to it. */
  getPresenceIdentitySnapshot(): PresenceIdentity | null {
    return this.presenceIdentity;
  }

  invalidatePresence(): void {
    if (this.presenceIdentity === null) return;
    this.presenceEpoch += 1;
    this.presenceIdentity = null;
    this.loginSession = null;
    this.emit({ type: 'card:presence-changed', presenceEpoch: this.presenceEpoch, present: false });
  }

  /** For operations that need no login: exactly one card must be inserted, and with a serial only that one counts. */
  async ensurePresenceFence(purpose: string, cardSn?: string): Promise<PresenceIdentity> {
    const identity = await this.refreshPresence();
    if (identity === null || identity.sn !== (cardSn ?? identity.sn)) {
      throw new CardAdapterError('ADAPTER_CARD_CHANGED', `no unique present card ${purpose}`);
    }
    return identity;
  }

  /** For operations that need the PIN verified for the card that is inserted now. */
  async ensureLoginFence(): Promise<LoginSession> {
    if ((await this.refreshPresence()) === null) {
      throw new CardAdapterError('ADAPTER_CARD_CHANGED', 'card removed/changed before operation');
    }
    const session = this.getActiveSessionSnapshot();
    if (session === null) {
      throw new CardAdapterError('CARD_NOT_LOGIN', 'login session invalid; re-verify pin required');
    }
    return session;
  }

  establishLoginSession(identity: PresenceIdentity): void {
    this.loginEpoch += 1;
    this.loginSession = {
      sn: identity.sn,
      presenceEpoch: identity.presenceEpoch,
      loginEpoch: this.loginEpoch,
    };
  }

  clearLoginSession(): void {
    this.loginSession = null;
  }

  getActiveSessionSnapshot(): LoginSession | null {
    const valid =
      this.loginSession !== null && this.loginSession.presenceEpoch === this.presenceIdentity?.presenceEpoch;
    return valid ? this.loginSession : null;
  }

  registerChallenge(handle: ChallengeHandle, identity: PresenceIdentity): void {
    const { bindingInstanceId } = this.binding;
    const { presenceIdentityId } = identity;
    this.challengeRegistry.set(handle, { used: false, bindingInstanceId, presenceIdentityId });
  }

  /** Tests and marks in one step, so that of two uses at once exactly one reaches the card. */
  consumeChallenge(handle: ChallengeHandle, kind: ChallengeKind, identity: PresenceIdentity): void {
    const record = this.challengeRegistry.get(handle);
    if (record === undefined) {
      throw new CardAdapterError('INVALID_PARAM', 'challenge handle not issued by this adapter');
    }
    if (record.bindingInstanceId !== this.binding.bindingInstanceId) {
      throw new CardAdapterError(
        'ADAPTER_CARD_CHANGED',
        'challenge handle bound to a stale binding instance',
      );
    }
    if (handle.kind !== kind) {
      throw new CardAdapterError('INVALID_PARAM', `challenge handle kind mismatch (expected ${kind})`);
    }
    if (record.presenceIdentityId !== identity.presenceIdentityId) {
      throw new CardAdapterError('ADAPTER_CARD_CHANGED', 'challenge handle presence identity changed');
    }
    if (record.used) throw new CardAdapterError('INVALID_PARAM', 'challenge handle already consumed');
    record.used = true;
  }

  recordMount(driveLetter: string, kind: MountKind, status: MountRecord['status']): void {
    this.mountRegistry.set(driveLetter, { kind, status });
  }

  getMountRecord(driveLetter: string): MountRecord | undefined {
    return this.mountRegistry.get(driveLetter);
  }

  emitDismount(driveLetter: string): void {
    const kind = this.getMountRecord(driveLetter)?.kind ?? 'card';
    this.emit({ type: 'volume:dismounted', kind, driveLetter });
    this.mountRegistry.delete(driveLetter);
  }

  /** After a soft-recovery mount that got no answer in time. Always fails, with what is known of it. */
  convergeSoftMountTimeout(target: string): Promise<never> {
    return convergeSoftMountTimeout(this, this.options, target);
  }

  /** For good: every later operation fails. */
  async destroy(): Promise<void> {
    if (this.ended) return;
    this.ended = true;
    this.stopPolling();
    this.forgetCard();
    this.mountRegistry.clear();
    await this.binding.dispose().catch(() => undefined);
  }

  /** A sink that fails never changes an operation's result. */
  private emit(event: CardAdapterEvent): void {
    try {
      this.options.eventSink?.emit(event);
    } catch {
      // Its own affair.
    }
  }
}

/** The serial ends at its first zero byte, at the latest after the length given beside it. Blanks alone are none. */
export function canonicalSn(bytes: Uint8Array, length: unknown): string {
  const given = typeof length === 'number' && Number.isFinite(length) ? length : 0;
  const within = bytes.subarray(0, Math.min(bytes.length, Math.max(0, given)));
  const end = within.indexOf(0);
  const serial = new TextDecoder('ascii').decode(end < 0 ? within : within.subarray(0, end));
  return serial.trim() === '' ? '' : serial;
}

import { once } from 'node:events';
import { log } from '@corvel/log';
import {
  type CardPresenceView,
  type RendererCardEvent,
  reduceCardPresence,
} from '@corvel/shell-contract/card-presence';
import { CARD_PIN_RE } from '#shared/card-pin';
import {
  type CardAccess,
  type CloseDelay,
  normalizeDrive,
  type SpaceCapacity,
  type SpaceOpenResult,
  type SpacePinResult,
  type SpaceStatus,
} from '#shared/space';
import type { CardPinCheck, DetectInspection, PcBoundCheck } from '../activation/activation-host';
import { coalesced } from '../order/coalesced';
import { singleFlight } from '../order/single-flight';
import type { SpaceLocation } from '../user-files/import-source';
import type { SpacePort } from './client-space';
import {
  canInspect,
  deriveCardAccess,
  deriveSpaceStatus,
  isUnanswered,
  type OpenFailure,
  type PinVerification,
  type SpaceContext,
  type SpaceInspection,
  sameStatus,
  spaceMountOf,
} from './space-status';

export const RECHECK_SETTLE_MS = 3000;
/** More tries left than these are not told. */
export const SHOW_REMAINING_MAX = 3;
/** A card that has gone is missed within this time. Its drive may be missed before. */
export const CARD_MISSED_MS = 5000;

export type MountOutcome = { kind: 'mounted'; drive: string } | { kind: OpenFailure };

export interface SpaceHostDeps {
  /** As the card source has it; read only until the first event. */
  presence(): CardPresenceView;
  publish(status: SpaceStatus): void;
  resyncPresence(): void;
  inspect(): Promise<DetectInspection>;
  /** A reset may have left the card with the factory PIN. Asked at each status. */
  newPinDue(serial: string | null): boolean;
  hasSpace(serial: string): boolean;
  hasUnregisteredSpaceFile(serial: string): boolean;
  /** Letter of the drive, while it may be used. */
  mountedDrive(): string | null;
  /** Whether that drive's root has gone by itself, or is another drive's by now. */
  isDriveLost(): boolean;
  /** Ends the drive's use at once. */
  closeDrive(): void;
  /** Whether files of a drive can be read, usable or not. */
  isDriveReadable(): boolean;
  /** Whether a close is under way. */
  isClosing(): boolean;
  /** What keeps a drive open that nobody may use any more; null for the first moments of its closing. */
  closeDelay(): CloseDelay | null;
  /** Raised by the next close that is asked for. It gives an opening up, which may take long to end all the same. */
  nextClose(): AbortSignal;
  verifyPin(serial: string, pin: string): Promise<CardPinCheck>;
  checkPcBound(serial: string): Promise<PcBoundCheck>;
  /** Whether the card holds a live decrypt session. */
  sessionActive(): Promise<boolean>;
  mountSpace(serial: string): Promise<MountOutcome>;
  /** Takes a while for the simulated card's drive, when it holds many files. */
  readCapacity(drive: string): Promise<SpaceCapacity | null>;
  /** Whether the file manager was asked to show it. */
  openExplorer(drive: string): Promise<boolean>;
  settleMs?: number;
}

/**
 * Remembers what is known of the inserted card, never its PIN, and derives the status of its space and the access
 * verdict from that. What comes back from the card is kept only if card, account and login are still the same.
 */
export class SpaceHost implements SpacePort {
  private eventView: CardPresenceView | null = null;
  private inspection: SpaceInspection | null = null;
  private inspecting: { serial: string; done: Promise<void> } | null = null;
  private verification: PinVerification | null = null;
  /** Rises whenever a login stops counting: the card went, the computer slept, the account changed. */
  private logins = 0;
  /** The value of `logins` when the card was last logged out and given a PIN: a session since then is that PIN's. */
  private pinGivenIn: number | null = null;
  private openingSerial: string | null = null;
  private openFailure: { serial: string; kind: OpenFailure } | null = null;
  /** Outlasts a removal: after waking, the system often reports the same card as removed and inserted. */
  private sleptCard: { serial: string | null } | null = null;
  /** The drive in use was found gone then, with no close asked for. */
  private driveLostAt = Number.NEGATIVE_INFINITY;
  /** A card went with its drive open: holds until that is closed and a card is there again. */
  private removedWithDrive = false;
  /** Of the open drive, as it was lately. */
  private capacity: SpaceCapacity | 'counting' | null = 'counting';
  private last: SpaceStatus | null = null;
  private lastAccess: string | null = null;
  private readonly accessListeners = new Set<(access: CardAccess) => void>();
  private onNextRefresh: (() => void) | null = null;

  constructor(private readonly deps: SpaceHostDeps) {}

  status(): SpaceStatus {
    void this.updateCapacity();
    return this.derive();
  }

  /** Unlike `status` it has nobody look how full the drive is. */
  location(): SpaceLocation {
    return spaceMountOf(this.derive());
  }

  cardAccess(): CardAccess {
    const presence = this.presence();
    const mounted = this.deps.mountedDrive() !== null;
    return deriveCardAccess(
      presence,
      this.inspection,
      this.verification,
      this.isAfterSleep(presence.serial),
      mounted,
      this.deps.newPinDue(presence.serial),
    );
  }

  onAccessChange(listener: (access: CardAccess) => void): () => void {
    this.accessListeners.add(listener);
    return () => this.accessListeners.delete(listener);
  }

  /** The events are followed, not the source: it tells of a removal before it forgets the card. */
  applyCardEvent(event: RendererCardEvent): void {
    this.eventView = reduceCardPresence(this.presence(), event);
    if (event.type === 'removed') {
      this.removedWithDrive ||= this.hadOpenDrive();
      this.driveLostAt = Number.NEGATIVE_INFINITY;
      this.deps.closeDrive();
      // It may find no card, or a silent one, and that must not stick to the card that is put back.
      this.inspecting = null;
      this.endLogin();
    }
    this.refresh();
  }

  refresh(): void {
    const presence = this.presence();
    const { serial } = presence;
    if (this.inspection?.serial !== serial) this.inspection = null;
    if (this.verification?.serial !== serial || presence.cardState === 'present-locked')
      this.verification = null;
    if (this.openFailure?.serial !== serial) this.openFailure = null;
    if (presence.connection !== 'disconnected' && !this.deps.isClosing()) this.removedWithDrive = false;
    if (serial !== null && !this.isAfterSleep(serial)) this.sleptCard = null;
    this.publishIfChanged();
    void this.updateCapacity();
    this.onNextRefresh?.();
    if (canInspect(presence) && !this.inspection && this.inspecting?.serial !== serial) {
      this.startInspection(presence.serial);
    }
  }

  onAccountChanged(): void {
    this.inspection = null;
    // Its answer is about the account that was signed in.
    this.inspecting = null;
    // Signing out cuts an opening short before the account is gone.
    this.openFailure = null;
    this.endLogin();
    this.refresh();
  }

  onSuspend(): void {
    this.endLogin();
    this.openFailure = null;
    this.sleptCard = { serial: this.presence().serial };
    this.publishIfChanged();
  }

  forgetVerification(): void {
    this.endLogin();
    this.publishIfChanged();
  }

  /** Lets access outlast the drive, for who closes it only to open it again. After setup the drive alone gives it. */
  keepVerified(): void {
    const access = this.cardAccess();
    if (access.kind === 'verified') this.remember({ serial: access.serial, pc: 'bound' });
  }

  /** For who closes the drive only to open it again, which takes an answer about the card. Silence changes nothing. */
  async canReopen(): Promise<boolean> {
    const { result } = await this.inspect();
    const isOwn = result.outcome === 'already-current-account';
    // A card that was reported lost, say, is everybody's business.
    if (!isOwn && !isUnanswered(result)) await this.recheckStatus();
    return isOwn;
  }

  /** Answers with the next refresh, which a presence that has changed brings, or after a few seconds. */
  readonly recheckConnection = singleFlight(async (): Promise<SpaceStatus> => {
    await new Promise<void>((done) => {
      const limit = setTimeout(() => this.onNextRefresh?.(), this.deps.settleMs ?? RECHECK_SETTLE_MS);
      this.onNextRefresh = () => {
        clearTimeout(limit);
        this.onNextRefresh = null;
        done();
      };
      this.deps.resyncPresence();
    });
    return this.status();
  });

  isUnanswered(): boolean {
    const { inspection, verification } = this;
    return (inspection !== null && isUnanswered(inspection.result)) || verification?.pc === 'unknown';
  }

  async recheckStatus(): Promise<SpaceStatus> {
    const presence = this.presence();
    if (this.inspecting?.serial !== presence.serial) {
      this.openFailure = null;
      // The old result stands until the new one is there.
      if (canInspect(presence)) this.startInspection(presence.serial);
      else this.inspection = null;
      this.publishIfChanged();
    }
    while (this.inspecting?.serial === presence.serial) await this.inspecting.done;
    // No PIN is taken in this state, so nothing else would ever ask about this computer again.
    if (
      this.verification?.pc === 'unknown' &&
      this.inspection?.result.outcome === 'already-current-account'
    ) {
      await this.afterVerified(this.verification.serial, this.logins);
    }
    return this.status();
  }

  /** Mounts at most once, and only a space that isn't open. */
  readonly open = singleFlight(
    async ({ explorer = true }: { explorer?: boolean } = {}): Promise<SpaceOpenResult> => {
      let status = await this.recheckStatus();
      // The opening takes its turn behind a close that is under way.
      const isClosing = status.kind === 'open-unknown' && status.delay === 'closing';
      const access = this.cardAccess().kind;
      if (isClosing && access === 'pin-required') return { needsPin: true, status };
      if (status.kind === 'not-open' || (isClosing && access === 'verified')) status = await this.mount();
      if (status.kind !== 'open' || !explorer) return { needsPin: status.kind === 'pin-required', status };
      const shown = await this.deps.openExplorer(status.drive).catch(() => false);
      return { needsPin: false, status, explorer: shown ? 'opened' : 'failed' };
    },
  );

  readonly verifyPin = singleFlight(async (pin: string): Promise<SpacePinResult> => {
    if (!CARD_PIN_RE.test(pin)) return { ok: false, reason: 'invalid' };
    const { serial } = this.presence();
    const access = this.cardAccess();
    if (serial === null || access.kind !== 'pin-required') return { ok: false, reason: 'not-needed' };
    // It was asked for before the reset.
    if (access.newPinDue) return { ok: false, reason: 'card-changed' };
    const { logins } = this;
    const check = await this.deps.verifyPin(serial, pin);
    if (check.kind === 'ok' || (check.kind === 'error' && !check.untried)) this.pinGivenIn = logins;
    switch (check.kind) {
      case 'ok':
        return this.afterVerified(serial, logins);
      case 'wrong': {
        const remaining = check.leftRetryCnt;
        if (remaining === 0) return this.afterLocked();
        const isFew = remaining !== undefined && remaining <= SHOW_REMAINING_MAX;
        return { ok: false, reason: 'wrong', ...(isFew && { remaining }) };
      }
      case 'locked':
        return this.afterLocked();
      case 'card-changed':
        return { ok: false, reason: 'card-changed' };
      case 'error':
        return { ok: false, reason: 'unknown' };
    }
  });

  /**
   * Settles a verification whose outcome is unknown, without spending another try. The card's login can outlast a
   * sleep, a sign-out and the client itself: one from before those is no proof that the PIN is known.
   */
  async checkSession(): Promise<{ verified: boolean }> {
    const { serial } = this.presence();
    const { logins } = this;
    const isOwnLogin = this.pinGivenIn === logins || this.cardAccess().kind === 'verified';
    if (serial === null || !isOwnLogin) return { verified: false };
    if (!(await this.deps.sessionActive().catch(() => false))) return { verified: false };
    return { verified: (await this.afterVerified(serial, logins)).ok };
  }

  /** Whether somebody may have been at work in the drive of the card that has just been missed. */
  private hadOpenDrive(): boolean {
    const wentAhead = performance.now() - this.driveLostAt < CARD_MISSED_MS;
    return this.deps.mountedDrive() !== null || this.deps.isDriveReadable() || wentAhead;
  }

  private presence(): CardPresenceView {
    return this.eventView ?? this.deps.presence();
  }

  private isAfterSleep(serial: string | null): boolean {
    return this.sleptCard !== null && (this.sleptCard.serial === null || this.sleptCard.serial === serial);
  }

  private derive(): SpaceStatus {
    // Whoever hears "open" may write plain files to that letter.
    if (this.deps.isDriveLost()) {
      log.info('[workspace] the open drive has gone by itself');
      this.driveLostAt = performance.now();
      this.deps.closeDrive();
    }
    const presence = this.presence();
    return deriveSpaceStatus(presence, this.inspection, this.context(presence.serial));
  }

  private context(serial: string | null): SpaceContext {
    const letter = this.deps.mountedDrive();
    const mountedDrive = letter === null ? null : normalizeDrive(letter);
    // An open drive needs no look into the registry.
    const hasSpace = serial !== null && (mountedDrive !== null || this.deps.hasSpace(serial));
    return {
      hasSpace,
      unregisteredFile: serial !== null && !hasSpace && this.deps.hasUnregisteredSpaceFile(serial),
      mountedDrive,
      capacity: this.capacity,
      verification: this.verification?.serial === serial ? this.verification : null,
      opening: serial !== null && serial === this.openingSerial,
      openFailure: this.openFailure?.serial === serial ? this.openFailure.kind : null,
      closeDelay: this.deps.closeDelay(),
      afterSleep: this.isAfterSleep(serial),
      newPinDue: this.deps.newPinDue(serial),
      removedWithDrive: this.removedWithDrive && !this.deps.isClosing(),
    };
  }

  private async readCapacity(): Promise<void> {
    const drive = this.deps.mountedDrive();
    const capacity = drive === null ? null : await this.deps.readCapacity(drive);
    // It may have been closed meanwhile, and the next one is another.
    this.capacity = this.deps.mountedDrive() === null ? 'counting' : capacity;
    if (drive !== null) this.publishIfChanged();
  }

  private readonly updateCapacity = coalesced(() => this.readCapacity());

  private publishIfChanged(): void {
    const status = this.derive();
    if (!sameStatus(this.last, status)) {
      this.last = status;
      this.deps.publish(status);
      if (status.kind === 'open' && status.capacity === 'counting') void this.updateCapacity();
    }
    const access = this.cardAccess();
    const text = JSON.stringify(access);
    if (text === this.lastAccess) return;
    this.lastAccess = text;
    for (const listener of this.accessListeners) {
      try {
        listener(access);
      } catch (error) {
        // The others must let go of the card's data all the same.
        log.error('[workspace] a change of card access was not followed', error);
      }
    }
  }

  private inspect(): Promise<DetectInspection> {
    return this.deps.inspect().catch(() => ({ result: { outcome: 'unknown' } }));
  }

  private startInspection(serial: string): void {
    const done = this.inspect().then(({ result, cardSn = serial }) => {
      if (this.inspecting?.done !== done) return;
      this.inspecting = null;
      // Nobody loses the drive they work in over a lost request.
      const isOutlasted = isUnanswered(result) && this.status().kind === 'open';
      if (!isOutlasted && this.presence().serial === serial && cardSn === serial)
        this.inspection = { serial, result };
      this.publishIfChanged();
    });
    this.inspecting = { serial, done };
  }

  private async mount(): Promise<SpaceStatus> {
    const { serial } = this.presence();
    if (serial === null) return this.status();
    const { logins } = this;
    const closed = this.deps.nextClose();
    this.openingSerial = serial;
    this.capacity = 'counting';
    this.openFailure = null;
    this.publishIfChanged();
    const mounting = this.deps.mountSpace(serial).catch((error: unknown): MountOutcome => {
      log.error('[workspace] the opening failed', error);
      return { kind: 'unknown' };
    });
    // Once it is given up it holds nobody up: the next opening takes its turn behind it.
    const givenUp = once(closed, 'abort').then((): MountOutcome => ({ kind: 'failed' }));
    const { kind } = await Promise.race([mounting, givenUp]);
    const isFailure = kind !== 'mounted' && !closed.aborted;
    const isLoggedOut =
      isFailure && kind === 'failed' && !(await this.deps.sessionActive().catch(() => true));
    this.openingSerial = null;
    // Cut short by sleep or a removal it is none: the PIN is due.
    if (isFailure && logins === this.logins && this.presence().serial === serial) {
      this.openFailure = { serial, kind };
      // The card was out and in again unseen, say. No opening can work until it has had its PIN again.
      if (isLoggedOut) this.endLogin();
    }
    this.publishIfChanged();
    return this.derive();
  }

  private async afterVerified(serial: string, logins: number): Promise<SpacePinResult> {
    const pc = await this.deps.checkPcBound(serial);
    if (pc === 'card-changed' || this.presence().serial !== serial || logins !== this.logins) {
      return { ok: false, reason: 'card-changed' };
    }
    this.remember({ serial, pc });
    return { ok: true };
  }

  private remember(verification: PinVerification): void {
    this.verification = verification;
    this.sleptCard = null;
    this.publishIfChanged();
  }

  /** The next presence read brings the locked card. */
  private afterLocked(): SpacePinResult {
    this.endLogin();
    this.deps.resyncPresence();
    return { ok: false, reason: 'locked' };
  }

  private endLogin(): void {
    this.verification = null;
    this.logins += 1;
  }
}

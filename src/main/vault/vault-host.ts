import type { AreaCheck } from '#shared/recovery';
import type { CardAccess } from '#shared/space';
import type { VaultStatus } from '#shared/vault';
import { verifyKeys } from './library/asset-reads';
import { VaultReadError } from './library/errors';
import type { VaultLibrary } from './library/vault-library';

export interface VaultLibraryHandle {
  library: VaultLibrary;
  /** Closes at once; settles when its last commit has ended. */
  close(): Promise<void>;
}

export interface VaultHostDeps {
  access: () => CardAccess;
  /** Once it has settled, `access` knows of a card that was pulled. */
  readPresence: () => Promise<void>;
  /** `isVerified`: whether that card is the verified one at the moment of asking. */
  openLibrary: (serial: string, isVerified: () => boolean) => Promise<VaultLibraryHandle>;
  publish: (status: VaultStatus) => void;
}

/** What the vault's requests and jobs need of the host. After every wait they ask again. */
export type OpenVault = Pick<
  VaultHost,
  'library' | 'verifiedSerial' | 'readySerial' | 'hasClosed' | 'notifyChanged'
>;

/** One try to open a card's vault, for as long as that card stays verified. */
interface Opening {
  serial: string;
  state: { kind: 'loading' | 'read-failed' | 'unknown' } | { kind: 'ready'; handle: VaultLibraryHandle };
  done: Promise<void>;
}

/** Keeps the vault of the verified card open, and no other. */
export class VaultHost {
  private current: Opening | null = null;
  private lastPublished: string | null = null;
  /** Callers of `whileClosed` that are at work. */
  private holds = 0;
  /** Settles when all that was let go has ended. */
  private closing: Promise<unknown> = Promise.resolve();

  constructor(private readonly deps: VaultHostDeps) {}

  status(): VaultStatus {
    const access = this.deps.access();
    if (access.kind === 'blocked') return { kind: 'card', card: access.status };
    if (access.kind === 'pin-required') {
      const { afterSleep, ...pinRequired } = access;
      return afterSleep ? { ...pinRequired, afterSleep } : pinRequired;
    }
    const state = this.ofVerifiedCard()?.state ?? { kind: 'loading' };
    return state.kind === 'ready'
      ? { kind: 'ready', empty: state.handle.library.isEmpty }
      : { kind: state.kind };
  }

  library(): VaultLibrary | null {
    const state = this.ofVerifiedCard()?.state;
    return state?.kind === 'ready' ? state.handle.library : null;
  }

  /** Whether or not its vault is open. */
  verifiedSerial(): string | null {
    const access = this.deps.access();
    return access.kind === 'verified' ? access.serial : null;
  }

  readySerial(): string | null {
    return this.library() && this.verifiedSerial();
  }

  /** Since the work began. Unless the work succeeded, a card that nobody has missed yet may be why. */
  async hasClosed(library: VaultLibrary, result?: { ok: boolean } | null): Promise<boolean> {
    if (!result?.ok && this.library() === library) await this.deps.readPresence();
    return this.library() !== library;
  }

  /** After each change of card access. An opening that failed isn't tried again for the same card. */
  refresh(): void {
    if (!this.ofVerifiedCard()) this.letGo();
    const serial = this.verifiedSerial();
    if (serial !== null && !this.current && this.holds === 0) this.open(serial);
    this.notifyChanged();
  }

  async recheck(): Promise<VaultStatus> {
    const kind = this.current?.state.kind;
    if (kind === 'read-failed' || kind === 'unknown') this.letGo();
    await this.opened();
    return this.status();
  }

  /** Publishes the status, if it is another than last time. */
  notifyChanged(): void {
    const status = this.status();
    const text = JSON.stringify(status);
    if (text === this.lastPublished) return;
    this.lastPublished = text;
    this.deps.publish(status);
  }

  /** Whether this card can load every key of the vault, after a data recovery. */
  async verifyRecovery(): Promise<AreaCheck> {
    await this.opened();
    // An opening with the first PIN has failed if the service had not yet made the keys ready for this card.
    await this.recheck();
    const library = this.library();
    if (!library || (await verifyKeys(library)).failed > 0) return 'incomplete';
    return library.isEmpty ? 'none' : 'ok';
  }

  /** Nothing opens or changes the vault during `move`; afterwards whatever lies in its place is opened. */
  async whileClosed(move: () => Promise<void>): Promise<void> {
    this.holds += 1;
    try {
      this.letGo();
      this.notifyChanged();
      await this.closing;
      await move();
    } finally {
      this.holds -= 1;
      this.refresh();
    }
  }

  private ofVerifiedCard(): Opening | null {
    return this.current?.serial === this.verifiedSerial() ? this.current : null;
  }

  private async opened(): Promise<void> {
    this.refresh();
    await this.current?.done;
  }

  private open(serial: string): void {
    const settle = async (state: Opening['state']) => {
      if (this.current === opening) {
        opening.state = state;
        this.refresh();
      } else if (state.kind === 'ready') await state.handle.close();
    };
    const isVerified = () => this.verifiedSerial() === serial;
    const opening: Opening = {
      serial,
      state: { kind: 'loading' },
      done: this.deps.openLibrary(serial, isVerified).then(
        (handle) => settle({ kind: 'ready', handle }),
        (error) => settle({ kind: error instanceof VaultReadError ? 'read-failed' : 'unknown' }),
      ),
    };
    this.current = opening;
  }

  /** An opening that is still under way closes what it gets. */
  private letGo(): void {
    if (!this.current) return;
    const { state, done } = this.current;
    this.current = null;
    const ended = state.kind === 'ready' ? state.handle.close() : done;
    this.closing = Promise.allSettled([this.closing, ended]).then(() => undefined);
  }
}

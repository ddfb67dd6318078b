import { setTimeout as pause } from 'node:timers/promises';
import { WorkspaceVolumeError, type WorkspaceVolumePort } from '@corvel/client-workflows';
import type { CloseDelay } from '#shared/space';
import { serialChain } from '../order/serial-chain';
import { stripColon } from './layout';
import type { RealWorkspaceVolumePort } from './volume-port';

const CLOSE_AGAIN_MS = 3000;
/** A close that takes longer is told of. */
const CLOSE_PATIENCE_MS = 4000;

export interface MountedDriveDeps {
  port: Pick<RealWorkspaceVolumePort, 'format' | 'mount' | 'dismount'>;
  rootExists(letter: string): boolean;
  /** Another text once the root is gone, or another drive's; null when that can't be told. */
  rootIdentity(letter: string): string | null;
  /** The drive may be used from now on. */
  onOpened(letter: string): void;
  /** What `usable` or `overdue` answers may have changed without a request of anybody's. */
  onChange(): void;
  /** Between two requests to close a drive that the driver would not close. */
  closeAgainMs?: number;
  closePatienceMs?: number;
}

export interface Opening {
  /** The opening changes it when it finds the letter taken. */
  letter: string;
  /** Raised when a close is asked for. */
  readonly givenUp: AbortSignal;
  /** The drive is readable: it counts as open from now on. Throws when a close was asked for meanwhile. */
  finish(): void;
}

export type MaintenanceClose = 'closed' | 'busy' | 'disk-full' | 'failed';

const kindOf = (error: unknown) => (error instanceof WorkspaceVolumeError ? error.kind : null);
/** What the driver answers for a letter behind which it has no volume. */
const isNotTheCards = (error: unknown) => kindOf(error) === 'NOT_EXIST';
const lacksRoom = (error: unknown) => kindOf(error) === 'SPACE_INSUFFICIENT';

/**
 * The space as a drive of this computer. Whether it may be used and whether it stands are two questions: files can be
 * read before an opening has ended, and after a close that failed. Openings and closes take turns, so that no close
 * reaches the drive of a later opening. What stands though nobody may use it is closed, however often the driver has to
 * be asked. Letters are bare: "M".
 */
export class MountedDrive {
  private usableLetter: string | null = null;
  /** Identity of the usable drive's root; null while it may go because we have asked for that. */
  private openedRoot: string | null = null;
  /** The driver may have a volume of ours behind these. */
  private readonly held = new Set<string>();
  /** The one that runs, then those that wait for their turn. */
  private readonly openings = new Set<Opening>();
  private running: Opening | null = null;
  /** Under way, whether by force or not. */
  private closings = 0;
  /** The driver is asked again from time to time. */
  private closesAgain = false;
  /** Why the driver has refused the last time. */
  private refusal: CloseDelay = 'unverified';
  /** How long that took. */
  private refusedAfterMs = 0;
  /** What there is to say of a close that takes longer than a moment. */
  private delay: CloseDelay | null = null;
  /** Letter of a drive that was closed only to be opened again. */
  private withheld: string | null = null;
  private closes = new AbortController();
  private readonly turns = serialChain();

  /** Every mount and dismount goes through here, so that none is lost sight of. */
  readonly volume: WorkspaceVolumePort = {
    format: (volume) => this.deps.port.format(volume),
    mount: (volume) => {
      this.held.add(stripColon(volume.driveLetter));
      return this.deps.port.mount(volume, this.running?.givenUp);
    },
    dismount: async (drive, force) => {
      const letter = stripColon(drive);
      const begun = performance.now();
      // Again and again: behind a long mount the drive appears only when that has ended. What takes no longer than the
      // last refusal may be one, too.
      const patience = setInterval(
        () => this.tell('closing'),
        Math.max(this.deps.closePatienceMs ?? CLOSE_PATIENCE_MS, 2 * this.refusedAfterMs),
      ).unref();
      this.closings += 1;
      try {
        await this.deps.port.dismount(`${letter}:`, force);
        this.refusedAfterMs = 0;
        if (!this.deps.rootExists(letter)) this.held.delete(letter);
      } catch (error) {
        // How long a card host went on that has ended says nothing of the next.
        this.refusedAfterMs = kindOf(error) === 'COMM_FAIL' ? 0 : performance.now() - begun;
        if (isNotTheCards(error)) this.held.delete(letter);
        else this.refusal = lacksRoom(error) ? 'disk-full' : 'unverified';
        if (this.delay !== null) this.tell(this.refusal);
        throw error;
      } finally {
        clearInterval(patience);
        this.closings -= 1;
      }
    },
  };

  constructor(private readonly deps: MountedDriveDeps) {}

  /** From an opening that ended well until a close is asked for, however that ends. Reads no file. */
  usable(): string | null {
    return this.usableLetter;
  }

  /** From the beginning of an opening until the drive's root is gone, and for as long as it is under maintenance. */
  standing(): string | null {
    const [opening] = this.openings;
    return this.readable() ?? opening?.letter ?? this.withheld;
  }

  /** While the drive's files can be read, whether or not anybody may use them. */
  readable(): string | null {
    return [...this.held].find(this.deps.rootExists) ?? null;
  }

  /** Why a drive isn't closed that nobody may use any more; null for the first moments. */
  overdue(): CloseDelay | null {
    if (this.delay === null || this.isWanted()) return null;
    if (this.readable() !== null) return this.delay;
    // The driver has given in, and may be long at what its root has left.
    return this.isClosing() ? 'closing' : null;
  }

  /** Closed by `closeForMaintenance`, and to be opened by who did that. */
  isUnderMaintenance(): boolean {
    return this.withheld !== null;
  }

  /** The usable drive has gone with no close asked for: ejected by hand, say. Another may stand at its letter. */
  isLost(): boolean {
    if (this.usableLetter === null || this.openedRoot === null) return false;
    return (this.deps.rootIdentity(this.usableLetter) ?? this.openedRoot) !== this.openedRoot;
  }

  /** A close is under way, though the root may be gone already. */
  isClosing(): boolean {
    return this.closings > 0;
  }

  holds(letter: string): boolean {
    return this.held.has(letter);
  }

  /** Raised by the next close that is asked for. */
  nextClose(): AbortSignal {
    return this.closes.signal;
  }

  /** Raised when the opening that runs is given up; undefined without one. */
  givenUp(): AbortSignal | undefined {
    return this.running?.givenUp;
  }

  /** Whatever `work` has mounted is forced off again, unless it has called `finish`. */
  open<T>(letter: string, work: (opening: Opening) => Promise<T>): Promise<T> {
    const opening: Opening = {
      letter,
      givenUp: this.closes.signal,
      finish: () => {
        opening.givenUp.throwIfAborted();
        this.usableLetter = opening.letter;
        this.openedRoot = this.deps.rootIdentity(opening.letter);
        this.delay = null;
        this.deps.onOpened(opening.letter);
      },
    };
    this.openings.add(opening);
    this.withheld = null;
    return this.turns(async () => {
      try {
        opening.givenUp.throwIfAborted();
        this.running = opening;
        return await work(opening);
      } finally {
        this.running = null;
        // A close that was asked for has its own turn next.
        const failed = this.usableLetter === null && !opening.givenUp.aborted;
        if (failed && this.holds(opening.letter)) await this.forceOff(opening.letter);
        this.openings.delete(opening);
        if (failed) void this.closeAgain();
      }
    });
  }

  /**
   * Ends the drive's use and every opening at once. In its turn `work` closes what the registry knows of; however that
   * ends, what is left of ours is forced off, and whatever stands at one of the letters that `leftovers` names.
   */
  close<T>(work: () => Promise<T>, leftovers: () => { registered: string[]; usual: string }): Promise<T> {
    this.usableLetter = null;
    const { closes } = this;
    if (!closes.signal.aborted) this.closes = new AbortController();
    // Behind a mount that is under way, whose root isn't there yet.
    const cutOff = this.running && this.forceOff(this.running.letter);
    closes.abort();
    this.closings += 1;
    return this.turns(async () => {
      await cutOff;
      try {
        return await work();
      } finally {
        await this.forceOffLeft(leftovers).finally(() => {
          this.closings -= 1;
          void this.closeAgain();
        });
      }
    });
  }

  private async forceOffLeft(leftovers: () => { registered: string[]; usual: string }): Promise<void> {
    const { registered, usual } = leftovers();
    // An earlier run of the client may have left its drive there; of any other the driver says so.
    for (const letter of registered.filter(this.deps.rootExists)) this.held.add(letter);
    for (const letter of new Set([...this.held, ...[usual].filter(this.deps.rootExists)])) {
      await this.forceOff(letter);
    }
  }

  /** An opening that is asked for meanwhile waits for the end of `work`. Fails while a drive stands. */
  async whileClosed(work: () => Promise<void>): Promise<void> {
    if (this.standing() !== null) throw new Error('the drive could not be closed');
    await this.turns(work);
  }

  /** Gives up every opening, now and for good, for the end of the client. A drive that stands must still be closed. */
  refuseOpenings(): void {
    this.withheld = null;
    this.closes.abort();
  }

  /** The same as `closeUnlessInUse`, for who opens it again. Until then, or `endMaintenance`, it counts as standing. */
  async closeForMaintenance(letter: string): Promise<MaintenanceClose> {
    this.withheld = letter;
    const outcome = await this.closeUnlessInUse(letter);
    if (outcome !== 'closed') this.endMaintenance();
    return outcome;
  }

  endMaintenance(): void {
    this.withheld = null;
  }

  /** Not forced: when the driver refuses, as it does while files are in use, the drive is open again. */
  closeUnlessInUse(letter: string): Promise<MaintenanceClose> {
    return this.turns(async () => {
      const { usableLetter, closes } = this;
      // The root may go long before the answer, and come back.
      this.usableLetter = null;
      if (usableLetter !== null) this.deps.onChange();
      const outcome = await this.dismountUnforced(letter);
      const isRefused = outcome === 'busy' || outcome === 'disk-full';
      if (isRefused && usableLetter !== null && !closes.signal.aborted) {
        this.usableLetter = usableLetter;
        this.openedRoot = this.deps.rootIdentity(usableLetter);
        this.delay = null;
      }
      void this.closeAgain();
      return outcome;
    });
  }

  private async dismountUnforced(letter: string): Promise<MaintenanceClose> {
    const { rootExists } = this.deps;
    try {
      if (rootExists(letter)) await this.volume.dismount(letter, false);
      return rootExists(letter) ? 'failed' : 'closed';
    } catch (error) {
      if (isNotTheCards(error)) return 'closed';
      if (lacksRoom(error)) return 'disk-full';
      return rootExists(letter) ? 'busy' : 'failed';
    }
  }

  /** In use, or being opened. */
  private isWanted(): boolean {
    return this.usableLetter !== null || [...this.openings].some(({ givenUp }) => !givenUp.aborted);
  }

  /** Its files can be read all the same. */
  private unwanted(): string | null {
    return this.isWanted() ? null : this.readable();
  }

  private tell(delay: CloseDelay | null): void {
    this.delay = delay;
    this.deps.onChange();
  }

  /** Sees a close through that the driver has refused. Ends with the client, which it doesn't keep alive. */
  private async closeAgain(): Promise<void> {
    if (this.unwanted() === null) {
      // What was told of it is over.
      if (this.delay !== null) this.tell(null);
      return;
    }
    this.tell(this.refusal);
    // The last drive that was refused may have been opened again since.
    if (this.closesAgain) return;
    this.closesAgain = true;
    while (this.unwanted() !== null) {
      await pause(this.deps.closeAgainMs ?? CLOSE_AGAIN_MS, undefined, { ref: false });
      await this.turns(async () => {
        const letter = this.unwanted();
        if (letter !== null) await this.forceOff(letter);
      });
    }
    this.closesAgain = false;
    this.tell(null);
  }

  /** Gives whether the driver did it. The port has logged a failure. */
  forceOff(letter: string): Promise<boolean> {
    return this.volume.dismount(letter, true).then(
      () => true,
      () => false,
    );
  }
}

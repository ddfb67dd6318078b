import type { CardAccess, SpaceOpenResult, SpacePinResult, SpaceStatus } from '#shared/space';
import type { SpaceLocation } from '../user-files/import-source';

/** What the other areas ask of the space host. */
export interface SpacePort {
  status(): SpaceStatus;
  /** Neither the card nor a file is read for it. */
  cardAccess(): CardAccess;
  /** Listeners are called in the order of their subscription, after the new status is published. */
  onAccessChange(listener: (access: CardAccess) => void): () => void;
  /** Publishes the status if it has changed, as it does when something was written into the drive. */
  refresh(): void;
  /** Whether card or service gave no answer when the card was looked at. */
  isUnanswered(): boolean;
  /** Looks again whose card it is and how it stands. Never tries a PIN, and never fails. */
  recheckStatus(): Promise<SpaceStatus>;
  /** For whoever has ended the card's login: the PIN is asked for again. */
  forgetVerification(): void;
  verifyPin(pin: string): Promise<SpacePinResult>;
  open(options?: { explorer?: boolean }): Promise<SpaceOpenResult>;
}

/** The encrypted space as a drive of this computer. */
export interface MountedSpace {
  /** Letter of its drive, usable or not: from the beginning of an opening until its root is gone. */
  drive(): string | null;
  /** Closes it as when the card is taken out. Its use ends at once; whether it is gone, `drive` tells. */
  close(): Promise<void>;
}

/** The space that a build would make, or the one that the card has here already. */
export type WorkspaceProposal =
  | { kind: 'ok'; capacityGb: number; drive: string; existing?: true }
  /** A space file of this card lies here that no registry knows. */
  | { kind: 'conflict' }
  | { kind: 'too-small' };

export type WorkspaceBuildOutcome =
  /** The drive is open. */
  | { kind: 'ok'; drive: string; capacityGb: number }
  | { kind: 'conflict' }
  | { kind: 'space-too-small' }
  /** The drive is there, but the disk has no room to open it. */
  | { kind: 'disk-full' }
  | { kind: 'failed'; retryable: boolean }
  /** Nobody knows whether the driver has formatted it. */
  | { kind: 'unknown' };

/** What setting a card up asks of the space. Drives are written "M:". */
export interface WorkspaceSetup {
  precheckWorkspace(serial: string): WorkspaceProposal;
  /** The card must hold a live decryption session. */
  buildWorkspace(
    serial: string,
    target?: { capacityGb: number; drive: string },
  ): Promise<WorkspaceBuildOutcome>;
}

/** The encrypted space as the rest of the client uses it. */
export interface ClientSpace {
  host: SpacePort;
  /** Whether a drive stands, usable or not, and how it is closed. */
  mounted: MountedSpace;
  setup: WorkspaceSetup;
  /** The card's serial while access is "verified". */
  verifiedSerial(): string | null;
  /** For telling whether a path lies in the space. */
  spaceMount(): SpaceLocation;
  /** Whether it lies on the verified card's drive and that isn't open: the file may be there again once it is. */
  isOnClosedDrive(path: string): boolean;
}

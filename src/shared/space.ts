import type { Request } from './requests';

export interface SpaceCapacity {
  usedBytes: number;
  totalBytes: number;
}

/** Such as "M:". */
export type Drive = `${string}:`;

/** "m", "M:" and "m:\" are all "M:". */
export const normalizeDrive = (text: string): Drive => `${text.replace(/[:\\/]+$/, '').toUpperCase()}:`;

/** Why a drive that is to be closed may still be open: it takes a while, the disk has no room, or nobody knows. */
export type CloseDelay = 'closing' | 'disk-full' | 'unverified';

/** How the card and its encrypted space stand, as every screen shows it. */
export type SpaceStatus =
  | { kind: 'checking' }
  /** `notice` tells what has become of the space that was open when the card was removed. */
  | { kind: 'no-card'; notice?: 'closed' | CloseDelay }
  | { kind: 'multi-card' }
  | { kind: 'card-fault' }
  | { kind: 'pin-locked' }
  | { kind: 'account-mismatch' }
  /** `retired`: a replacement card has taken its place. */
  | { kind: 'card-lost'; retired?: true }
  | { kind: 'unbinding' }
  | { kind: 'loss-unverifiable' }
  | { kind: 'unrecognized'; needsReset: boolean }
  | { kind: 'unknown' }
  | { kind: 'needs-setup'; reason: 'activation' | 'space' | 'computer' }
  /** A space file of this card lies here that its registry does not know; nothing is built over it. */
  | { kind: 'old-file' }
  /** "counting": nobody knows yet how full it is, which takes seconds with many files. */
  | { kind: 'open'; drive: Drive; capacity: SpaceCapacity | 'counting' | null }
  | { kind: 'opening' }
  /** `diskFull`: once there is room it can be opened. */
  | { kind: 'open-failed'; diskFull?: true }
  /** `delay`: its drive is being closed. */
  | { kind: 'open-unknown'; delay?: Exclude<CloseDelay, 'unverified'> }
  | { kind: 'not-open' }
  /** `newPinDue`: a reset has left the card with the factory PIN, and no other may be asked for. */
  | { kind: 'pin-required'; afterSleep?: true; newPinDue?: true };

export type SpaceStatusKind = SpaceStatus['kind'];

/** Whether what the card protects may be used now. Only "verified" opens anything. */
export type CardAccess =
  | { kind: 'verified'; serial: string }
  | { kind: 'pin-required'; afterSleep: boolean; newPinDue?: true }
  | { kind: 'blocked'; status: SpaceStatus };

export const SPACE_STATUS_TOPIC = 'host.space.status';
export const INITIAL_SPACE_STATUS: SpaceStatus = Object.freeze({ kind: 'checking' });

export type SpacePinResult =
  | { ok: true }
  | {
      ok: false;
      reason: 'invalid' | 'not-needed' | 'wrong' | 'locked' | 'card-changed' | 'unknown';
      /** Named only once few tries are left. */
      remaining?: number;
    };

export interface SpaceOpenResult {
  /** Ask for the PIN, then open again. */
  needsPin: boolean;
  status: SpaceStatus;
  /** Only when the open drive was to be shown in the file manager. */
  explorer?: 'opened' | 'failed';
}

/** A size to which the space could grow; not `ok` when the disk has too little room for it. */
export interface SpaceGrowOption {
  targetGiB: number;
  ok: boolean;
}

/** What is null could not be read. */
export type SpaceCapacityInfo =
  /** Without a reason the card has no space on this computer, or was changed meanwhile. */
  | { state: 'not-ready'; reason?: 'pin-required' | 'no-card' }
  | {
      state: 'ready';
      /** Whether the driver can grow a space. */
      supported: boolean | null;
      /** Size of the space file. */
      configuredBytes: number | null;
      /** Size of the drive; null too while it isn't open. */
      fsTotalBytes: number | null;
      spaceState: 'open' | 'closed' | 'uncertain';
      /** Free on the disk that holds the space file. */
      hostFreeBytes: number | null;
      options: SpaceGrowOption[];
      /** The growth that has not ended yet, if there is one. */
      taskId: string | null;
    };

export type SpaceGrowResult =
  | { state: 'submitted'; taskId: string }
  | { state: 'failed'; reason: 'not-ready' | 'invalid' | 'pending' | 'unsupported' | 'disk-space' };

export interface SpaceEvents {
  'host.space.status': SpaceStatus;
}

export interface SpaceRequests {
  'space.status': Request<undefined, SpaceStatus>;
  'space.recheckConnection': Request<undefined, SpaceStatus>;
  'space.recheckStatus': Request<undefined, SpaceStatus>;
  'space.verifyPin': Request<{ pin: string }, SpacePinResult>;
  'space.checkSession': Request<undefined, { verified: boolean }>;
  'space.capacity': Request<undefined, SpaceCapacityInfo>;
  /** Unless `explorer` is false the drive is shown in the file manager. */
  'space.open': Request<{ explorer?: boolean } | undefined, SpaceOpenResult>;
  'space.growCapacity': Request<{ targetGiB: number }, SpaceGrowResult>;
}

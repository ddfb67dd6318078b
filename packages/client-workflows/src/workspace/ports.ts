import type { VolumeErrorKind } from './errors';

/** Drives are written "M:". */
export interface VolumeMount {
  lpFileName: string;
  deviceIndex: number;
  driveLetter: string;
}

/** Each fails with a `WorkspaceVolumeError`. */
export interface WorkspaceVolumePort {
  /** Makes the space file. */
  format(volume: VolumeMount & { allocSizeBytes: bigint }): Promise<void>;
  mount(volume: VolumeMount): Promise<void>;
  dismount(driveLetter: string, force: boolean): Promise<void>;
}

/** Hears which partition the driver has mounted; whether its drive can be read is another question. */
export interface WorkspaceActivationPort {
  activate(mount: { workspaceId: string; name: string; driveLetter: string; partitionId: string }): void;
  deactivate?(partitionId: string, reason: 'card-removed'): void;
}

export interface WorkspaceProbe {
  volumeFileExists(path: string): boolean;
  osDriveLetterOccupied(drive: string): boolean;
  cardPresentActive(cardSerial: string): boolean;
}

export type MountReason = 'first-build' | 'startup-restore';

export type WorkspaceAuditEvent =
  | { type: 'first-build-skipped'; partitionId: string; reason: 'already-exists' }
  | { type: 'create-rejected'; reason: 'single-space-cap' }
  | { type: 'created'; partitionId: string; nDeviceIndex: number }
  | { type: 'format-uncertain'; partitionId: string; nDeviceIndex: number; kind: VolumeErrorKind }
  | { type: 'create-rolled-back'; nDeviceIndex: number; kind: VolumeErrorKind }
  | { type: 'mounted'; partitionId: string; driveLetter: string; reason: MountReason }
  | { type: 'startup-restored'; partitionId: string; driveLetter: string }
  | { type: 'card-removed-dismount'; partitionId: string; sdk: 'success' | 'fail'; osVerified: boolean };

export interface WorkspaceClientDeps {
  /** The folder that holds the space file. */
  installDir: string;
  volume: WorkspaceVolumePort;
  f03: WorkspaceActivationPort;
  /** Without it the file exists, the letter is free and the card is there. */
  probe?: WorkspaceProbe;
  uuid?: () => string;
  now?: () => number;
  /** The index that the driver is given for the registry's. */
  deviceIndexOracle?: (index: number) => number;
  /** Waited after a mount, unless the driver says that the volume is ready. */
  mountSettleMs?: number;
  sleep?: (ms: number) => Promise<void>;
  queryDriverVolumeReady?: (drive: string) => Promise<boolean>;
  /** Waits for the drive to surface. The caller of a build or restore looks at the drive itself afterwards. */
  waitVolumeReady?: (drive: string) => Promise<boolean>;
  verifyDrivePlaintextInaccessible?: (drive: string) => Promise<boolean>;
  audit?: (event: WorkspaceAuditEvent) => void;
}

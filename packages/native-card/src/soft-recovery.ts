/**
 * A soft-recovery mount opens a volume with a key that comes from outside the card. What the card adapter asks of
 * the link for it.
 */

/** A key that the card host holds for one mount. */
export interface NativeSecureKeyLease {
  /** Names the key in the mount call. */
  readonly nativeKeyRef: string;
  dispose(): Promise<void>;
}

/** What a recovery supervisor works with: its own affair. */
export type RecoveryDeps = object;

/** A mount that got no answer, and how long the proof may take. */
export interface UnansweredSoftMount {
  /** The volume's file. */
  target: string;
  deadlineMs: number;
  maxAttempts: number;
  generation: number;
}

/** The mount is unsafe when there is an incident together with the record of its delivery. */
export interface SoftMountOutcome {
  incident?: unknown;
  delivery?: { deliveryStatus: string };
}

export interface RecoverySupervisor {
  proveSoftMountSafe(mount: UnansweredSoftMount): Promise<SoftMountOutcome>;
}

/** Of the registry and its device indexes. */
export class F02bError extends Error {
  override readonly name = 'F02bError';

  constructor(
    readonly code:
      | 'INDEX_INVARIANT_VIOLATION'
      | 'SINGLE_SPACE_CAP_REACHED'
      | 'INDEX_POOL_EXHAUSTED'
      | 'INDEX_RELEASE_GATE_UNMET'
      | 'REGISTRY_QUORUM_WRITE_FAILED',
    message: string = code,
  ) {
    super(message);
  }
}

/** Of building a space. */
export class F02aError extends Error {
  override readonly name = 'F02aError';

  constructor(
    readonly code:
      | 'INSTALL_DIR_MISSING'
      | 'NAME_INVALID'
      | 'REGISTRY_UNREADABLE'
      | 'DRIVER_VERSION_MISMATCH'
      | 'BUILD_ROLLED_BACK',
    message: string = code,
  ) {
    super(message);
  }
}

/**
 * A failed format sorts these into two groups: COMM_FAIL, TIMEOUT, DEV_ERR and ROM_ERR leave the
 * outcome open and keep the records, while the others are rolled back unless the probe finds the
 * space file.
 */
export type VolumeErrorKind =
  | 'COMM_FAIL'
  | 'TIMEOUT'
  | 'DEV_ERR'
  | 'ROM_ERR'
  | 'INVLID_PARAM'
  | 'SPACE_INSUFFICIENT'
  | 'NOT_EXIST'
  | 'DRIVER_VERSION_MISMATCH'
  | 'CARD_ERR';

/** Of formatting, mounting or dismounting. */
export class WorkspaceVolumeError extends Error {
  override readonly name = 'WorkspaceVolumeError';

  constructor(
    readonly kind: VolumeErrorKind,
    message: string = kind,
  ) {
    super(message);
  }
}

/**
 * Anything can be thrown in JavaScript, so a value that is no Error is turned into a string;
 * quorumWrite puts the result into its own message.
 */
export const messageOf = (error: unknown): string => (error instanceof Error ? error.message : String(error));

import type { Request } from './requests';

export type UpdatePhase =
  | 'idle'
  | 'checking'
  | 'up-to-date'
  | 'available'
  | 'downloading'
  | 'ready'
  | 'installing'
  | 'error';

/** Why a download stopped. */
export type UpdateDownloadError =
  | 'UPDATE_NETWORK_ERROR'
  | `UPDATE_HTTP_${number}`
  | 'UPDATE_EMPTY_BODY'
  | 'UPDATE_DOWNLOAD_INTERRUPTED'
  | 'UPDATE_SIZE_MISMATCH'
  /** Also when the installer was gone or altered at the moment of its launch. */
  | 'UPDATE_CHECKSUM_MISMATCH'
  | 'UPDATE_DOWNLOAD_FAILED';

export type UpdateErrorCode =
  | `UPDATE_CHECK_HTTP_${number}`
  /** Also an offer that can't be used. */
  | 'UPDATE_CHECK_NETWORK_ERROR'
  | UpdateDownloadError
  | 'UPDATE_INSTALLER_SPAWN_FAILED'
  /** These two come with the phase "ready": the user may try again at once. */
  | 'UPDATE_INSTALL_NOT_LAUNCHED'
  | 'UPDATE_INSTALL_LAUNCH_TIMEOUT';

export interface UpdateState {
  phase: UpdatePhase;
  currentVersion: string;
  latestVersion?: string;
  /** As the offer says; nothing is enforced. */
  mandatory: boolean;
  downloadedBytes: number;
  /** The installer's size; 0 when the offer names none. */
  totalBytes: number;
  releaseNotes?: string;
  errorCode?: UpdateErrorCode;
  /** Milliseconds since 1970. */
  lastCheckedAt?: number;
  /** Only with the phase "error". */
  failedDuring?: 'check' | 'download' | 'install';
}

export const UPDATE_STATE_TOPIC = 'host.update.state';
export const INITIAL_UPDATE_STATE: UpdateState = Object.freeze({
  phase: 'idle',
  currentVersion: '',
  mandatory: false,
  downloadedBytes: 0,
  totalBytes: 0,
});

export interface UpdateEvents {
  'host.update.state': UpdateState;
}

export interface UpdateRequests {
  'update.getState': Request<undefined, UpdateState>;
  /** The only one that waits for the server. */
  'update.check': Request<undefined, UpdateState>;
  'update.download': Request<undefined, UpdateState>;
  /** Asks the user first while a job is pending or the drive is open; after a no the state is unchanged. */
  'update.install': Request<undefined, UpdateState>;
}

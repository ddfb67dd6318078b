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

export interface UpdateState {
  phase: UpdatePhase;
  currentVersion: string;
  latestVersion?: string;
  mandatory: boolean;
  downloadedBytes: number;
  totalBytes: number;
  releaseNotes?: string;
  errorCode?: string;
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
  'update.check': Request<undefined, UpdateState>;
  'update.download': Request<undefined, UpdateState>;
  'update.install': Request<undefined, UpdateState>;
}

import type { Request } from './requests';
import { MIB } from './storage-sizes';
import type { TaskStatus, TaskStep } from './tasks';
import type { NameFailure } from './vault-names';
import type { PreviewResult } from './vault-preview';

type Failed<Reason> = { state: 'failed'; reason: Reason };

export interface CloudQuota {
  totalBytes: number;
  usedBytes: number;
  /** Held by uploads that have begun. */
  reservedBytes: number;
  availableBytes: number;
  maxFileBytes: number;
}

export type CloudStatus =
  | { kind: 'no-card' | 'offline' | 'not-provisioned' | 'provision-unknown' }
  /** Without a quota when that couldn't be read. */
  | { kind: 'ready'; quota: CloudQuota | null };

export type CloudItemKind = 'file' | 'folder';

export interface CloudItem {
  id: string;
  kind: CloudItemKind;
  /** Null when this card can't open it. */
  name: string | null;
  /** Of a file's plaintext. */
  size: number | null;
  /** When it was uploaded or created. */
  updatedAt: string | null;
  /** A rename or a deletion names the revision that it means. */
  rev: number;
}

export type CloudListFailure = 'not-ready' | 'not-found' | 'offline' | 'failed';

/** Folders first, then by name. */
export type CloudListResult = { ok: true; items: CloudItem[] } | { ok: false; reason: CloudListFailure };

export type CloudChangeFailure = NameFailure | CloudListFailure | 'name-taken' | 'stale' | 'folder-not-empty';

/** "unknown": no answer came, so the change may have been made. */
export type CloudChangeResult = { state: 'done' } | { state: 'unknown' } | Failed<CloudChangeFailure>;

export type CloudSourcePick =
  | { state: 'picked'; token: string; fileName: string; size: number }
  | { state: 'cancelled' }
  | Failed<'not-ready' | 'space-not-open' | 'outside-space' | 'source-unreadable' | 'too-large'>;

export type CloudTargetPick =
  /** `location`: the chosen folder. */
  | { state: 'picked'; token: string; location: string; fileName: string }
  | { state: 'cancelled' }
  | Failed<'not-ready' | 'space-not-open' | 'uncertain' | 'outside-space'>;

export type CloudStartFailure =
  | NameFailure
  | 'not-ready'
  | 'token-expired'
  | 'not-found'
  | 'name-taken'
  /** Of this name and in this folder: it goes on, or is ended, in the task center. */
  | 'upload-unfinished'
  | 'target-exists'
  | 'disk-space'
  | 'space-unknown';

export type CloudTaskStart = { taskId: string } | { error: CloudStartFailure };

export type CloudTaskPhase = 'encrypting' | 'uploading' | 'downloading' | 'decrypting';

export type CloudTaskFailure =
  | 'name-taken'
  /** By an upload that was never finished, and isn't in the task center. */
  | 'name-held'
  | 'quota-exceeded'
  | 'offline'
  | 'not-ready'
  | 'source-changed'
  | 'not-found'
  | 'target-exists'
  | 'outside-space'
  | 'integrity'
  | 'failed';

/** Also while it is queued or paused. `done` and `total` count the bytes of its present stage. */
export interface RunningCloudTask {
  state: 'running';
  phase: CloudTaskPhase;
  done: number;
  total: number;
  steps: readonly TaskStep[];
  status: TaskStatus;
}

export type CloudTaskState =
  | RunningCloudTask
  | { state: 'done' }
  /** "cloud.checkUpload" settles it. */
  | { state: 'unknown' }
  | Failed<CloudTaskFailure>
  /** No such job for this account and card. */
  | { state: 'missing' };

/** The largest file of each kind that is shown; texts aren't. */
export const CLOUD_PREVIEW_MAX_BYTES = { image: 10 * MIB, pdf: 20 * MIB } as const;
export const CLOUD_PREVIEW_KINDS = ['image', 'pdf'] as const;

/** A folder of null is the root. */
export interface CloudRequests {
  'cloud.status': Request<undefined, CloudStatus>;
  'cloud.list': Request<{ parentId: string | null }, CloudListResult>;
  'cloud.createFolder': Request<{ parentId: string | null; name: string }, CloudChangeResult>;
  'cloud.rename': Request<{ id: string; rev: number; name: string; kind?: CloudItemKind }, CloudChangeResult>;
  'cloud.remove': Request<{ id: string; rev: number }, CloudChangeResult>;
  'cloud.pickSource': Request<{ maxFileBytes: number; from: 'local' | 'space' }, CloudSourcePick>;
  'cloud.startUpload': Request<{ token: string; parentId: string | null; name: string }, CloudTaskStart>;
  'cloud.pickTarget': Request<{ fileName: string }, CloudTargetPick>;
  'cloud.startRetrieve': Request<{ id: string; token: string }, CloudTaskStart>;
  'cloud.task': Request<{ taskId: string }, CloudTaskState>;
  'cloud.checkUpload': Request<{ taskId: string }, CloudTaskState>;
  'cloud.startUploadFromAsset': Request<
    { assetId: string; parentId: string | null; name: string },
    CloudTaskStart
  >;
  /** `name` without the extension, which stays the cloud file's. */
  'cloud.startSaveToAssets': Request<{ id: string; folderId: string | null; name: string }, CloudTaskStart>;
  'cloud.preview': Request<{ id: string }, PreviewResult>;
}

import type { Request } from './requests';

export type TaskModule = 'cloud' | 'space' | 'vault' | 'messaging';

export type TaskKind =
  | 'cloud-upload'
  | 'cloud-retrieve'
  | 'cloud-save-to-vault'
  | 'cloud-preview'
  | 'space-grow'
  | 'vault-preview'
  | 'vault-import'
  | 'vault-export'
  | 'vault-work-copy'
  | 'vault-open-app'
  | 'vault-replace'
  | 'conv-send-file'
  | 'conv-save-file';

export type TaskStatus =
  | 'queued'
  | 'running'
  | 'waiting-card'
  | 'waiting-network'
  | 'pausing'
  | 'paused'
  | 'cancelling'
  /** Stopped with a reason; the user may resume or end it. */
  | 'needs-action'
  /** An interrupted step may have taken effect; only a read-only check may settle it. */
  | 'unknown'
  | 'completed'
  | 'cancelled'
  | 'ended';

export type TaskAction = 'pause' | 'resume' | 'cancel' | 'end' | 'check-result';

/** One stage of a job. A `total` of 0 has not been measured yet. */
export interface TaskStep {
  stage: string;
  done: number;
  total: number;
}

export interface TaskView {
  id: string;
  module: TaskModule;
  kind: TaskKind;
  name: string;
  status: TaskStatus;
  stage: string;
  steps: readonly TaskStep[];
  done: number;
  total: number;
  /** Dictionary key that tells why the job stands where it stands. */
  reason?: string;
  actions: readonly TaskAction[];
  createdAt: string;
  endedAt?: string;
}

/** `version` rises with every publication. */
export type TaskSnapshot =
  | { kind: 'restricted'; version: number }
  | { kind: 'loading'; version: number }
  /** `partial`: the store could not be read whole, so jobs may be missing. */
  | { kind: 'ready'; version: number; tasks: readonly TaskView[]; partial: boolean };

export const TASKS_STATE_TOPIC = 'host.tasks.state';
export const INITIAL_TASKS_SNAPSHOT: TaskSnapshot = Object.freeze({ kind: 'restricted', version: 0 });

export const FINISHED_STATUSES: readonly TaskStatus[] = Object.freeze(['completed', 'cancelled', 'ended']);

export function isFinished(status: TaskStatus): boolean {
  return FINISHED_STATUSES.includes(status);
}

export interface TaskEvents {
  'host.tasks.state': TaskSnapshot;
}

export interface TaskRequests {
  'tasks.snapshot': Request<undefined, TaskSnapshot>;
  'tasks.control': Request<{ id: string; action: TaskAction }, { ok: boolean }>;
}

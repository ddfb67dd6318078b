import type { TextKey } from '@corvel/i18n';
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

/** The first five count bytes; those of the space count 0 of 1 and 1 of 1. */
export type TaskStage =
  | 'encrypting'
  | 'uploading'
  | 'verifying'
  | 'downloading'
  | 'decrypting'
  | 'space-closing'
  | 'space-growing'
  | 'space-reopening'
  | 'space-extending';

export interface TaskKindRow {
  module: TaskModule;
  steps: readonly TaskStage[];
  /** False: only while the job is queued. */
  pausable: boolean;
  unpausableStages: readonly TaskStage[];
  label: TextKey;
  /** What the job does to the encrypted drive. */
  drive: 'writes' | 'reads' | 'grows' | 'none';
}

/** All that page and main process need to know about a kind of job. */
export const TASK_KINDS: Readonly<Record<TaskKind, TaskKindRow>> = {
  'cloud-upload': {
    module: 'cloud',
    steps: ['encrypting', 'uploading', 'verifying'],
    pausable: true,
    unpausableStages: [],
    label: 'tasks.kind.cloud-upload',
    drive: 'reads',
  },
  'cloud-retrieve': {
    module: 'cloud',
    steps: ['downloading', 'decrypting'],
    pausable: true,
    unpausableStages: [],
    label: 'tasks.kind.cloud-retrieve',
    drive: 'writes',
  },
  'cloud-save-to-vault': {
    module: 'cloud',
    steps: ['downloading', 'decrypting'],
    pausable: true,
    unpausableStages: ['decrypting'],
    label: 'tasks.kind.cloud-save-to-vault',
    drive: 'none',
  },
  'cloud-preview': {
    module: 'cloud',
    steps: ['downloading', 'decrypting'],
    pausable: true,
    unpausableStages: [],
    label: 'tasks.kind.cloud-preview',
    drive: 'none',
  },
  'space-grow': {
    module: 'space',
    steps: ['space-closing', 'space-growing', 'space-reopening', 'space-extending'],
    pausable: true,
    unpausableStages: [],
    label: 'tasks.kind.space-grow',
    drive: 'grows',
  },
  'vault-preview': {
    module: 'vault',
    steps: ['decrypting'],
    pausable: true,
    unpausableStages: [],
    label: 'tasks.kind.vault-preview',
    drive: 'none',
  },
  'vault-import': {
    module: 'vault',
    steps: ['encrypting'],
    pausable: true,
    unpausableStages: [],
    label: 'tasks.kind.vault-import',
    drive: 'reads',
  },
  'vault-export': {
    module: 'vault',
    steps: ['decrypting'],
    pausable: false,
    unpausableStages: [],
    label: 'tasks.kind.vault-export',
    drive: 'none',
  },
  'vault-work-copy': {
    module: 'vault',
    steps: ['decrypting'],
    pausable: false,
    unpausableStages: [],
    label: 'tasks.kind.vault-work-copy',
    drive: 'writes',
  },
  'vault-open-app': {
    module: 'vault',
    steps: ['decrypting'],
    pausable: false,
    unpausableStages: [],
    label: 'tasks.kind.vault-open-app',
    drive: 'writes',
  },
  'vault-replace': {
    module: 'vault',
    steps: ['encrypting'],
    pausable: true,
    unpausableStages: [],
    label: 'tasks.kind.vault-replace',
    drive: 'none',
  },
  'conv-send-file': {
    module: 'messaging',
    steps: ['encrypting', 'uploading'],
    pausable: true,
    unpausableStages: [],
    label: 'tasks.kind.conv-send-file',
    drive: 'reads',
  },
  'conv-save-file': {
    module: 'messaging',
    steps: ['downloading', 'decrypting'],
    pausable: true,
    unpausableStages: [],
    label: 'tasks.kind.conv-save-file',
    drive: 'writes',
  },
};

function kindsThat(...effects: TaskKindRow['drive'][]): readonly TaskKind[] {
  return (Object.keys(TASK_KINDS) as TaskKind[]).filter((kind) => effects.includes(TASK_KINDS[kind].drive));
}

/** The drive isn't closed for growth while one of these runs. */
export const SPACE_USERS = kindsThat('reads', 'writes');
/** The drive's status is read again when one of these has finished. */
export const SPACE_WRITERS = kindsThat('writes', 'grows');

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

export const TASK_ACTIONS = ['pause', 'resume', 'cancel', 'end', 'check-result'] as const;
export type TaskAction = (typeof TASK_ACTIONS)[number];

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
  /** Tells why the job stands where it stands. */
  reason?: TextKey;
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

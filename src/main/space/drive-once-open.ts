import { setTimeout as pause } from 'node:timers/promises';
import type { Drive } from '#shared/space';
import type { TaskCheckResult, TaskOutcome } from '../task/task-executor';
import type { SpaceLocation } from '../user-files/import-source';

const DRIVE_LOOK_MS = 500;

export interface DriveWatch {
  /** Stands for the verified card; null without one. */
  scope: () => unknown;
  spaceMount: () => SpaceLocation;
}

/** For clearing away what a job has left on the encrypted drive. Null when its card goes first. */
export async function driveOnceOpen(deps: DriveWatch): Promise<Drive | null> {
  const scope = deps.scope();
  while (scope && deps.scope() === scope) {
    const drive = deps.spaceMount();
    if (drive !== null && drive !== 'uncertain') return drive;
    await pause(DRIVE_LOOK_MS, undefined, { ref: false });
  }
  return null;
}

/** Of work that can be judged only by a file on the encrypted drive. */
export const UNKNOWN_WHILE_CLOSED: TaskOutcome = { kind: 'unknown', reason: 'tasks.reason.space-closed' };

/** What the check of such work says while its drive isn't there. */
export function checkWithoutDrive(space: SpaceLocation): TaskCheckResult | TaskOutcome {
  // A drive that has got another letter keeps it: the job would stay unknown for good.
  return space === null || space === 'uncertain' ? UNKNOWN_WHILE_CLOSED : 'not-done';
}

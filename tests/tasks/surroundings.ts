/** What an area with jobs has around it in the client, for tests that compose it without one. */
import { windowsPath } from '@corvel/windows-files';
import type { CardAccess } from '#shared/space';
import type { TaskStage } from '#shared/tasks';
import type { TaskCenter } from '../../src/main/task/task-executor';
import { driveOf, type SpaceLocation } from '../../src/main/user-files/import-source';
import type { JobsWorld } from './jobs-program';

/**
 * `chosen`: the answer of every dialog. `drive`: where the encrypted drive stands; `closedDrive`: where it will when it is
 * opened again.
 */
export function surroundingsOf(
  world: Pick<JobsWorld, 'installDir' | 'verifiedSerial' | 'onAccessChange'>,
  levers: { chosen: string | null; drive: SpaceLocation; closedDrive: string | null },
) {
  const { installDir, verifiedSerial } = world;
  const cardAccess = (): CardAccess => {
    const serial = verifiedSerial();
    return serial ? { kind: 'verified', serial } : { kind: 'blocked', status: { kind: 'no-card' } };
  };
  const onAccessChange = (listener: (access: CardAccess) => void) => {
    world.onAccessChange(() => listener(cardAccess()));
    return () => undefined;
  };
  return {
    pickers: { pickFile: async () => levers.chosen, pickSaveTarget: async () => levers.chosen },
    space: {
      verifiedSerial,
      spaceMount: () => levers.drive,
      isOnClosedDrive: (path: string) => levers.closedDrive !== null && driveOf(path) === levers.closedDrive,
      host: {
        cardAccess,
        onAccessChange,
        isUnanswered: () => false,
        recheckStatus: async () => ({ kind: 'checking' }) as const,
      },
    },
    desktop: {
      app: { userDataDir: windowsPath.join(installDir, 'user'), documentsDir: installDir },
      shell: { openPath: async () => '', showInFolder: async () => undefined },
    },
  };
}

/** Tells every step of the executors registered from now on. Published progress is paced, and leaves some out. */
export function hearSteps(
  tasks: Pick<TaskCenter, 'register'>,
  hear: (id: string, stage: TaskStage, done: number) => void,
): void {
  const register = tasks.register.bind(tasks);
  tasks.register = (executor) =>
    register({
      ...executor,
      run: (context) =>
        executor.run({
          ...context,
          progress: (stage, done, total) => {
            context.progress(stage, done, total);
            hear(context.id, stage, done);
          },
        }),
    });
}

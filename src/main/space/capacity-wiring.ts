/*
 * Builds the capacity service out of callbacks, so that it reaches the space, the disk and the
 * task center only through what is passed here. Questions and card matters go to the host, work on
 * the space file and its drive to the lifecycle, sizes to the file access. Its executor is
 * registered before the service is handed out.
 */
import { SPACE_USERS } from '#shared/tasks';
import type { ClientContext } from '../context';
import type { TaskCenter } from '../task/task-executor';
import { readTotalBytes } from '../workspace/drive-probes';
import { SpaceCapacityService } from './capacity-service';
import type { WiredSpace } from './wiring';

interface CapacityNeighbours {
  space: Pick<WiredSpace, 'host' | 'lifecycle'>;
  tasks: Pick<TaskCenter, 'register' | 'submit' | 'listIsRead' | 'intentsOf'>;
  /** What the vault's jobs are still going to put on the disk. */
  reservedBytes: () => Promise<number>;
}

/** Made after the task center, which is made after the space. Registers the growth job. */
export function createSpaceCapacity(
  { files }: Pick<ClientContext, 'files'>,
  { space: { host, lifecycle }, tasks, reservedBytes }: CapacityNeighbours,
): SpaceCapacityService {
  // Steps that change the space fail with "not-ready" when there is no lifecycle, while the mere
  // lookups below answer null. The async callbacks turn the throw into a rejected promise.
  const workspace = () => {
    if (!lifecycle) throw new Error('not-ready');
    return lifecycle;
  };
  const capacity = new SpaceCapacityService({
    access: () => host.cardAccess(),
    spaceTarget: (serial) => lifecycle?.spaceTarget(serial) ?? null,
    driverCapabilities: async () => lifecycle?.driverCapabilities() ?? null,
    canReopen: () => host.canReopen(),
    async closeForMaintenance(serial) {
      // Must come before the close: access may rest on the open drive alone, and would be lost
      // with it before the reopening.
      host.keepVerified();
      return workspace().closeForMaintenance(serial);
    },
    expandSpaceFile: async (serial, newSize) => workspace().expandSpaceFile(serial, newSize),
    extendMountedSpace: async (drive) => workspace().extendMountedSpace(drive),
    async reopen() {
      const { status } = await host.open({ explorer: false });
      return status.kind === 'open' ? status.drive : null;
    },
    endMaintenance: () => lifecycle?.drive.endMaintenance(),
    openDrive: () => host.location(),
    refreshSpace: () => host.refresh(),
    // Queued jobs don't count, only those whose status is "running".
    spaceBusy: () =>
      SPACE_USERS.some((kind) => tasks.intentsOf(kind).some(({ status }) => status === 'running')),
    reservedBytes,
    tasks,
    freeBytes: async (folder) => (await files.volumeStats(folder)).freeBytes,
    fileSize: async (path) => (await files.stat(path)).size,
    driveTotalBytes: (drive) => readTotalBytes(drive, files),
  });
  // Whoever puts the card back opens the drive themselves, however long it still closes.
  host.onAccessChange(({ kind }) => kind === 'verified' || lifecycle?.drive.endMaintenance());
  tasks.register(capacity.executor());
  return capacity;
}

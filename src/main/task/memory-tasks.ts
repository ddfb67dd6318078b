import type { TaskSnapshot } from '#shared/tasks';
import type { TaskExecutor } from './task-executor';
import type { TaskRecord } from './task-record';
import { type TaskPersistence, type TaskScope, TaskService } from './task-service';

export interface MemoryTasks {
  service: TaskService;
  /** Every publication so far. */
  snapshots: TaskSnapshot[];
  /** Its functions may be replaced by ones that fail or hang. */
  store: TaskPersistence & { records: readonly TaskRecord[] };
  scope: TaskScope;
}

/** For tests: the real task center, attached to a list in memory. Another one's `store.records` plays a restart. */
export async function memoryTasks(
  executors: readonly TaskExecutor[] = [],
  stored: readonly TaskRecord[] = [],
): Promise<MemoryTasks> {
  const snapshots: TaskSnapshot[] = [];
  let jobs = stored.length;
  const service = new TaskService({
    newId: () => `job-${++jobs}`,
    onSnapshot: (snapshot) => snapshots.push(snapshot),
  });
  const store: MemoryTasks['store'] = {
    records: stored,
    load: async () => store.records,
    save: async (records) => {
      store.records = records;
    },
  };
  const scope = { accountId: 'user', open: async () => store };
  for (const executor of executors) service.register(executor);
  await service.attach(scope);
  await service.writesEnded();
  return { service, snapshots, store, scope };
}

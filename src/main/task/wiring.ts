import { randomUUID } from 'node:crypto';
import { isFinished, SPACE_WRITERS, TASKS_STATE_TOPIC, type TaskSnapshot } from '#shared/tasks';
import { cardFolder, deriveCardScopeId } from '../card-scope';
import type { ClientContext } from '../context';
import type { Keyrings } from '../gm/wiring';
import type { QuitGuardDeps } from '../lifecycle/quit-guard';
import { TaskService } from './task-service';
import { openTaskStore } from './task-store';

const SUSPEND_LIMIT_MS = 3000;

export interface TasksDeps {
  keyrings: Pick<Keyrings, 'ofVerifiedCard'>;
  /** Of the signed-in account. */
  userId: () => string | null;
  verifiedSerial: () => string | null;
  /** A job has changed what the encrypted drive holds. */
  refreshSpace: () => void;
}

export interface ClientTasks {
  service: TaskService;
  /** After each change of the account or of card access: moves to the list of that pair, if it is another. */
  sync(): void;
  forQuitGuard: Pick<QuitGuardDeps, 'pendingJobs' | 'isSavingJobs' | 'suspendJobs'>;
}

/** The task center over its sealed store, following the signed-in account and the verified card. */
export function createTasks(
  { events, env }: Pick<ClientContext, 'events'> & { env: Pick<ClientContext['env'], 'installDir'> },
  { keyrings, userId, verifiedSerial, refreshSpace }: TasksDeps,
): ClientTasks {
  const hasNewWriter = finishedWriters();
  const service = new TaskService({
    newId: randomUUID,
    onSnapshot: (snapshot) => {
      events.publish(TASKS_STATE_TOPIC, snapshot);
      if (hasNewWriter(snapshot)) refreshSpace();
    },
  });

  const { sync } = keyrings.ofVerifiedCard({
    scope: () => (userId() && verifiedSerial() ? `${userId()}|${verifiedSerial()}` : null),
    onDrop: () => {
      service.detach();
      return service.writesEnded();
    },
    onNew: (ring) => {
      const [accountId, serial] = [userId(), verifiedSerial()];
      if (!accountId || !serial) return;
      const folder = cardFolder(env.installDir, 'tasks', serial);
      const scopeRef = `tasks-local-${deriveCardScopeId(serial)}`;
      void service.attach({ accountId, open: () => openTaskStore(folder, ring, scopeRef, accountId) });
    },
  });

  return {
    service,
    sync,
    forQuitGuard: {
      pendingJobs: () => service.pendingCount(),
      isSavingJobs: () => service.isWriting(),
      suspendJobs: () => service.suspend(SUSPEND_LIMIT_MS),
    },
  };
}

/** Tells whether a snapshot holds a finished job that wrote to the drive and was in no earlier one. */
function finishedWriters(): (snapshot: TaskSnapshot) => boolean {
  const seen = new Set<string>();
  return (snapshot) => {
    const before = seen.size;
    for (const { id, kind, status } of snapshot.kind === 'ready' ? snapshot.tasks : []) {
      if (isFinished(status) && SPACE_WRITERS.includes(kind)) seen.add(id);
    }
    return seen.size > before;
  };
}

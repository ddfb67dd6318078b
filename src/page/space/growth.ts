import { lookup, type TextKey } from '@corvel/i18n';
import { useAtomSelector, useRuntime } from '@corvel/page-runtime/react';
import type { TaskSnapshot, TaskStatus, TaskView } from '#shared/tasks';
import type { Severity } from '../kit';
import { formatGiB } from '../lib/format-bytes';
import { sameData } from '../lib/same-data';

/** What the screens tell of a job that makes the drive larger. */
export type Growth = Pick<TaskView, 'id' | 'status' | 'stage' | 'reason'>;

export interface SpaceGrowTaskAlert {
  title: TextKey;
  desc: string | null;
  tone: Severity;
}

const underWay = (title: TextKey, desc?: TextKey): SpaceGrowTaskAlert => ({
  title,
  desc: desc ? lookup(desc) : null,
  tone: 'info',
});

function stageView(stage: string): SpaceGrowTaskAlert {
  switch (stage) {
    case 'space-closing':
      return underWay('tasks.stage.space-closing', 'settings.cap.task.closing-desc');
    case 'space-growing':
      return underWay('tasks.stage.space-growing', 'settings.cap.task.growing-desc');
    case 'space-extending':
      return underWay('tasks.stage.space-extending');
    default:
      return underWay('tasks.stage.space-reopening');
  }
}

export function capacityTaskView(
  { status, stage, reason }: Growth,
  fsTotalBytes: number | null,
): SpaceGrowTaskAlert {
  switch (status) {
    case 'queued':
    case 'waiting-card':
      return underWay('settings.cap.task.waiting', 'settings.cap.task.waiting-desc');
    case 'running':
    case 'pausing':
    case 'cancelling':
      return stageView(stage);
    case 'completed': {
      const desc =
        fsTotalBytes === null
          ? null
          : lookup('settings.cap.task.done-desc', { actual: formatGiB(fsTotalBytes) });
      return { title: 'settings.cap.task.done', desc, tone: 'success' };
    }
    case 'unknown':
      return {
        title: 'settings.cap.task.unknown',
        desc: lookup('settings.cap.task.unknown-desc'),
        tone: 'warning',
      };
    default:
      return { title: 'settings.cap.task.attention', desc: reason ? lookup(reason) : null, tone: 'error' };
  }
}

/** The caller is drawn again only when the job it chose has other news, whatever the rest of the list does. */
function useGrowth(choose: (growths: TaskView[]) => TaskView | undefined): Growth | null {
  const select = (snapshot: TaskSnapshot): Growth | null => {
    const job =
      snapshot.kind === 'ready' && choose(snapshot.tasks.filter(({ kind }) => kind === 'space-grow'));
    return job ? { id: job.id, status: job.status, stage: job.stage, reason: job.reason } : null;
  };
  return useAtomSelector(useRuntime().atoms.get('tasks.state'), select, sameData);
}

/** Asked to stop while it has the drive closed, the job goes on to its end. */
const AT_WORK: readonly TaskStatus[] = ['running', 'pausing', 'cancelling'];

/** The job that has the drive in its hands: meanwhile the drive can't be opened, and the card must stay. */
export const useRunningGrowth = (): Growth | null =>
  useGrowth((growths) => growths.find(({ status }) => AT_WORK.includes(status)));

/** The job of that id, or else the newest, finished or not. */
export const useFollowedGrowth = (id: string | null): Growth | null =>
  useGrowth(
    (growths) =>
      growths.find((job) => job.id === id) ??
      growths.sort((a, b) => b.createdAt.localeCompare(a.createdAt))[0],
  );

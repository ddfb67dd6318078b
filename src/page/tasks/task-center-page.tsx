/*
 * Shows the jobs of the 'tasks.state' atom in two tabs with a filter by module. The atom is read
 * twice: the page takes a small outline with the counts, and the list takes the jobs of its tab.
 * Both compare by content, so progress in one job redraws the list but not the page around it. Tab
 * and filter live in the page and are passed down, while the places held under the pointer belong
 * to the list. A button only sends its request, and the jobs themselves are never changed here.
 */
import { lookup } from '@corvel/i18n';
import { useAtomSelector, useRuntime } from '@corvel/page-runtime/react';
import { useCallback, useMemo, useState } from 'react';
import type { TaskAction, TaskModule, TaskSnapshot } from '#shared/tasks';
import {
  Alert,
  PageFrame,
  requestSettingsItem,
  SelectField,
  StatusCard,
  Tabs,
  TasksModuleIcon,
} from '../kit';
import { sameData } from '../lib/same-data';
import { useArrival } from '../lib/use-arrival';
import { useNavigate } from '../navigation/nav-intent';
import { useCardStatus } from '../space/use-card-status';
import './task-center-page.css';
import { type HeldPlaces, sortTasks, type TaskFilter, type TaskTab, tasksIn } from './task-list';
import { TaskTable } from './task-table';
import { TASK_MODULE_LABELS, TASK_TAB_LABELS } from './task-texts';

/**
 * Also the order of the filter's options. 'space' is offered only while there is a job of that
 * module.
 */
const MODULES: readonly TaskModule[] = ['messaging', 'vault', 'cloud', 'space'];
const ICON = <TasksModuleIcon size={56} />;

/** What the page shows around the list; a job's progress changes none of it. */
function outlineOf(snapshot: TaskSnapshot, chosen: TaskFilter) {
  const isReady = snapshot.kind === 'ready';
  const hasSpaceJob = isReady && snapshot.tasks.some(({ module }) => module === 'space');
  // The choice itself is kept. When the last space job goes, the filter falls back to 'all'
  // instead of standing on an option that is gone, and it applies again once such a job comes.
  const filter = chosen === 'space' && !hasSpaceJob ? 'all' : chosen;
  const partial = isReady && snapshot.partial;
  // Undefined, not 0, while the list isn't whole: a number would pass for the full count. Held
  // places are left out on purpose, so a job that ended under the pointer already counts as
  // finished.
  const count = (tab: TaskTab) => (isReady && !partial ? tasksIn(snapshot, tab, filter).length : undefined);
  return {
    kind: snapshot.kind,
    partial,
    hasSpaceJob,
    filter,
    open: count('open'),
    finished: count('finished'),
  };
}

/** The long jobs of this computer. What a button did shows with the next snapshot. */
export function TaskCenterPage() {
  const { atoms } = useRuntime();
  const arrival = useArrival();
  const [tab, setTab] = useState<TaskTab>('open');
  const [chosen, setChosen] = useState<TaskFilter>('all');
  // The selector makes a new object on each run. Without `sameData` every snapshot would count as
  // a change and redraw the page.
  const { kind, partial, hasSpaceJob, filter, open, finished } = useAtomSelector(
    atoms.get('tasks.state'),
    (snapshot) => outlineOf(snapshot, chosen),
    sameData,
  );
  const needsPin = useCardStatus().kind === 'pin-required';

  return (
    <PageFrame
      {...arrival}
      title={lookup('nav.v12.tasks')}
      subtitle={lookup('tasks.subtitle')}
      data-testid="tasks-page"
      data-state={kind}
    >
      {kind === 'restricted' ? (
        <StatusCard
          tone="neutral"
          icon={ICON}
          title={lookup(needsPin ? 'tasks.restricted-pin' : 'tasks.restricted')}
        />
      ) : (
        <div className="cvl-tasks">
          <div className="cvl-tasks__toolbar" data-testid="tasks-toolbar">
            <Tabs
              aria-label={lookup('nav.v12.tasks')}
              value={tab}
              onChange={setTab}
              items={[
                { value: 'open', label: lookup(TASK_TAB_LABELS.open), count: open, color: 'primary' },
                { value: 'finished', label: lookup(TASK_TAB_LABELS.finished), count: finished },
              ]}
            />
            <p className="cvl-tasks__scope">{lookup('tasks.scope.this-pc')}</p>
            <SelectField<TaskFilter>
              size="sm"
              labelHidden
              label={lookup('tasks.filter.label')}
              className="cvl-tasks__filter"
              containerTestId="tasks-filter"
              value={filter}
              onChange={setChosen}
              options={[
                { value: 'all', label: lookup('tasks.filter.all') },
                ...MODULES.filter((module) => module !== 'space' || hasSpaceJob).map((module) => ({
                  value: module,
                  label: lookup(TASK_MODULE_LABELS[module]),
                })),
              ]}
            />
          </div>
          {kind === 'loading' ? (
            <StatusCard busy icon={ICON} title={lookup('tasks.loading')} />
          ) : (
            <TaskList key={tab} tab={tab} filter={filter} partial={partial} />
          )}
        </div>
      )}
    </PageFrame>
  );
}

/**
 * A request that fails is dropped without a word, and the row stays as the last snapshot has it.
 * Being outside the components, this is the same function at each drawing, which spares the rows
 * below a needless change of props.
 */
function control(id: string, action: TaskAction): void {
  cvlClient.tasks.control({ id, action }).catch(() => undefined);
}

/**
 * The page gives it the tab as its key, so a change of tab mounts a new list and no held places
 * carry over.
 */
function TaskList({ tab, filter, partial }: { tab: TaskTab; filter: TaskFilter; partial: boolean }) {
  /** Only while the pointer is over the list. */
  const [held, setHeld] = useState<HeldPlaces>();
  // With `held` a job stays selected even after its status has moved it to the other tab. The
  // filter by module still applies to it.
  const select = useCallback(
    (snapshot: TaskSnapshot) => tasksIn(snapshot, tab, filter, held),
    [tab, filter, held],
  );
  // Kept in the snapshot's order, so that sorting is only done again when the jobs, the tab or the
  // held places have changed.
  const unsorted = useAtomSelector(useRuntime().atoms.get('tasks.state'), select, sameData);
  const tasks = useMemo(() => sortTasks(unsorted, tab, held), [unsorted, tab, held]);
  // Notes the places as they are drawn now: 'a' and 'b' become 0 and 1. A new job 'c' isn't in the
  // map and sorts behind them, at the map's size of 2. The check below then calls this during the
  // drawing to note it too. That ends after one round, because each job shown is then in the map.
  const hold = () => setHeld(new Map(tasks.map(({ id }, at) => [id, at])));
  // New ones stay where they have come.
  if (held && tasks.some(({ id }) => !held.has(id))) hold();
  const navigate = useNavigate();
  const goBack = useCallback(
    (module: TaskModule) => {
      // Space jobs are looked after in the settings. The item has to be requested before the
      // navigation, so that it is there when that screen opens.
      if (module === 'space') requestSettingsItem('space-capacity');
      void navigate(module === 'space' ? 'settings' : module);
    },
    [navigate],
  );

  // An empty list has no alert above it. The card then says itself that the list isn't whole.
  const isEmpty = tasks.length === 0;
  return (
    <>
      {partial && !isEmpty && (
        <Alert severity="warning" role="status" data-testid="tasks-partial">
          {lookup('tasks.partial')}
        </Alert>
      )}
      {/* Nothing moves under the pointer: a hasty second click would end the next job. */}
      <div onPointerEnter={hold} onPointerLeave={() => setHeld(undefined)}>
        {isEmpty ? (
          <StatusCard
            tone="neutral"
            icon={ICON}
            title={lookup(tab === 'open' ? 'tasks.empty.open' : 'tasks.empty.finished')}
            description={partial ? lookup('tasks.partial') : ''}
          />
        ) : (
          <TaskTable tasks={tasks} finished={tab === 'finished'} onAction={control} onBack={goBack} />
        )}
      </div>
    </>
  );
}

/*
 * Holds what the pages for retrieving and saving a cloud file share: the frame, the facts about
 * the file, and the view of the job. A page renders its own content inside the frame until it has
 * a job, then passes the job's state and its set of texts to the run view. That view shows
 * progress while the task runs, and otherwise a result that `endView` words from those texts.
 */
import { lookup, type TextKey } from '@corvel/i18n';
import type { ReactNode } from 'react';
import type { CloudItem, CloudTaskFailure, CloudTaskState } from '#shared/cloud';
import { splitCloudName } from '#shared/cloud-names';
import { FileFacts, FlowPage, FlowResult, type FlowView, FlowWait } from '../files';
import { Button } from '../kit';
import { TaskProgress } from '../tasks/task-progress';
import './cloud.css';
import { sizeText } from './cloud-model';
import { progressViewOf } from './use-task-poll';

export interface TransferPageFrameProps {
  title: TextKey;
  /**
   * A plain string, because the pages pass either their own stages or the state of the task.
   */
  stage: string;
  /** Nobody goes back while the job runs. */
  busy: boolean;
  back: () => void;
  children: ReactNode;
}

/** The frame of the pages that take a copy out of the cloud space. */
export function TransferPageFrame({ title, stage, busy, back, children }: TransferPageFrameProps) {
  return (
    <FlowPage
      title={lookup(title)}
      stage={stage}
      back={{ label: lookup('cloud.transfer.back'), onClick: back, disabled: busy }}
      data-testid="cloud-transfer"
    >
      {children}
    </FlowPage>
  );
}

export function CloudFileFacts({ item }: { item: CloudItem }) {
  // An item without a name is shown with an empty one, and the extension is split from that same
  // text.
  const name = item.name ?? '';
  return (
    <FileFacts
      nameLabel={lookup('cloud.retrieve.file')}
      name={name}
      extension={splitCloudName(name).ext}
      size={sizeText(item.size)}
    />
  );
}

export function BackButton({ onClick }: { onClick: () => void }) {
  return <Button onClick={onClick}>{lookup('cloud.transfer.back')}</Button>;
}

export interface TransferTexts {
  running: TextKey;
  done: TextKey;
  /** For the failures that `failures` doesn't name. */
  failed: TextKey;
  failures: Partial<Record<CloudTaskFailure, TextKey>>;
  retry: TextKey;
}

/** What the user can put right, under a title that only says that it failed. */
const CAUSES: Partial<Record<CloudTaskFailure, TextKey>> = {
  offline: 'cloud.state.offline',
  'outside-space': 'cloud.retrieve.space-not-open',
};

export interface TransferRunViewProps {
  task: CloudTaskState;
  icon: ReactNode;
  texts: TransferTexts;
  onBack: () => void;
  /**
   * Offered only after a failure. What it does is up to the page: one picks a new place, the other
   * returns to its form.
   */
  onRetry: () => void;
}

/** The job's progress, and then its end. */
export function TransferRunView({ task, icon, texts, onBack, onRetry }: TransferRunViewProps) {
  if (task.state === 'running') {
    return (
      <FlowWait state="running" icon={icon} title={texts.running}>
        <TaskProgress className="cvl-cloud-progress" task={progressViewOf(task)} />
      </FlowWait>
    );
  }
  // Going back is the main action for every end. An end that isn't known gets no retry, since the
  // copy may already be there.
  return (
    <FlowResult
      view={endView(task, texts)}
      state={task.state}
      icon={icon}
      action={{ label: 'cloud.transfer.back', onClick: onBack }}
    >
      {task.state === 'failed' && (
        <Button variant="outline" onClick={onRetry}>
          {lookup(texts.retry)}
        </Button>
      )}
    </FlowResult>
  );
}

function endView(task: CloudTaskState, { done, failed, failures }: TransferTexts): FlowView {
  if (task.state === 'done') return { tone: 'success', title: done, desc: 'cloud.retrieve.done-desc' };
  // Running tasks were handled by the caller, so what is left here besides success and failure is
  // an unknown end.
  if (task.state !== 'failed') return { tone: 'warning', title: 'cloud.retrieve.unknown' };
  // The title and the cause are looked up separately. When retrieving, 'offline' gives the general
  // title with the cause below it, while 'target-exists' gives its own title and no description.
  return { tone: 'error', title: failures[task.reason] ?? failed, desc: CAUSES[task.reason] };
}

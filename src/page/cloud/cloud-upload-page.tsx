/*
 * Leads from the choice of a source, through the vault's asset list where that is the source, to a
 * form that starts the upload, and then to its result. The stage holds the steps before a job. The
 * form stays in place while the job runs, and the result replaces it only when `ended` is set. The
 * quota is read when the page opens and again after a job has been given up; it decides whether a
 * source can be used and how large a file may be. The page owns the job and shares it with the
 * form, so the back button can be locked while either is busy.
 */
import { lookup, type TextKey } from '@corvel/i18n';
import { useEffect, useEffectEvent, useRef, useState } from 'react';
import type { CloudQuota, CloudTaskFailure, CloudTaskState } from '#shared/cloud';
import type { AssetWire } from '#shared/vault';
import { fileNameOf } from '#shared/vault-names';
import { FlowPage, FlowResult, type FlowView } from '../files';
import { Button, useTell } from '../kit';
import { formatDecimalBytes } from '../lib/format-bytes';
import { useAnswer } from '../lib/use-answer';
import { CloudAlert } from './cloud-dialogs';
import { readyQuota } from './cloud-model';
import { CLOUD_FIGURE, CLOUD_STATE_KEYS } from './listing-parts';
import { UploadForm, type UploadPick } from './upload-form';
import { UploadAssetPicker, type UploadSource, UploadSources } from './upload-sources';
import { askCloudStatus } from './use-cloud-listing';
import { useTaskPoll } from './use-task-poll';

/** Until a job has started. */
type CloudUploadStage = { kind: 'source' | 'assets' } | { kind: 'confirm'; picked: UploadPick };

export interface CloudUploadPageProps {
  parentId: string | null;
  /** The target's whole path. */
  folderName: string;
  onExit: () => void;
  /** In place of `onExit`, after an upload that succeeded. */
  onDone: () => void;
}

/**
 * Other reasons get the general upload failure, except 'too-large', which `choose` handles first
 * because its text needs the limit.
 */
const PICK_FAILURE_KEYS: Readonly<Record<string, TextKey>> = {
  'outside-space': 'cloud.import.outside-space',
  'space-not-open': 'cloud.import.space.closed-desc',
};

/**
 * Titles for the failures that have their own words; `resultView` gives the rest the general
 * title.
 */
const FAILED_TITLES: Partial<Record<CloudTaskFailure, TextKey>> = {
  'name-taken': 'cloud.upload.name-taken',
  'name-held': 'cloud.upload.name-held',
  'quota-exceeded': 'cloud.upload.quota',
};

/** Uploads one file into a folder: from this computer, the encrypted drive or the vault. */
export function CloudUploadPage({ parentId, folderName, onExit, onDone }: CloudUploadPageProps) {
  const [stage, setStage] = useState<CloudUploadStage>({ kind: 'source' });
  const [error, setError] = useState<string | null>(null);
  // Serves as the key of the status question: a new number makes `useAnswer` ask again.
  const [quotaRound, setQuotaRound] = useState(0);
  const [isRefreshing, setRefreshing] = useState(false);
  // `finally` runs after a failure too, so the refresh button never keeps its loading look when
  // the question fails.
  const status = useAnswer(quotaRound, () => askCloudStatus().finally(() => setRefreshing(false)));
  const quota = status === 'failed' ? null : readyQuota(status);
  const job = useTaskPoll();
  // Null both without a job and while one runs. What is left is an end, which may also be one that
  // nobody knows yet.
  const ended = job.run && !job.isRunning ? job.run.task : null;
  const isDone = ended?.state === 'done';
  // A ref changes at once, while state would change only with the next render; a second click in
  // between would open a second picker.
  const isPicking = useRef(false);

  const tell = useTell();
  // As an effect event it sees the current `tell` without being a dependency. The message thus
  // comes when `isDone` turns true, and not again because of another render.
  const tellDone = useEffectEvent(() => tell('success', 'cloud.upload.done'));
  useEffect(() => {
    if (isDone) tellDone();
  }, [isDone]);

  function show(next: CloudUploadStage) {
    setError(null);
    setStage(next);
  }

  // The quota comes in as an argument because the sources get a handler only while there is one.
  // The vault needs no system picker, just the next stage.
  async function choose(source: UploadSource, { maxFileBytes }: CloudQuota) {
    if (source === 'assets') return show({ kind: 'assets' });
    if (isPicking.current) return;
    isPicking.current = true;
    setError(null);
    const pick = await cvlClient.cloud.pickSource({ maxFileBytes, from: source }).catch(() => null);
    isPicking.current = false;
    if (pick?.state === 'picked') show({ kind: 'confirm', picked: { source, ...pick } });
    // From here on only a failed pick is left, which stays on the source stage with its message.
    if (pick?.state !== 'failed') return;
    if (pick.reason === 'too-large') setError(tooLargeText(maxFileBytes));
    else setError(lookup(PICK_FAILURE_KEYS[pick.reason] ?? 'cloud.upload.failed'));
  }

  function pickAsset({ id, name, extension, size }: AssetWire) {
    if (!quota) return;
    // The picker call gets the limit passed along, but an asset's size has to be compared here. A
    // file exactly as large as the limit is let through: with a limit of 2e9 bytes, 3e9 is refused
    // and 2e9 isn't.
    if (size > quota.maxFileBytes) return setError(tooLargeText(quota.maxFileBytes));
    show({
      kind: 'confirm',
      picked: { source: 'assets', assetId: id, fileName: fileNameOf(name, extension), size },
    });
  }

  async function repick() {
    // The stage goes back first, so the sources are what appears once the job is gone.
    show({ kind: 'source' });
    if (!job.run) return;
    // The quota is read only after the job has been given up, since an upload may have changed the
    // room that is left. Without a job there is no need to ask again.
    await job.giveUp();
    readQuota();
  }

  function readQuota() {
    setRefreshing(true);
    setQuotaRound((round) => round + 1);
  }

  // After a success the caller has to hear of it through `onDone`. From the asset list or the
  // confirmation, back means the choice of the source, not the way out.
  function back() {
    if (isDone) onDone();
    else if (ended || stage.kind === 'source') onExit();
    else void repick();
  }

  function result(task: CloudTaskState) {
    const actions = {
      done: { label: 'cloud.back', onClick: onDone },
      failed: { label: 'assets.import.repick', onClick: repick },
      unknown: { label: 'cloud.check-result', onClick: job.check, loading: job.isAsking },
    } as const;
    // Each state other than 'done' and 'failed' counts as unknown here. Its action asks for the
    // result again instead of offering another file, because the upload may have succeeded.
    const kind = task.state === 'done' || task.state === 'failed' ? task.state : 'unknown';
    return (
      <>
        <CloudAlert
          text={task.state === 'failed' && task.reason === 'offline' ? lookup('cloud.state.offline') : null}
        />
        <FlowResult
          state={`result-${kind}`}
          view={resultView(task)}
          icon={CLOUD_FIGURE}
          action={actions[kind]}
        >
          {!isDone && <Button onClick={onExit}>{lookup('cloud.back')}</Button>}
        </FlowResult>
      </>
    );
  }

  function content() {
    // Comes before the stage, which is still 'confirm' when the job ends.
    if (ended) return result(ended);
    switch (stage.kind) {
      case 'source':
        // Mounted anew when none can be used any more: a card that had the focus lets go of it at once.
        return (
          <UploadSources
            key={String(noQuota)}
            onChoose={quota ? (source) => choose(source, quota) : undefined}
          />
        );
      case 'assets':
        return <UploadAssetPicker onPick={pickAsset} />;
      case 'confirm':
        return (
          <UploadForm {...{ parentId, folderName, quota, job }} picked={stage.picked} onRepick={repick} />
        );
    }
  }

  // Without the quota no source can be used, and the page says why.
  const noQuota = status !== null && status !== 'failed' && !quota ? status.kind : null;
  // A status of 'ready' can come without a usable quota; then the quota is what failed. The other
  // kinds have their own texts, so 'offline' gives 'cloud.state.offline'.
  const hindrance = noQuota && lookup(noQuota === 'ready' ? 'cloud.quota.failed' : CLOUD_STATE_KEYS[noQuota]);
  // Until the first status has come the page counts as loading, though the sources are already
  // there without a handler.
  const choiceStage = status === null ? 'loading' : stage.kind;
  const runStage = job.isRunning ? 'importing' : 'result';
  return (
    <FlowPage
      title={lookup('cloud.import.title')}
      subtitle={lookup(stage.kind === 'confirm' ? 'cloud.upload.desc' : 'cloud.import.subtitle')}
      stage={job.run ? runStage : choiceStage}
      place={ended ? 'result' : `${choiceStage} ${noQuota}`}
      back={{
        label: lookup('cloud.import.back-page'),
        onClick: back,
        disabled: job.isRunning || job.isAsking,
      }}
      actions={
        stage.kind === 'confirm' &&
        !job.run && <Button onClick={onExit}>{lookup('assets.import.cancel')}</Button>
      }
      data-testid="cloud-upload"
    >
      <CloudAlert
        text={hindrance ?? error}
        action={
          hindrance && (
            <Button size="sm" loading={isRefreshing} onClick={readQuota}>
              {lookup('cloud.action.refresh')}
            </Button>
          )
        }
      />
      {content()}
    </FlowPage>
  );
}

function tooLargeText(maxFileBytes: number): string {
  return lookup('cloud.upload.too-large', { limit: formatDecimalBytes(maxFileBytes) });
}

/**
 * A running task doesn't get here, since `ended` is null then. Past the first two checks the task
 * has failed, which is what makes `reason` available.
 */
function resultView(task: CloudTaskState): FlowView {
  if (task.state === 'done')
    return { tone: 'success', title: 'cloud.upload.done', desc: 'cloud.upload.done-desc' };
  if (task.state !== 'failed')
    return { tone: 'warning', title: 'cloud.upload.unknown', desc: 'cloud.upload.unknown-desc' };
  return {
    tone: 'error',
    title: FAILED_TITLES[task.reason] ?? 'cloud.upload.failed',
    desc: 'cloud.upload.failed-desc',
  };
}

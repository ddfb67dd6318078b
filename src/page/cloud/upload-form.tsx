/*
 * Shows the picked file with its target and an editable name, starts the upload, and stays in
 * place to show the progress. The job comes from the page, which replaces this form once the job
 * has ended. Refusals of the start are kept here, while a lack of room is worked out anew in each
 * render from the quota. Both end in one alert above the form, where the lack of room goes first.
 */
import { lookup, type TextKey } from '@corvel/i18n';
import { useState } from 'react';
import type { CloudQuota, CloudStartFailure } from '#shared/cloud';
import { splitCloudName } from '#shared/cloud-names';
import { fileNameOf } from '#shared/vault-names';
import { FileFacts, FileNameField, FlowForm, nameErrorKey } from '../files';
import { Button, OutlineInput } from '../kit';
import { reveal } from '../lib/reveal';
import { useNavigate } from '../navigation/nav-intent';
import { TaskProgress } from '../tasks/task-progress';
import { CloudAlert } from './cloud-dialogs';
import { sizeText } from './cloud-model';
import type { UploadSource } from './upload-sources';
import { firstUploadState, progressViewOf, type TaskPoll } from './use-task-poll';

/** `fileName` with its extension. */
export type UploadPick = { fileName: string; size: number } & (
  | { source: 'local' | 'space'; token: string }
  | { source: 'assets'; assetId: string }
);

const UPLOAD_SOURCE_KEYS: Readonly<Record<UploadSource, TextKey>> = {
  local: 'cloud.import.source.local',
  space: 'cloud.import.source.space',
  assets: 'cloud.import.source.assets',
};

/**
 * Both mean that the name can't be used at present, so the name field is marked. For
 * 'upload-unfinished' the alert also offers the way to the tasks.
 */
const NAME_IN_USE_KEYS: Partial<Record<CloudStartFailure, TextKey>> = {
  'name-taken': 'cloud.name-taken',
  'upload-unfinished': 'cloud.upload.unfinished',
};

export interface UploadFormProps {
  picked: UploadPick;
  parentId: string | null;
  folderName: string;
  quota: CloudQuota | null;
  job: TaskPoll;
  onRepick: () => void;
}

/** What will be uploaded, where to and under which name; then how far it has come. */
export function UploadForm({ picked, parentId, folderName, quota, job, onRepick }: UploadFormProps) {
  const { base, ext } = splitCloudName(picked.fileName);
  // Taken from the pick at mounting only. The page goes through the source stage before another
  // pick, so a new file gets a newly mounted form.
  const [name, setName] = useState(base);
  const [refusal, setRefusal] = useState<CloudStartFailure | null>(null);
  const navigate = useNavigate();
  const task = job.run?.task;
  const isBusy = job.isRunning || job.isAsking;
  // A negative amount counts as 0, so an empty file still fits. An unknown quota blocks nothing
  // here: 48e6 bytes pass both with null and with 7.59e9 available.
  const isTooLarge = quota !== null && picked.size > Math.max(0, quota.availableBytes);
  const canStart = !isTooLarge && name.trim() !== '';
  // First the names in use, then the errors of the name itself. Other refusals have no name key
  // and don't mark the field.
  const nameKey = refusal && (NAME_IN_USE_KEYS[refusal] ?? nameErrorKey(refusal));
  // Room comes before any refusal, because changing the name wouldn't help. Refusals without a
  // name key get the general failure.
  const errorKey = isTooLarge ? 'cloud.upload.quota' : refusal && (nameKey ?? 'cloud.upload.failed');

  async function start() {
    // The button is disabled or loading in these cases, but a form can also be submitted from the
    // keyboard.
    if (!canStart || isBusy) return;
    // The extension was split off for editing and has to be put back here; spaces around the name
    // are dropped.
    const target = { parentId, name: fileNameOf(name.trim(), ext) };
    // The source tells which handle the pick carries: an asset has its id, the other two have the
    // token from the picker.
    const request =
      picked.source === 'assets'
        ? cvlClient.cloud.startUploadFromAsset({ assetId: picked.assetId, ...target })
        : cvlClient.cloud.startUpload({ token: picked.token, ...target });
    // Cleared before the wait, so an old alert doesn't stand there during the new attempt. The
    // next line then stores the new refusal, if there is one.
    setRefusal(null);
    setRefusal(await job.start(request, firstUploadState(picked.size)));
  }

  return (
    <>
      <CloudAlert
        text={errorKey && lookup(errorKey)}
        action={
          refusal === 'upload-unfinished' && (
            <Button size="sm" onClick={() => void navigate('tasks')}>
              {lookup('conv.status.open-tasks')}
            </Button>
          )
        }
      />
      <FlowForm
        onSubmit={start}
        buttons={
          <>
            <Button disabled={isBusy} onClick={onRepick}>
              {lookup('assets.import.repick')}
            </Button>
            <Button type="submit" variant="filled" disabled={!canStart} loading={isBusy}>
              {lookup(job.isRunning ? 'cloud.upload.running' : 'cloud.action.import')}
            </Button>
          </>
        }
      >
        <FileFacts
          name={picked.fileName}
          extension={ext}
          size={sizeText(picked.size)}
          source={lookup(UPLOAD_SOURCE_KEYS[picked.source])}
        />
        <FileNameField
          label={lookup('cloud.upload.name')}
          extension={ext}
          value={name}
          readOnly={isBusy}
          error={nameKey !== null}
          onChange={({ target }) => {
            setName(target.value);
            // Typing can only settle a refusal that concerns the name; another one stays until the
            // next start.
            if (nameKey) setRefusal(null);
          }}
        />
        <div className="cvl-flow__pair">
          <OutlineInput label={lookup('cloud.upload.to')} value={folderName} title={folderName} readOnly />
          <OutlineInput
            label={lookup('cloud.upload.available')}
            value={sizeText(quota?.availableBytes)}
            readOnly
          />
        </div>
        {task?.state === 'running' && (
          <div ref={reveal}>
            <TaskProgress task={progressViewOf(task)} />
          </div>
        )}
      </FlowForm>
    </>
  );
}

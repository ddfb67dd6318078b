/*
 * Shows a form for folder and name, starts a job that saves the cloud file to the vault, and then
 * shows that job. Refusals from the local name check and from the start call end in the same
 * `refusal` state. Each render sorts that state into a name error, a disk error or a page that
 * isn't ready. The name and folder live in this component and not in the job, so after a failed
 * job the form can return with what the user entered.
 */
import { lookup, type TextKey } from '@corvel/i18n';
import { useState } from 'react';
import type { CloudItem, CloudStartFailure } from '#shared/cloud';
import { splitCloudName } from '#shared/cloud-names';
import { checkItemName, nameFailure } from '#shared/vault-names';
import {
  FileNameField,
  FlowForm,
  FlowResult,
  folderOptions,
  nameErrorKey,
  ROOT_FOLDER_OPTION,
} from '../files';
import { Alert, Button, SelectField } from '../kit';
import { useAnswer } from '../lib/use-answer';
import { VAULT_FIGURE } from '../vault/vault-status';
import { CloudAlert } from './cloud-dialogs';
import {
  BackButton,
  CloudFileFacts,
  TransferPageFrame,
  TransferRunView,
  type TransferTexts,
} from './transfer-run-view';
import { firstDownloadState, useTaskPoll } from './use-task-poll';

const TEXTS: TransferTexts = {
  running: 'cloud.save.running',
  done: 'cloud.save.done',
  failed: 'cloud.save.failed',
  failures: { 'name-taken': 'cloud.save.name-taken', 'not-ready': 'cloud.save.not-ready' },
  retry: 'cloud.save.confirm',
};

/**
 * These two refusals keep the form and add an alert whose button calls `start` again. They aren't
 * name errors, so editing the fields doesn't clear them.
 */
const DISK_KEYS: Partial<Record<CloudStartFailure, TextKey>> = {
  'disk-space': 'assets.storage.disk-space',
  'space-unknown': 'assets.storage.space-unknown',
};

/** Makes a new asset of a cloud file, in the folder and under the name that the user chooses. */
export function CloudSaveToVaultPage({ item, onBack }: { item: CloudItem; onBack: () => void }) {
  // Only the base can be edited, and only the base is sent as the name. The extension is shown
  // beside the field.
  const { base, ext } = splitCloudName(item.name ?? '');
  const [name, setName] = useState(base);
  const [folder, setFolder] = useState(ROOT_FOLDER_OPTION);
  const [refusal, setRefusal] = useState<CloudStartFailure | null>(null);
  const job = useTaskPoll();
  // Null until the answer is there, then the folders or 'failed'. The three cases are told apart
  // below: null disables the select, 'failed' replaces the form.
  const folders = useAnswer('opened', async () => {
    const answer = await cvlClient.vault.folders();
    return answer.ok ? answer.folders : 'failed';
  });

  // For 'name-taken' this gives the page's own text; the other refusals go through `nameErrorKey`.
  // What has neither a name key nor a disk key counts as not ready.
  const nameKey = refusal && (refusal === 'name-taken' ? 'cloud.save.name-taken' : nameErrorKey(refusal));
  const diskKey = refusal && DISK_KEYS[refusal];
  const isNotReady = folders === 'failed' || (refusal !== null && !nameKey && !diskKey);
  const canStart = folders !== null && name.trim() !== '';
  // A name refusal can depend on the folder as well as on the name, so a change of either clears
  // it.
  const forgetNameError = () => nameKey && setRefusal(null);

  async function start() {
    if (!canStart || job.isAsking) return;
    // The vault would refuse it only after the whole download.
    const check = checkItemName(name);
    // The local problem is turned into a start failure, so it is shown in the same way as a
    // refusal by the start call.
    if (!check.ok) return setRefusal(nameFailure(check.problem));
    // The root option is only the select's value for the top level; the request names that level
    // by null.
    const folderId = folder === ROOT_FOLDER_OPTION ? null : folder;
    const request = cvlClient.cloud.startSaveToAssets({ id: item.id, folderId, name });
    // Null clears an earlier refusal, so a form that comes back after the job has been given up
    // doesn't repeat it.
    setRefusal(await job.start(request, firstDownloadState(item)));
  }

  function content() {
    // A retry only gives up the job. With `job.run` gone, the form below is rendered again and the
    // user submits it anew.
    if (job.run) {
      return (
        <TransferRunView
          task={job.run.task}
          icon={VAULT_FIGURE}
          texts={TEXTS}
          onBack={onBack}
          onRetry={job.giveUp}
        />
      );
    }
    if (isNotReady) {
      return (
        <FlowResult
          state="not-ready"
          icon={VAULT_FIGURE}
          view={{ tone: 'warning', title: 'cloud.save.not-ready' }}
          action={{ label: 'cloud.transfer.back', onClick: onBack }}
        />
      );
    }
    return (
      <FlowForm
        onSubmit={start}
        buttons={
          <>
            <BackButton onClick={onBack} />
            <Button type="submit" variant="filled" disabled={!canStart} loading={job.isAsking}>
              {lookup('cloud.save.confirm')}
            </Button>
          </>
        }
      >
        <CloudFileFacts item={item} />
        <div className="cvl-flow__pair">
          <SelectField
            label={lookup('cloud.save.folder')}
            value={folder}
            options={folderOptions(folders ?? [])}
            disabled={folders === null}
            onChange={(value) => {
              setFolder(value);
              forgetNameError();
            }}
          />
          <FileNameField
            label={lookup('cloud.save.name')}
            extension={ext}
            value={name}
            error={nameKey !== null}
            onChange={({ target }) => {
              setName(target.value);
              forgetNameError();
            }}
          />
        </div>
        <CloudAlert text={nameKey && lookup(nameKey)} />
        <CloudAlert
          text={diskKey ? lookup(diskKey) : null}
          action={
            <Button size="sm" onClick={start}>
              {lookup('assets.storage.recheck')}
            </Button>
          }
        />
        <Alert severity="info" role="note">
          {lookup('cloud.save.desc')}
        </Alert>
      </FlowForm>
    );
  }

  // Follows the same order as `content`: the job first, then the page that isn't ready, then the
  // form.
  const stage = job.run?.task.state ?? (isNotReady ? 'not-ready' : 'confirm');
  return (
    <TransferPageFrame title="cloud.save.title" stage={stage} busy={job.isRunning} back={onBack}>
      {content()}
    </TransferPageFrame>
  );
}

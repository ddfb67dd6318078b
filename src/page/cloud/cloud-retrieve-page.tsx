/*
 * Takes the user from the choice of a place on the drive, through a confirmation, to a job that
 * writes the cloud file there. The stage state covers the time without a job; once `job.run` is
 * set, it decides both the content and the stage that the frame gets. A pick yields a token, and
 * the confirmation hands that token to the start call together with the item's id. Choosing again,
 * after a failure or from the confirmation, goes back through `chooseTarget`, which lets go of the
 * job first.
 */
import { lookup, type TextKey } from '@corvel/i18n';
import { useState } from 'react';
import type { CloudItem, CloudTargetPick } from '#shared/cloud';
import { DetailField, DetailFields, FlowForm, FlowResult, FlowWait } from '../files';
import { Alert, Button, Verbatim } from '../kit';
import { useEntry } from '../lib/use-entry';
import { useIsOpen } from '../lib/use-is-open';
import { CLOUD_FIGURE } from './listing-parts';
import {
  BackButton,
  CloudFileFacts,
  TransferPageFrame,
  TransferRunView,
  type TransferTexts,
} from './transfer-run-view';
import { firstDownloadState, useTaskPoll } from './use-task-poll';

type CloudTransferStage =
  | { kind: 'checking' }
  | { kind: 'blocked'; reason: TextKey }
  | { kind: 'confirm'; token: string; location: string; fileName: string };

const TEXTS: TransferTexts = {
  running: 'cloud.retrieve.running',
  done: 'cloud.retrieve.done',
  failed: 'cloud.retrieve.failed',
  failures: { 'target-exists': 'cloud.retrieve.exists', 'not-found': 'cloud.retrieve.changed' },
  retry: 'cloud.retrieve.repick',
};

/**
 * Keyed by plain strings, so that `block` can look up whatever reason it gets. A reason without an
 * entry falls back to `TEXTS.failed`.
 */
const BLOCKED_KEYS: Readonly<Record<string, TextKey>> = {
  'outside-space': 'cloud.retrieve.outside',
  'space-not-open': 'cloud.retrieve.space-not-open',
  'target-exists': 'cloud.retrieve.exists',
};

/** Decrypts a cloud file into a new file on the encrypted drive. It begins with the choice of the place. */
export function CloudRetrievePage({ item, onBack }: { item: CloudItem; onBack: () => void }) {
  const [stage, setStage] = useState<CloudTransferStage>({ kind: 'checking' });
  const job = useTaskPoll();
  const isOpen = useIsOpen();
  useEntry(chooseTarget);
  const block = (reason: string) =>
    setStage({ kind: 'blocked', reason: BLOCKED_KEYS[reason] ?? TEXTS.failed });

  async function chooseTarget() {
    // While `job.run` is set, `content` shows the job and not the stage, so an earlier job has to
    // go before the new choice can be seen.
    void job.giveUp();
    setStage({ kind: 'checking' });
    // A rejected call becomes a failed pick. Its reason 'uncertain' has no entry in
    // `BLOCKED_KEYS`, so the user sees the general failure text.
    const pick = await cvlClient.cloud
      .pickTarget({ fileName: item.name ?? '' })
      .catch((): CloudTargetPick => ({ state: 'failed', reason: 'uncertain' }));
    // The picker can stay open for long. Without this check, an answer that comes after the page
    // has closed could still call `onBack`.
    if (!isOpen()) return;
    // The spread carries the token, the location and the file name into the stage. A cancelled
    // pick leaves the page, also when it was a second choice made from the confirmation.
    if (pick.state === 'picked') setStage({ kind: 'confirm', ...pick });
    else if (pick.state === 'cancelled' || pick.reason === 'not-ready') onBack();
    else block(pick.reason);
  }

  async function start(token: string) {
    if (job.isAsking) return;
    // A truthy answer is the reason why no job began, and it leads to the blocked stage. Otherwise
    // `job.run` takes over the page.
    const refusal = await job.start(
      cvlClient.cloud.startRetrieve({ id: item.id, token }),
      firstDownloadState(item),
    );
    if (refusal) block(refusal);
  }

  function content() {
    if (job.run) {
      return (
        <TransferRunView
          task={job.run.task}
          icon={CLOUD_FIGURE}
          texts={TEXTS}
          onBack={onBack}
          onRetry={chooseTarget}
        />
      );
    }
    switch (stage.kind) {
      case 'checking':
        return (
          <FlowWait
            state="checking"
            icon={CLOUD_FIGURE}
            title="cloud.retrieve.checking"
            description={lookup('cloud.retrieve.done-desc')}
          />
        );
      // The title is the general failure text, so the description is left out when it would say
      // the same. 'outside-space' gives both; 'uncertain' gives the title alone.
      case 'blocked':
        return (
          <FlowResult
            state="blocked"
            icon={CLOUD_FIGURE}
            view={{
              tone: 'warning',
              title: TEXTS.failed,
              desc: stage.reason === TEXTS.failed ? undefined : stage.reason,
            }}
            action={{ label: 'cloud.retrieve.repick', onClick: chooseTarget }}
          >
            <BackButton onClick={onBack} />
          </FlowResult>
        );
      // The name shown as the local one comes from the pick and can differ from the item's own
      // name in the facts above it.
      case 'confirm':
        return (
          <FlowForm
            onSubmit={() => start(stage.token)}
            buttons={
              <>
                <BackButton onClick={onBack} />
                <Button variant="outline" disabled={job.isAsking} onClick={chooseTarget}>
                  {lookup('cloud.retrieve.repick')}
                </Button>
                <Button type="submit" variant="filled" loading={job.isAsking}>
                  {lookup('cloud.retrieve.confirm')}
                </Button>
              </>
            }
          >
            <CloudFileFacts item={item} />
            <DetailFields>
              <DetailField
                label={lookup('cloud.retrieve.local-name')}
                value={<Verbatim>{stage.fileName}</Verbatim>}
              />
              <DetailField label={lookup('cloud.upload.to')} value={<Verbatim>{stage.location}</Verbatim>} />
            </DetailFields>
            <Alert severity="info" role="note">
              {lookup('cloud.retrieve.desc')}
            </Alert>
          </FlowForm>
        );
    }
  }

  return (
    <TransferPageFrame
      title="cloud.detail.retrieve"
      stage={job.run?.task.state ?? stage.kind}
      busy={job.isRunning}
      back={onBack}
    >
      {content()}
    </TransferPageFrame>
  );
}

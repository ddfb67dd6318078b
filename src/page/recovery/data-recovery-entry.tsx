/*
 * Asks the recovery api where the user stands and then shows either the verification of restored
 * data or the application. Until the answer is there it shows a waiting page, and an answer that
 * failed or is unknown leaves just a retry and the way back. Asking again remounts the inner
 * component, so nothing of the earlier answer is carried over.
 */
import { lookup } from '@corvel/i18n';
import { useState } from 'react';
import { ShieldIcon, WarningIcon } from '../kit';
import { useAnswer } from '../lib/use-answer';
import { MainAction, StepPage, WayBack } from '../onboard';
import { DataRecoveryRequest, type DataRecoveryRequestProps } from './data-recovery-request';
import { RecoveryVerifyPage } from './recovery-verify-page';

/** The check of the restored data where a case waits for it; else the application. */
export function DataRecoveryEntry(props: DataRecoveryRequestProps) {
  // Used purely as a key: going from 0 to 1 makes React drop the old Entry, with its answer and
  // the page below it, and mount a new one.
  const [asks, setAsks] = useState(0);
  return <Entry key={asks} {...props} onAskAgain={() => setAsks(asks + 1)} />;
}

function Entry({
  maskedPhone,
  onExit,
  onAskAgain,
  api = cvlClient.recovery,
}: DataRecoveryRequestProps & { onAskAgain: () => void }) {
  const entry = useAnswer('entry', () => api.entry());
  if (entry === null) {
    return (
      <StepPage
        waiting
        glyph={ShieldIcon}
        title={lookup('activation.check.title')}
        data-testid="recovery-entry-loading"
      />
    );
  }
  // Whoever has a case must not be led to apply for another.
  if (entry === 'failed' || entry.state === 'unknown') {
    return (
      <StepPage
        glyph={WarningIcon}
        tone="warning"
        title={lookup('datarecovery.title')}
        description={lookup('settings.rpin.error.unreachable')}
        actions={
          <MainAction onClick={onAskAgain} data-testid="recovery-entry-retry">
            {lookup('activation.action.recheck-recovery')}
          </MainAction>
        }
        footer={<WayBack onClick={onExit}>{lookup('datarecovery.back')}</WayBack>}
        data-testid="recovery-entry-unknown"
      />
    );
  }
  // The verification can lead back to the question through onNotReady, while the application has
  // onExit as its way out.
  return entry.state === 'verify' ? (
    <RecoveryVerifyPage onExit={onExit} onNotReady={onAskAgain} api={api} />
  ) : (
    <DataRecoveryRequest maskedPhone={maskedPhone} onExit={onExit} api={api} />
  );
}

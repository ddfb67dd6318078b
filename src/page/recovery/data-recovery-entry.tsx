import { lookup } from '@corvel/i18n';
import { ShieldIcon } from '../kit';
import { useAnswer } from '../lib/use-answer';
import { StepPage } from '../onboard';
import { DataRecoveryRequest, type DataRecoveryRequestProps } from './data-recovery-request';
import { RecoveryVerifyPage } from './recovery-verify-page';

/** The check of the restored data where a case waits for it; else the application. */
export function DataRecoveryEntry({
  maskedPhone,
  onExit,
  api = cvlClient.recovery,
}: DataRecoveryRequestProps) {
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
  if (entry !== 'failed' && entry.state === 'verify')
    return <RecoveryVerifyPage access={entry.access} onExit={onExit} api={api} />;
  return <DataRecoveryRequest maskedPhone={maskedPhone} onExit={onExit} api={api} />;
}

/*
 * Asks the user to acknowledge how recovery works before the setup goes on. The step is steered by
 * flags for checking, saving and a failed save, and keeps just the tick of the checkbox itself.
 * The page around it does the requests: it reads whether the consent is already there, saves it on
 * request, and translates its single state into those flags. Other code can use the step with
 * flags of its own.
 */
import { lookup } from '@corvel/i18n';
import { useState } from 'react';
import { Checkbox } from '../auth/kit';
import { Alert, ShieldIcon } from '../kit';
import { reveal } from '../lib/reveal';
import { useEntry } from '../lib/use-entry';
import { MainAction, OtherAction, StatusLine, StepPage, useWhileShown } from '../onboard';
import { type ActivationDeps, confirmDisclosure, readDisclosure } from './activation-requests';

/**
 * The flags default to false, which shows the form ready for an answer. Without `onBack` there is
 * no back button at all.
 */
export interface RecoveryConsentStepProps {
  maskedPhone: string;
  checking?: boolean;
  saving?: boolean;
  saveFailed?: boolean;
  onContinue: () => void;
  onBack?: () => void;
}

/** Says that the service can restore access to the data, and takes the user's word that this is understood. */
export function RecoveryConsentStep({
  maskedPhone,
  checking = false,
  saving = false,
  saveFailed = false,
  onContinue,
  onBack,
}: RecoveryConsentStepProps) {
  // Lives in the step and not in the page's state, so the tick survives a failed save and the user
  // can press continue again at once. A newly mounted step starts unticked.
  const [acknowledged, setAcknowledged] = useState(false);
  return (
    <StepPage
      data-testid="activation-recovery"
      glyph={ShieldIcon}
      working={checking}
      title={lookup('activation.recovery.title')}
      description={
        <span data-testid="activation-recovery-phone">
          {lookup('activation.recovery.phone', { maskedPhone })}
        </span>
      }
      actions={
        <>
          <MainAction
            autoFocus={false}
            disabled={checking || !acknowledged}
            loading={saving}
            onClick={onContinue}
            data-testid="activation-recovery-continue"
          >
            {lookup('activation.recovery.continue')}
          </MainAction>
          {onBack && (
            <OtherAction disabled={saving} onClick={onBack} data-testid="activation-recovery-back">
              {lookup('activation.action.back')}
            </OtherAction>
          )}
        </>
      }
    >
      {checking ? (
        <StatusLine text={lookup('activation.recovery.checking')} />
      ) : (
        <>
          <div className="cvl-step__text" data-testid="activation-recovery-body">
            <p>{lookup('activation.recovery.body-apply')}</p>
            <p>{lookup('activation.recovery.body-server')}</p>
            <p>{lookup('activation.recovery.body-device')}</p>
          </div>
          <Checkbox
            rootClassName="cvl-step__check"
            label={lookup('activation.recovery.ack')}
            checked={acknowledged}
            disabled={saving}
            onChange={(event) => setAcknowledged(event.target.checked)}
            data-testid="activation-recovery-ack"
          />
          {saveFailed && (
            <Alert ref={reveal} severity="error" data-testid="activation-recovery-error">
              {lookup('activation.recovery.save-failed')}
            </Alert>
          )}
        </>
      )}
    </StepPage>
  );
}

/**
 * `onConfirmed` is called both when the consent was there already and when it has just been saved,
 * so the receiver can't tell the two apart.
 */
interface DisclosurePageProps {
  intentDeps: ActivationDeps;
  maskedPhone: string;
  onConfirmed: () => void;
  onBack: () => void;
}

/**
 * A single state instead of three booleans, so combinations such as saving and failed at once
 * can't arise.
 */
type DisclosurePageState = 'checking' | 'asking' | 'saving' | 'failed';

/** Asks for the consent, unless the service has it already. */
export function DisclosurePage({ intentDeps, maskedPhone, onConfirmed, onBack }: DisclosurePageProps) {
  // Starting with `checking` keeps the checkbox off the page until the first answer, so somebody
  // who has consented before doesn't see the question flash up.
  const [disclosure, setDisclosure] = useState<DisclosurePageState>('checking');
  const whileShown = useWhileShown();

  // Any state other than `confirmed` leads to the question. When it is confirmed the state stays
  // `checking`, and the page looks unchanged until the parent moves on.
  useEntry(async () => {
    const { state } = await whileShown(readDisclosure(intentDeps));
    if (state === 'confirmed') onConfirmed();
    else setDisclosure('asking');
  });

  // On success the state stays `saving`, so the button keeps loading and can't be pressed again
  // before the parent has left the page. Entering `saving` also takes away the alert of an earlier
  // failure.
  async function confirm() {
    setDisclosure('saving');
    const { ok } = await whileShown(confirmDisclosure(intentDeps));
    if (ok) onConfirmed();
    else setDisclosure('failed');
  }

  return (
    <RecoveryConsentStep
      maskedPhone={maskedPhone}
      checking={disclosure === 'checking'}
      saving={disclosure === 'saving'}
      saveFailed={disclosure === 'failed'}
      onContinue={confirm}
      onBack={onBack}
    />
  );
}

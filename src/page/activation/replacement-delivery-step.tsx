/*
 * Holds back a replacement card until its delivery has been confirmed by SMS code, then offers to
 * continue. The `stage` prop decides between the form and the success note. The form sends the
 * code, checks it and reports success through `onVerified`; it doesn't change the stage itself, so
 * the parent must answer by passing `ready`. Continuing is a separate press after that.
 */
import { lookup, type TextKey } from '@corvel/i18n';
import { type FormEvent, useState } from 'react';
import type { DeliveryVerifyResult } from '#shared/activation';
import type { CvlClient } from '#shared/cvl-client';
import { Alert, Button, PlugDuotoneIcon } from '../kit';
import { MainAction, StepPage, useWhileShown } from '../onboard';
import { ShownField } from '../recovery/shown-field';
import { SmsCodeField, useSmsCode } from '../recovery/sms-code';
import { BackToIntro } from './back-to-intro';
import type { ReplacementStage } from './wizard-pages';

export interface ReplacementDeliveryStepProps {
  stage: ReplacementStage;
  maskedPhone: string | null;
  api: Pick<CvlClient['activation'], 'recoverySendSms' | 'recoveryVerifyDelivery'>;
  onVerified: () => void;
  onContinue: () => void;
  onBack: () => void;
}

/**
 * Covers each reason of a refusal by type. `network` and `failed` share a text, while `unknown`
 * has its own, since there the code may have been accepted.
 */
const DELIVERY_ERRORS: Record<Exclude<DeliveryVerifyResult, { ok: true }>['reason'], TextKey> = {
  invalid: 'datarecovery.code-invalid',
  unknown: 'datarecovery.replace.delivery-unknown',
  network: 'datarecovery.replace.verify-failed',
  failed: 'datarecovery.replace.verify-failed',
};

/** A replacement card is set up only once its owner has confirmed, by an SMS code, that it has arrived. */
export function ReplacementDeliveryStep({
  stage,
  onContinue,
  onBack,
  ...form
}: ReplacementDeliveryStepProps) {
  // Any stage other than `ready` shows the form and no main action.
  const ready = stage === 'ready';
  return (
    <StepPage
      data-testid="replacement-step"
      data-stage={stage}
      glyph={PlugDuotoneIcon}
      title={lookup('datarecovery.replace.title')}
      description={lookup('datarecovery.replace.desc')}
      actions={
        ready && (
          <MainAction onClick={onContinue} data-testid="replacement-continue">
            {lookup('datarecovery.replace.continue')}
          </MainAction>
        )
      }
      footer={<BackToIntro onClick={onBack} />}
    >
      {ready ? (
        <Alert severity="success" role="status">
          {lookup('datarecovery.replace.delivery-done')}
        </Alert>
      ) : (
        <DeliveryForm {...form} />
      )}
    </StepPage>
  );
}

function DeliveryForm({
  maskedPhone,
  api,
  onVerified,
}: Pick<ReplacementDeliveryStepProps, 'maskedPhone' | 'api' | 'onVerified'>) {
  // The hook gets the way to send the code and keeps the code and the sending state, which both
  // `SmsCodeField` and the check below read from `sms`.
  const sms = useSmsCode(() => api.recoverySendSms());
  const [verifying, setVerifying] = useState(false);
  const [error, setError] = useState<TextKey>();
  const whileShown = useWhileShown();
  // Verifying waits until a send has finished, and a second check can't start while one is under
  // way.
  const canVerify = sms.isWellFormed && !sms.sending && !verifying;

  async function verify(event: FormEvent) {
    event.preventDefault();
    // The condition that disables the button is tested in the handler as well, so a submit that
    // arrives some other way sends no request.
    if (!canVerify) return;
    setVerifying(true);
    setError(undefined);
    // A rejected call becomes the answer `unknown`. Without the `catch` the exception would skip
    // the lines below, leaving the button loading for good and the user without an error.
    const answer = await whileShown(
      api
        .recoveryVerifyDelivery({ smsCode: sms.code })
        .catch(() => ({ ok: false, reason: 'unknown' }) as const),
    );
    // Cleared for both outcomes, so after a refusal the code can be corrected and sent again.
    setVerifying(false);
    if (answer.ok) onVerified();
    else setError(DELIVERY_ERRORS[answer.reason]);
  }

  return (
    <form className="cvl-step__form" noValidate onSubmit={verify}>
      <p>{lookup('datarecovery.replace.delivery-hint')}</p>
      <ShownField label="datarecovery.phone" value={maskedPhone} testId="replacement-phone" />
      <SmsCodeField
        sms={sms}
        error={error}
        busy={verifying}
        testId="replacement-code"
        sendTestId="replacement-get-code"
      />
      <Button
        type="submit"
        variant="filled"
        size="lg"
        fullWidth
        loading={verifying}
        disabled={!canVerify}
        data-testid="replacement-verify"
      >
        {lookup('datarecovery.verify-continue')}
      </Button>
    </form>
  );
}

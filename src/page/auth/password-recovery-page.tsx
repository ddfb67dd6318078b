/*
 * Leads through a password reset in two steps: prove the phone number by SMS, then choose a new
 * password. The state of both steps lives in one hook called here, so the phone number entered
 * first is still at hand when the reset is sent. The reset either ends the flow on a result card
 * or leaves the user on the second step with a message. Results are reported to the owner through
 * callbacks, and leaving the page is the owner's task.
 */
import { lookup } from '@corvel/i18n';
import { useState } from 'react';
import type { AccountActionResult } from '#shared/account';
import { Alert, Button, CheckCircleIcon, WarningIcon } from '../kit';
import {
  AuthHeader,
  AuthResultCard,
  BRIDGE_DEPS,
  type PageDeps,
  resetPasswordOnce,
  Stepper,
  sendRecoverSmsOnce,
  TwoLineTitle,
  useSiteLink,
  verifyRecoverSmsOnce,
} from './kit';
import { PasswordStep } from './password-step';
import { PhoneStep } from './phone-step';
import { newPasswordErrors, usePhoneSteps } from './use-phone-steps';

/**
 * `unknown` means that the reset was sent but nobody can tell whether it took effect. It ends the
 * flow like a success, though with a warning.
 */
export type RecoveryResult = 'success' | 'unknown';

export interface PasswordRecoveryPageProps {
  onBackToLogin: () => void;
  /**
   * Without it, the notice about an unregistered number appears without its button.
   */
  onGoRegister?: () => void;
  intentDeps?: PageDeps;
  /** Told what came of the reset just before the page shows it. */
  onResult?: (result: RecoveryResult) => void;
  /** Told when the reset is sent: whoever takes the page away before its answer must tell what came of it. */
  onResetSent?: (answer: Promise<AccountActionResult>) => void;
}

/**
 * The hook and both forms get this same object, so an error finds the input that it belongs to.
 */
const inputIds = {
  phone: 'recover-phone-input',
  smsCode: 'recover-sms-input',
  password: 'recover-password-input',
  confirm: 'recover-confirm-input',
};

/**
 * A function and not a constant, so that the texts are looked up during rendering and not once
 * when the module loads.
 */
const stepperSteps = () => [
  { label: lookup('auth.recover.step-verify') },
  { label: lookup('auth.recover.step-password') },
];

/** For the signed-out screens, and for the settings of somebody signed in. */
export function PasswordRecoveryPage({
  onBackToLogin,
  onGoRegister,
  intentDeps = BRIDGE_DEPS,
  onResult,
  onResetSent,
}: PasswordRecoveryPageProps) {
  const steps = usePhoneSteps({
    inputIds,
    // Both requests go through `intentDeps`, so replacing that one prop redirects the whole flow,
    // the reset included.
    sendSms: (phone) => sendRecoverSmsOnce(intentDeps, { phone }),
    verifySms: (phone, smsCode) => verifyRecoverSmsOnce(intentDeps, { phone, smsCode }),
    refusal: 'phone-not-registered',
  });
  const openSiteLink = useSiteLink();
  const [resetting, setResetting] = useState(false);
  const [result, setResult] = useState<RecoveryResult | null>(null);
  const { fields, phone, password, setPasswordNotice } = steps;

  // Reached for `success` and `unknown` alone. The other refusals can be answered on the password
  // step, so they do not end the flow.
  function finish(outcome: RecoveryResult) {
    onResult?.(outcome);
    setResult(outcome);
  }

  async function reset() {
    // Drops a second submit while the first is waiting for its answer.
    if (resetting) return;
    const errors = newPasswordErrors(steps, {
      password: 'auth.recover.error.password-required',
      confirm: 'auth.recover.error.confirm-required',
    });
    if (fields.show(errors, ['password', 'confirm'])) return;
    // Cleared only after the local check has passed, so an earlier notice stays while the fields
    // still have errors.
    setPasswordNotice(null);
    setResetting(true);
    // The phone number may have blanks around it and is trimmed. The password goes out exactly as
    // typed.
    const sent = resetPasswordOnce(intentDeps, { phone: phone.trim(), newPassword: password });
    // Must come before the `await`: the owner then holds the promise even if it removes the page
    // while the answer is pending. It is the same promise that is awaited below, so no second
    // request is sent.
    onResetSent?.(sent);
    const answer = await sent;
    setResetting(false);
    if (answer.ok) return finish('success');
    switch (answer.reason) {
      case 'unknown':
        return finish('unknown');
      // A notice of its own kind, because the password step offers to verify the phone again here
      // instead of just stating an error.
      case 'verification-expired':
        return setPasswordNotice({ kind: 'expired' });
      // Shown at the password field rather than as a notice, since that is where the user can put
      // it right.
      case 'weak-password':
        fields.show({ password: 'auth.register.error.password-invalid' }, ['password']);
        return;
      case 'network':
        return setPasswordNotice({ kind: 'error', key: 'auth.register.error.step1-network' });
      default:
        // Reasons not named above share one general message, and the user can submit again.
        return setPasswordNotice({ kind: 'error', key: 'auth.recover.error.reset-failed' });
    }
  }

  // These returns have to stay below the hooks, which React needs to run in the same order on each
  // render. Nothing sets `result` back to null, so a card stays until the owner takes the page
  // away.
  if (result === 'success') return <RecoverSuccessResult onBackToLogin={onBackToLogin} />;
  if (result === 'unknown') return <RecoverUnknownResult onBackToLogin={onBackToLogin} />;

  const stepper = (
    <Stepper steps={stepperSteps()} activeStep={steps.step} ariaLabel={lookup('auth.recover.steps')} />
  );
  // Step 0 asks for the phone number; any other value falls through to the password form below.
  if (steps.step === 0) {
    return (
      <div className="cvl-auth-page" data-step={0} data-testid="recover-page">
        <AuthHeader title={lookup('auth.recover.title')} />
        <Alert severity="info" role="status" data-testid="recover-boundary">
          {lookup('auth.recover.boundary')}
        </Alert>
        {stepper}
        <PhoneStep
          steps={steps}
          inputIds={inputIds}
          requestedKey="auth.recover.sms-requested"
          submitKey="auth.recover.action.continue"
          testIds={{
            form: 'recover-step-verify',
            notice: 'recover-notice',
            sendSms: 'recover-send-sms',
            actions: 'recover-actions',
            submit: 'recover-continue',
          }}
          onBackToLogin={onBackToLogin}
          refusedNotice={
            <Alert
              severity="info"
              role="status"
              data-testid="recover-notice"
              action={
                onGoRegister && (
                  <Button size="sm" variant="soft" onClick={onGoRegister}>
                    {lookup('auth.recover.action.go-register')}
                  </Button>
                )
              }
            >
              {lookup('auth.recover.phone-unregistered')}
            </Alert>
          }
        />
        <p className="cvl-auth-page__support" data-testid="recover-support">
          {lookup('auth.recover.support-prompt')}
          <button type="button" className="cvl-auth-link" onClick={() => openSiteLink('help')}>
            {lookup('auth.recover.support')}
          </button>
        </p>
      </div>
    );
  }
  // `resetting` belongs to this page and not to the shared steps, so it is handed to the form
  // separately as `busy`.
  return (
    <div className="cvl-auth-page" data-step={1} data-testid="recover-page">
      <AuthHeader title={lookup('auth.recover.password-title')} hint={lookup('auth.recover.password-hint')} />
      {stepper}
      <PasswordStep
        steps={steps}
        inputIds={inputIds}
        busy={resetting}
        texts={{
          expired: 'auth.recover.verification-expired',
          password: 'auth.recover.field.new-password',
          passwordPlaceholder: 'auth.recover.placeholder.new-password',
          confirm: 'auth.recover.field.confirm-password',
          confirmPlaceholder: 'auth.recover.placeholder.confirm-password',
          submit: 'auth.recover.action.reset',
          submitting: 'auth.recover.resetting',
        }}
        testIds={{
          form: 'recover-step-password',
          notice: 'recover-notice',
          actions: 'recover-actions',
          submit: 'recover-reset',
        }}
        onSubmit={reset}
      />
    </div>
  );
}

/**
 * Passing the steps makes the card show both of them as completed.
 */
function RecoverSuccessResult({ onBackToLogin }: { onBackToLogin: () => void }) {
  return (
    <AuthResultCard
      tone="success"
      icon={<CheckCircleIcon />}
      title={lookup('auth.recover.success-title')}
      hint={lookup('auth.recover.success-hint')}
      steps={stepperSteps()}
      stepsLabel={lookup('auth.recover.steps')}
      actionLabel={lookup('auth.link.back-to-login')}
      onAction={onBackToLogin}
      testId="recover-success"
      actionTestId="recover-back-to-login"
    />
  );
}

/**
 * No steps are passed here: with the outcome unclear, showing the password step as done would
 * claim too much.
 */
function RecoverUnknownResult({ onBackToLogin }: { onBackToLogin: () => void }) {
  return (
    <AuthResultCard
      tone="warning"
      icon={<WarningIcon />}
      title={
        <TwoLineTitle
          first={lookup('auth.recover.unknown-line1')}
          second={lookup('auth.recover.unknown-line2')}
        />
      }
      actionLabel={lookup('auth.register.action.go-login')}
      onAction={onBackToLogin}
      testId="recover-unknown"
      actionTestId="recover-go-login"
    />
  );
}

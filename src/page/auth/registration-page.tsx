/*
 * Registers an account in two steps, a proven phone number and then a password with the agreement
 * ticked, and ends on a result card. usePhoneSteps holds what both steps share, while this page
 * adds the agreement, the running request and its result. From the password step create checks the
 * fields, sets the hold, sends the request and turns the answer into a card, a notice, a field
 * error or a return to the first step. The hold stays on through a success until the user leaves
 * the card; a failed answer lifts it at once.
 */
import { lookup } from '@corvel/i18n';
import type { StateAtom } from '@corvel/page-runtime';
import { type MouseEvent, type ReactNode, useState } from 'react';
import type { SiteLinkKey } from '#shared/site-links';
import { Alert, Button, WarningIcon } from '../kit';
import {
  AuthHeader,
  AuthResultCard,
  BRIDGE_DEPS,
  Checkbox,
  type PageDeps,
  RegisterSuccessIcon,
  registerOnce,
  Stepper,
  sendRegisterSmsOnce,
  TwoLineTitle,
  useSiteLink,
  verifyRegisterSmsOnce,
} from './kit';
import { PasswordStep } from './password-step';
import { PhoneStep } from './phone-step';
import { newPasswordErrors, usePhoneSteps } from './use-phone-steps';

/**
 * Handed in by a caller whose shell reacts to sign-in; without it the page works the same but
 * holds nothing.
 */
export interface AuthHoldDeps {
  /** While true the shell keeps the signed-out screens, whatever the account's state. */
  holdAtom: StateAtom<boolean>;
}

/**
 * Does nothing without deps, and writes only on a difference, so lifting a hold that is already
 * off leaves the atom untouched.
 */
function applyAuthHold(deps: AuthHoldDeps | undefined, hold: boolean): void {
  if (deps && deps.holdAtom.get() !== hold) deps.holdAtom.set(hold);
}

export interface RegistrationPageProps {
  onBackToLogin: () => void;
  /**
   * When left out, the notice for a number that is already registered offers only the way to the
   * login.
   */
  onGoRecover?: () => void;
  intentDeps?: PageDeps;
  holdDeps?: AuthHoldDeps;
}

/**
 * One set for the hook and both steps: the hook finds fields by these ids, so the inputs must
 * carry the same ones.
 */
const inputIds = {
  phone: 'register-phone-input',
  smsCode: 'register-sms-input',
  password: 'register-password-input',
  confirm: 'register-confirm-input',
};

/**
 * A function, so the labels are looked up at each render; a constant would keep the texts found
 * when the module loaded.
 */
const stepperSteps = () => [
  { label: lookup('auth.register.step-verify') },
  { label: lookup('auth.register.step-credential') },
];

export function RegistrationPage({
  onBackToLogin,
  onGoRecover,
  intentDeps = BRIDGE_DEPS,
  holdDeps,
}: RegistrationPageProps) {
  // Called here and not inside a step, since each step is removed when the other is shown and
  // would take the typed values with it. With this refusal, a phone-taken answer to the code check
  // shows the refused notice and not a general error.
  const steps = usePhoneSteps({
    inputIds,
    sendSms: (phone) => sendRegisterSmsOnce(intentDeps, { phone }),
    verifySms: (phone, smsCode) => verifyRegisterSmsOnce(intentDeps, { phone, smsCode }),
    refusal: 'phone-taken',
  });
  // Kept on the page for the same reason: a tick survives going back to the first step and
  // returning.
  const [agreed, setAgreed] = useState(false);
  const [creating, setCreating] = useState(false);
  // Null while the form is in use. Either value replaces both steps, and nothing here sets it back
  // to null.
  const [result, setResult] = useState<'success' | 'unknown' | null>(null);
  const { fields, phone, password, setPasswordNotice } = steps;

  // Checks before it touches the hold, so a form with errors changes nothing outside the page. The
  // hold must be on before the request starts, because the sign-in can take effect before the
  // answer arrives here.
  async function create() {
    // A second submit while the request runs is dropped.
    if (creating) return;
    // Gathers the errors of all three fields, so they show together: with both passwords empty and
    // the box unticked, they are password-required, confirm-required and agree-required. A field
    // that passes is undefined.
    const errors = {
      ...newPasswordErrors(steps, {
        password: 'auth.register.error.password-required',
        confirm: 'auth.register.error.confirm-required',
      }),
      agree: agreed ? undefined : ('auth.register.error.agree-required' as const),
    };
    if (fields.show(errors, ['password', 'confirm', 'agree'])) return;
    // A notice from an earlier try would otherwise stand beside the new request.
    setPasswordNotice(null);
    // The account is signed in as soon as it exists; without the hold this page would go before it could say so.
    applyAuthHold(holdDeps, true);
    setCreating(true);
    // Trimmed just as in verify, so the account is asked for under the same number that the code
    // proved. The password goes as typed, blanks included.
    const answer = await registerOnce(intentDeps, { phone: phone.trim(), password });
    setCreating(false);
    // Returns with the hold still on; the success card lifts it when the user moves on.
    if (answer.ok) {
      setResult('success');
      return;
    }
    // Lifted before the cases part, so no failure can leave it on. Otherwise the shell would keep
    // the signed-out screens even after a later login.
    applyAuthHold(holdDeps, false);
    switch (answer.reason) {
      case 'unknown':
        return setResult('unknown');
      // Stays on the password step with its own kind of notice, apart from the general errors.
      case 'verification-expired':
        return setPasswordNotice({ kind: 'expired' });
      // The number passed the code check but is refused now. The hook forgets the proof and the
      // code and returns to the first step with the refused notice; the typed passwords stay.
      case 'phone-taken':
        return steps.refuse();
      // A password can pass the check made here and still be turned down by the answer, so the
      // error goes to the field and not into the notice.
      case 'weak-password':
        fields.show({ password: 'auth.register.error.password-invalid' }, ['password']);
        return;
      case 'network':
        return setPasswordNotice({ kind: 'error', key: 'auth.register.error.step1-network' });
      default:
        return setPasswordNotice({ kind: 'error', key: 'auth.register.error.create-failed' });
    }
  }

  // The results are tested before the step, which is still 1 after a create and would draw the
  // password form again.
  if (result === 'success') {
    return (
      <RegisterSuccessResult
        onEnter={() => {
          // The hold goes first, so the shell is free to react by the time the page asks for the
          // login.
          applyAuthHold(holdDeps, false);
          // Seen only if the session has ended meanwhile; else the shell shows the product now.
          onBackToLogin();
        }}
      />
    );
  }
  // Offers no second try, since the account may exist by now; a login will tell.
  if (result === 'unknown') return <RegisterUnknownResult onGoLogin={onBackToLogin} />;

  const stepper = (
    <Stepper steps={stepperSteps()} activeStep={steps.step} ariaLabel={lookup('auth.register.steps')} />
  );
  if (steps.step === 0) {
    return (
      <div className="cvl-auth-page" data-step={0} data-testid="register-page">
        <AuthHeader title={lookup('auth.register.title')} hint={lookup('auth.register.hint')} />
        {stepper}
        <PhoneStep
          steps={steps}
          inputIds={inputIds}
          requestedKey="auth.register.sms-requested"
          submitKey="auth.register.action.verify-continue"
          testIds={{
            form: 'register-step-verify',
            notice: 'register-notice',
            sendSms: 'register-send-sms',
            actions: 'register-actions',
            submit: 'register-continue',
          }}
          onBackToLogin={onBackToLogin}
          refusedNotice={
            <Alert severity="info" role="status" data-testid="register-notice">
              {lookup('auth.register.phone-registered')}
              <div className="cvl-auth-form__notice-actions">
                <Button size="sm" variant="soft" onClick={onBackToLogin}>
                  {lookup('auth.register.action.go-login')}
                </Button>
                {onGoRecover && (
                  <Button size="sm" onClick={onGoRecover}>
                    {lookup('auth.login.go-forgot')}
                  </Button>
                )}
              </div>
            </Alert>
          }
        />
      </div>
    );
  }
  return (
    <div className="cvl-auth-page" data-step={1} data-testid="register-page">
      <AuthHeader
        title={lookup('auth.register.credential-title')}
        hint={lookup('auth.register.credential-hint')}
      />
      {stepper}
      <PasswordStep
        steps={steps}
        inputIds={inputIds}
        busy={creating}
        texts={{
          expired: 'auth.register.verification-expired',
          password: 'auth.field.password',
          passwordPlaceholder: 'auth.register.placeholder.password',
          confirm: 'auth.register.field.confirm-password',
          confirmPlaceholder: 'auth.register.placeholder.confirm-password',
          submit: 'auth.register.action.create',
          submitting: 'auth.register.creating',
        }}
        testIds={{
          form: 'register-step-credential',
          notice: 'register-notice',
          actions: 'register-actions',
          submit: 'register-create',
        }}
        onSubmit={create}
      >
        <div>
          <Checkbox
            size="sm"
            rootClassName="cvl-auth-form__check"
            checked={agreed}
            disabled={creating}
            onChange={(event) => {
              // Either way of toggling clears the error; an unticked box is found again at the
              // next create.
              setAgreed(event.target.checked);
              fields.clear('agree');
            }}
            aria-invalid={fields.errors.agree !== undefined || undefined}
            aria-describedby={fields.errors.agree && 'register-agree-error'}
            data-testid="register-agree"
            label={
              <>
                {lookup('auth.register.agree-prefix')}
                <AgreementLink link="terms" testId="register-terms">
                  {lookup('auth.register.terms')}
                </AgreementLink>
                {lookup('auth.register.agree-and')}
                <AgreementLink link="privacy" testId="register-privacy">
                  {lookup('auth.register.privacy')}
                </AgreementLink>
              </>
            }
          />
          {fields.errors.agree && (
            <p className="cvl-auth-form__error" id="register-agree-error">
              {lookup(fields.errors.agree)}
            </p>
          )}
        </div>
      </PasswordStep>
    </div>
  );
}

/** Stands inside the box's label, but reading is not agreeing. */
function AgreementLink({
  link,
  testId,
  children,
}: {
  link: SiteLinkKey;
  testId: string;
  children: ReactNode;
}) {
  // The hook is called at render, and only the function it returns runs on a click.
  const openSiteLink = useSiteLink();
  function open(event: MouseEvent) {
    // Keeps the click from reaching the box whose label holds this link, so opening a text leaves
    // the agreement as it was.
    event.preventDefault();
    openSiteLink(link);
  }
  // The type matters, as a button without one submits the form it stands in.
  return (
    <button type="button" className="cvl-auth-link" onClick={open} data-testid={testId}>
      {children}
    </button>
  );
}

/**
 * Shown while the hold is on, so it stays up although the account is signed in already. Its one
 * action is onEnter, which lifts the hold.
 */
function RegisterSuccessResult({ onEnter }: { onEnter: () => void }) {
  return (
    <AuthResultCard
      tone="success"
      icon={<RegisterSuccessIcon />}
      title={lookup('auth.register.success-title')}
      hint={lookup('auth.register.success-hint')}
      steps={stepperSteps()}
      stepsLabel={lookup('auth.register.steps')}
      actionLabel={lookup('auth.register.action.enter-overview')}
      onAction={onEnter}
      testId="register-success"
      actionTestId="register-enter-overview"
    />
  );
}

/**
 * Claims neither success nor failure, because the answer did not settle whether the account was
 * made.
 */
function RegisterUnknownResult({ onGoLogin }: { onGoLogin: () => void }) {
  return (
    <AuthResultCard
      tone="warning"
      icon={<WarningIcon />}
      title={
        <TwoLineTitle
          first={lookup('auth.register.unknown-line1')}
          second={lookup('auth.register.unknown-line2')}
        />
      }
      actionLabel={lookup('auth.register.action.go-login')}
      onAction={onGoLogin}
      testId="register-unknown"
      actionTestId="register-go-login"
    />
  );
}

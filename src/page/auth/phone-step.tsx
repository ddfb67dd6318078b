/*
 * Draws the form that takes a phone number and the code sent to it, and keeps no state of its own.
 * Values, field errors, notices and busy flags come in through steps; typing, sending and
 * verifying go back out through it, so the password step that follows works on the same state. The
 * caller gives the wording, the test ids and the notice for a refused number.
 */
import { lookup, type TextKey } from '@corvel/i18n';
import type { FormEvent, ReactNode } from 'react';
import { Alert, Button, OutlineInput } from '../kit';
import { reveal } from '../lib/reveal';
import type { AccountInputIds, PhoneSteps } from './use-phone-steps';

export interface PhoneStepProps {
  /**
   * Held by the caller, so what was typed outlives this form when the page swaps it for the
   * password step.
   */
  steps: PhoneSteps;
  /**
   * Must be the ids that usePhoneSteps was given: after a code is sent it looks up the code field
   * by id to focus it.
   */
  inputIds: AccountInputIds;
  /** Said after a code was sent; holds `seconds`. */
  requestedKey: TextKey;
  /**
   * Label of the submit button at rest; a fixed text replaces it while the code is checked.
   */
  submitKey: TextKey;
  testIds: { form: string; notice: string; sendSms: string; actions: string; submit: string };
  onBackToLogin: () => void;
  /** Says that this number cannot go on here, and where it can. */
  refusedNotice: ReactNode;
}

/** Proves a phone number with a code sent to it. */
export function PhoneStep({
  steps,
  inputIds,
  requestedKey,
  submitKey,
  testIds,
  onBackToLogin,
  refusedNotice,
}: PhoneStepProps) {
  const { fields, phoneNotice, countdown, requestedSeconds, sending, verifying } = steps;
  // An error takes the place of the sent message. That message names the whole wait, while the
  // button counts down: with a wait of 60 the helper stays at 60 as the button falls to 59, 58 and
  // so on. Without a wait the value is false and nothing is drawn.
  const codeHelper = fields.errors.smsCode
    ? lookup(fields.errors.smsCode)
    : requestedSeconds !== null && lookup(requestedKey, { seconds: requestedSeconds });

  // Without preventDefault the browser would submit the form itself and load the page anew. The
  // form is noValidate, so the checks of both fields are left to verify.
  function submit(event: FormEvent) {
    event.preventDefault();
    steps.verify();
  }

  return (
    <form className="cvl-auth-form" noValidate onSubmit={submit} data-testid={testIds.form}>
      {phoneNotice?.kind === 'error' && (
        <Alert ref={reveal} severity="error" data-testid={testIds.notice}>
          {lookup(phoneNotice.key)}
        </Alert>
      )}
      {phoneNotice?.kind === 'refused' && refusedNotice}
      {phoneNotice?.kind === 'phone-changed' && (
        <Alert severity="info" role="status" data-testid={testIds.notice}>
          {lookup('auth.register.phone-changed')}
        </Alert>
      )}
      <OutlineInput
        id={inputIds.phone}
        label={lookup('auth.field.phone')}
        placeholder={lookup('auth.placeholder.phone')}
        type="tel"
        autoComplete="tel"
        autoFocus
        value={steps.phone}
        readOnly={verifying}
        error={fields.errors.phone !== undefined}
        helperText={fields.errors.phone && lookup(fields.errors.phone)}
        onChange={(event) => steps.editPhone(event.target.value)}
      />
      <OutlineInput
        id={inputIds.smsCode}
        label={lookup('auth.register.field.sms-code')}
        placeholder={lookup('auth.register.placeholder.sms-code')}
        inputMode="numeric"
        autoComplete="one-time-code"
        value={steps.code}
        readOnly={verifying}
        error={fields.errors.smsCode !== undefined}
        helperText={codeHelper}
        onChange={(event) => steps.editCode(event.target.value)}
        rightIcon={
          <Button
            size="sm"
            className="cvl-auth-form__send"
            loading={sending}
            disabled={countdown > 0 || verifying}
            onClick={steps.sendCode}
            data-testid={testIds.sendSms}
          >
            {countdown > 0
              ? lookup('auth.register.action.resend-in', { seconds: countdown })
              : lookup('auth.register.action.send-sms')}
          </Button>
        }
      />
      <div className="cvl-auth-form__actions" data-testid={testIds.actions}>
        <Button disabled={verifying} onClick={onBackToLogin}>
          {lookup('auth.link.back-to-login')}
        </Button>
        <Button type="submit" variant="filled" loading={verifying} data-testid={testIds.submit}>
          {lookup(verifying ? 'auth.register.verifying' : submitKey)}
        </Button>
      </div>
    </form>
  );
}

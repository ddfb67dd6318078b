/*
 * Draws the form for choosing a password and typing it again. The values, field errors and notice
 * come from the shared `steps` object, and edits go straight back to it, so this component holds
 * no state. Checking and sending are left to the owner's `onSubmit`, which reports back through
 * `busy` and the notice in `steps`.
 */
import { lookup, type TextKey } from '@corvel/i18n';
import type { FormEvent, ReactNode } from 'react';
import { Alert, Button } from '../kit';
import { reveal } from '../lib/reveal';
import { PasswordField } from './kit';
import type { AccountInputIds, PhoneSteps } from './use-phone-steps';

export interface PasswordStepProps {
  steps: PhoneSteps;
  inputIds: AccountInputIds;
  /**
   * While true, the fields are read-only but keep their text, going back is disabled and the
   * submit button shows its loading state.
   */
  busy: boolean;
  /**
   * These are keys and not finished texts; they are looked up on each render. `submitting` takes
   * the place of `submit` while `busy` is true.
   */
  texts: {
    expired: TextKey;
    password: TextKey;
    passwordPlaceholder: TextKey;
    confirm: TextKey;
    confirmPlaceholder: TextKey;
    submit: TextKey;
    submitting: TextKey;
  };
  testIds: { form: string; notice: string; actions: string; submit: string };
  onSubmit: () => void;
  /** What else has to be answered, between the fields and the buttons. */
  children?: ReactNode;
}

/** Sets a password for the proven phone number. */
export function PasswordStep({
  steps,
  inputIds,
  busy,
  texts,
  testIds,
  onSubmit,
  children,
}: PasswordStepProps) {
  // A notice has a single `kind`, so at most one of the two alerts below is drawn, and they can
  // share a test id.
  const { fields, passwordNotice } = steps;
  // Spread first into both password fields, so a prop written after it there would win.
  const common = {
    showLabel: lookup('auth.action.show-password'),
    hideLabel: lookup('auth.action.hide-password'),
    shortcutHint: lookup('auth.password.shortcut-hint'),
    autoComplete: 'new-password',
    readOnly: busy,
  };

  function submit(event: FormEvent) {
    // Stops the browser from sending the form itself, which would load the page anew.
    event.preventDefault();
    onSubmit();
  }

  // The first field shows the password rule as its helper text whenever it has no error. The
  // confirmation field has helper text only for an error.
  return (
    <form className="cvl-auth-form" noValidate onSubmit={submit} data-testid={testIds.form}>
      {passwordNotice?.kind === 'error' && (
        <Alert ref={reveal} severity="error" data-testid={testIds.notice}>
          {lookup(passwordNotice.key)}
        </Alert>
      )}
      {passwordNotice?.kind === 'expired' && (
        <Alert
          ref={reveal}
          severity="error"
          data-testid={testIds.notice}
          action={
            <Button size="sm" color="error" onClick={steps.reverify}>
              {lookup('auth.register.action.reverify')}
            </Button>
          }
        >
          {lookup(texts.expired)}
        </Alert>
      )}
      <PasswordField
        {...common}
        id={inputIds.password}
        label={lookup(texts.password)}
        placeholder={lookup(texts.passwordPlaceholder)}
        autoFocus
        value={steps.password}
        error={fields.errors.password !== undefined}
        helperText={lookup(fields.errors.password ?? 'auth.register.password-rule')}
        onChange={(event) => steps.editPassword(event.target.value)}
      />
      <PasswordField
        {...common}
        id={inputIds.confirm}
        label={lookup(texts.confirm)}
        placeholder={lookup(texts.confirmPlaceholder)}
        value={steps.confirm}
        error={fields.errors.confirm !== undefined}
        helperText={fields.errors.confirm && lookup(fields.errors.confirm)}
        onChange={(event) => steps.editConfirm(event.target.value)}
      />
      {children}
      <div className="cvl-auth-form__actions" data-testid={testIds.actions}>
        <Button disabled={busy} onClick={steps.back}>
          {lookup('auth.register.action.back-step')}
        </Button>
        <Button type="submit" variant="filled" loading={busy} data-testid={testIds.submit}>
          {lookup(busy ? texts.submitting : texts.submit)}
        </Button>
      </div>
    </form>
  );
}

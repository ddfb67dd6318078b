/*
 * Signs a user in with phone number, password and the choice to be remembered. A submit first
 * checks the fields locally, then sends the request and stays busy until a refusal has been held
 * back to the minimum time. Wrong credentials are shown at the fields, other refusals in an alert
 * above them. Success changes nothing here and leaves the form locked. Separately, the account
 * state is asked once per bridge to explain an ended sign-in.
 */
import { lookup, type TextKey } from '@corvel/i18n';
import { type FormEvent, useEffect, useState } from 'react';
import type { AccountFailureReason } from '#shared/account';
import { Alert, Button, OutlineInput } from '../kit';
import { reveal } from '../lib/reveal';
import { useFieldErrors } from '../lib/use-field-errors';
import { BRIDGE_DEPS, Checkbox, loginOnce, type PageDeps, PasswordField, phoneError } from './kit';

/** From the press to a refusal: a quick one looks like a slow one. */
export const MIN_LOGIN_VERIFYING_MS = 800;

/**
 * `bad-credentials` has no entry because `submit` handles it before looking here. Several reasons
 * share the general failure text.
 */
const LOGIN_ERROR_KEYS: Partial<Record<AccountFailureReason, TextKey>> = {
  network: 'auth.login.error.network',
  unknown: 'auth.login.error.unknown',
  'rate-limited': 'auth.login.error.rate-limited',
  'account-suspended': 'auth.login.error.account-suspended',
  'session-cap': 'auth.login.error.session-cap',
  'invalid-input': 'auth.login.error.failed',
  unavailable: 'auth.login.error.failed',
  failed: 'auth.login.error.failed',
};

export interface LoginFormProps {
  intentDeps?: PageDeps;
  /**
   * Counted from the press, not from the answer, so a slow request adds no further wait.
   */
  minVerifyingMs?: number;
  onGoRegister: () => void;
  onGoRecover: () => void;
  /**
   * Without this handler its button is not drawn at all.
   */
  onGoDataRecovery?: () => void;
}

/**
 * These ids tie the inputs to the error handling, and `submit` uses them to find the password
 * field for focus.
 */
const inputIds = { account: 'login-account-input', password: 'login-password-input' };

export function LoginForm({
  intentDeps = BRIDGE_DEPS,
  minVerifyingMs = MIN_LOGIN_VERIFYING_MS,
  onGoRegister,
  onGoRecover,
  onGoDataRecovery,
}: LoginFormProps) {
  const [phone, setPhone] = useState('');
  const [password, setPassword] = useState('');
  const [remember, setRemember] = useState(false);
  const [failure, setFailure] = useState<TextKey | null>(null);
  // Kept apart from `failure` because it marks both fields and vanishes on the next edit, while
  // `failure` stays until the next valid submit.
  const [badCredentials, setBadCredentials] = useState(false);
  const [busy, setBusy] = useState(false);
  const fields = useFieldErrors(inputIds);
  const expired = useRememberExpired(intentDeps);

  async function submit(event: FormEvent) {
    event.preventDefault();
    // Submitting with Enter arrives here as well, so the lock cannot rest on the button alone.
    if (busy) return;
    // The password is only checked for being empty. Blanks count as typed characters, and the rule
    // for new passwords is not applied.
    const errors = {
      account: phoneError(phone),
      password: password === '' ? ('auth.login.error.password-required' as const) : undefined,
    };
    // The list gives the order of the fields: with both missing, the focus goes to the account.
    if (fields.show(errors, ['account', 'password'])) return;
    setFailure(null);
    setBadCredentials(false);
    setBusy(true);
    // `performance.now()` never runs backwards, so a change of the system clock cannot stretch or
    // cut the wait.
    const pressedAt = performance.now();
    const answer = await loginOnce(intentDeps, { phone: phone.trim(), password, remember });
    // The shell takes this screen away once the account is signed in; until then nothing can be pressed.
    if (answer.ok) return;
    // An answer after 100 ms leaves 700 ms to wait. One after 1200 ms gives -400, and the refusal
    // shows at once.
    const left = minVerifyingMs - (performance.now() - pressedAt);
    if (left > 0) await new Promise((resolve) => setTimeout(resolve, left));
    setBusy(false);
    if (answer.reason === 'bad-credentials') {
      setBadCredentials(true);
      document.getElementById(inputIds.password)?.focus();
    } else {
      setFailure(LOGIN_ERROR_KEYS[answer.reason] ?? null);
    }
  }

  // A missing password takes precedence over the refused pair. The final null matters, since the
  // field below counts as wrong whenever this is not null.
  const passwordError =
    fields.errors.password ?? (badCredentials ? 'auth.login.error.bad-credentials' : null);
  return (
    <form className="cvl-auth-form" noValidate onSubmit={submit} data-testid="login-form">
      {expired && !failure && (
        <Alert severity="info" role="status" data-testid="login-expired">
          {lookup('auth.login.remember-expired')}
        </Alert>
      )}
      {failure && (
        <Alert ref={reveal} severity="error" data-testid="login-error">
          {lookup(failure)}
        </Alert>
      )}
      <OutlineInput
        id={inputIds.account}
        containerTestId="login-account"
        label={lookup('auth.field.phone')}
        placeholder={lookup('auth.placeholder.phone')}
        type="tel"
        autoComplete="username"
        autoFocus
        value={phone}
        readOnly={busy}
        error={fields.errors.account !== undefined || badCredentials}
        helperText={fields.errors.account && lookup(fields.errors.account)}
        onChange={(event) => {
          setPhone(event.target.value);
          fields.clear('account');
          // Clears the refusal for both fields, whereas `fields.clear` above touches just this
          // one.
          setBadCredentials(false);
        }}
      />
      <PasswordField
        id={inputIds.password}
        containerTestId="login-password"
        label={lookup('auth.field.password')}
        placeholder={lookup('auth.placeholder.login-password')}
        showLabel={lookup('auth.action.show-password')}
        hideLabel={lookup('auth.action.hide-password')}
        shortcutHint={lookup('auth.password.shortcut-hint')}
        autoComplete="current-password"
        value={password}
        readOnly={busy}
        error={passwordError !== null}
        helperText={passwordError && lookup(passwordError)}
        onChange={(event) => {
          setPassword(event.target.value);
          fields.clear('password');
          setBadCredentials(false);
        }}
      />
      <Checkbox
        size="sm"
        rootClassName="cvl-auth-form__check"
        label={lookup('auth.login.remember')}
        checked={remember}
        disabled={busy}
        onChange={(event) => setRemember(event.target.checked)}
        data-testid="login-remember"
      />
      <Button type="submit" variant="filled" size="lg" fullWidth loading={busy} data-testid="login-submit">
        {lookup(busy ? 'auth.login.verifying' : 'auth.action.login-submit')}
      </Button>
      <div className="cvl-auth-form__links">
        <Button size="sm" disabled={busy} onClick={onGoRegister} data-testid="login-go-register">
          {lookup('auth.action.go-register')}
        </Button>
        <Button size="sm" disabled={busy} onClick={onGoRecover} data-testid="login-go-recover">
          {lookup('auth.login.go-forgot')}
        </Button>
        {onGoDataRecovery && (
          <Button size="sm" disabled={busy} onClick={onGoDataRecovery} data-testid="login-go-data-recovery">
            {lookup('datarecovery.entry')}
          </Button>
        )}
      </div>
    </form>
  );
}

/** Whether the user is here because the week of staying signed in has ended. */
function useRememberExpired({ bridge }: PageDeps): boolean {
  const [expired, setExpired] = useState(false);
  useEffect(() => {
    // Set to false on unmount or when the bridge changes, so that a late answer from the old
    // bridge no longer sets state.
    let shown = true;
    // A failed question counts as no notice. The empty handler keeps it from becoming an unhandled
    // rejection.
    bridge.account.state().then(
      ({ notice }) => {
        if (shown && notice === 'remember-expired') setExpired(true);
      },
      () => undefined,
    );
    return () => {
      shown = false;
    };
  }, [bridge]);
  return expired;
}

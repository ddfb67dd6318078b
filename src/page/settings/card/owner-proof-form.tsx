/*
 * Asks for an SMS code and the account's password, and hands both to the caller as one proof. The
 * form itself holds just the typed values and their field errors, while the sending of the code,
 * its cooldown, the busy state and any refusal come in through the props. The texts and test ids
 * are the caller's as well, so the form isn't tied to one flow.
 */
import { lookup, type TextKey } from '@corvel/i18n';
import type { OwnerProof } from '#shared/settings';
import { PasswordField } from '../../auth/kit';
import { Button, OutlineInput } from '../../kit';
import { Actions, Failure, SettingsForm } from '../parts/layout';
import type { SmsCodeControl } from '../parts/use-attempt';
import { useFields } from '../parts/use-fields';
import './card.css';
import { keepDigits } from './card-pin-input';

const SMS_CODE_LENGTH = 6;

export interface OwnerProofFormProps {
  bodyKey: TextKey;
  submitKey: TextKey;
  testIds: Record<'sms' | 'getCode' | 'password' | 'cancel' | 'submit', string>;
  busy: boolean;
  error: TextKey | undefined;
  /**
   * Owned by the caller. A cooldown of 30 disables the code button and is shown on it as the
   * seconds left; at 0 the button is back, unless a proof is being sent.
   */
  sms: SmsCodeControl;
  onSubmit: (proof: OwnerProof) => void;
  onCancel: () => void;
}

/** An SMS code and the account's password: what stands in for the PIN, or for the card. */
export function OwnerProofForm(props: OwnerProofFormProps) {
  const { bodyKey, submitKey, testIds, busy, error, sms, onSubmit, onCancel } = props;
  // The names must be those of OwnerProof, since submit() passes the values on as they are.
  const { values, field, accepts } = useFields(['smsCode', 'password']);
  const code = field('smsCode');
  const password = field('password');

  // Just the empty fields are held back: '123' as the code goes through, and whether it is right
  // is left to whoever takes the proof. Both fields are judged in one go, so two empty ones give
  // two errors.
  function submit() {
    const filled = accepts({
      smsCode: values.smsCode ? undefined : 'settings.rpin.error.sms-required',
      password: values.password ? undefined : 'settings.rpin.error.password-required',
    });
    if (filled) onSubmit(values);
  }

  function getCode() {
    // The button can't keep the focus while it counts, and the code comes next.
    document.getElementById(code.id)?.focus();
    sms.onGetCode();
  }

  // While an input method is composing, the code field takes the text unchanged, because rewriting
  // a controlled input at that moment would disturb the composition. The digits are picked out
  // when it ends.
  return (
    <SettingsForm onSubmit={submit}>
      <p>{lookup(bodyKey)}</p>
      <div className="cvl-owner-proof__code">
        <OutlineInput
          id={code.id}
          label={lookup('settings.rpin.sms')}
          inputMode="numeric"
          autoComplete="one-time-code"
          value={code.value}
          error={code.error !== undefined}
          helperText={code.error && lookup(code.error)}
          onChange={({ target: { value }, nativeEvent }) =>
            code.onChange(
              (nativeEvent as InputEvent).isComposing ? value : keepDigits(value, SMS_CODE_LENGTH),
            )
          }
          onCompositionEnd={({ currentTarget }) =>
            code.onChange(keepDigits(currentTarget.value, SMS_CODE_LENGTH))
          }
          data-testid={testIds.sms}
        />
        <Button
          variant="soft"
          loading={sms.sending}
          disabled={sms.cooldown > 0 || busy}
          onClick={getCode}
          data-testid={testIds.getCode}
        >
          {sms.cooldown > 0
            ? lookup('settings.rpin.cooldown', { sec: sms.cooldown })
            : lookup('settings.rpin.get-code')}
        </Button>
      </div>
      <PasswordField
        id={password.id}
        label={lookup('settings.rpin.password')}
        showLabel={lookup('auth.action.show-password')}
        hideLabel={lookup('auth.action.hide-password')}
        shortcutHint={lookup('auth.password.shortcut-hint')}
        autoComplete="current-password"
        value={password.value}
        error={password.error !== undefined}
        helperText={password.error && lookup(password.error)}
        onChange={(event) => password.onChange(event.target.value)}
        data-testid={testIds.password}
      />
      <Failure error={error} />
      <Actions>
        <Button disabled={busy} onClick={onCancel} data-testid={testIds.cancel}>
          {lookup('common.cancel')}
        </Button>
        <Button type="submit" variant="filled" loading={busy} data-testid={testIds.submit}>
          {lookup(submitKey)}
        </Button>
      </Actions>
    </SettingsForm>
  );
}

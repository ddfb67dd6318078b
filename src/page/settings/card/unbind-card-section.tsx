/*
 * Draws the steps of wiping the card, with the phase and every outcome given by the parent. The
 * section keeps no progress of its own: its buttons call back, and the next step appears when the
 * parent passes another phase. The one state held here is the PIN typed twice in ConfirmForm,
 * which is handed up once both entries agree.
 */
import { lookup, type TextKey } from '@corvel/i18n';
import { Alert, Button } from '../../kit';
import { Actions, Failure, HardwareSection, Note, SettingRow, SettingsForm } from '../parts/layout';
import { useFields } from '../parts/use-fields';
import { CardPinInput } from './card-pin-input';
import { pinError } from './pin-rules';

/**
 * The two guards stand between 'entry' and 'confirm': one for data known to be there, one for when
 * that can't be told.
 */
export type UnbindCardPhase =
  | 'unavailable'
  | 'entry'
  | 'guard-has-data'
  | 'guard-unknown'
  | 'confirm'
  | 'done';

/**
 * The callbacks are optional because 'unavailable' offers no button; a parent that shows another
 * phase has to pass the ones its buttons need.
 */
export interface UnbindCardSectionProps {
  phase: UnbindCardPhase;
  busy?: boolean;
  error?: TextKey;
  onStart?: () => void;
  onRecoverFirst?: () => void;
  onProceed?: () => void;
  onConfirm?: (pin: string) => void;
  onCancel?: () => void;
}

/**
 * Wiping the card. No request does that yet, so the settings show "unavailable" alone. In every step the safe choice
 * is the emphasised one, and has the focus.
 */
export function UnbindCardSection(props: UnbindCardSectionProps) {
  const { phase, onStart } = props;
  // Used in 'entry' alone. In the other phases the row gets false for its action, and the
  // description stays on view.
  const start = (
    <Button size="sm" variant="outline" color="error" onClick={onStart} data-testid="unbind-card-start">
      {lookup('settings.uncard.action')}
    </Button>
  );
  return (
    <HardwareSection danger titleKey="settings.uncard.title" phase={phase} data-testid="unbind-card">
      <SettingRow action={phase === 'entry' && start}>
        <Note>{lookup('settings.uncard.desc')}</Note>
        {phase === 'unavailable' && (
          <p data-testid="unbind-card-unavailable">{lookup('settings.uncard.unavailable')}</p>
        )}
      </SettingRow>
      {(phase === 'guard-has-data' || phase === 'guard-unknown') && <Guard {...props} />}
      {phase === 'confirm' && <ConfirmForm {...props} />}
      {phase === 'done' && (
        <Alert severity="success" data-testid="unbind-card-done">
          {lookup('settings.uncard.done')}
        </Alert>
      )}
    </HardwareSection>
  );
}

/**
 * Not knowing is treated as strictly as having data: both phases give the same error and the same
 * two choices, and differ just in the text.
 */
function Guard({ phase, onRecoverFirst, onProceed }: UnbindCardSectionProps) {
  return (
    <>
      <Alert severity="error" title={lookup('settings.uncard.guard.title')} data-testid="unbind-card-guard">
        {lookup(
          phase === 'guard-has-data' ? 'settings.uncard.guard.has-data' : 'settings.uncard.guard.unknown',
        )}
      </Alert>
      <Actions>
        <Button variant="filled" autoFocus onClick={onRecoverFirst} data-testid="unbind-card-recover-first">
          {lookup('settings.uncard.guard.recover-first')}
        </Button>
        <Button color="error" onClick={onProceed} data-testid="unbind-card-proceed">
          {lookup('settings.uncard.guard.proceed')}
        </Button>
      </Actions>
    </>
  );
}

/**
 * Cancelling is disabled while busy, so a request under way can't be left from here.
 */
function ConfirmForm({ busy, error, onConfirm, onCancel }: UnbindCardSectionProps) {
  const { values, field, accepts } = useFields(['pin', 'again']);

  // A mismatch is reported only for a PIN that is itself well formed. An empty first field gives
  // 'required' there and nothing below, while a good PIN with an empty repetition gives the
  // mismatch. The factory PIN isn't refused, as pinError checks no more than presence and format.
  function submit() {
    const pin = pinError(values.pin);
    const again = pin || values.again === values.pin ? undefined : 'activation.pin.error.mismatch';
    if (accepts({ pin, again })) onConfirm?.(values.pin);
  }

  return (
    <SettingsForm onSubmit={submit}>
      <Alert severity="error">{lookup('settings.uncard.body')}</Alert>
      <CardPinInput {...field('pin')} labelKey="settings.action.pin" testId="unbind-card-pin" />
      <CardPinInput {...field('again')} labelKey="settings.uncard.pin-again" testId="unbind-card-pin2" />
      <Failure error={error} />
      <Actions>
        <Button
          variant="filled"
          autoFocus
          disabled={busy}
          onClick={onCancel}
          data-testid="unbind-card-cancel"
        >
          {lookup('common.cancel')}
        </Button>
        <Button type="submit" color="error" loading={busy} data-testid="unbind-card-confirm">
          {lookup('settings.uncard.confirm')}
        </Button>
      </Actions>
    </SettingsForm>
  );
}

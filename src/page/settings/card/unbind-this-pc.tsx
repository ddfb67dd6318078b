/*
 * Unbinds this computer from the card after asking for the PIN, and keeps the outcome on view when
 * the offer itself is gone. UnbindThisPc holds the attempt, whether the owner is confirming, and
 * the success, and folds them together with the offer into one phase. UnbindPcSection draws that
 * phase, and ConfirmForm checks the PIN before passing it up. Since a try ends the card's
 * verification, the phase can't be read from the offer alone.
 */
import { lookup, type TextKey } from '@corvel/i18n';
import { type ReactNode, useState } from 'react';
import type { UnbindThisPcResult } from '#shared/settings';
import { Alert, Button } from '../../kit';
import { ClosingWait, useCloseFailure } from '../../space/closing-wait';
import { Actions, Failure, HardwareSection, Note, SettingRow, SettingsForm } from '../parts/layout';
import { useAttempt } from '../parts/use-attempt';
import { useFields } from '../parts/use-fields';
import { CardPinInput } from './card-pin-input';
import { pinError } from './pin-rules';

type Unbound = Extract<UnbindThisPcResult, { ok: true }>;

/**
 * The type leaves out the successful result, so a reason newly added to the shared type won't
 * compile until it has a text here.
 */
const UNBIND_ERROR_KEYS: Readonly<Record<Exclude<UnbindThisPcResult, Unbound>['reason'], TextKey>> = {
  'pin-wrong': 'activation.pin.wrong',
  locked: 'activation.pin.locked',
  'space-close-failed': 'settings.unpc.space-close-failed',
  'not-ready': 'settings.lost.error.not-ready',
  failed: 'settings.lost.error.failed',
};

export interface UnbindThisPcProps {
  /** The card is verified, and this computer is among its own. */
  offered: boolean;
  spaceOpen: boolean;
  /** What leads to another try once a refusal has ended the card's verification. */
  wayBack: ReactNode;
}

/** Every try ends the card's verification, and with it the offer; what came of the try stays all the same. */
export function UnbindThisPc({ offered, spaceOpen, wayBack }: UnbindThisPcProps) {
  const { busy, error: refusal, clearError, run } = useAttempt(UNBIND_ERROR_KEYS);
  const closeFailure = useCloseFailure();
  // Refusals arrive as text keys, so this one is recognised by its key and its text chosen by
  // closeFailure; the others pass unchanged.
  const error = refusal === UNBIND_ERROR_KEYS['space-close-failed'] ? closeFailure(refusal) : refusal;
  const [confirming, setConfirming] = useState(false);
  // Once set it is never cleared here, so 'done' lasts until the component leaves the page.
  const [unbound, setUnbound] = useState<Unbound | null>(null);

  // With nothing offered, running or left to tell, the section goes. Confirming is reset on the
  // way, or a card verified later would open straight at the PIN; the check before it keeps the
  // render from looping.
  if (!offered && !busy && !error && !unbound) {
    if (confirming) setConfirming(false);
    return null;
  }
  // An example: the owner confirms, and the offer ends while the request runs, so busy alone keeps
  // 'confirm'. A refusal then ends busy and gives 'refused'. If the card is verified again, the
  // offer returns and with it 'confirm', with the error still shown.
  const untilDone = confirming ? (offered || busy ? 'confirm' : 'refused') : 'entry';
  return (
    <UnbindPcSection
      phase={unbound ? 'done' : untilDone}
      spaceOpen={spaceOpen}
      busy={busy}
      error={error}
      pendingRevoke={unbound?.pendingServerRevoke === true}
      wayBack={wayBack}
      onStart={() => setConfirming(true)}
      onConfirm={async (pin) =>
        setUnbound(await run<Unbound>(() => cvlClient.settings.unbindThisPc({ pin })))
      }
      onCancel={() => {
        // Both must go: an error left behind would keep the section on the page, back in 'entry',
        // after the offer had ended.
        setConfirming(false);
        clearError();
      }}
    />
  );
}

/**
 * The offer is left out because the phase already accounts for it.
 */
interface UnbindPcSectionProps extends Omit<UnbindThisPcProps, 'offered'> {
  phase: 'entry' | 'confirm' | 'refused' | 'done';
  busy: boolean;
  error: TextKey | undefined;
  pendingRevoke: boolean;
  onStart: () => void;
  onConfirm: (pin: string) => void;
  onCancel: () => void;
}

function UnbindPcSection(props: UnbindPcSectionProps) {
  const { phase, error, pendingRevoke, wayBack, onStart } = props;
  const start = (
    <Button size="sm" variant="soft" color="error" onClick={onStart} data-testid="unbind-pc-start">
      {lookup('settings.unpc.action')}
    </Button>
  );
  // A refusal shows no PIN field, as the card must be verified first; wayBack leads there, and
  // without one no empty row of actions is drawn. The pending note comes below the success, since
  // the unbinding counts as done even while the server's part is outstanding.
  return (
    <HardwareSection titleKey="settings.unpc.title" phase={phase} data-testid="unbind-pc">
      <SettingRow action={phase === 'entry' && start}>
        <Note>{lookup('settings.unpc.desc')}</Note>
      </SettingRow>
      {phase === 'confirm' && <ConfirmForm {...props} />}
      {phase === 'refused' && <Failure error={error} />}
      {phase === 'refused' && wayBack && <Actions>{wayBack}</Actions>}
      {phase === 'done' && (
        <Alert severity="success" data-testid="unbind-pc-done">
          {lookup('settings.unpc.done')}
        </Alert>
      )}
      {pendingRevoke && <p>{lookup('settings.unpc.pending')}</p>}
    </HardwareSection>
  );
}

/**
 * A PIN that is empty or malformed stops at its field and costs no try. The warning about an open
 * space comes before the request, and ClosingWait takes over while it runs.
 */
function ConfirmForm({ spaceOpen, busy, error, onConfirm, onCancel }: UnbindPcSectionProps) {
  const { values, field, accepts } = useFields(['pin']);
  return (
    <SettingsForm onSubmit={() => accepts({ pin: pinError(values.pin) }) && onConfirm(values.pin)}>
      {spaceOpen && <Alert severity="warning">{lookup('quitguard.detail')}</Alert>}
      <p>{lookup('settings.unpc.body')}</p>
      <CardPinInput {...field('pin')} labelKey="settings.action.pin" testId="unbind-pc-pin" />
      <Failure error={error} />
      {busy && <ClosingWait />}
      <Actions>
        <Button disabled={busy} onClick={onCancel} data-testid="unbind-pc-cancel">
          {lookup('common.cancel')}
        </Button>
        <Button type="submit" variant="filled" color="error" loading={busy} data-testid="unbind-pc-confirm">
          {lookup('settings.unpc.confirm')}
        </Button>
      </Actions>
    </SettingsForm>
  );
}

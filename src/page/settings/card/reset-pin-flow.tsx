/*
 * Takes an owner who has forgotten the PIN from proving who they are to setting a new one.
 * ResetPinFlow combines what the card reports with how far the owner has got, a value its parent
 * keeps, and derives the phase to show from both. ResetPinSection draws that phase and sends the
 * steps back through callbacks. The order matters: the proof must be accepted before NewPinForm
 * can complete the reset, and each of the two requests has its own attempt with its own error.
 */
import { lookup, type TextKey } from '@corvel/i18n';
import { useEffect } from 'react';
import type { OwnerProof, PinResetFailure } from '#shared/settings';
import { Alert, Button } from '../../kit';
import type { CardStatusView } from '../card-status-view';
import { Actions, Failure, HardwareSection, Note, SettingRow, SettingsForm } from '../parts/layout';
import { type SmsCodeControl, useAttempt } from '../parts/use-attempt';
import { useFields } from '../parts/use-fields';
import { CardPinInput } from './card-pin-input';
import { OwnerProofForm } from './owner-proof-form';
import { validateForcedPin } from './pin-rules';

export type ResetPinPhase = 'entry' | 'form' | 'locked' | 'forced' | 'success';

/**
 * The text keys also tell refusals apart: NEEDS_RESET is compared with the key that useAttempt
 * returns, so 'not-ready' and 'failed' must not share a text with another reason.
 */
const RESET_PIN_ERROR_KEYS: Readonly<Record<PinResetFailure, TextKey>> = {
  'not-ready': 'settings.rpin.error.not-ready',
  'sms-required': 'settings.rpin.error.sms-required',
  'sms-invalid': 'settings.rpin.error.sms-invalid',
  'password-invalid': 'settings.rpin.error.password-invalid',
  locked: 'settings.rpin.locked',
  'not-bound': 'settings.rpin.error.not-bound',
  unreachable: 'settings.rpin.error.unreachable',
  'pin-invalid': 'activation.pin.error.format',
  unknown: 'settings.rpin.error.unknown',
  failed: 'settings.rpin.error.failed',
};

/** No other try at the new PIN helps: the card may have been given one elsewhere. */
const NEEDS_RESET: readonly TextKey[] = [RESET_PIN_ERROR_KEYS['not-ready'], RESET_PIN_ERROR_KEYS.failed];

export interface ResetPinFlowProps extends Pick<CardStatusView, 'pin'> {
  /** How far its owner has got. Kept by the page, which lets nothing else take the place of a refusal. */
  reached: ResetPinPhase;
  onPhase: (phase: ResetPinPhase) => void;
}

/** A forgotten PIN: the owner proves who they are, the card gets the factory PIN, and at once a new one. */
export function ResetPinFlow({ pin, reached, onPhase }: ResetPinFlowProps) {
  const { busy, error, clearError, run, sms } = useAttempt(RESET_PIN_ERROR_KEYS);
  const { settings } = cvlClient;
  const locked = pin === 'locked';
  // A locked card isn't active: it gets a note in place of the form, unless the reset has already
  // gone through.
  const active = pin === 'required' || pin === 'reset';
  // Whoever has left the flow in between goes on where they were.
  const phase = pin === 'reset' && reached === 'entry' ? 'forced' : reached;
  // With pin at 'reset', 'entry' is read as 'forced' but 'form' stays 'form'. So the owner can
  // give a new proof from there, and cancelling it leads back to the new PIN. These two phases
  // hold whatever the card's status turns into, or the result would vanish with it.
  const wasReset = phase === 'forced' || phase === 'success';

  function cancel() {
    onPhase('entry');
    clearError();
  }
  // Without a dependency list this runs after every render. A form left open when the card gets
  // locked goes back to 'entry', so it doesn't reappear with its old error once a PIN is asked for
  // again.
  useEffect(() => {
    if (!active && !wasReset) cancel();
  });

  // A refusal leaves the phase at 'form', where its error is shown next to the fields and the
  // owner can try again.
  async function reset(proof: OwnerProof) {
    if (await run(() => settings.resetPin(proof))) onPhase('forced');
  }

  if (!wasReset && !locked && !active) return null;
  return (
    <ResetPinSection
      phase={locked && !wasReset ? 'locked' : phase}
      busy={busy}
      error={error}
      sms={sms(settings.resetPinSms)}
      onStart={() => {
        // The attempt belongs to ResetPinFlow and outlives the form, so an earlier refusal would
        // otherwise greet whoever opens it again.
        clearError();
        onPhase('form');
      }}
      onCancel={cancel}
      onReset={reset}
      onPhase={onPhase}
    />
  );
}

interface ResetPinSectionProps {
  phase: ResetPinPhase;
  busy: boolean;
  error: TextKey | undefined;
  sms: SmsCodeControl;
  onStart: () => void;
  onCancel: () => void;
  onReset: (proof: OwnerProof) => void;
  onPhase: (phase: ResetPinPhase) => void;
}

/**
 * What is left in step is busy, error, sms and onCancel, just what OwnerProofForm takes under the
 * same names.
 */
function ResetPinSection({ phase, onStart, onReset, onPhase, ...step }: ResetPinSectionProps) {
  return (
    <HardwareSection
      titleKey={phase === 'forced' ? 'settings.rpin.forced.title' : 'settings.rpin.title'}
      phase={phase}
      data-testid="rpin"
    >
      {phase === 'entry' && (
        <SettingRow
          action={
            <Button size="sm" variant="soft" onClick={onStart} data-testid="rpin-start">
              {lookup('settings.rpin.start')}
            </Button>
          }
        >
          <Note>{lookup('settings.rpin.desc')}</Note>
        </SettingRow>
      )}
      {phase === 'locked' && <Note data-testid="rpin-locked">{lookup('settings.rpin.locked')}</Note>}
      {phase === 'form' && (
        <OwnerProofForm
          {...step}
          bodyKey="settings.rpin.body"
          submitKey="settings.rpin.confirm"
          testIds={{
            sms: 'rpin-sms',
            getCode: 'rpin-get-code',
            password: 'rpin-password',
            cancel: 'rpin-cancel',
            submit: 'rpin-reset',
          }}
          onSubmit={onReset}
        />
      )}
      {phase === 'forced' && <NewPinForm onPhase={onPhase} onStart={onStart} />}
      {phase === 'success' && (
        <Alert severity="success" data-testid="rpin-success">
          {lookup('settings.rpin.success')}
        </Alert>
      )}
    </HardwareSection>
  );
}

/**
 * Its attempt goes away with the form, so starting over through onStart drops the error too. That
 * button appears just for the refusals in NEEDS_RESET; after the others the owner tries again
 * here.
 */
function NewPinForm({ onPhase, onStart }: Pick<ResetPinSectionProps, 'onPhase' | 'onStart'>) {
  const { busy, error, run } = useAttempt(RESET_PIN_ERROR_KEYS);
  const { values, field, accepts } = useFields(['next', 'confirm']);

  // Until now 'forced' may have been merely derived, with 'entry' still the phase reached. Were it
  // left so, a card whose pin stops being 'reset' during the request would take this form, and its
  // error, off the page.
  async function submit() {
    if (!accepts(validateForcedPin(values.next, values.confirm))) return;
    // The error stays in view, also once the card turns out to have been given a PIN elsewhere.
    onPhase('forced');
    const pin = values.next;
    if (await run(() => cvlClient.settings.completeResetPin({ pin }))) onPhase('success');
  }

  return (
    <SettingsForm onSubmit={submit}>
      <Alert severity="warning">{lookup('settings.rpin.forced.body')}</Alert>
      <CardPinInput {...field('next')} labelKey="settings.pin.field.new" testId="rpin-next" />
      <CardPinInput {...field('confirm')} labelKey="settings.pin.field.confirm" testId="rpin-confirm" />
      <Failure error={error} />
      <Actions>
        <Button type="submit" variant="filled" loading={busy} data-testid="rpin-set">
          {lookup('settings.rpin.forced.submit')}
        </Button>
        {error && NEEDS_RESET.includes(error) && (
          <Button onClick={onStart} data-testid="rpin-again">
            {lookup('settings.rpin.start')}
          </Button>
        )}
      </Actions>
    </SettingsForm>
  );
}

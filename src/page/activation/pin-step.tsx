/*
 * Shows the PIN step in whatever mode its hook is in. The hook owns the mode, the typed values and
 * the errors; the view maps the mode to a page, and two of the modes put the same form on it.
 * Typing and submitting go back to the hook through the control object, whose next state picks the
 * next page. Nothing here keeps state of its own, so a change of behaviour mostly belongs in the
 * hook.
 */
import { lookup } from '@corvel/i18n';
import type { FormEvent } from 'react';
import { Alert, Button, OutlineInput, PinPadIcon, WarningIcon } from '../kit';
import { reveal } from '../lib/reveal';
import { MainAction, StepPage, type StepPageProps, WayBack } from '../onboard';
import {
  PIN_INPUT_IDS,
  type PinField,
  type PinStepControl,
  type PinStepDeps,
  usePinStep,
} from './use-pin-step';

export interface PinStepProps extends PinStepDeps {
  replacement: boolean;
  onBack: () => void;
}

/**
 * Spread first into the three pages that report trouble, so each of them could still override the
 * glyph or the tone.
 */
const TROUBLE = { glyph: WarningIcon, tone: 'warning' } as const;

/**
 * What is left after taking out the two view props is exactly `PinStepDeps`, which goes to the
 * hook.
 */
export function PinStep({ replacement, onBack, ...deps }: PinStepProps) {
  const step = usePinStep(deps);
  return <PinStepView step={step} replacement={replacement} onBack={onBack} />;
}

/**
 * Takes the control as a prop instead of calling the hook, so any mode can be rendered from a
 * plain object. Going back is disabled while a PIN is with the card.
 */
export function PinStepView({
  step,
  replacement,
  onBack,
}: { step: PinStepControl } & Omit<PinStepProps, keyof PinStepDeps>) {
  return (
    <StepPage
      {...pageOf(step, replacement)}
      data-testid="activation-pin"
      data-mode={step.mode}
      footer={
        <WayBack disabled={step.busy} onClick={onBack} data-testid="activation-pin-back">
          {lookup(step.mode === 'verify' ? 'activation.action.back' : 'activation.action.back-step')}
        </WayBack>
      }
    />
  );
}

/**
 * One page per mode. The form appears in `set` and `verify`; `locked` offers no action, which
 * leaves the way back in the footer.
 */
function pageOf(step: PinStepControl, replacement: boolean): StepPageProps {
  switch (step.mode) {
    case 'preparing':
      return {
        glyph: PinPadIcon,
        waiting: true,
        title: lookup('activation.check.title'),
        description: lookup('activation.check.keep-connected'),
      };
    case 'set':
      return {
        glyph: PinPadIcon,
        title: lookup(replacement ? 'datarecovery.pin.title' : 'activation.pin.set.title'),
        description: lookup('activation.pin.set.desc'),
        children: <PinForm step={step} />,
      };
    case 'verify':
      return {
        glyph: PinPadIcon,
        title: lookup('activation.pin.verify.title'),
        description: lookup('activation.pin.verify.desc'),
        children: <PinForm step={step} />,
      };
    case 'locked':
      return {
        ...TROUBLE,
        title: lookup('activation.pin.locked'),
        description: lookup('activation.pin.locked-desc'),
      };
    // It is open whether the card took the new PIN. The button therefore runs the preparation
    // again, which asks for the mode afresh, and does not send the PIN a second time.
    case 'set-unknown':
      return {
        ...TROUBLE,
        title: lookup('activation.pin.set-unknown'),
        actions: <MainAction onClick={step.prepare}>{lookup('activation.action.check-pin')}</MainAction>,
      };
    case 'prepare-unknown':
      return {
        ...TROUBLE,
        title: lookup('activation.result.unknown.title'),
        actions: <MainAction onClick={step.prepare}>{lookup('activation.action.retry-detect')}</MainAction>,
      };
  }
}

/**
 * Indexed by mode and then by busy state: a busy form in `set` mode shows
 * `activation.pin.setting`.
 */
const SUBMIT_TEXTS = {
  set: { idle: 'activation.action.set-pin', busy: 'activation.pin.setting' },
  verify: { idle: 'activation.action.verify-continue', busy: 'activation.pin.verifying' },
} as const;

/**
 * Serves both modes; `setting` adds the confirmation field and switches the texts. The note on a
 * used attempt gives way to the failure alert, so the two are not shown together.
 */
function PinForm({ step }: { step: PinStepControl }) {
  const { errors, busy, failed } = step;
  const setting = step.mode === 'set';

  // Without `preventDefault` the browser would submit the form itself and reload the page, losing
  // the state of the setup.
  function submit(event: FormEvent) {
    event.preventDefault();
    void step.submit();
  }

  return (
    <form className="cvl-step__form" noValidate onSubmit={submit} data-testid="activation-pin-form">
      {failed && (
        <Alert
          ref={reveal}
          severity="error"
          variant="outline"
          title={setting && lookup('activation.pin.set-failed')}
          data-testid="activation-pin-failure"
        >
          {lookup(setting ? 'activation.pin.set-failed-desc' : 'activation.pin.verify-failed')}
        </Alert>
      )}
      {!setting && step.attemptUsed && !failed && (
        <Alert role="note" data-testid="activation-pin-attempt-used">
          {lookup('activation.pin.attempt-used')}
        </Alert>
      )}
      <OutlineInput
        {...inputOf(step, 'pin')}
        autoFocus
        name="card-pin"
        label={lookup(setting ? 'activation.pin.field.new' : 'activation.pin.field.pin')}
        helperText={pinHelperOf(step)}
      />
      {setting && (
        <OutlineInput
          {...inputOf(step, 'confirm')}
          name="card-pin-confirm"
          label={lookup('activation.pin.field.confirm')}
          helperText={errors.confirm && lookup(errors.confirm)}
        />
      )}
      <Button
        type="submit"
        variant="filled"
        size="lg"
        fullWidth
        loading={busy}
        data-testid="activation-pin-submit"
      >
        {lookup(SUBMIT_TEXTS[setting ? 'set' : 'verify'][busy ? 'busy' : 'idle'])}
      </Button>
    </form>
  );
}

/**
 * The props that both PIN fields share. While busy they are read-only and not disabled, because a
 * disabled input would lose the focus. The error is passed as a flag here; its text goes through
 * `helperText`.
 */
function inputOf({ values, errors, busy, edit }: PinStepControl, field: PinField) {
  return {
    id: PIN_INPUT_IDS[field],
    type: 'password',
    inputMode: 'numeric',
    autoComplete: 'off',
    maxLength: 8,
    readOnly: busy,
    value: values[field],
    error: errors[field] !== undefined,
    onChange: (event: { target: HTMLInputElement }) => edit(field, event.target.value),
  } as const;
}

/**
 * The helper line under the PIN: the rule when a new PIN is being set without an error, nothing
 * when verifying without one, otherwise the error.
 */
function pinHelperOf({ mode, errors: { pin }, remaining }: PinStepControl): string | undefined {
  if (pin === undefined) return mode === 'set' ? lookup('activation.pin.rule') : undefined;
  // The count follows only the wrong-PIN error and only if it is known. With `remaining` 2 the
  // text for a wrong PIN is followed by the one for `n: 2`; 0 is counted too, since the test is
  // against `undefined`.
  const counted = pin === 'activation.pin.wrong' && remaining !== undefined;
  return lookup(pin) + (counted ? lookup('activation.pin.remaining', { n: remaining }) : '');
}

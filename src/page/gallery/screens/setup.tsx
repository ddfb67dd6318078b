/*
 * Builds the gallery's states of the setup wizard. Most are stills: `still` sets one step's view
 * into the onboarding shell with a matching progress bar, and the step's handlers do nothing, so
 * the wizard never moves on. The helpers below it each fill in one kind of step and leave open
 * only what differs between its states. Two scenes run the real `ActivationWizard` over the same
 * canned answers instead.
 */
import { INITIAL_CARD_PRESENCE_VIEW } from '@corvel/shell-contract/card-presence';
import type { ComponentProps, ReactNode } from 'react';
import { ActivateView } from '../../activation/activate-step';
import { ActivationConfirmStep } from '../../activation/activation-confirm-step';
import { ActivationWizard, WizardProgress } from '../../activation/activation-wizard';
import { CardConnectView, DetectResultView } from '../../activation/card-detect-step';
import type { RefusedCard } from '../../activation/detect-outcome-text';
import { PinStepView } from '../../activation/pin-step';
import { RecoveryConsentStep, type RecoveryConsentStepProps } from '../../activation/recovery-consent-step';
import { ReplacementDeliveryStep } from '../../activation/replacement-delivery-step';
import { PHONE_LABEL, SETUP_ANSWERS, WORKSPACE, withCard } from '../../activation/setup-answers';
import type { ActivatePhase, RecoveryCheckView } from '../../activation/use-activation';
import type { PinStepControl } from '../../activation/use-pin-step';
import type { ReplacementStage } from '../../activation/wizard-pages';
import { OnboardShell } from '../../onboard';
import type { Scene, Section } from '../section';
import { nothing } from '../walk';

/**
 * Taken from the component's own props, so the page names and flags used here can't drift from
 * what the progress bar accepts.
 */
type Progress = ComponentProps<typeof WizardProgress>;

/** One state that stays as it is. */
function still(page: Progress['page'], content: () => ReactNode, mode: Partial<Progress> = {}): Scene {
  // `mode` is spread last and so overrides the two defaults. `{ replacement: true }` leaves
  // `completed` false.
  const progress = <WizardProgress page={page} replacement={false} completed={false} {...mode} />;
  return {
    answers: SETUP_ANSWERS,
    // `content` is called when the screen is drawn, not when the module loads. `delivery` depends
    // on this, as it reads `cvlClient` inside its content, and that global need not exist any
    // earlier.
    Screen: () => <OnboardShell progress={progress}>{content()}</OnboardShell>,
  };
}

/**
 * The status type comes from the view, so a status that it doesn't know fails the type check.
 */
const connect = (status: ComponentProps<typeof CardConnectView>['status']) =>
  still('connect', () => <CardConnectView status={status} onBackToIntro={nothing} />);

/**
 * A refused card is still on the `connect` page: the progress bar stays the same and only the view
 * below it changes.
 */
const refused = (result: RefusedCard) =>
  still('connect', () => <DetectResultView result={result} onRetry={nothing} onBackToIntro={nothing} />);

/**
 * Fills in a whole control, so each scene names only what differs from an untouched step for
 * setting a PIN. The merge is shallow: `errors: { pin: … }` replaces the entire `errors` object.
 */
function pin(state: Partial<PinStepControl>): Scene {
  const step: PinStepControl = {
    mode: 'set',
    values: { pin: '', confirm: '' },
    errors: {},
    failed: false,
    remaining: undefined,
    attemptUsed: false,
    busy: false,
    // This and `submit` resolve at once and leave `step` as it is, so neither can carry the still
    // into another mode.
    prepare: async () => undefined,
    submit: async () => undefined,
    edit: nothing,
    ...state,
  };
  return still('pin', () => <PinStepView step={step} replacement={false} onBack={nothing} />);
}

/**
 * `state` comes last, so a scene may override any prop, the phone label and the handlers included.
 */
const consent = (state: Partial<RecoveryConsentStepProps>) =>
  still('disclose', () => (
    <RecoveryConsentStep maskedPhone={PHONE_LABEL} onContinue={nothing} onBack={nothing} {...state} />
  ));

/**
 * The flag goes both to the step and, through `mode`, to the progress bar, so the two can't
 * disagree.
 */
const confirm = (replacement: boolean) =>
  still(
    'confirm',
    () => (
      <ActivationConfirmStep
        accountLabel={PHONE_LABEL}
        cardLabel="•••• 4821"
        computerLabel="DESKTOP-7K2M9QF"
        replacement={replacement}
        onConfirm={nothing}
        onBack={nothing}
      />
    ),
    { replacement },
  );

/**
 * Unlike the other stills, this step gets an API object besides its handlers. What it asks there
 * goes through `cvlClient.activation`, while `onVerified` and the other handlers still do nothing.
 */
const delivery = (stage: ReplacementStage) =>
  still(
    'replace',
    () => (
      <ReplacementDeliveryStep
        stage={stage}
        maskedPhone={PHONE_LABEL}
        api={cvlClient.activation}
        onVerified={nothing}
        onContinue={nothing}
        onBack={nothing}
      />
    ),
    { replacement: true },
  );

/**
 * One set for all the activation stills. Pressing a button there reaches one of these and starts
 * nothing.
 */
const commands = {
  activate: nothing,
  precheck: nothing,
  build: nothing,
  adopt: nothing,
  checkAdoption: nothing,
  checkRecovery: nothing,
  consent: nothing,
};

/**
 * `adopted` is taken out of the options because only the view wants it; the rest goes on to the
 * progress bar. For `replaced`, the bar gets `replacement` and `completed`, and the view gets
 * `replacement` and `adopted`. Without options, all of these are false.
 */
const activate = (
  phase: ActivatePhase,
  { adopted = false, ...mode }: Partial<Progress> & { adopted?: boolean } = {},
) =>
  still(
    'activate',
    () => (
      <ActivateView
        phase={phase}
        adopted={adopted}
        commands={commands}
        replacement={mode.replacement ?? false}
        onBackToIntro={nothing}
      />
    ),
    mode,
  );

/**
 * The progress bar counts as completed only if the recovery check is `ready`. With `not-ready`,
 * the same `complete` phase is drawn under an unfinished bar.
 */
const complete = (recovery: RecoveryCheckView) =>
  activate({ kind: 'complete', workspace: WORKSPACE, recovery }, { completed: recovery.state === 'ready' });

/**
 * Phases that consist of their `kind` alone. `as const` keeps the literal names, so `{ kind }`
 * passes as a phase; one that needs more fields would fail the type check and has to be written
 * out in the section.
 */
const PLAIN_PHASES = [
  'building',
  'adopt-ask',
  'adopting',
  'adopt-failed',
  'adopt-unknown',
  'unknown',
  'computer',
  'too-small',
  'disk-full',
  'space-conflict',
  'space-unknown',
] as const;

/**
 * Each plain phase becomes a scene under its own name, so `disk-full` shows `{ kind: 'disk-full'
 * }`. Names must stay distinct across the whole list, as a later key silently replaces an earlier
 * one.
 */
export const section: Section = {
  title: 'Setup',
  scenes: {
    'from-start-to-end': {
      answers: SETUP_ANSWERS,
      // The wizard itself runs here, so its own logic leads from step to step over the canned
      // answers. Only leaving it does nothing.
      Screen: () => <ActivationWizard presence={withCard('QR24004821')} onExit={nothing} />,
    },
    waiting: {
      answers: SETUP_ANSWERS,
      // Starts past the introduction. The presence is a fixed prop that never changes, so the
      // wizard stays waiting on this page.
      Screen: () => <ActivationWizard initialPage="connect" presence={INITIAL_CARD_PRESENCE_VIEW} />,
    },
    checking: connect('checking'),
    removed: connect('removed'),
    multiple: connect('multiple'),
    'card-of-another': refused({ outcome: 'belongs-to-another-user' }),
    'card-retired': refused({ outcome: 'lost-or-blocked', blockedReason: 'retired' }),
    'pin-preparing': pin({ mode: 'preparing' }),
    'pin-set': pin({}),
    'pin-set-failed': pin({ failed: true }),
    'pin-set-unknown': pin({ mode: 'set-unknown' }),
    'pin-wrong': pin({
      mode: 'verify',
      attemptUsed: true,
      errors: { pin: 'activation.pin.wrong' },
      remaining: 2,
    }),
    'pin-locked': pin({ mode: 'locked' }),
    'consent-checking': consent({ checking: true }),
    consent: consent({}),
    'consent-failed': consent({ saveFailed: true }),
    confirm: confirm(false),
    running: activate({ kind: 'running', step: 'activate' }),
    failed: activate({ kind: 'failed', retryable: true }),
    guide: activate({ kind: 'guide', target: WORKSPACE, changed: false }),
    'guide-changed': activate({ kind: 'guide', target: WORKSPACE, changed: true }),
    'space-failed': activate({ kind: 'space-failed', retryable: true }),
    ...Object.fromEntries(PLAIN_PHASES.map((kind) => [kind, activate({ kind })])),
    complete: complete({ state: 'ready' }),
    adopted: activate({ kind: 'guide', target: WORKSPACE, changed: false }, { adopted: true }),
    'recovery-not-ready': complete({ state: 'not-ready' }),
    'replacement-delivery': delivery('delivery-verification'),
    'replacement-ready': delivery('ready'),
    'replacement-confirm': confirm(true),
    replaced: activate({ kind: 'replaced' }, { replacement: true, completed: true, adopted: true }),
  },
};

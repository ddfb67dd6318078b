import { lookup, type TextKey } from '@corvel/i18n';
import type { OnboardStep } from '#shared/activation';
import { Alert, DriveIcon, PlugDuotoneIcon, WarningIcon } from '../kit';
import { Facts, MainAction, OtherAction, StatusLine, StepPage, type StepPageProps } from '../onboard';
import { failureViewOf } from './activate-failures';
import type { ActivationDeps } from './activation-requests';
import { BackToIntro } from './back-to-intro';
import { completePage, replacedPage } from './closing-pages';
import { RecoveryConsentStep } from './recovery-consent-step';
import {
  type ActivatePhase,
  type ActivationCommands,
  type ActivationRoutes,
  type FailurePhase,
  useActivation,
} from './use-activation';

interface Surroundings {
  replacement: boolean;
  onBackToIntro: () => void;
  onEnterOverview?: (() => void) | undefined;
  onVerifyData?: (() => void) | undefined;
}

export interface ActivateStepProps extends ActivationRoutes, Surroundings {
  intentDeps: ActivationDeps;
}

interface ActivateViewProps extends Surroundings {
  phase: ActivatePhase;
  adopted: boolean;
  commands: ActivationCommands;
}

const ACTIVATE_STEP_KEYS: Record<OnboardStep, TextKey> = {
  account: 'activation.activate.step.account',
  computer: 'activation.activate.step.computer',
  activate: 'activation.activate.step.activate',
  register: 'activation.activate.step.register',
};

export function ActivateStep(props: ActivateStepProps) {
  return <ActivateView {...props} {...useActivation(props.intentDeps, props.replacement, props)} />;
}

export function ActivateView(view: ActivateViewProps) {
  const { phase, commands } = view;
  if (phase.kind !== 'complete')
    return <StepPage {...pageOf(phase, view)} data-testid="activation-activate" data-phase={phase.kind} />;
  const { workspace, recovery } = phase;
  if (recovery.state === 'consent') {
    return (
      <RecoveryConsentStep
        maskedPhone={recovery.maskedPhone}
        saving={recovery.saving}
        saveFailed={recovery.failed}
        onContinue={() => commands.consent(workspace, recovery.maskedPhone)}
      />
    );
  }
  return (
    <StepPage
      {...completePage(
        workspace,
        view.adopted,
        recovery.state,
        () => commands.checkRecovery(workspace),
        view.onEnterOverview,
      )}
      data-testid="activation-activate"
      data-phase={recovery.state === 'ready' ? 'complete' : `recovery-${recovery.state}`}
    />
  );
}

function pageOf(phase: Exclude<ActivatePhase, { kind: 'complete' }>, view: ActivateViewProps): StepPageProps {
  const { commands, replacement } = view;
  switch (phase.kind) {
    case 'running':
      return {
        ...atWork(phase.step ? ACTIVATE_STEP_KEYS[phase.step] : 'activation.check.title'),
        glyph: PlugDuotoneIcon,
        title: lookup(replacement ? 'datarecovery.replace.title' : 'activation.activate.title'),
        ...(replacement && { description: lookup('datarecovery.replace.running') }),
      };
    case 'prechecking':
    case 'building':
      return {
        ...(phase.kind === 'building'
          ? atWork('activation.space.building', 'space.opening.long')
          : atWork('activation.check.title')),
        glyph: DriveIcon,
        title: lookup('activation.space.title'),
      };
    case 'guide':
      return guidePage(phase, view);
    case 'adopt-ask':
    case 'adopting':
    case 'adopt-failed':
      return adoptionPage(phase.kind, commands);
    case 'adopt-unknown':
    case 'adopt-checking':
      return adoptionUnknownPage(phase.kind === 'adopt-checking', commands);
    case 'replaced':
      return replacedPage(view.adopted, view.onVerifyData);
    default:
      return failurePage(phase, view);
  }
}

/** `longWait`: why it can take longer. */
function atWork(step: TextKey, longWait?: TextKey) {
  return {
    working: true,
    description: lookup('activation.activate.keep-connected'),
    children: (
      <StatusLine
        text={lookup(step)}
        hint={lookup('activation.activate.wait')}
        longWait={longWait}
        data-testid="activation-step"
      />
    ),
  };
}

function guidePage(
  { target, changed }: ActivatePhase & { kind: 'guide' },
  { adopted, commands }: ActivateViewProps,
): StepPageProps {
  return {
    glyph: DriveIcon,
    title: lookup('activation.space.title'),
    description: lookup('activation.space.desc'),
    children: (
      <div className="cvl-step__text">
        {adopted && <Alert severity="success">{lookup('datarecovery.adopt.done')}</Alert>}
        <Facts
          tiles
          label={lookup('activation.space.summary')}
          data-testid="activation-space-facts"
          facts={[
            {
              label: lookup('activation.space.capacity-label'),
              value: lookup('activation.space.capacity-value', { capacity: target.capacityGb }),
              testId: 'activation-space-capacity',
            },
            {
              label: lookup('activation.space.drive-label'),
              value: target.drive,
              testId: 'activation-space-drive',
            },
          ]}
        />
        <Alert role="note" icon={false} data-testid="activation-space-about">
          <ul className="cvl-step__points">
            <li>{lookup('activation.space.about-disk')}</li>
            <li>{lookup('activation.space.about-drive')}</li>
            <li>{lookup('activation.space.about-card')}</li>
          </ul>
        </Alert>
        {changed && (
          <Alert severity="warning" data-testid="activation-space-changed">
            {lookup('activation.space.changed')}
          </Alert>
        )}
      </div>
    ),
    actions: (
      <MainAction onClick={() => commands.build(target)} data-testid="activation-build-space">
        {lookup('activation.action.build-space')}
      </MainAction>
    ),
  };
}

function adoptionPage(
  kind: 'adopt-ask' | 'adopting' | 'adopt-failed',
  commands: ActivationCommands,
): StepPageProps {
  const adopting = kind === 'adopting';
  const failed = kind === 'adopt-failed';
  return {
    glyph: DriveIcon,
    working: adopting,
    title: lookup('datarecovery.adopt.title'),
    description: lookup('datarecovery.adopt.desc'),
    children: (
      <>
        {failed && <Alert severity="error">{lookup('datarecovery.adopt.failed')}</Alert>}
        {adopting && <StatusLine text={lookup('datarecovery.adopt.running')} data-testid="activation-step" />}
      </>
    ),
    actions: (
      <>
        <MainAction disabled={adopting} onClick={commands.adopt} data-testid="activation-adopt">
          {lookup(failed ? 'datarecovery.adopt.retry' : 'datarecovery.adopt.accept')}
        </MainAction>
        <OtherAction disabled={adopting} onClick={commands.precheck} data-testid="activation-adopt-skip">
          {lookup('datarecovery.adopt.skip')}
        </OtherAction>
      </>
    ),
  };
}

function adoptionUnknownPage(checking: boolean, { checkAdoption }: ActivationCommands): StepPageProps {
  return {
    glyph: DriveIcon,
    tone: 'warning',
    title: lookup('datarecovery.adopt.title'),
    children: <Alert severity="warning">{lookup('datarecovery.adopt.unknown')}</Alert>,
    actions: (
      <MainAction key="check" loading={checking} onClick={checkAdoption} data-testid="activation-adopt-check">
        {lookup('datarecovery.adopt.check')}
      </MainAction>
    ),
  };
}

function failurePage(
  phase: FailurePhase,
  { replacement, commands, onBackToIntro }: ActivateViewProps,
): StepPageProps {
  const { title, description, action } = failureViewOf(phase, replacement);
  return {
    glyph: WarningIcon,
    tone: 'warning',
    title: lookup(title),
    description: description && lookup(description),
    actions: action && (
      <MainAction onClick={commands[action.command]} data-testid="activation-try-again">
        {lookup(action.label)}
      </MainAction>
    ),
    footer: phase.kind !== 'too-small' && <BackToIntro onClick={onBackToIntro} />,
  };
}

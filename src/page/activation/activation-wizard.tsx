import { lookup } from '@corvel/i18n';
import { type CardPresenceView, INITIAL_CARD_PRESENCE_VIEW } from '@corvel/shell-contract/card-presence';
import { type ReactNode, useEffect, useEffectEvent, useRef, useState } from 'react';
import type { ActivationSummary } from '#shared/activation';
import { BRIDGE_DEPS, Stepper } from '../auth/kit';
import { useAnswer } from '../lib/use-answer';
import { EMPTY_LABEL, OnboardShell } from '../onboard';
import { ActivateStep } from './activate-step';
import { ActivationConfirmStep } from './activation-confirm-step';
import { ActivationIntro } from './activation-intro';
import {
  type ActivationDeps,
  EMPTY_ACTIVATION_SUMMARY,
  readActivationSummary,
  resetActivation,
} from './activation-requests';
import { CardDetectStep } from './card-detect-step';
import { PinStep } from './pin-step';
import { DisclosurePage } from './recovery-consent-step';
import { ReplacementDeliveryStep } from './replacement-delivery-step';
import {
  type ActivationWizardPage,
  CARD_BOUND_PAGES,
  progressOf,
  type ReplacementStage,
} from './wizard-pages';

export interface ActivationWizardProps {
  initialPage?: ActivationWizardPage;
  presence?: CardPresenceView;
  intentDeps?: ActivationDeps;
  onExit?: () => void;
  /** At the end of setup. */
  onEnterOverview?: () => void;
  /** At the end, for a replacement card. */
  onVerifyData?: () => void;
}

interface WizardState {
  page: ActivationWizardPage;
  cameBackRemoved: boolean;
  /** Nothing is left to confirm: the PIN leads straight to the activation. */
  alreadyCurrent: boolean;
  completed: boolean;
  replacementStage: ReplacementStage | null;
}

const AFRESH = { cameBackRemoved: false, alreadyCurrent: false, completed: false } as const;

/** Puts a card into service: which page follows which. The main process keeps what is known of the card. */
export function ActivationWizard({
  initialPage = 'intro',
  presence = INITIAL_CARD_PRESENCE_VIEW,
  intentDeps = BRIDGE_DEPS,
  onExit,
  onEnterOverview = onExit,
  onVerifyData = onExit,
}: ActivationWizardProps) {
  const [state, setState] = useState<WizardState>({ ...AFRESH, page: initialPage, replacementStage: null });
  const { page, replacementStage } = state;
  const replacement = replacementStage !== null;
  const summary = useSummary(page, intentDeps);

  const go = (to: ActivationWizardPage, changes: Partial<WizardState> = {}) =>
    setState((current) => ({ ...current, ...changes, page: to }));
  const toConnect = () => go('connect', AFRESH);
  const cardRemoved = () => go('connect', { ...AFRESH, cameBackRemoved: true });

  function backToIntro() {
    void resetActivation(intentDeps);
    go('intro', { ...AFRESH, replacementStage: null });
  }

  function later() {
    void resetActivation(intentDeps);
    onExit?.();
  }

  useSerialWatch(page, presence, () => {
    void resetActivation(intentDeps);
    cardRemoved();
  });

  function current(): ReactNode {
    switch (page) {
      case 'intro':
        return <ActivationIntro onStart={() => go('connect')} onLater={onExit && later} />;
      case 'connect':
        return (
          <CardDetectStep
            presence={presence}
            intentDeps={intentDeps}
            cameBackRemoved={state.cameBackRemoved}
            onNotActivated={() => go('pin', { replacementStage: null })}
            onAlreadyCurrent={() => go('pin', { replacementStage: null, alreadyCurrent: true })}
            onReplacement={(stage) => go('replace', { replacementStage: stage })}
            onBackToIntro={backToIntro}
          />
        );
      case 'replace':
        return (
          replacement && (
            <ReplacementDeliveryStep
              stage={replacementStage}
              maskedPhone={summary.accountLabel}
              api={intentDeps.bridge.activation}
              onVerified={toConnect}
              onContinue={() => go('pin')}
              onBack={backToIntro}
            />
          )
        );
      case 'pin':
        return (
          <PinStep
            intentDeps={intentDeps}
            replacement={replacement}
            onDone={() => go(pageAfterPin(state))}
            onCardChanged={cardRemoved}
            onBack={toConnect}
          />
        );
      case 'disclose':
        return (
          <DisclosurePage
            intentDeps={intentDeps}
            maskedPhone={summary.accountLabel ?? EMPTY_LABEL}
            onConfirmed={() => go('confirm')}
            onBack={() => go('pin')}
          />
        );
      case 'confirm':
        return (
          <ActivationConfirmStep
            accountLabel={summary.accountLabel ?? EMPTY_LABEL}
            cardLabel={summary.cardLabel ?? EMPTY_LABEL}
            computerLabel={summary.computerLabel ?? EMPTY_LABEL}
            replacement={replacement}
            onConfirm={() => go('activate')}
            onBack={() => go('pin')}
            onNotMine={backToIntro}
          />
        );
      case 'activate':
        return (
          <ActivateStep
            intentDeps={intentDeps}
            replacement={replacement}
            onPinExpired={() => go('pin', { alreadyCurrent: true })}
            onCardChanged={cardRemoved}
            onBlocked={toConnect}
            onConsentRequired={() => go('disclose')}
            onBackToIntro={backToIntro}
            onComplete={() => go('activate', { completed: true })}
            onVerifyData={onVerifyData}
            onEnterOverview={onEnterOverview}
          />
        );
    }
  }

  return (
    <OnboardShell
      progress={
        page !== 'intro' && (
          <WizardProgress page={page} replacement={replacement} completed={state.completed} />
        )
      }
    >
      {current()}
    </OnboardShell>
  );
}

export function WizardProgress({
  page,
  ...mode
}: {
  page: Exclude<ActivationWizardPage, 'intro'>;
  replacement: boolean;
  completed: boolean;
}) {
  const { steps, active } = progressOf(page, mode);
  return (
    <Stepper
      steps={steps.map((key) => ({ label: lookup(key) }))}
      activeStep={active}
      ariaLabel={lookup('activation.progress')}
    />
  );
}

function pageAfterPin({ alreadyCurrent, replacementStage }: WizardState): ActivationWizardPage {
  if (alreadyCurrent) return 'activate';
  return replacementStage === null ? 'disclose' : 'confirm';
}

/** Read anew for each page that shows some of it. */
function useSummary(page: ActivationWizardPage, deps: ActivationDeps): ActivationSummary {
  const showsSome = page === 'confirm' || page === 'disclose' || page === 'replace';
  const answer = useAnswer(showsSome ? page : null, () => readActivationSummary(deps));
  return answer === null || answer === 'failed' ? EMPTY_ACTIVATION_SUMMARY : answer;
}

/** Tells when the first card seen on the card-bound pages is pulled, swapped, or joined by another. */
function useSerialWatch(page: ActivationWizardPage, presence: CardPresenceView, onChanged: () => void): void {
  const watchedSerial = useRef<string | null>(null);
  const changed = useEffectEvent(onChanged);
  const watching = CARD_BOUND_PAGES.includes(page);
  const serial = presence.connection === 'connected' ? presence.serial : null;
  useEffect(() => {
    watchedSerial.current = watching ? (watchedSerial.current ?? serial) : null;
    if (!watching || watchedSerial.current === serial) return;
    watchedSerial.current = null;
    changed();
  }, [watching, serial]);
}

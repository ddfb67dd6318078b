/*
 * Drives the setup from activation through the choice of a space to the recovery check, as one
 * phase that the page renders. Activation starts on entry; each command sets a waiting phase,
 * awaits its request and then sets the next phase or calls a route that leaves the step. Besides
 * the phase, the hook remembers whether local data was adopted. A replacement card ends after
 * activation, while the normal path goes on to precheck, a guide the user agrees to, build and
 * recovery.
 */
import { useEffect, useEffectEvent, useRef, useState } from 'react';
import type {
  ActivateFailure,
  ActivationSpacePrecheck,
  OnboardStep,
  SpaceProposal,
} from '#shared/activation';
import { useEntry } from '../lib/use-entry';
import { EMPTY_LABEL, useWhileShown } from '../onboard';
import {
  type ActivationDeps,
  activateOnce,
  adoptLocalData,
  buildSpaceOnce,
  confirmDisclosure,
  precheckSpaceOnce,
  readActivationProgress,
  readActivationSummary,
  readAdoptStatus,
  readRecoveryReadiness,
} from './activation-requests';

const PROGRESS_POLL_MS = 500;

/**
 * `consent` stands apart from `not-ready` because the user can settle it here, so it carries what
 * the consent step needs.
 */
export type RecoveryCheckView =
  | { state: 'checking' | 'ready' | 'not-ready' | 'unknown' }
  | { state: 'consent'; maskedPhone: string; saving: boolean; failed: boolean };

/**
 * Only the two kinds with `retryable` get that word from the answer; for the others the kind alone
 * has to tell the page what to offer.
 */
export type FailurePhase =
  | { kind: 'failed' | 'space-failed'; retryable: boolean }
  | {
      kind:
        | 'unknown'
        | 'computer'
        | 'locked'
        | 'too-small'
        | 'disk-full'
        | 'space-conflict'
        | 'space-unknown';
    };

export type ActivatePhase =
  | { kind: 'running'; step: OnboardStep | null }
  | { kind: 'adopt-ask' | 'adopting' | 'adopt-failed' | 'adopt-unknown' | 'adopt-checking' }
  | { kind: 'prechecking' | 'building' | 'replaced' }
  /** `changed`: what the user had agreed to can't be had any more. */
  | { kind: 'guide'; target: SpaceProposal; changed: boolean }
  | { kind: 'complete'; workspace: SpaceProposal; recovery: RecoveryCheckView }
  | FailurePhase;

/**
 * Ways out of this step. After the first four the phase stays as it was, so the caller has to show
 * something else.
 */
export interface ActivationRoutes {
  onPinExpired: () => void;
  onCardChanged: () => void;
  /** A fresh detection says why. */
  onBlocked: () => void;
  onConsentRequired: () => void;
  /**
   * Called when recovery turns out ready, and for a replacement card right after activation. A
   * finished space without ready recovery doesn't call it.
   */
  onComplete: () => void;
}

/** What the user can set going. */
export interface ActivationCommands {
  activate: () => void;
  precheck: () => void;
  build: (target: SpaceProposal) => void;
  adopt: () => void;
  checkAdoption: () => void;
  checkRecovery: (workspace: SpaceProposal) => void;
  consent: (workspace: SpaceProposal, maskedPhone: string) => void;
}

/**
 * From the activation, which begins at once, to the built space. Nothing whose outcome is unknown is repeated
 * blindly: only the activation is asked for again, since the main process goes on from what is done.
 */
export function useActivation(
  deps: ActivationDeps,
  replacement: boolean,
  routes: ActivationRoutes,
): { phase: ActivatePhase; adopted: boolean; commands: ActivationCommands } {
  // Begins as `running`, so the first render already shows the activation that the entry starts.
  const [phase, setPhase] = useState<ActivatePhase>({ kind: 'running', step: null });
  /** What an earlier card has left here is this one's by now. */
  const [adopted, setAdopted] = useState(false);
  const whileShown = useWhileShown();
  // The commands go on after an await, when the routes they closed over may be outdated. The
  // effect has no dependency list and so stores the current ones after every render.
  const latest = useRef(routes);
  useEffect(() => {
    latest.current = routes;
  });

  // The phase may have moved on while the progress was being read, so it is looked at inside the
  // updater: a late answer can't bring `running` back. Returning the same object for an unchanged
  // step spares a render.
  const showProgress = useEffectEvent(async () => {
    const { step } = await readActivationProgress(deps);
    setPhase((shown) => (shown.kind === 'running' && shown.step !== step ? { ...shown, step } : shown));
  });
  // The effect depends on this flag and not on the phase, otherwise each new step would restart
  // the timer.
  const running = phase.kind === 'running';
  useEffect(() => {
    if (!running) return;
    const timer = setInterval(() => void showProgress(), PROGRESS_POLL_MS);
    return () => clearInterval(timer);
  }, [running]);

  // Also the retry: it shows `running` again with no step, which starts the polling anew if it had
  // stopped.
  async function activate() {
    setPhase({ kind: 'running', step: null });
    const answer = await whileShown(activateOnce(deps));
    if (!answer.ok) return refuse(answer);
    // Comes before the branch for a replacement, so that its closing page can list the adopted
    // data too.
    if (answer.localData === 'adopted') setAdopted(true);
    if (replacement) {
      setPhase({ kind: 'replaced' });
      return latest.current.onComplete();
    }
    // Adoptable data is put to the user first. With data already adopted, or none, the space is
    // checked straight away.
    return answer.localData === 'adoptable' ? setPhase({ kind: 'adopt-ask' }) : precheck();
  }
  useEntry(activate);

  // Four reasons leave the step through a route, the others become a phase. In the default case
  // the reason is itself the name of a phase, which the compiler checks.
  function refuse(answer: ActivateFailure) {
    switch (answer.reason) {
      case 'pin-expired':
        return latest.current.onPinExpired();
      case 'card-changed':
        return latest.current.onCardChanged();
      case 'blocked':
        return latest.current.onBlocked();
      case 'consent-required':
        return latest.current.onConsentRequired();
      case 'computer-limit':
        return setPhase({ kind: 'computer' });
      case 'failed':
        return setPhase({ kind: 'failed', retryable: answer.retryable });
      default:
        return setPhase({ kind: answer.reason });
    }
  }

  // Copies the two fields out, so whatever else the answer carries doesn't get into the phase.
  const propose = ({ capacityGb, drive }: SpaceProposal, changed: boolean) =>
    setPhase({ kind: 'guide', target: { capacityGb, drive }, changed });

  const showProposal = (answer: ActivationSpacePrecheck) =>
    answer.kind === 'ok' ? propose(answer, false) : showNoSpace(answer.kind);

  // A changed card is no lack of space and leaves the step; the other reasons are translated by
  // the table at the end.
  function showNoSpace(reason: keyof typeof NO_SPACE | 'card-changed') {
    if (reason === 'card-changed') return latest.current.onCardChanged();
    setPhase({ kind: NO_SPACE[reason] });
  }

  async function precheck() {
    setPhase({ kind: 'prechecking' });
    showProposal(await whileShown(precheckSpaceOnce(deps)));
  }

  /** The drive that the earlier card had is no proposal: it opens at once. */
  async function goOnAdopted() {
    setAdopted(true);
    setPhase({ kind: 'prechecking' });
    const answer = await whileShown(precheckSpaceOnce(deps));
    // Building without asking happens only if the precheck finds an existing space. Otherwise the
    // user gets the guide or the reason, as after a normal precheck.
    return answer.kind === 'ok' && answer.existing ? build(answer) : showProposal(answer);
  }

  // The phase moves to recovery only with the workspace from the answer, not with the one asked
  // for.
  async function build({ capacityGb, drive }: SpaceProposal) {
    setPhase({ kind: 'building' });
    const answer = await whileShown(buildSpaceOnce(deps, { capacityGb, drive }));
    if (answer.ok) return checkRecovery(answer.workspace);
    // Nothing is built on terms the user hasn't seen: if they agreed to 50 on `M:` and the answer
    // now says `N:`, the guide returns with `N:` and `changed` set, and waits for another
    // agreement.
    if (answer.reason === 'changed') return propose(answer, true);
    if (answer.reason === 'failed') return setPhase({ kind: 'space-failed', retryable: answer.retryable });
    showNoSpace(answer.reason);
  }

  // An unknown outcome is kept apart from a failure, since the data may have been adopted;
  // `checkAdoption` then finds out without adopting again.
  async function adopt() {
    setPhase({ kind: 'adopting' });
    const answer = await whileShown(adoptLocalData(deps));
    if (answer.ok) return goOnAdopted();
    setPhase({ kind: answer.reason === 'unknown' ? 'adopt-unknown' : 'adopt-failed' });
  }

  async function checkAdoption() {
    setPhase({ kind: 'adopt-checking' });
    const { available } = await whileShown(readAdoptStatus(deps));
    // Nothing is left to adopt: it has taken place.
    if (available === false) return goOnAdopted();
    // Still available means that the adoption didn't happen. Any other value but `false` leaves
    // the matter unknown.
    setPhase({ kind: available ? 'adopt-failed' : 'adopt-unknown' });
  }

  const showRecovery = (workspace: SpaceProposal, recovery: RecoveryCheckView) =>
    setPhase({ kind: 'complete', workspace, recovery });

  async function checkRecovery(workspace: SpaceProposal) {
    showRecovery(workspace, { state: 'checking' });
    const answer = await whileShown(readRecoveryReadiness(deps));
    // Consent is asked for only if it is the sole thing missing. `['consent']` leads to the
    // question; with a second entry the consent alone wouldn't help, and the page shows
    // `not-ready`.
    if (answer.state === 'not-ready' && answer.missing.length === 1 && answer.missing[0] === 'consent') {
      const maskedPhone = (await readActivationSummary(deps)).accountLabel ?? EMPTY_LABEL;
      return showRecovery(workspace, { state: 'consent', maskedPhone, saving: false, failed: false });
    }
    showRecovery(workspace, { state: answer.state });
    if (answer.state === 'ready') latest.current.onComplete();
  }

  async function consent(workspace: SpaceProposal, maskedPhone: string) {
    showRecovery(workspace, { state: 'consent', maskedPhone, saving: true, failed: false });
    const { ok } = await whileShown(confirmDisclosure(deps));
    // A saved consent isn't taken as readiness: the service is asked again, and that answer
    // decides the page.
    if (ok) return checkRecovery(workspace);
    // The workspace and phone are passed along, so the question stays as it was, now with the
    // error.
    showRecovery(workspace, { state: 'consent', maskedPhone, saving: false, failed: true });
  }

  const commands = { activate, precheck, build, adopt, checkAdoption, checkRecovery, consent };
  return { phase, adopted, commands };
}

/**
 * From the reasons of a precheck or build to the phase names. Two are renamed because a bare
 * `conflict` or `unknown` would not say that it concerns the space.
 */
const NO_SPACE = {
  'too-small': 'too-small',
  'disk-full': 'disk-full',
  conflict: 'space-conflict',
  unknown: 'space-unknown',
} as const;

/*
 * Leads a card through setup: detection starts a run, the PIN steps give it a PIN, `activate` runs
 * the chain and hands over local data, and `buildSpace` makes the drive. The state of a run lives
 * in `SetupRun`, and replacing `this.run` is how a run is given up. Work under way can't be
 * stopped by that, so code compares its own run with the current one after waiting. Steps on the
 * card go through one serial chain, and a repeated activation or build joins the one in flight.
 */
import { log } from '@corvel/log';
import {
  type ActivateFailure,
  type ActivateResult,
  type ActivationDetectResult,
  type ActivationProgress,
  type ActivationSpacePrecheck,
  type ActivationSummary,
  type AdoptLocalDataResult,
  type AdoptStatus,
  type BuildSpaceResult,
  isContinuable,
  type OnboardStep,
  type PinEntryResult,
  type PreparePinResult,
  type RecoveryDisclosureState,
  type SpaceProposal,
} from '#shared/activation';
import { serialChain } from '../order/serial-chain';
import type { WorkspaceSetup } from '../space/client-space';
import type { CardSetup, DetectInspection } from './activation-host';
import { AdoptionOffer, type AdoptionOfferDeps } from './adoption-offer';
import type { Detection } from './card-detection';
import type { CardSteps } from './card-steps';
import { mapChainError } from './chain-errors';
import { cardDisplayDigits, type ReplacementContext } from './classify-card';
import { type PinSteps, type ResetPins, SetupPin } from './setup-pin';
import { SetupRun } from './setup-run';
import { buildAgreedSpace } from './setup-space';

export interface SetupHostDeps extends AdoptionOfferDeps, ResetPins {
  card: PinSteps & Pick<CardSteps, 'readCard'>;
  detectCard(): Promise<Detection>;
  recoveryDisclosure(): Promise<RecoveryDisclosureState>;
  /**
   * Resolving means that the card is in service. A rejection is put into a result by
   * `mapChainError`, which also decides whether the PIN must go.
   */
  runChain(cardSn: string, pin: string, onStep: (step: OnboardStep) => void): Promise<void>;
  workspace: WorkspaceSetup;
  accountLabel(): string | null;
  computerLabel: string | null;
  nowMs?: () => number;
}

const CARD_CHANGED = { ok: false, reason: 'card-changed' } as const;
const UNKNOWN = { ok: false, reason: 'unknown' } as const;

/** Leads one run of setup at a time. Nothing of it outlasts the process. */
export class SetupHost implements CardSetup {
  private run: SetupRun | null = null;
  private replacementCtx: ReplacementContext | null = null;
  private step: OnboardStep | null = null;
  private readonly pin: SetupPin;
  private readonly offer: AdoptionOffer;
  /** A run that was given up may still be at work on the card; the next one waits for it. */
  private readonly inTurn = serialChain();
  /**
   * Keyed by the run, so a press in a new run can't join the activation of an abandoned one. Weak
   * keys keep no finished run alive.
   */
  private readonly activations = new WeakMap<SetupRun, Promise<ActivateResult>>();
  private readonly builds = new WeakMap<SetupRun, Promise<BuildSpaceResult>>();

  constructor(private readonly deps: SetupHostDeps) {
    this.pin = new SetupPin(deps.card, deps);
    this.offer = new AdoptionOffer(deps);
  }

  /**
   * The PIN is dropped explicitly because work in progress may still hold the run object after it
   * is replaced by null.
   */
  reset(): void {
    this.run?.dropPin();
    this.run = null;
    this.offer.withdraw();
  }

  /** Leaves the run as it is. */
  async inspect(): Promise<DetectInspection> {
    const { replacement, ...inspection } = await this.deps.detectCard();
    // Other outcomes leave the last context alone. A card found to be another than the account's
    // clears it, unless the detection brings a new one.
    if (replacement || inspection.result.outcome === 'account-has-other-card')
      this.replacementCtx = replacement ?? null;
    return inspection;
  }

  async detect(): Promise<ActivationDetectResult> {
    const { result, cardSn, replacement } = await this.deps.detectCard();
    this.replacementCtx = replacement ?? null;
    if (cardSn === undefined || !isContinuable(result)) {
      this.reset();
      return result;
    }
    // Detecting the same card again keeps its run, and with it the PIN and the activation. A
    // different serial number, say `NEXT` after `CARD`, starts from nothing.
    if (this.run?.cardSn !== cardSn) this.run = new SetupRun(cardSn, this.deps.nowMs ?? Date.now);
    // A result without the field, such as `already-current-account`, counts as partial: the card
    // isn't new to the account, so neither the consent nor the factory PIN is asked for.
    this.run.partial = !('partial' in result) || result.partial;
    this.run.predecessorSn = replacement?.oldCardSn;
    return result;
  }

  /** The data recovery that the card that was last classified was sent for. Outlasts a reset. */
  replacementCaseId(): string | null {
    return this.replacementCtx?.caseId ?? null;
  }

  summary(): ActivationSummary {
    return {
      accountLabel: this.deps.accountLabel(),
      cardLabel: this.run && `•••• ${cardDisplayDigits(this.run.cardSn)}`,
      computerLabel: this.deps.computerLabel,
    };
  }

  preparePin(): Promise<PreparePinResult> {
    // The run is fixed when the request is made, not when its turn comes, so a queued step can't
    // slip over to a card detected later.
    return this.asStepOf(this.run, (run) => this.pin.prepare(run));
  }

  setPin(pin: string): Promise<PinEntryResult> {
    return this.asStepOf(this.run, (run) => this.pin.set(run, pin));
  }

  verifyPin(pin: string): Promise<PinEntryResult> {
    return this.asStepOf(this.run, (run) => this.pin.verify(run, pin));
  }

  activate(): Promise<ActivateResult> {
    return this.once(this.activations, this.run, (run) =>
      this.putIntoService(run).finally(() => {
        // Cleared on success and failure alike, and still within the turn, so it can't wipe the
        // progress of the next run.
        this.step = null;
      }),
    );
  }

  progress(): ActivationProgress {
    return { step: this.step };
  }

  async precheckSpace(): Promise<ActivationSpacePrecheck> {
    const run = this.activatedRun();
    return run ? this.deps.workspace.precheckWorkspace(run.cardSn) : { kind: 'card-changed' };
  }

  buildSpace(agreed: SpaceProposal): Promise<BuildSpaceResult> {
    return this.once(this.builds, this.activatedRun(), async (run) => {
      const card = await this.deps.card.readCard();
      // The card may have been swapped since the activation. The drive must belong to the card
      // that was activated, so anything else ends the step.
      if (card.kind !== 'ok' || card.cardSn !== run.cardSn) return CARD_CHANGED;
      const result = await buildAgreedSpace(this.deps.workspace, run.cardSn, agreed);
      // After these two outcomes setup needs the PIN no more. Other refusals, such as `changed`,
      // leave it in place.
      if (result.ok || result.reason === 'conflict') run.dropPin();
      return result;
    });
  }

  async adoptStatus(currentSn: string | null): Promise<AdoptStatus> {
    // The card of an activated run goes before the one that the caller names.
    const cardSn = this.activatedRun()?.cardSn ?? currentSn;
    return cardSn === null ? { available: false } : this.offer.look(cardSn);
  }

  adoptPendingLocalData(currentSn: string | null): Promise<AdoptLocalDataResult> {
    return this.offer.accept(this.activatedRun()?.cardSn ?? currentSn);
  }

  /**
   * The order matters: consent first, then the PIN, then a fresh look at the card, and only then
   * the chain, which changes things. Each wait before the chain can outlast the run, so the run is
   * compared again after it.
   */
  private async putIntoService(run: SetupRun): Promise<ActivateResult> {
    if (!run.partial) {
      const { state } = await this.deps.recoveryDisclosure();
      if (state !== 'confirmed')
        return state === 'required' ? { ok: false, reason: 'consent-required' } : UNKNOWN;
    }
    if (this.run !== run) return CARD_CHANGED;
    const pin = run.takePin();
    // Nothing was entered, the time is over, or an earlier failure has dropped the PIN.
    if (pin === null) return { ok: false, reason: 'pin-expired' };

    const detection = await this.deps.detectCard();
    // Whoever has signed out meanwhile has ended the run.
    const refusal = this.run === run ? refusalOf(detection, run.cardSn) : CARD_CHANGED;
    // `asStepOf` ends a run only for `card-changed` and `blocked`, so a locked card has to end it
    // here.
    if (refusal?.reason === 'locked') this.reset();
    if (refusal) return refusal;
    // Keeps a predecessor that is already known. On a retry the detection may no longer name it,
    // though its data still waits to be moved.
    run.predecessorSn ??= detection.replacement?.oldCardSn;

    try {
      this.step = 'account';
      await this.deps.runChain(run.cardSn, pin, (step) => {
        this.step = step;
      });
    } catch (error) {
      log.warn(`[setup] the card was not put into service, at "${this.step}"`, error);
      const { result, dropPin } = mapChainError(error);
      if (dropPin) run.dropPin();
      return result;
    }
    // Set before the data is handed over: if that fails, the card is in service all the same and
    // its space can be prepared. A retry goes through the chain again.
    run.activated = true;
    return this.handOverLocalData(run);
  }

  /** A replacement card takes over at once what its predecessor has left here; on another computer the user is asked. */
  private async handOverLocalData({ cardSn, predecessorSn, partial }: SetupRun): Promise<ActivateResult> {
    if (predecessorSn !== undefined) {
      const adopted = await this.deps.localData.adoptLocalData(predecessorSn, cardSn);
      return adopted ? this.openAdoptedSpace(cardSn) : { ok: false, reason: 'failed', retryable: true };
    }
    // An offer is looked for only when the card was in use before; a card new to the account gets
    // a plain success.
    const adoptable = partial && (await this.offer.look(cardSn)).available;
    return adoptable ? { ok: true, localData: 'adoptable' } : { ok: true };
  }

  /** One that can't be opened fails no setup: the check of the data, which comes next, tells of it. */
  private async openAdoptedSpace(cardSn: string): Promise<ActivateResult> {
    const { workspace } = this.deps;
    const space = workspace.precheckWorkspace(cardSn);
    if (space.kind !== 'ok' || !space.existing) return { ok: true };
    // The chain is over by now, so progress shouldn't go on showing its last step while the drive
    // opens.
    this.step = null;
    await workspace
      .buildWorkspace(cardSn)
      .catch((error) => log.warn('[setup] the drive did not open', error));
    return { ok: true, localData: 'adopted' };
  }

  private activatedRun(): SetupRun | null {
    return this.run?.activated ? this.run : null;
  }

  /** A second request of the same run joins the first. */
  private once<Result extends StepResult>(
    flights: WeakMap<SetupRun, Promise<Result>>,
    run: SetupRun | null,
    work: (run: SetupRun) => Promise<Result>,
  ): Promise<Result | typeof CARD_CHANGED> {
    if (run === null) return Promise.resolve(CARD_CHANGED);
    // The entry goes once the work has settled, whatever the outcome. Joining is therefore limited
    // to requests made meanwhile, and a later press starts afresh.
    const flight = flights.get(run) ?? this.asStepOf(run, work).finally(() => flights.delete(run));
    flights.set(run, flight);
    return flight;
  }

  /** Steps take turns on the card. One that finds the card changed or blocked ends its run, and no other. */
  private async asStepOf<Run extends SetupRun | null, Result extends StepResult>(
    run: Run,
    work: (run: Run) => Promise<Result>,
  ): Promise<Result> {
    const result = await this.inTurn(() => work(run));
    const ends = !result.ok && (result.reason === 'card-changed' || result.reason === 'blocked');
    // Without the comparison, an abandoned run that fails late with `card-changed` would end the
    // run that has replaced it.
    if (ends && this.run === run) this.reset();
    return result;
  }
}

type StepResult = { ok: true } | { ok: false; reason: string };

/** Why the card that was just looked at again may not be put into service; null when it may. */
function refusalOf({ result, cardSn }: Detection, expectedSn: string): ActivateFailure | null {
  // A card or a service that didn't answer has changed nothing: the run stands for the next press.
  if (cardSn === undefined && result.outcome === 'unrecognized') return UNKNOWN;
  // Covers an empty reader too: with `no-card` there is no serial number, and that differs from
  // the expected one.
  if (cardSn !== expectedSn) return CARD_CHANGED;
  if (isContinuable(result)) return null;
  if (result.outcome === 'unknown') return UNKNOWN;
  const locked = result.outcome === 'lost-or-blocked' && result.blockedReason === 'locked';
  // A blocked card takes the detection along, so that the caller can tell what blocks it, for
  // instance a reported loss.
  return locked ? { ok: false, reason: 'locked' } : { ok: false, reason: 'blocked', detect: result };
}

/*
 * Checks whether the data of each recovery area can be reached with the card at hand, and picks
 * one of three screens for it. The vault's status comes first: a card that is due a new PIN gets
 * the PIN flow, and a status that needs the card or its PIN gets a prompt; otherwise the findings
 * show. A verification's answer is kept in local state, from which the findings take their title,
 * tone, areas and main action. While it runs, a timer asks for the case again to learn whether the
 * key materials are still pending.
 */
import { lookup, type TextKey } from '@corvel/i18n';
import { useAtomSelector, useAtomValue, useRuntime } from '@corvel/page-runtime/react';
import { type ReactNode, useEffect, useRef, useState } from 'react';
import { type AreaCheck, RECOVERY_AREAS, type RecoveryVerifyResult } from '#shared/recovery';
import type { VaultStatus } from '#shared/vault';
import {
  Alert,
  CheckCircleIcon,
  CircularProgress,
  CloudModuleIcon,
  LongWait,
  MessagingModuleIcon,
  PinPadIcon,
  PlugDuotoneIcon,
  ShieldIcon,
  type StatusTone,
  VaultModuleIcon,
  WarningIcon,
  WorkspaceModuleIcon,
} from '../kit';
import { formatRecordTime } from '../lib/format-date';
import { useAnswer } from '../lib/use-answer';
import { useBusy } from '../lib/use-busy';
import { useNavigate } from '../navigation/nav-intent';
import { Facts, MainAction, OtherAction, StepPage, WayBack } from '../onboard';
import { ResetPinFlow, type ResetPinFlowProps, type ResetPinPhase } from '../settings/card/reset-pin-flow';
import { usePaneFocus } from '../settings/use-pane-focus';
import { useVaultStatusActions, VAULT_LOADING_VIEW, vaultStatusView } from '../vault/vault-status';
import './recovery.css';
import type { RecoveryApi } from './use-application';

/**
 * `not-ready` is split off because it finds nothing out about the areas: verify() reacts to it at
 * once and it is never stored as a result.
 */
export type VerificationResult = Exclude<RecoveryVerifyResult, { state: 'not-ready' }>;

interface RecoveryVerifyPageProps {
  onExit: () => void;
  /** No case can be read that waits for this. */
  onNotReady: () => void;
  api: RecoveryApi;
}

/**
 * Findings reads label and glyph from here for each entry of RECOVERY_AREAS without a fallback, so
 * an area added there needs an entry here.
 */
const AREAS = {
  space: { label: 'datarecovery.verify.area.space', glyph: WorkspaceModuleIcon },
  vault: { label: 'datarecovery.verify.area.vault', glyph: VaultModuleIcon },
  conversation: { label: 'datarecovery.verify.area.conversation', glyph: MessagingModuleIcon },
  cloud: { label: 'datarecovery.verify.area.cloud', glyph: CloudModuleIcon },
} as const;

/**
 * The two added states come from no verification: `pending` stands for an area without a result,
 * `checking` for one while a run is on.
 */
type AreaState = AreaCheck | 'pending' | 'checking';

/**
 * `none` has the check mark of `ok` but a neutral tone: nothing is amiss, yet nothing was
 * confirmed either. As a full Record, it stops compiling if AreaCheck gains a state that has no
 * entry here.
 */
const AREA_STATES: Record<AreaState, { text: TextKey; tone: StatusTone; mark?: ReactNode }> = {
  pending: { text: 'datarecovery.verify.state.pending', tone: 'neutral' },
  checking: {
    text: 'datarecovery.verify.state.checking',
    tone: 'primary',
    mark: <CircularProgress size={16} />,
  },
  ok: { text: 'datarecovery.verify.state.ok', tone: 'success', mark: <CheckCircleIcon /> },
  none: { text: 'datarecovery.verify.state.none', tone: 'neutral', mark: <CheckCircleIcon /> },
  incomplete: { text: 'datarecovery.verify.state.incomplete', tone: 'warning', mark: <WarningIcon /> },
  unknown: { text: 'datarecovery.verify.state.unknown', tone: 'warning', mark: <WarningIcon /> },
};

/**
 * Keyed by the state of the last result; `none` here means that there is no result yet, unlike the
 * `none` of a single area. The action of `completed` leads on to the overview, while the other
 * three label a button that runs the verification.
 */
const RESULTS: Record<
  'none' | 'completed' | 'incomplete' | 'unknown',
  { title: TextKey; description?: TextKey; tone: StatusTone; action: TextKey }
> = {
  none: {
    title: 'datarecovery.verify.title',
    description: 'datarecovery.verify.desc',
    tone: 'primary',
    action: 'datarecovery.verify.start',
  },
  completed: {
    title: 'datarecovery.verify.done',
    description: 'datarecovery.verify.done-desc',
    tone: 'success',
    action: 'datarecovery.verify.back-overview',
  },
  incomplete: {
    title: 'datarecovery.verify.incomplete',
    description: 'datarecovery.verify.incomplete-desc',
    tone: 'warning',
    action: 'datarecovery.verify.continue',
  },
  unknown: { title: 'datarecovery.verify.unknown', tone: 'warning', action: 'datarecovery.verify.check' },
};

/** An account with thousands of files takes a minute or so: the page looks this often what it waits for. */
const LOOK_MS = 1000;

/** With the replacement card and its PIN: can the data of each area be reached again? */
export function RecoveryVerifyPage({ onExit, onNotReady, api }: RecoveryVerifyPageProps) {
  const { atoms } = useRuntime();
  // The atom itself is kept beside its value: after its await, verify() needs the status of that
  // moment, and `vault` would still be the one of the render it started in.
  const status = atoms.get('vault.status');
  const isOpeningDrive = useAtomSelector(atoms.get('space.status'), ({ kind }) => kind === 'opening');
  const vault = useAtomValue(status);
  const navigate = useNavigate();
  const [result, setResult] = useState<VerificationResult | null>(null);
  // TypeScript narrows `vault` to CardNeed through this constant, which CardNeeded relies on
  // below. That works only while both are declared with `const`.
  const isCardNeeded = needsCard(vault);
  // A ref, so that a verification under way sees the count change. If it starts at 0 and the card
  // is taken out and put back, the count is 1 when the answer comes, and an `incomplete` found
  // before that is dropped although a card is there again.
  const cardsGone = useRef(0);
  const [running, during] = useBusy();
  const awaitsMaterials = useAwaitsMaterials(running, api);
  const [reached, setReached] = useState<ResetPinPhase>('entry');
  const asksPin = vault.kind === 'pin-required';
  const newPinDue = asksPin && vault.newPinDue === true;
  // The phase counts as well as the vault's word: once the form is reached, the PIN screen stays
  // even if `newPinDue` falls away while the card still asks for its PIN.
  const isResetting = newPinDue || reached === 'form' || reached === 'forced';
  // A card that comes back begins anew.
  if (reached !== 'entry' && !(asksPin && isResetting)) setReached('entry');

  // What was found counts for as long as the card stays. Only a completed recovery is over for good.
  useEffect(() => {
    // The effect also runs when the card is back, and that must neither count nor clear anything.
    if (!isCardNeeded) return;
    cardsGone.current += 1;
    setResult((last) => (last?.state === 'completed' ? last : null));
  }, [isCardNeeded]);

  // Stores an answer only if it still holds: `completed` in any case, the others only if no card
  // went missing meanwhile. A rejected call is treated as `not-ready`, which reaches the parent
  // only if the card isn't what is lacking.
  async function verify() {
    const goneBefore = cardsGone.current;
    const found = await api.verify().catch(() => ({ state: 'not-ready' }) as const);
    if (found.state === 'not-ready') {
      // What the card needs shows by itself, and its owner may be at it already.
      if (!needsCard(status.get())) onNotReady();
    } else if (found.state === 'completed' || cardsGone.current === goneBefore) setResult(found);
  }

  const wayBack = <WayBack onClick={onExit}>{lookup('datarecovery.back')}</WayBack>;
  // Also after a refusal that shows the card to have a PIN: whoever takes their new one for set would lock it.
  if (asksPin && isResetting) {
    return (
      <StepPage
        data-testid="recovery-new-pin"
        glyph={PinPadIcon}
        title={lookup('datarecovery.verify.title')}
        footer={wayBack}
      >
        <PinReset pin={newPinDue ? 'reset' : 'required'} reached={reached} onPhase={setReached} />
      </StepPage>
    );
  }
  // A completed result passes this prompt by, so its record and the way to the overview stay on
  // screen after the card is taken out.
  if (isCardNeeded && result?.state !== 'completed') return <CardNeeded vault={vault} footer={wayBack} />;
  // The way to the overview calls onExit only after the navigation has resolved, so this page
  // stays until then.
  return (
    <Findings
      result={result}
      running={running}
      awaitsMaterials={awaitsMaterials}
      isOpeningDrive={isOpeningDrive}
      onVerify={() => during(verify())}
      onExit={onExit}
      onEnterOverview={() => void navigate('overview').then(onExit)}
    />
  );
}

/** Whether a verification that takes its time waits for the service to make the keys ready. */
function useAwaitsMaterials(running: boolean, api: RecoveryApi): boolean {
  // Counts the ticks of the current run and serves as the key of each question. A run of 3.5
  // seconds asks at 1, 2 and 3; one that ends within the first second never asks, since 0 is
  // passed on as null.
  const [looks, setLooks] = useState(0);
  // Set back during render, so that the next run doesn't start with the last count and ask at
  // once.
  if (!running && looks > 0) setLooks(0);
  useEffect(() => {
    if (!running) return;
    const timer = setInterval(() => setLooks((count) => count + 1), LOOK_MS);
    return () => clearInterval(timer);
  }, [running]);
  const entry = useAnswer(looks || null, () => api.entry());
  // No answer yet, a failed one and a case in another state all count as not waiting: the notice
  // shows only when the service has said `pending`.
  return entry !== null && entry !== 'failed' && entry.state === 'verify' && entry.materials === 'pending';
}

/** As in the settings, the keyboard goes on with each step. */
function PinReset(props: ResetPinFlowProps) {
  const pane = useRef<HTMLDivElement>(null);
  usePaneFocus(pane);
  return (
    <div ref={pane}>
      <ResetPinFlow {...props} />
    </div>
  );
}

type CardNeed = VaultStatus & { kind: 'card' | 'pin-required' };

/**
 * Used both for rendering and by verify() after its await, so the two can't disagree on when the
 * card is what's lacking.
 */
const needsCard = (vault: VaultStatus): vault is CardNeed =>
  vault.kind === 'card' || vault.kind === 'pin-required';

/** By the vault's panel. Everywhere else it is another card that is needed, or none is there. */
const HINTS: Readonly<Record<string, TextKey | undefined>> = {
  checking: 'settings.hw.checking',
  unknown: 'settings.hw.unknown',
  'pin-locked': 'settings.hw.pin-locked',
  'multi-card': 'drawer.card-status.multiple.detail',
  'card-lost': 'activation.result.blocked.lost',
  'loss-unverifiable': 'activation.result.blocked.loss-unverifiable',
  'pin-required': 'datarecovery.verify.pin-hint',
};

interface CardNeededProps {
  vault: CardNeed;
  footer: ReactNode;
}

function CardNeeded({ vault, footer }: CardNeededProps) {
  const { onAction, busy, pinDialog } = useVaultStatusActions(vault, 'return-task');
  const view = vaultStatusView(vault);
  // A view that isn't a status has no panel of its own, so the loading one stands in and
  // `panel.state` can be read either way.
  const panel = view.kind === 'status' ? view.status : VAULT_LOADING_VIEW;
  // The button must do something in every state, so a panel without an action gets a new look for
  // the card.
  const action = panel.action ?? 'recheck-connection';
  // Only `verify-pin` changes the look of the page. Any other action runs as the panel names it,
  // but under the label for trying again.
  const asksPin = action === 'verify-pin';
  return (
    <StepPage
      data-testid="recovery-verify"
      data-access={asksPin ? 'pin-required' : 'blocked'}
      glyph={asksPin ? PinPadIcon : PlugDuotoneIcon}
      title={lookup('datarecovery.verify.title')}
      description={lookup('datarecovery.verify.desc')}
      actions={
        <MainAction
          loading={busy}
          onClick={() => onAction(action)}
          data-testid={asksPin ? 'recovery-verify-pin' : 'recovery-verify-retry'}
        >
          {lookup(asksPin ? 'settings.hw.verify-pin' : 'activation.action.retry-detect')}
        </MainAction>
      }
      footer={footer}
    >
      <Alert role="status">{lookup(HINTS[panel.state] ?? 'datarecovery.verify.connect')}</Alert>
      {pinDialog}
    </StepPage>
  );
}

/**
 * Holds no state of its own: everything shown follows from the props, with `running` taking
 * precedence over the last result in the list of areas.
 */
export function Findings({
  result,
  running,
  awaitsMaterials = false,
  isOpeningDrive = false,
  onVerify,
  onExit,
  onEnterOverview,
}: {
  /** Of the last verification. */
  result: VerificationResult | null;
  running: boolean;
  awaitsMaterials?: boolean;
  /** Which can take long. */
  isOpeningDrive?: boolean;
  onVerify: () => void;
  onExit: () => void;
  onEnterOverview: () => void;
}) {
  const outcome = result?.state ?? 'none';
  // Narrowing passes through this constant too, which is why `result.record` can be read below
  // without another check.
  const completed = result?.state === 'completed';
  // Either source is enough: the timer's answer during a run, or the last result, whose word
  // stands until another replaces it. The notice is mere information during a run and a warning
  // after it.
  const isPending = awaitsMaterials || (result?.materials === 'pending' && !completed);
  const { title, description, tone, action } = RESULTS[outcome];
  // In a second run an area last found `incomplete` goes back to `checking`, so that no old
  // finding passes for a new one. Without a run or a result it is `pending`.
  const areas = RECOVERY_AREAS.map((area) => {
    const state: AreaState = running ? 'checking' : (result?.areas[area] ?? 'pending');
    return {
      glyph: AREAS[area].glyph,
      label: lookup(AREAS[area].label),
      state,
      value: <AreaValue state={state} />,
      testId: `recovery-area-${area}`,
    };
  });
  return (
    <StepPage
      data-testid="recovery-verify"
      data-access="verified"
      data-result={outcome}
      glyph={tone === 'warning' ? WarningIcon : ShieldIcon}
      tone={tone}
      working={running}
      title={lookup(title)}
      description={description && lookup(description)}
      actions={
        <>
          <MainAction
            loading={running}
            onClick={completed ? onEnterOverview : onVerify}
            data-testid={completed ? 'recovery-verify-done' : 'recovery-verify-start'}
          >
            {lookup(action)}
          </MainAction>
          {!completed && (
            <OtherAction disabled={running} onClick={onExit}>
              {lookup('datarecovery.back')}
            </OtherAction>
          )}
        </>
      }
    >
      <div className="cvl-step__text">
        {completed && <CaseRecord {...result.record} />}
        <Facts label={lookup('datarecovery.verify.title')} facts={areas} aria-live="polite" />
        {isPending && (
          <Alert severity={running ? 'info' : 'warning'}>
            {lookup('datarecovery.verify.materials-pending')}
          </Alert>
        )}
        {running && isOpeningDrive && (
          <div role="status">
            <LongWait text="space.opening.long" />
          </div>
        )}
      </div>
    </StepPage>
  );
}

function AreaValue({ state }: { state: AreaState }) {
  const { text, tone, mark } = AREA_STATES[state];
  return (
    <span className="cvl-recovery-area" data-tone={tone}>
      {mark}
      {lookup(text)}
    </span>
  );
}

/**
 * An empty case number and a time that can't be formatted are both shown as unreadable, so neither
 * row is left blank.
 */
function CaseRecord({ caseId, completedAt }: { caseId: string; completedAt: string | null }) {
  const unreadable = lookup('datarecovery.record.unreadable');
  return (
    <Facts
      label={lookup('datarecovery.record.label')}
      data-testid="recovery-record"
      facts={[
        { label: lookup('datarecovery.record.case'), value: caseId || unreadable },
        {
          label: lookup('datarecovery.record.completed-at'),
          value: formatRecordTime(completedAt, '/') ?? unreadable,
        },
      ]}
    />
  );
}

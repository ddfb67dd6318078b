import { lookup, type TextKey } from '@corvel/i18n';
import type { ReactNode } from 'react';
import type { CvlClient } from '#shared/cvl-client';
import { type AreaCheck, RECOVERY_AREAS, type RecoveryCardAccess } from '#shared/recovery';
import {
  Alert,
  CheckCircleIcon,
  CircularProgress,
  CloudModuleIcon,
  MessagingModuleIcon,
  PinPadIcon,
  PinVerifyDialog,
  PlugDuotoneIcon,
  ShieldIcon,
  type StatusTone,
  usePinDialog,
  VaultModuleIcon,
  WarningIcon,
  WorkspaceModuleIcon,
} from '../kit';
import { formatRecordTime } from '../lib/format-date';
import { useNavigate } from '../navigation/nav-intent';
import { Facts, MainAction, OtherAction, StepPage, WayBack } from '../onboard';
import { NewPinForm } from '../settings/card/reset-pin-flow';
import { useNewPinDue } from '../space/use-card-status';
import './recovery.css';
import type { RecoveryApi } from './use-application';
import { type RecoveryVerifyState, useVerification } from './use-verification';

export interface RecoveryVerifyPageProps {
  access: RecoveryCardAccess;
  onExit: () => void;
  api?: RecoveryApi;
  spaceApi?: Pick<CvlClient['space'], 'verifyPin' | 'checkSession'>;
}

const AREAS = {
  space: { label: 'datarecovery.verify.area.space', glyph: WorkspaceModuleIcon },
  vault: { label: 'datarecovery.verify.area.vault', glyph: VaultModuleIcon },
  conversation: { label: 'datarecovery.verify.area.conversation', glyph: MessagingModuleIcon },
  cloud: { label: 'datarecovery.verify.area.cloud', glyph: CloudModuleIcon },
} as const;

type AreaState = AreaCheck | 'pending' | 'checking';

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

/** With the replacement card and its PIN: can the data of each area be reached again? */
export function RecoveryVerifyPage({
  access,
  onExit,
  api = cvlClient.recovery,
  spaceApi = cvlClient.space,
}: RecoveryVerifyPageProps) {
  const { state, lookAgain, verify, pinVerified } = useVerification(api, access);
  const navigate = useNavigate();
  const pin = usePinDialog({
    verify: (typed) => spaceApi.verifyPin({ pin: typed }),
    recheck: () => spaceApi.checkSession(),
    onSettled: (result) => (result.ok || result.reason === 'not-needed' ? pinVerified() : void lookAgain()),
  });
  const wayBack = <WayBack onClick={onExit}>{lookup('datarecovery.back')}</WayBack>;
  if (useNewPinDue()) {
    return (
      <StepPage
        data-testid="recovery-new-pin"
        glyph={PinPadIcon}
        title={lookup('settings.rpin.forced.title')}
        footer={wayBack}
      >
        <NewPinForm />
      </StepPage>
    );
  }
  return (
    <>
      {state.access === 'verified' ? (
        <Findings
          state={state}
          onVerify={verify}
          onExit={onExit}
          onEnterOverview={() => void navigate('overview').then(onExit)}
        />
      ) : (
        <CardNeeded state={state} onPin={pin.show} onLookAgain={lookAgain} footer={wayBack} />
      )}
      <PinVerifyDialog {...pin.dialog} purpose="return-task" />
    </>
  );
}

interface CardNeededProps {
  state: RecoveryVerifyState;
  onPin: () => void;
  onLookAgain: () => void;
  footer: ReactNode;
}

function CardNeeded({ state: { access, looking }, onPin, onLookAgain, footer }: CardNeededProps) {
  const needsPin = access === 'pin-required';
  return (
    <StepPage
      data-testid="recovery-verify"
      data-access={access}
      glyph={needsPin ? PinPadIcon : PlugDuotoneIcon}
      title={lookup('datarecovery.verify.title')}
      description={lookup('datarecovery.verify.desc')}
      actions={
        <MainAction
          loading={looking}
          onClick={needsPin ? onPin : onLookAgain}
          data-testid={needsPin ? 'recovery-verify-pin' : 'recovery-verify-retry'}
        >
          {lookup(needsPin ? 'settings.hw.verify-pin' : 'activation.action.retry-detect')}
        </MainAction>
      }
      footer={footer}
    >
      <Alert role="status">
        {lookup(needsPin ? 'datarecovery.verify.pin-hint' : 'datarecovery.verify.connect')}
      </Alert>
    </StepPage>
  );
}

export function Findings({
  state: { result, running },
  onVerify,
  onExit,
  onEnterOverview,
}: {
  state: RecoveryVerifyState;
  onVerify: () => void;
  onExit: () => void;
  onEnterOverview: () => void;
}) {
  const outcome = result?.state ?? 'none';
  const completed = result?.state === 'completed';
  const { title, description, tone, action } = RESULTS[outcome];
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
        {result?.materials === 'pending' && !completed && (
          <Alert severity="warning">{lookup('datarecovery.verify.materials-pending')}</Alert>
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

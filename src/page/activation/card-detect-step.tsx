import { lookup } from '@corvel/i18n';
import type { CardPresenceView } from '@corvel/shell-contract/card-presence';
import { type ReactNode, useEffect, useEffectEvent, useRef, useState } from 'react';
import { PlugDuotoneIcon, WarningIcon } from '../kit';
import { MainAction, StatusLine, StepPage, useWhileShown } from '../onboard';
import './activation.css';
import { type ActivationDeps, detectCardOnce } from './activation-requests';
import { BackToIntro } from './back-to-intro';
import { CardPicture } from './card-picture';
import { detectOutcomeText, type RefusedCard } from './detect-outcome-text';
import type { ReplacementStage } from './wizard-pages';

type ConnectStatus = 'waiting' | 'checking' | 'removed' | 'multiple';
type CardConnectState = { kind: ConnectStatus } | { kind: 'result'; result: RefusedCard };

export interface CardDetectStepProps {
  presence: CardPresenceView;
  intentDeps: ActivationDeps;
  cameBackRemoved: boolean;
  onNotActivated: () => void;
  onAlreadyCurrent: () => void;
  onReplacement: (stage: ReplacementStage) => void;
  onBackToIntro: () => void;
}

/** Has each card that is inserted looked at once, and leads on with it or says why not. */
export function CardDetectStep({
  presence,
  intentDeps,
  cameBackRemoved,
  onBackToIntro,
  ...routes
}: CardDetectStepProps) {
  const { connection, cardState, serial } = presence;
  const [view, setView] = useState<CardConnectState>({ kind: cameBackRemoved ? 'removed' : 'waiting' });
  /** Null for a card that has none; undefined without a card. */
  const lastSerial = useRef<string | null>(undefined);
  const requests = useRef(0);
  const whileShown = useWhileShown();

  /** What is still being found out is about a card that has gone: the next one must not be given that answer. */
  function forgetCard() {
    lastSerial.current = undefined;
    requests.current++;
    detectCardOnce.reset();
  }

  async function detect() {
    const mine = ++requests.current;
    setView({ kind: 'checking' });
    const result = await whileShown(detectCardOnce(intentDeps));
    if (mine !== requests.current) return;
    switch (result.outcome) {
      case 'not-activated':
        return routes.onNotActivated();
      case 'already-current-account':
        return routes.onAlreadyCurrent();
      case 'replacement-card':
        return routes.onReplacement(result.replacementStage);
      case 'no-card':
      case 'multiple-cards':
        forgetCard();
        return setView({ kind: result.outcome === 'no-card' ? 'removed' : 'multiple' });
      default:
        return setView({ kind: 'result', result });
    }
  }

  const follow = useEffectEvent((now: Pick<CardPresenceView, 'connection' | 'cardState' | 'serial'>) => {
    if (now.connection !== 'connected') {
      forgetCard();
      setView(now.connection === 'multi-card' ? { kind: 'multiple' } : withoutCard);
    } else if (now.cardState === 'present-querying') {
      setView((shown) => (shown.kind === 'result' ? shown : { kind: 'checking' }));
    } else if (now.serial !== lastSerial.current) {
      forgetCard();
      lastSerial.current = now.serial;
      void detect();
    }
  });
  useEffect(() => follow({ connection, cardState, serial }), [connection, cardState, serial]);

  if (view.kind !== 'result') return <CardConnectView status={view.kind} onBackToIntro={onBackToIntro} />;
  return <DetectResultView result={view.result} onRetry={detect} onBackToIntro={onBackToIntro} />;
}

function withoutCard({ kind }: CardConnectState): CardConnectState {
  return { kind: kind === 'waiting' || kind === 'multiple' ? 'waiting' : 'removed' };
}

export function CardConnectView({
  status,
  onBackToIntro,
}: {
  status: ConnectStatus;
  onBackToIntro: () => void;
}) {
  return (
    <StepPage
      data-testid="activation-connect"
      data-status={status}
      glyph={PlugDuotoneIcon}
      working={status === 'checking'}
      title={lookup('activation.connect.title')}
      description={lookup('activation.connect.desc')}
      footer={<BackToIntro disabled={status === 'checking'} onClick={onBackToIntro} />}
    >
      <CardPicture className="cvl-connect-picture" />
      {statusLineOf(status)}
    </StepPage>
  );
}

function statusLineOf(status: ConnectStatus): ReactNode {
  switch (status) {
    case 'waiting':
      return <StatusLine mark={<PlugDuotoneIcon />} text={lookup('activation.connect.waiting')} />;
    case 'checking':
      return (
        <StatusLine
          text={lookup('activation.check.title')}
          hint={lookup('activation.check.keep-connected')}
        />
      );
    case 'removed':
      return (
        <StatusLine
          tone="warning"
          mark={<PlugDuotoneIcon />}
          text={lookup('activation.connect.removed')}
          hint={lookup('activation.connect.reinsert')}
        />
      );
    case 'multiple':
      return (
        <StatusLine tone="warning" mark={<WarningIcon />} text={lookup('activation.connect.multiple')} />
      );
  }
}

interface DetectResultViewProps {
  result: RefusedCard;
  onRetry: () => void;
  onBackToIntro: () => void;
}

export function DetectResultView({ result, onRetry, onBackToIntro }: DetectResultViewProps) {
  const { title, description } = detectOutcomeText(result);
  return (
    <StepPage
      data-testid="activation-detect-result"
      data-outcome={result.outcome}
      glyph={WarningIcon}
      tone="warning"
      title={lookup(title)}
      description={lookup(description)}
      actions={
        <MainAction onClick={onRetry} data-testid="activation-retry">
          {lookup('activation.action.retry-detect')}
        </MainAction>
      }
      footer={<BackToIntro onClick={onBackToIntro} />}
    />
  );
}

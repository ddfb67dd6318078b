import type { PollTier } from '@corvel/card-host/poll-governor';
import type {
  CardPreflightView,
  CardPresenceView,
  RendererCard,
  RendererCardEvent,
} from '@corvel/shell-contract/card-presence';
import type { Request } from './requests';

export interface CardEvents {
  'card.presence': RendererCardEvent;
  'card.preflight': CardPreflightView;
  'notifications.changed': undefined;
}

export interface CardRequests {
  'card.presenceSnapshot': Request<undefined, RendererCard | null>;
  'card.preflightSnapshot': Request<undefined, CardPreflightView>;
  'card.realSourceStats': Request<undefined, RealSourceStats>;
  'notifications.unreadCount': Request<undefined, number>;
  'dev.inject': Request<DevInjectAction, undefined>;
}

/** Whether the user's session counts as valid, apart from the card's own login. */
export interface SessionView {
  effectiveValid: boolean;
  continuityKnown: boolean;
}

/** Where the main process takes its card facts from. */
export interface SignalSource {
  /** The one card known now. That several cards are inserted shows only in the events. */
  snapshot(): RendererCard | null;
  presenceView(): CardPresenceView;
  preflightSnapshot(): CardPreflightView;
  unreadCount(): number;
  sessionView(): SessionView;
  inject(action: DevInjectAction): void;
}

/** What the development panel can inject. The last four kinds concern the overlays, not the card. */
export type DevInjectAction =
  | { kind: 'card'; state: 'inserted' | 'removed' | 'multi-card' | 'locked' | 'fault' }
  | { kind: 'preflight'; blocked: boolean }
  | { kind: 'notifications-changed' }
  | { kind: 'out-of-order' }
  | { kind: 'duplicate' }
  | { kind: 'burst'; count: number }
  | { kind: 'session'; effectiveValid: boolean; continuityKnown: boolean }
  | { kind: 'overlay'; source: string; present: boolean }
  | { kind: 'os-modal'; programmaticallyClosable: boolean; requiresFatalPreemption: boolean }
  | { kind: 'continuation'; raw: unknown }
  | {
      kind: 'broker-health';
      mainAlive: boolean;
      overlayBrokerHealthy: boolean;
      controlLaneSaturated: boolean;
    };

export type RealSourceStats =
  | { enabled: false }
  | {
      enabled: true;
      tier: PollTier;
      /** Whether a card host can be started at all. */
      hostState: 'implemented' | 'stub';
      /** Everything published on "card.presence", placeholders and retractions included. */
      cardEvents: number;
      byType: Readonly<Record<string, number>>;
      resyncs: number;
    };

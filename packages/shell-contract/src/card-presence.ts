import type { CardState } from './card-status';

export const CARD_PRESENCE_TOPIC = 'card.presence';
export const CARD_PREFLIGHT_TOPIC = 'card.preflight';
export const NOTIFICATIONS_CHANGED_TOPIC = 'notifications.changed';

export interface CardStatusFlags {
  fault: boolean;
  loggedIn: boolean;
  activated: boolean;
  locked: boolean;
  boundToThisPC: boolean;
  /** Absent, not false, while the driver has not said whether a decrypt session is live. */
  decryptSessionActive?: boolean;
}

/** The card as pages and hosts see it. */
export interface RendererCard {
  /** Empty for a faulty card that reports none. */
  serial: string;
  state: CardState;
  status: CardStatusFlags;
  /** Milliseconds since the epoch. */
  lastQueryAt: number;
}

/** "dev-controlled-source" comes from the development source only. */
export type CardFaultError = 'comm-fail' | 'hardware-fault' | 'dev-controlled-source';

/** What is published on "card.presence". */
export type RendererCardEvent =
  /** Stands in while the first query of a newly seen card runs. */
  | { type: 'detecting' }
  | { type: 'inserted'; card: RendererCard }
  /** With an empty serial it takes back "detecting" or "multi-card-detected": no card was ever known. */
  | { type: 'removed'; serial: string; durationMs: number }
  | { type: 'state-changed'; card: RendererCard; prev: CardState }
  | { type: 'fault'; card: RendererCard; error: CardFaultError }
  | { type: 'multi-card-detected'; cnt: number };

/** What screens and hosts decide from. */
export interface CardPresenceView {
  connection: 'disconnected' | 'connected' | 'multi-card';
  cardState: CardState | null;
  serial: string | null;
  faulted: boolean;
  multiCardCount: number | null;
  status: CardStatusFlags | null;
}

export const INITIAL_CARD_PRESENCE_VIEW: Readonly<CardPresenceView> = Object.freeze({
  connection: 'disconnected',
  cardState: null,
  serial: null,
  faulted: false,
  multiCardCount: null,
  status: null,
});

export type CardPreflightView = { blocked: false } | { blocked: true; reasonCode: string };

export const CARD_PREFLIGHT_OK: CardPreflightView = Object.freeze({ blocked: false });

export function viewFromCard(card: RendererCard): CardPresenceView {
  return {
    connection: 'connected',
    cardState: card.state,
    serial: card.serial || null,
    // Failing communication faults a card whose own fault flag is clear.
    faulted: card.state === 'present-fault' || card.status.fault,
    multiCardCount: null,
    status: card.status,
  };
}

/** The view after an event. Main process and page both use it, so that they can't disagree. */
export function reduceCardPresence(view: CardPresenceView, event: RendererCardEvent): CardPresenceView {
  switch (event.type) {
    case 'inserted':
    case 'state-changed':
      return viewFromCard(event.card);
    case 'fault':
      return { ...viewFromCard(event.card), faulted: true };
    case 'removed':
      return { ...INITIAL_CARD_PRESENCE_VIEW };
    case 'detecting':
      if (view.connection === 'connected') return view;
      return { ...INITIAL_CARD_PRESENCE_VIEW, connection: 'connected', cardState: 'present-querying' };
    case 'multi-card-detected':
      return { ...INITIAL_CARD_PRESENCE_VIEW, connection: 'multi-card', multiCardCount: event.cnt };
  }
}

/** The view of a snapshot, equal to the one reduced from events; no card gives the disconnected view. */
export function viewFromSnapshot(card: RendererCard | null): CardPresenceView {
  if (card === null) return { ...INITIAL_CARD_PRESENCE_VIEW };
  return reduceCardPresence(INITIAL_CARD_PRESENCE_VIEW, { type: 'inserted', card });
}

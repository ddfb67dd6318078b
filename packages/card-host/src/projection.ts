import type { CardEvent, PresenceCard } from '@corvel/client-workflows/presence/card-presence-service';
import type { RendererCard, RendererCardEvent } from '@corvel/shell-contract/card-presence';

/**
 * The card as pages see it. A live decrypt session proves that this computer is bound and the PIN verified, also
 * when the status byte doesn't show it; undefined when the driver doesn't say.
 */
export function projectCard(card: PresenceCard, decryptSessionActive: boolean | undefined): RendererCard {
  const { serial, state, status, lastQueryAt } = card;
  if (decryptSessionActive === undefined) return { serial, state, status, lastQueryAt };
  return {
    serial,
    state: decryptSessionActive && state === 'present-unbound' ? 'present-active' : state,
    status: {
      ...status,
      boundToThisPC: status.boundToThisPC || decryptSessionActive,
      decryptSessionActive,
    },
    lastQueryAt,
  };
}

export function projectEvent(event: CardEvent, decryptSessionActive: boolean | undefined): RendererCardEvent {
  if (event.type === 'removed' || event.type === 'multi-card-detected') return event;
  return { ...event, card: projectCard(event.card, decryptSessionActive) };
}

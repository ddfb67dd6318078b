/*
 * Serves the card and notification requests as plain reads of the signal source. Without a real
 * card source the statistics become `{ enabled: false }`, so the page gets an object either way.
 */
import type { RealSourceStats, SignalSource } from '#shared/card';
import type { Handlers } from './frame';

interface CardHosts {
  signals: SignalSource;
  /** Null without the real card source. */
  realStats: () => RealSourceStats | null;
}

export function cardHandlers({
  signals,
  realStats,
}: CardHosts): Handlers<'card'> & Handlers<'notifications'> {
  return {
    'card.presenceSnapshot': () => signals.snapshot(),
    'card.preflightSnapshot': () => signals.preflightSnapshot(),
    'card.realSourceStats': () => realStats() ?? { enabled: false },
    'notifications.unreadCount': () => signals.unreadCount(),
  };
}

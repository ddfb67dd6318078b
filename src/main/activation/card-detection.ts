/*
 * Reads the card once and passes a readable one to `classifyCard`, while the other results become
 * an outcome without any lookup.
 */
import type { DetectInspection } from './activation-host';
import type { CardReadResult } from './card-steps';
import { type CardLookups, type Classification, classifyCard } from './classify-card';

export type Detection = DetectInspection & Classification;

/**
 * Has a key for each kind of `CardReadResult` but "ok"; `detectCard` indexes it by what is left.
 */
const WITHOUT_CARD = { none: 'no-card', multiple: 'multiple-cards', error: 'unrecognized' } as const;

/** Reads the inserted card and has it classified. Never fails. */
export async function detectCard(
  readCard: () => Promise<CardReadResult>,
  lookups: CardLookups,
): Promise<Detection> {
  const card = await readCard();
  if (card.kind !== 'ok') return { result: { outcome: WITHOUT_CARD[card.kind] } };
  return { cardSn: card.cardSn, ...(await classifyCard(card, lookups)) };
}

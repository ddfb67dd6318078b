/*
 * Decides what an inserted card means for the signed-in account, from the card's own reading and
 * what the service knows. classifyCard settles what needs no service, a locked card or a missing
 * session, and turns a failing lookup into "unknown". The rest is a chain of checks in which the
 * first match wins: whose card it is, whether it is lost, whether it is already in use, and last
 * whether it was sent as a replacement or the account has another card. The order matters, since
 * later checks rely on what earlier ones have ruled out.
 */
import { log } from '@corvel/log';
import type { ActivationDetectResult, BlockedReason } from '#shared/activation';
import type { ReplacementInfo } from '../recovery/data-recovery-client';
import type { CardReading } from './card-steps';

export interface CardBindingLookup {
  /** "bound-current-user", "bound-other-user", "unbind-pending"; any other word means that the card is free. */
  status: string;
  cardId?: string;
}

export type CardLossDecision = 'allow' | 'deny-lost' | 'unverifiable';

/** What the service knows of cards. */
export interface CardLookups {
  hasSession(): boolean;
  queryBinding(cardSn: string): Promise<CardBindingLookup>;
  lossDecision(cardId: string): Promise<CardLossDecision>;
  myBoundCardIds(): Promise<string[]>;
  /** Null when the service can't be asked. */
  replacementOf(cardSn: string): Promise<ReplacementInfo | null>;
}

/** The open data recovery that a card was sent for. */
export interface ReplacementContext {
  caseId: string;
  oldCardSn?: string;
}

/**
 * The replacement is set only beside the outcome "replacement-card".
 */
export interface Classification {
  result: ActivationDetectResult;
  replacement?: ReplacementContext;
}

/** The digits that are printed on the card. */
export function cardDisplayDigits(cardSn: string): string {
  // "CV261104711ABCDE" gives "4711". With fewer than 11 characters that slice would come out short
  // or empty, so "0123456789" gives its end, "6789".
  return cardSn.length >= 11 ? cardSn.slice(7, 11) : cardSn.slice(-4);
}

/** What the inserted card is to the signed-in account. Never fails. */
export async function classifyCard(card: CardReading, lookups: CardLookups): Promise<Classification> {
  const cardTail = cardDisplayDigits(card.cardSn);
  // The lock comes from the card's reading, so it holds even with nobody signed in.
  if (card.locked) return blocked('locked', cardTail);
  if (!lookups.hasSession()) return unknown(cardTail);
  try {
    // The await is needed: without it a rejected lookup would pass by the catch and reach the
    // caller.
    return await classifyByService(card, cardTail, lookups);
  } catch (error) {
    log.warn('[setup] the service could not say whose card it is', error);
    return unknown(cardTail);
  }
}

async function classifyByService(
  card: CardReading,
  cardTail: string,
  lookups: CardLookups,
): Promise<Classification> {
  const { status, cardId } = await lookups.queryBinding(card.cardSn);
  if (status === 'bound-other-user') return { result: { outcome: 'belongs-to-another-user', cardTail } };
  if (status === 'unbind-pending') return blocked('unbinding', cardTail);

  const partial = status === 'bound-current-user';
  if (partial) {
    // Without an id the loss can't be checked, and the card must not pass for usable.
    if (!cardId) return unknown(cardTail);
    // Asked before the activation is looked at, so that a lost card is not reported as the
    // account's working one.
    const decision = await lookups.lossDecision(cardId);
    if (decision === 'unverifiable') return blocked('loss-unverifiable', cardTail);
    if (decision === 'deny-lost') {
      // If the service can't be asked, null leaves the card "lost": it stays blocked either way,
      // only the reason is less exact.
      const retired = (await lookups.replacementOf(card.cardSn))?.status === 'retired-original';
      return blocked(retired ? 'retired' : 'lost', cardTail);
    }
    if (card.activated) return { result: { outcome: 'already-current-account', cardTail } };
  }

  // The account's list may hold the inserted card itself. Bound to this account as "own", a list
  // of "own" alone gives false, "other" and "own" give true. A card not bound to the account has
  // nothing to leave out.
  const hasOtherCard = (await lookups.myBoundCardIds()).some((id) => !partial || id !== cardId);
  // An activated card that gets this far is not bound to this account, as those that are have
  // returned above.
  if (card.activated && !hasOtherCard) return needsReset(cardTail);

  // Also for an account without a card: its first one may have failed before it belonged to the account.
  const info = await lookups.replacementOf(card.cardSn);
  // Calling it "not-activated" here could hide that the card was sent as a replacement.
  if (info === null) return unknown(cardTail);
  const { status: sentAs, oldCardSn } = info;
  if (info.case !== null && (sentAs === 'ready' || sentAs === 'needs-delivery-verification')) {
    // Only a card not yet activated can be taken into use as the replacement.
    if (card.activated) return needsReset(cardTail);
    const replacementStage = sentAs === 'ready' ? 'ready' : 'delivery-verification';
    return {
      result: { outcome: 'replacement-card', replacementStage, partial, cardTail },
      replacement: { caseId: info.case.caseId, oldCardSn },
    };
  }
  // Here partial means that the card already belongs to the account and only the later steps are
  // due.
  if (!hasOtherCard) return { result: { outcome: 'not-activated', partial, cardTail } };
  // Set only when the service has said so. For any other status, such as "none", the key is left
  // out rather than set to false.
  const notReplacement = sentAs === 'other-card' || sentAs === 'not-yet';
  return {
    result: { outcome: 'account-has-other-card', cardTail, ...(notReplacement && { notReplacement }) },
  };
}

function blocked(blockedReason: BlockedReason, cardTail: string): Classification {
  return { result: { outcome: 'lost-or-blocked', blockedReason, cardTail } };
}

function unknown(cardTail: string): Classification {
  return { result: { outcome: 'unknown', cardTail } };
}

function needsReset(cardTail: string): Classification {
  return { result: { outcome: 'unrecognized', unrecognizedReason: 'needs-reset', cardTail } };
}

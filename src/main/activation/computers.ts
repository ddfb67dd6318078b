/*
 * Tells which computers a card is bound to, and unbinds this one. The card id and the service's
 * rows are fetched first, and only then is the card itself read, through onCard. A list is shown
 * only if both sides agree; otherwise the view says that it isn't known. Unbinding holds the gate
 * from the PIN check to the end of the login, and reports its failures as results instead of
 * throwing.
 */
import type { CardPcBindingClient, ServerPcBinding } from '@corvel/client-workflows';
import { log } from '@corvel/log';
import { CARD_PIN_RE } from '#shared/card-pin';
import { type AuthorizedPcsView, MAX_AUTHORIZED_PCS, type UnbindThisPcResult } from '#shared/settings';
import type { ActivationHost } from './activation-host';
import type { CardSteps } from './card-steps';

export interface ComputersDeps {
  card: CardSteps;
  pcBinding: Pick<
    CardPcBindingClient,
    | 'isCurrentPcMacBoundLocally'
    | 'getCardLocalBindingView'
    | 'fetchServerBindings'
    | 'unbindCurrentPcLocalFirst'
  >;
  /** The service's id of a card. */
  cardIdOf(cardSn: string): Promise<string | null>;
  /** Of this installation; null when nobody is signed in. */
  accountDeviceId(): string | null;
}

/** The computers as the service lists them, but only if the card's own count bears that out. */
export function authorizedPcsOf(
  rows: readonly Pick<
    ServerPcBinding,
    'cardPcBindingId' | 'bindingStatus' | 'deviceLabel' | 'accountDeviceId'
  >[],
  onCard: { boundCount: number; currentMacIndexOneBased: number },
  accountDeviceId: string,
): AuthorizedPcsView {
  // Inactive rows go first, as the counts below compare only bindings in force.
  const computers = rows
    .filter((row) => row.bindingStatus === 'active')
    .map((row) => ({
      id: row.cardPcBindingId,
      name: typeof row.deviceLabel === 'string' && row.deviceLabel.trim() ? row.deviceLabel : null,
      current: row.accountDeviceId === accountDeviceId,
    }));
  // All three must hold: equal counts, no more than the maximum, and the same view of whether this
  // computer is among them. An index of 0 means that the card doesn't know this computer. With two
  // active rows and a card count of 1, the answer is "unknown".
  const agree =
    computers.length === onCard.boundCount &&
    computers.length <= MAX_AUTHORIZED_PCS &&
    computers.some(({ current }) => current) === onCard.currentMacIndexOneBased > 0;
  return agree ? { kind: 'known', computers } : { kind: 'unknown' };
}

/** The computers that a card is bound to. The service is asked outside the gate: meanwhile a pulled card is noticed. */
export function computers({
  card,
  pcBinding,
  cardIdOf,
  accountDeviceId,
}: ComputersDeps): Pick<ActivationHost, 'checkPcBound' | 'listAuthorizedPcs' | 'unbindThisPc'> {
  // For the two reading methods a failed lookup is the same as no id: both end in "unknown".
  const knownCardId = (cardSn: string) => cardIdOf(cardSn).catch(() => null);

  return {
    async checkPcBound(cardSn) {
      const cardId = await knownCardId(cardSn);
      // A missing id is answered only inside the callback, so that onCard can still report a
      // changed card first.
      const answer = await card.onCard(cardSn, async () => {
        if (cardId === null) return 'unknown';
        return (await pcBinding.isCurrentPcMacBoundLocally(cardId)) ? 'bound' : 'not-bound';
      });
      return answer === 'error' ? 'unknown' : answer;
    },

    async listAuthorizedPcs(cardSn) {
      const device = accountDeviceId();
      const cardId = await knownCardId(cardSn);
      if (device === null || cardId === null) return { kind: 'unknown' };
      // A failed request becomes null, kept apart from an empty list, which is a real answer and
      // can agree with a card that counts no computers.
      const rows = await pcBinding.fetchServerBindings(cardId).catch(() => null);
      if (rows === null) return { kind: 'unknown' };
      const onCard = await card.onCard(cardSn, () => pcBinding.getCardLocalBindingView(cardId));
      // The rows were fetched for the card that was there before, so they can't be checked against
      // this one.
      if (onCard === 'card-changed') return { kind: 'not-verified' };
      return onCard === 'error' ? { kind: 'unknown' } : authorizedPcsOf(rows, onCard, device);
    },

    async unbindThisPc(cardSn, pin) {
      // A malformed PIN is refused before it reaches the card, so it costs none of the card's
      // tries.
      if (!CARD_PIN_RE.test(pin)) return { ok: false, reason: 'pin-wrong' };
      try {
        // Not knownCardId: here a failed lookup must end as "failed", and only a missing id as
        // "not-ready".
        const cardId = await cardIdOf(cardSn);
        if (cardId === null) return { ok: false, reason: 'not-ready' };
        // One run of the gate covers PIN check, unbinding and logout, so that no other gated work
        // comes between them. The await lets the catch below see a failure.
        return await card.gate.run(() => unbind(cardSn, cardId, pin));
      } catch (error) {
        log.warn('[settings] this computer was not unbound', error);
        return { ok: false, reason: 'failed' };
      }
    },
  };

  async function unbind(cardSn: string, cardId: string, pin: string): Promise<UnbindThisPcResult> {
    const check = await card.verifyPin(cardSn, pin);
    switch (check.kind) {
      case 'ok': {
        // Reached only once the card has accepted the PIN. A true pendingServerRevoke is passed on
        // in the result; otherwise the key is left out.
        const { pendingServerRevoke } = await pcBinding.unbindCurrentPcLocalFirst(cardId);
        // The login was made while this computer was bound, and would go on opening the drive.
        await card.leave();
        return { ok: true, ...(pendingServerRevoke && { pendingServerRevoke }) };
      }
      case 'wrong':
        return { ok: false, reason: 'pin-wrong', remaining: check.leftRetryCnt };
      case 'locked':
        return { ok: false, reason: 'locked' };
      case 'card-changed':
        return { ok: false, reason: 'not-ready' };
      case 'error':
        return { ok: false, reason: 'failed' };
    }
  }
}

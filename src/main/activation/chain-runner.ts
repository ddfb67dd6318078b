/*
 * Builds the chain's operations from the card's adapters and the three workflow clients, and runs
 * the onboarding chain with them while holding the card's gate. Before the chain starts, a
 * computer binding that an earlier run left unfinished is settled if possible. Afterwards, an
 * error that holds no answer from the card is replaced by one that says whether the card is still
 * inserted. What the service says of the binding is shared between the steps until the chain binds
 * the card itself.
 */
import { CardAdapterF41Port, CardAdapterF44MacPort } from '@corvel/card-host';
import type { CardActivationClient, CardBindingClient, CardPcBindingClient } from '@corvel/client-workflows';
import { log } from '@corvel/log';
import type { OnboardStep } from '#shared/activation';
import type { CardSteps } from './card-steps';
import { isWithoutAnswer } from './chain-errors';
import { OnboardError, type OnboardOps, runOnboardChain } from './onboard-chain';

/** The workflows of one run. They know no session but that of the account which began it. */
export interface ChainClients {
  binding: CardBindingClient;
  activation: CardActivationClient;
  pcBinding: CardPcBindingClient;
}

/** Runs the chain over the real card and service, with presence reads kept away to its end. */
export function runChain(
  card: CardSteps,
  clients: ChainClients,
  { cardSn, pin, onStep }: { cardSn: string; pin: string; onStep: (step: OnboardStep) => void },
): Promise<void> {
  return card.gate.run(async () => {
    if (card.getCard() === null) throw new OnboardError('F01_CARD_NOT_PRESENT', 'card adapter unavailable');
    const ops = onboardOps(card, clients, cardSn);
    // A best effort: the chain runs whether or not this succeeds. A successful lookup here also
    // fills the answer that the chain's status query then reuses.
    try {
      const cardId = await ops.resolveCurrentCardId();
      if (cardId !== null) await clients.pcBinding.resumeBindReconcile(cardId);
    } catch (error) {
      log.warn('[setup] an unfinished binding of this computer was not settled', error);
    }
    try {
      await runOnboardChain(ops, { pin, expectedCardSn: cardSn }, onStep);
    } catch (error) {
      // An error with an answer goes on unchanged, since mapChainError picks the user's message by
      // its code.
      if (!isWithoutAnswer(error)) throw error;
      // The two codes part in mapChainError: CARD_UNREACHABLE becomes "unknown",
      // F01_CARD_NOT_PRESENT becomes "card-changed".
      const stillThere = await card.isInserted(cardSn);
      throw new OnboardError(stillThere ? 'CARD_UNREACHABLE' : 'F01_CARD_NOT_PRESENT', 'no answer');
    }
  });
}

function onboardOps(
  card: CardSteps,
  { binding, activation, pcBinding }: ChainClients,
  cardSn: string,
): OnboardOps {
  // Only the chain's own binding changes what the service says of the card.
  let known: Awaited<ReturnType<CardBindingClient['queryByCardSn']>> | null = null;
  // A query that fails leaves null behind, so the next step asks again instead of keeping the
  // failure.
  const lookUp = async () => {
    known ??= await binding.queryByCardSn(cardSn);
    return known;
  };
  return {
    queryPresence: () => card.presentSerial(),
    logout: () => card.logout(),
    queryBindingStatus: async () => (await lookUp()).bindingStatus,
    bindToCurrentUser: (pin) => {
      // Forgotten before the binding starts, so that even a failed attempt leaves no stale answer.
      // The card id is resolved right after binding and must come from a fresh query.
      known = null;
      return binding.bindToCurrentUser({ pin });
    },
    resolveCurrentCardId: async () => (await lookUp()).cardIdentity?.cardId ?? null,
    getCardSessionState: (cardId) => activation.getCardSessionState(cardId),
    verifyPinForActivation: (cardId, pin) => activation.verifyPin(cardId, pin),
    activateCard: (cardId) => activation.activateCard(cardId),
    resumeActivation: (cardId) => activation.resumeActivation(cardId),
    bindCurrentPcMac: () => bindMac(card),
    isCurrentPcMacBoundLocally: (cardId) => pcBinding.isCurrentPcRegistered(cardId),
    verifyPinForPcBinding: (pin) => new CardAdapterF41Port(card.getCard, cardSn).verifyPin(pin),
    bindCurrentPc: (cardId) => pcBinding.bindCurrentPc(cardId),
  };
}

async function bindMac(card: CardSteps): Promise<void> {
  const bound = await new CardAdapterF44MacPort(card.getCard).bindCurrentMac();
  if (bound.ok) return;
  switch (bound.code) {
    // Already bound counts as done, which lets a repeated run pass this step.
    case 'MAC_HAS_BIND':
      return;
    // These say nothing about the card's computers.
    case 'CARD_NOT_EXIST':
    // isWithoutAnswer recognises this code, so runChain then looks whether the card is still
    // there.
    case 'ADAPTER_CARD_CHANGED':
      throw new OnboardError('F42_CARD_NOT_PRESENT', bound.code);
    case 'CARD_NOT_LOGIN':
      throw new OnboardError(bound.code);
    // Ends as "computer-limit" for the user; the adapter's own code survives only in the message.
    default:
      throw new OnboardError('F44_MAC_BIND_FAILED', bound.code);
  }
}

import type { CardRequestSigner } from '@corvel/contract';
import type { AuthedRequest } from '../frame/call-authed';
import type { WorkflowClientOptions } from '../frame/workflow-frame';
import {
  BindingSteps,
  type BoundCardRow,
  type CardBindingState,
  F41_BIND_PURPOSE,
  F41_DEFAULT_CODE,
  type F41CardPort,
} from './binding-steps';
import { CardUnbinding, type CardUnbindingOptions, type Unbound } from './card-unbinding';
import { type LostCardReplacement, recoverLostCardReplacement, rotateCardKeys } from './key-directory';

export interface CardBindingClientOptions extends WorkflowClientOptions, CardUnbindingOptions {
  card: F41CardPort;
  /** Only the rotation of keys needs it. */
  cardSig?: CardRequestSigner;
}

/** Whose a card is: binds it to the account, keeps its keys in the server's directory, and gives it up. */
export class CardBindingClient {
  private readonly steps: BindingSteps;
  private readonly unbinding: CardUnbinding;

  constructor(private readonly options: CardBindingClientOptions) {
    this.steps = new BindingSteps(options);
    this.unbinding = new CardUnbinding(this.steps, options);
  }

  /** Leaves the card logged in. After a lost answer `queryByCardSn` tells whether the server took the binding. */
  async bindToCurrentUser({ pin }: { pin: string }): Promise<{ binding: unknown; cardIdentity: unknown }> {
    const { steps } = this;
    const ask = (request: AuthedRequest, stage: string) =>
      steps.frame.ask(
        'card-user-binding-bootstrap',
        { ...request, headers: { 'x-card-user-binding-bootstrap': stage } },
        F41_DEFAULT_CODE,
      );
    const presence = await steps.requirePresence();
    await steps.verifyPin(pin);
    const keys = await steps.exportPubkeys(presence.identity);
    const proof = await steps.provePossession(F41_BIND_PURPOSE, presence, keys, (request) =>
      ask(request, 'pending'),
    );
    const { fields } = await ask(
      { method: 'POST', path: '/card-bindings', body: proof },
      proof.bindChallenge,
    );
    return { binding: fields.cardBinding, cardIdentity: fields.cardIdentity };
  }

  queryByCardSn(cardSn: string): Promise<CardBindingState> {
    return this.steps.queryByCardSn(cardSn);
  }

  listMyBoundCards(): Promise<BoundCardRow[]> {
    return this.steps.listMyBoundCards();
  }

  /** The live binding of that card to this account, or "F41_CARD_NOT_BOUND". */
  resolveCurrentBinding(cardSn: string): Promise<BoundCardRow> {
    return this.steps.resolveCurrentBinding(cardSn);
  }

  detectUnrecoveredData(cardId: string): Promise<'unknown'> {
    return this.options.card.detectUnrecoveredData(cardId);
  }

  /** Registers the present card's public keys as a new epoch of its own entry. */
  rotateCardKeys({ pin }: { pin: string }): Promise<{ cardId: string; keyEpoch: number }> {
    return rotateCardKeys(this.steps, this.options.cardSig, pin);
  }

  /** Appends the present card's public keys to the entry of a lost one. */
  recoverLostCardReplacement(
    input: LostCardReplacement,
  ): Promise<{ cardId: string; keyEpoch: number; replayed: boolean }> {
    return recoverLostCardReplacement(this.steps, input);
  }

  /** Erases the present card. */
  unbindCurrentUser(input: { pin: string; dataRecoverySkipped: boolean }): Promise<Unbound> {
    return this.unbinding.begin(input.pin, input.dataRecoverySkipped);
  }

  /** Null when no unbinding of that card got as far as a lease. */
  resumePendingUnbind(cardId: string): Promise<Unbound | null> {
    return this.unbinding.resume(cardId);
  }
}

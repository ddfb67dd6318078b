import { randomUUID } from 'node:crypto';
import type { AuthedRequest } from '../frame/call-authed';
import {
  base64url,
  type CardPublicKeys,
  devicePubkeysHashHex,
  devicePubkeysOf,
  fieldsToSign,
} from '../frame/encodings';
import type { Reply } from '../frame/reply';
import { WorkflowError } from '../frame/workflow-error';
import { type WorkflowClientOptions, WorkflowFrame } from '../frame/workflow-frame';

export class F41Error extends WorkflowError {
  override readonly name = 'F41Error';
}

export const F41_BIND_PURPOSE = 'CVL:F41:BIND:v1';
export const F41_REPOP_PURPOSE = 'CVL:F41:REPOP:v1';
export const F41_DEFAULT_CODE = 'F41_BIND_SERVER_UNREACHABLE';

/** Changes whenever the card was seen gone, or another in its place. */
export interface PresenceIdentity {
  sSN: string;
  presenceEpoch: number;
}

export interface PresenceCapture {
  identity: PresenceIdentity;
  cardCount: number;
  cardSn: string;
}

export interface F41CardPort {
  queryPresence(): Promise<PresenceCapture | null>;
  /** Without `leftRetryCnt` a refusal may also be a card that didn't answer. */
  verifyPin(pin: string): Promise<{ ok: boolean; leftRetryCnt?: number }>;
  exportPubkeys(): Promise<CardPublicKeys>;
  sm2SignIn(data: Uint8Array): Promise<Uint8Array>;
  getChallengeCode(): Promise<Uint8Array>;
  zeroSetCard(rb: Uint8Array, ra: Uint8Array, sab: Uint8Array): Promise<{ adapterStatus: number }>;
  queryActivated(): Promise<boolean>;
  detectUnrecoveredData(cardId: string): Promise<'unknown'>;
}

/** Every word but the three named means that the card is free. */
export type CardBindingStatus = 'bound-current-user' | 'bound-other-user' | 'unbind-pending' | (string & {});

export interface CardBindingState {
  bindingStatus: CardBindingStatus;
  cardIdentity?: { cardId: string };
}

export interface BoundCardRow {
  cardId: string;
  cardBindingId: string;
  /** "bound" while the binding lives. */
  bindingStatus: string;
}

export interface BindCanonicalFields {
  purpose: string;
  cardSn: string;
  userId: string;
  accountDeviceId: string;
  requestId: string;
  devicePubkeysHash: string;
  bindChallenge: string;
  bindTs: number | string;
}

/** What a card signs to show that it is in the hands of whoever is signed in. */
export function buildBindCanonical(fields: BindCanonicalFields): Uint8Array {
  const { purpose, cardSn, userId, accountDeviceId, requestId, devicePubkeysHash, bindChallenge } = fields;
  const ofRequest = [requestId, devicePubkeysHash, bindChallenge, String(fields.bindTs)];
  return fieldsToSign([purpose, cardSn, userId, accountDeviceId, ...ofRequest]);
}

/** The steps that binding, key changes and unbinding have in common. */
export class BindingSteps {
  readonly frame: WorkflowFrame;
  readonly card: F41CardPort;

  constructor(options: WorkflowClientOptions & { card: F41CardPort }) {
    this.frame = new WorkflowFrame({ prefix: 'F41', ErrorClass: F41Error }, options);
    this.card = options.card;
  }

  askAsOwner(request: AuthedRequest, accepted?: readonly number[]): Promise<Reply> {
    return this.frame.ask('card-user-binding-owner', request, F41_DEFAULT_CODE, accepted);
  }

  async requirePresence(): Promise<PresenceCapture> {
    const presence = await this.card.queryPresence();
    if (presence?.cardCount !== 1) throw new F41Error('F41_CARD_NOT_PRESENT', 0);
    return presence;
  }

  /** The card is still the one that the work began with, and wasn't out in between. */
  async assertFence({ sSN, presenceEpoch }: PresenceIdentity): Promise<void> {
    const now = await this.card.queryPresence();
    if (now?.cardCount === 1 && now.identity.sSN === sSN && now.identity.presenceEpoch === presenceEpoch)
      return;
    throw new F41Error('F41_CARD_SESSION_FENCE_VIOLATION', 0);
  }

  async verifyPin(pin: string): Promise<void> {
    const { ok, leftRetryCnt } = await this.card.verifyPin(pin);
    if (!ok) throw new F41Error('F41_PIN_VERIFY_FAILED', 0, `left=${leftRetryCnt ?? '?'}`);
  }

  async exportPubkeys(identity: PresenceIdentity): Promise<CardPublicKeys> {
    await this.assertFence(identity);
    return this.frame.failingAs('F41_EXPORT_PUBKEY_FAILED', () => this.card.exportPubkeys());
  }

  /** Fetches a challenge through `ask` and has the card sign it, together with its keys and the account. */
  async provePossession(
    purpose: string,
    { identity, cardSn }: PresenceCapture,
    keys: CardPublicKeys,
    ask: (request: AuthedRequest) => Promise<Reply>,
  ) {
    const requestId = randomUUID();
    const reply = await ask({
      method: 'POST',
      path: '/card-bindings/challenge',
      body: { cardSn, requestId },
    });
    const bindChallenge = reply.text('bindChallenge');
    const bindTs = reply.optionalText('bindTs') ?? reply.number('bindTs');
    const { userId, accountDeviceId } = this.frame.requireSession();
    const canonical = buildBindCanonical({
      purpose,
      cardSn,
      userId,
      accountDeviceId,
      requestId,
      devicePubkeysHash: devicePubkeysHashHex(keys),
      bindChallenge,
      bindTs,
    });
    await this.assertFence(identity);
    const signature = await this.frame.failingAs('F41_PROOF_SIGN_FAILED', () =>
      this.card.sm2SignIn(canonical),
    );
    const signedChallenge = base64url(signature);
    return {
      cardSn,
      devicePubkeys: devicePubkeysOf(keys),
      signedChallenge,
      bindChallenge,
      bindTs,
      requestId,
    };
  }

  async queryByCardSn(cardSn: string): Promise<CardBindingState> {
    const reply = await this.askAsOwner({ method: 'GET', path: '/card-bindings', query: { cardSn } });
    const cardId = reply.optionalRecord('cardIdentity')?.optionalText('cardId');
    return { bindingStatus: reply.text('bindingStatus'), ...(cardId && { cardIdentity: { cardId } }) };
  }

  async listMyBoundCards(): Promise<BoundCardRow[]> {
    const reply = await this.askAsOwner({ method: 'GET', path: '/card-bindings/me' });
    return reply.list('bindings').map((row) => ({
      cardId: row.text('cardId'),
      cardBindingId: row.text('cardBindingId'),
      bindingStatus: row.text('bindingStatus'),
    }));
  }

  async resolveCurrentBinding(cardSn: string): Promise<BoundCardRow> {
    const { bindingStatus, cardIdentity } = await this.queryByCardSn(cardSn);
    if (bindingStatus !== 'bound-current-user' || !cardIdentity) {
      throw new F41Error('F41_CARD_NOT_BOUND', 0, `status=${bindingStatus}`);
    }
    const rows = await this.listMyBoundCards();
    const live = rows.find((row) => row.cardId === cardIdentity.cardId && row.bindingStatus === 'bound');
    if (!live) throw new F41Error('F41_CARD_NOT_BOUND', 0);
    return live;
  }
}

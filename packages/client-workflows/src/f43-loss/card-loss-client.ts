/*
 * Reports, lifts and reads the loss of a card over the server. Replies that carry a loss state go
 * through `keep`, which stores it per card before handing it on. A gate decision asks the server
 * first and turns to the stored state just for readonly work, when that request has failed.
 */
import type { Reply } from '../frame/reply';
import { WorkflowError } from '../frame/workflow-error';
import { type WorkflowClientOptions, WorkflowFrame } from '../frame/workflow-frame';
import {
  type CardLossState,
  decideOnLoss,
  type LossGateDecision,
  type LossOpClass,
} from './loss-gate-decision';

export class F43Error extends WorkflowError {
  override readonly name = 'F43Error';
}

/** How far the last change of a card's loss state has been delivered. */
export interface GraceNotice {
  cardId: string;
  isOnline: boolean;
  pushPending: boolean;
  recoverPending: boolean;
}

const SCOPE = 'card-loss-owner';
const REPORT_UNREACHABLE = 'F43_REPORT_SERVER_UNREACHABLE';

/** Reports a card lost, lifts the loss, and says what may be done with the card. Needs no card. */
export class CardLossClient {
  private readonly frame: WorkflowFrame;
  /** The last state received of each card; only a view that changes nothing may rest on it. */
  private readonly mirror = new Map<string, CardLossState>();

  constructor(options: WorkflowClientOptions) {
    this.frame = new WorkflowFrame({ prefix: 'F43', ErrorClass: F43Error }, options);
  }

  async reportLost(cardId: string): Promise<{ lossState: CardLossState }> {
    const request = { method: 'POST', path: '/card-loss/report', body: { cardId } };
    // An `F43Error` passes with its code and status; another rejection becomes the unreachable
    // code with status 0.
    const answer = await this.frame.call(SCOPE, request).catch((error: unknown) => {
      throw asLossError(error);
    });
    // Has to come before the answer is read: a 503 whose body says NOT_READY is still reported as
    // unreachable, with 503 as its status.
    if (answer.status >= 500) throw new F43Error(REPORT_UNREACHABLE, answer.status);
    return { lossState: this.keep(cardId, this.frame.read(answer, REPORT_UNREACHABLE)) };
  }

  async requestRecoverSmsCode(cardId: string): Promise<{ cooldownSec: number }> {
    return { cooldownSec: (await this.post('/card-loss/recover/sms-code', { cardId })).cooldownSec() };
  }

  async recover(
    cardId: string,
    smsCode: string,
    passwordReauthProof: string,
  ): Promise<{ lossState: CardLossState }> {
    const reply = await this.post('/card-loss/recover', { cardId, smsCode, passwordReauthProof });
    return { lossState: this.keep(cardId, reply) };
  }

  /** A code of its own, for the replacement of a lost card's keys. */
  async requestSmsFactorSmsCode(cardId: string): Promise<{ cooldownSec: number }> {
    return { cooldownSec: (await this.post('/card-loss/sms-factor/sms-code', { cardId })).cooldownSec() };
  }

  /**
   * Hands on the reply's fields as they came and leaves the mirror alone, since no loss state is
   * read from them.
   */
  async verifySmsFactor(cardId: string, smsCode: string): Promise<Readonly<Record<string, unknown>>> {
    return (await this.post('/card-loss/sms-factor/verify', { cardId, smsCode })).fields;
  }

  async getLossState(cardId: string): Promise<CardLossState> {
    const request = { method: 'GET', path: '/card-loss', query: { cardId } };
    return this.keep(cardId, await this.frame.ask(SCOPE, request, 'F43_CARD_NOT_BOUND'));
  }

  /**
   * Rejects when the state can't be read, so a failed request is never mistaken for "not lost".
   */
  async isLost(cardId: string): Promise<boolean> {
    return (await this.getLossState(cardId)).lossStatus === 'lost';
  }

  async getGraceNotice(cardId: string): Promise<GraceNotice> {
    // An ending of '-acked' is enough for `isOnline`: 'lost-acked' gives true and no pending flag,
    // while 'lost-push-pending' gives false and sets `pushPending`.
    const { cardPushSyncState: sync = '' } = await this.getLossState(cardId);
    return {
      cardId,
      isOnline: sync === 'none' || sync.endsWith('-acked'),
      pushPending: sync === 'lost-push-pending',
      recoverPending: sync === 'recover-push-pending',
    };
  }

  /** An "allow" only spares a request in vain: the server judges each operation again. */
  async getLossGateDecision(cardId: string, opClass: LossOpClass): Promise<LossGateDecision> {
    try {
      // The `await` inside the `try` matters: without it a rejected reading would bypass the
      // fallback below.
      return decideOnLoss(await this.getLossState(cardId), opClass, 'fresh');
    } catch (error) {
      // Work that may change something is refused here even if the mirror holds a state, because
      // the card may have been reported lost since.
      if (opClass !== 'readonly') return { opClass, decision: 'fail-closed', reason: 'server-unreachable' };
      const last = this.mirror.get(cardId);
      // The mirror lives as long as this client, so a card it hasn't read yet has nothing to show
      // and the caller gets the error.
      if (!last) throw asLossError(error);
      return decideOnLoss(last, opClass, 'stale-offline');
    }
  }

  private post(path: string, body: object): Promise<Reply> {
    return this.frame.ask(SCOPE, { method: 'POST', path, body }, 'F43_RECOVER_SERVER_UNREACHABLE');
  }

  private keep(cardId: string, reply: Reply): CardLossState {
    const sent = reply.record('lossState');
    const state = {
      lossStatus: sent.optionalText('lossStatus'),
      serverCheckedAt: sent.fields.serverCheckedAt,
      cardPushSyncState: sent.optionalText('cardPushSyncState'),
    };
    // Written last: a reply that fails to be read throws earlier and leaves the previous state in
    // place.
    this.mirror.set(cardId, state);
    return state;
  }
}

function asLossError(error: unknown): F43Error {
  return error instanceof F43Error ? error : new F43Error(REPORT_UNREACHABLE, 0, 'server unreachable');
}

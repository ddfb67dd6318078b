import { FACTORY_PIN } from '@corvel/card-defaults';
import { XCARDSIG_HEADERS } from '@corvel/contract';
import { asciiHexLowercase, bytesOf } from '../frame/encodings';
import type { PinVerifyOutcome } from '../frame/pin-verify-outcome';
import type { Reply } from '../frame/reply';
import { WorkflowError } from '../frame/workflow-error';
import { type CardChangingOptions, WorkflowFrame } from '../frame/workflow-frame';
import { InMemoryResetJournalStore, type ResetJournal, type ResetJournalStore } from './reset-journal';

export class F45Error extends WorkflowError {
  override readonly name = 'F45Error';
}

type PinChangeFailure =
  | { kind: 'old-pin-incorrect'; leftRetryCnt: number }
  | { kind: 'locked' }
  | { kind: 'not-login' }
  | { kind: 'io-unknown' };

export interface F45CardPort {
  queryCardInfo(): Promise<{ activated: boolean; locked: boolean; leftRetryCnt: number } | null>;
  /** Tries it on no card but that one. A card that is logged in accepts any PIN. */
  verifyPin(pin: string, cardSn: string): Promise<PinVerifyOutcome>;
  changePin(oldPin: string, newPin: string): Promise<{ kind: 'ok'; leftRetryCnt: number } | PinChangeFailure>;
  /** Of no card but that one. */
  getChallengeCode(cardSn: string): Promise<Uint8Array>;
  resetPin(
    rb: Uint8Array,
    ra: Uint8Array,
    sab: Uint8Array,
  ): Promise<
    | { kind: 'success' }
    | { kind: 'failed'; reason: 'challenge-failed' | 'locked-reset-unsupported' }
    | { kind: 'unknown' }
  >;
}

export interface CardPinResetClientOptions extends CardChangingOptions {
  card: F45CardPort;
  journalStore?: ResetJournalStore;
  leaseTtlMs?: number;
}

export interface ResetOutcome {
  cardId: string;
  /** The server's word; "outcome-unreported" as long as it hasn't heard of the reset. */
  resetOperationState: string;
  forcedModifyPending: boolean;
}

export interface PinManagementState {
  cardId: string;
  forcedModifyPending: boolean;
  normalCardWorkAllowed: boolean;
  capabilityBlockReason?: string;
  source: string;
}

export const F45_FACTORY_DEFAULT_PIN = FACTORY_PIN;
export const PIN_RESET_SCOPE = 'pin-reset-owner';
export const DEFAULT_LEASE_TTL_MS = 5 * 60_000;

const UNREACHABLE = 'F45_RESET_SERVER_UNREACHABLE';

export function validatePinFormat(pin: string): boolean {
  return /^[0-9]{8}$/.test(pin);
}

/** Resets a forgotten PIN to the factory's with the server's leave, and has it replaced by a new one. */
export class CardPinResetClient {
  readonly validatePinFormat = validatePinFormat;
  private readonly frame: WorkflowFrame;
  private readonly card: F45CardPort;
  private readonly journals: ResetJournalStore;
  /**
   * The PINs that a card may have after a change without an answer, the likeliest first; one that it has refused is
   * never tried again. By card id, and in memory alone.
   */
  private readonly possiblePins = new Map<string, readonly string[]>();

  constructor(private readonly options: CardPinResetClientOptions) {
    const headers = { [XCARDSIG_HEADERS.endpointScope]: PIN_RESET_SCOPE };
    this.frame = new WorkflowFrame({ prefix: 'F45', ErrorClass: F45Error, headers }, options);
    this.card = options.card;
    this.journals = options.journalStore ?? new InMemoryResetJournalStore();
  }

  async requestResetSmsCode(cardId: string): Promise<{ smsChallengeId: string; cooldownSec: number }> {
    const reply = await this.post('/pin-reset/sms-code', { cardId }, UNREACHABLE);
    return { smsChallengeId: reply.text('smsChallengeId'), cooldownSec: reply.cooldownSec() };
  }

  /** Succeeds once the card has the factory PIN, whether or not the server could be told. */
  async resetPin(
    cardId: string,
    smsChallengeId: string,
    smsCode: string,
    passwordReauthProof: string,
    cardSn: string,
  ): Promise<ResetOutcome> {
    const { frame, card } = this;
    frame.assertLossAllowed(cardId);
    await this.requirePresent();
    const rb = await frame.failingAs('F45_RESET_CHALLENGE_FETCH_FAILED', () => card.getChallengeCode(cardSn));
    const body = { cardId, rbHex: asciiHexLowercase(rb), smsChallengeId, smsCode, passwordReauthProof };
    const reply = await this.post('/pin-reset/challenge', body, UNREACHABLE);
    const [ra, sab] = [bytesOf(reply.text('raHex'), 'hex'), bytesOf(reply.text('sabHex'), 'hex')];
    const earlier = this.journals.getByCardId(cardId);
    const journal = this.openJournal({ cardId, cardSn }, reply);
    const result = await card.resetPin(rb, ra, sab);
    switch (result.kind) {
      case 'success':
        this.possiblePins.delete(cardId);
        this.journals.put({ ...journal, phase: 'native-success-before-outcome-post' });
        // The old PIN is gone: what matters now is the new one. `completeForcedModify` reports again.
        return this.reportSuccess(journal).catch(() => ({
          cardId,
          resetOperationState: 'outcome-unreported',
          forcedModifyPending: true,
        }));
      case 'failed': {
        // The card is as it was before, whether or not the server hears of it.
        if (earlier) this.journals.put(earlier);
        else this.journals.clear(cardId);
        await this.postResetOutcome(journal, 'native-failed').catch(() => undefined);
        const locked = result.reason === 'locked-reset-unsupported';
        throw new F45Error(locked ? 'F45_CARD_LOCKED_RESET_UNSUPPORTED' : 'F45_RESET_CHALLENGE_FAILED', 0);
      }
      case 'unknown':
        await this.postResetOutcome(journal, 'native-unknown').catch(() => undefined);
        throw new F45Error('F45_RESET_OUTCOME_UNRESOLVED', 0, 'native resetPin outcome unknown');
    }
  }

  /**
   * Tells the server what it hasn't heard yet: what became of an interrupted reset, or that the card has its new PIN.
   * Never resets again. Null when no outcome is left to tell.
   */
  async resumePendingResetOperation(
    cardId: string,
  ): Promise<ResetOutcome | { state: 'reset-outcome-unresolved' } | null> {
    const journal = this.journals.getByCardId(cardId);
    if (journal?.cardSn === '') await this.reportNewPin(journal);
    else if (journal?.phase === 'native-success-before-outcome-post') return this.reportSuccess(journal);
    if (journal?.phase !== 'native-call-in-flight') return null;
    await this.postResetOutcome(journal, 'native-unknown').catch((error: unknown) => {
      if (!(error instanceof F45Error)) throw error;
    });
    return { state: 'reset-outcome-unresolved' };
  }

  /**
   * Succeeds once the card has the new PIN, whether or not the server could be told. May be repeated after any failure:
   * it goes on from the PIN that the card has by then.
   */
  async completeForcedModify(
    cardId: string,
    newPin: string,
  ): Promise<{ cardId: string; ok: true; forcedModifyCompleted: boolean }> {
    if (!validatePinFormat(newPin)) throw new F45Error('F45_PIN_FORMAT_INVALID', 0);
    const journal = this.journals.getByCardId(cardId);
    // Without the card's word for its reset the factory PIN could cost it the last try. Another reset costs none. A
    // card that is blank by now surely has it.
    const isOpen = journal?.phase === 'native-call-in-flight' && (await this.requirePresent()).activated;
    if (!journal?.cardSn || isOpen)
      throw new F45Error('F45_RESET_CHALLENGE_FAILED', 0, 'no reset is confirmed');
    await this.replaceResetPin(journal, newPin);
    const forcedModifyCompleted = await this.reportNewPin(journal).catch(() => false);
    return { cardId, ok: true, forcedModifyCompleted };
  }

  /** On the card alone, which must be logged in. */
  async changePin(
    cardId: string,
    oldPin: string,
    newPin: string,
  ): Promise<{ cardId: string; ok: true; leftRetryCnt: number }> {
    this.frame.assertLossAllowed(cardId);
    if (!validatePinFormat(newPin)) throw new F45Error('F45_PIN_FORMAT_INVALID', 0);
    if ((await this.requirePresent()).locked) throw new F45Error('F45_CARD_LOCKED', 0);
    const change = await this.card.changePin(oldPin, newPin);
    if (change.kind !== 'ok') throw mapChangeFailure(change);
    return { cardId, ok: true, leftRetryCnt: change.leftRetryCnt };
  }

  /** Where the server refuses to say, normal work counts as not allowed. */
  async getPinManagementState(cardId: string): Promise<PinManagementState> {
    const request = { method: 'GET', path: '/pin-reset/forced-modify/state', query: { cardId } };
    const answer = await this.frame.call(PIN_RESET_SCOPE, request);
    if (answer.status !== 200) {
      const closed = { forcedModifyPending: false, normalCardWorkAllowed: false };
      return { cardId, ...closed, capabilityBlockReason: 'server-unreachable', source: 'server' };
    }
    const reply = this.frame.read(answer, UNREACHABLE);
    return {
      cardId,
      forcedModifyPending: reply.fields.forcedModifyPending === true,
      normalCardWorkAllowed: reply.fields.normalCardWorkAllowed === true,
      capabilityBlockReason: reply.optionalText('capabilityBlockReason'),
      source: reply.text('source'),
    };
  }

  private async replaceResetPin(journal: ResetJournal, newPin: string): Promise<void> {
    const { cardId, cardSn } = journal;
    // After an end of the program in the middle of a change, most people enter the same PIN again.
    const afterRestart = journal.phase === 'new-pin-in-flight' ? [FACTORY_PIN, newPin] : [FACTORY_PIN];
    const candidates = this.possiblePins.get(cardId) ?? afterRestart;
    for (const [place, pin] of candidates.entries()) {
      const others = candidates.slice(place + 1);
      const { ok, locked } = await this.card.verifyPin(pin, cardSn);
      if (locked) throw new F45Error('F45_CARD_LOCKED', 0, 'reset did not clear lock; unlock via F42 first');
      if (ok) {
        this.journals.put({ ...journal, phase: 'new-pin-in-flight' });
        this.possiblePins.set(cardId, [...new Set([newPin, pin, ...others])]);
        // An uncertain PIN is changed even to itself: only that shows it to be the card's, logged in or not.
        const change = await this.card.changePin(pin, newPin);
        if (change.kind === 'ok') {
          this.possiblePins.delete(cardId);
          return this.journals.put({ ...journal, cardSn: '' });
        }
        if (change.kind === 'io-unknown') throw mapChangeFailure(change);
        if (change.kind !== 'old-pin-incorrect') {
          this.possiblePins.set(cardId, [pin, ...others]);
          throw mapChangeFailure(change);
        }
      }
      this.possiblePins.set(cardId, others);
    }
    // It has been given a PIN elsewhere.
    this.possiblePins.delete(cardId);
    this.journals.clear(cardId);
    throw new F45Error('F45_RESET_CHALLENGE_FAILED', 0, 'default-pin login failed');
  }

  private async reportNewPin(journal: ResetJournal): Promise<boolean> {
    if (journal.phase !== 'native-outcome-posted') {
      await this.postResetOutcome(journal, 'native-success').catch((error: unknown) => {
        // A refusal, say of a report that comes too late, keeps nobody from telling that the card has its new PIN.
        if (!(error instanceof F45Error) || error.status >= 500) throw error;
      });
    }
    const { cardId } = journal;
    const path = '/pin-reset/forced-modify/complete';
    const reply = await this.post(path, { cardId }, 'F45_FORCED_MODIFY_PENDING');
    // It may have been reset once more meanwhile.
    if (this.journals.getByCardId(cardId)?.cardSn === '') this.journals.clear(cardId);
    return reply.fields.forcedModifyPending === false;
  }

  private async requirePresent(): Promise<{ activated: boolean; locked: boolean }> {
    const info = await this.card.queryCardInfo();
    if (!info) throw new F45Error('F45_CARD_NOT_PRESENT', 0);
    return info;
  }

  private openJournal(card: { cardId: string; cardSn: string }, lease: Reply): ResetJournal {
    const createdAt = this.frame.nowMs();
    const journal: ResetJournal = {
      resetOperationId: lease.text('resetOperationId'),
      ...card,
      accountDeviceId: this.frame.requireSession().accountDeviceId,
      resetOperationProof: lease.text('resetOperationProof'),
      phase: 'native-call-in-flight',
      createdAt,
      expiresAt: lease.fields.expiresAt ?? createdAt + (this.options.leaseTtlMs ?? DEFAULT_LEASE_TTL_MS),
    };
    this.journals.put(journal);
    return journal;
  }

  private async reportSuccess(journal: ResetJournal): Promise<ResetOutcome> {
    const { cardId } = journal;
    const reply = await this.postResetOutcome(journal, 'native-success');
    const resetOperationState = reply.text('resetOperationState');
    this.journals.put({ ...journal, phase: 'native-outcome-posted' });
    return { cardId, resetOperationState, forcedModifyPending: reply.fields.forcedModifyPending === true };
  }

  private postResetOutcome(
    { cardId, resetOperationId, resetOperationProof }: ResetJournal,
    outcome: 'native-success' | 'native-failed' | 'native-unknown',
  ): Promise<Reply> {
    const body = { cardId, resetOperationId, resetOperationProof, outcome };
    return this.post('/pin-reset/reset-outcome', body, 'F45_RESET_OPERATION_INVALID');
  }

  private post(path: string, body: object, defaultCode: string): Promise<Reply> {
    return this.frame.ask(PIN_RESET_SCOPE, { method: 'POST', path, body }, defaultCode);
  }
}

function mapChangeFailure(failure: PinChangeFailure): F45Error {
  switch (failure.kind) {
    case 'old-pin-incorrect':
      return new F45Error('F45_MODIFY_OLD_PIN_INCORRECT', 0, `leftRetryCnt=${failure.leftRetryCnt}`);
    case 'locked':
      return new F45Error('F45_CARD_LOCKED', 0);
    case 'io-unknown':
      return new F45Error('F45_CARD_IO_UNKNOWN', 0);
    case 'not-login':
      return new F45Error('F45_CARD_LOCKED', 0, 'card not login (verifyPin first)');
  }
}

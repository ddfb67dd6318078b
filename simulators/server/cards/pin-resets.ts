/*
 * Keeps the PIN state of each card and the reset operations allowed for it. `sendCode` notes which
 * SMS code counts, `checkCode` compares against it, `allow` signs the card's challenge and opens
 * an operation, and `report` settles that operation. A success makes a new PIN due until
 * `newPinSet` is called. The two collections meet in `smsChallengeId`, which tells whether an
 * operation belongs to the last code sent.
 */
import { randomBytes, randomUUID } from 'node:crypto';
import { sm2Sign } from '@corvel/gm-crypto';
import { SERVICE_PRIVATE_KEY } from '../../service-key/private';
import type { SmsCodes } from '../account/sms';
import { Refusal } from '../frame/refusal';
import { newToken, tokenHash } from '../frame/secrets';
import type { Collection, Store } from '../frame/store';

/** Of the SMS code and of the password's proof. */
export const PIN_RESET = 'pin-reset';

export const RESET_OUTCOMES = ['native-success', 'native-failed', 'native-unknown'] as const;
type ResetOutcome = (typeof RESET_OUTCOMES)[number];

interface PinState {
  /** Of the last code sent, until a reset with it has succeeded. */
  smsChallengeId: string | null;
  forcedModifyPending: boolean;
}

interface ResetOperation {
  cardId: string;
  /**
   * The code that this reset was allowed with, which may not be the last one by the time of the
   * report.
   */
  smsChallengeId: string;
  proofHash: string;
  state: 'challenged' | ResetOutcome;
}

/** Lets a card go back to its factory PIN, and knows that a new one is due then. */
export class PinResets {
  private readonly states: Collection<PinState>;
  private readonly operations: Collection<ResetOperation>;

  constructor(
    private readonly store: Store,
    private readonly sms: SmsCodes,
  ) {
    this.states = store.collection('pin-states');
    this.operations = store.collection('pin-resets');
  }

  sendCode(cardId: string, phone: string): { smsChallengeId: string; cooldownSec: number } {
    const { cooldownSeconds } = this.sms.send(phone, PIN_RESET);
    const smsChallengeId = randomUUID();
    // Replaces the id before it, so only the newest code passes `checkCode`.
    this.change(cardId, { smsChallengeId });
    return { smsChallengeId, cooldownSec: cooldownSeconds };
  }

  checkCode(cardId: string, phone: string, sent: { smsChallengeId: string; smsCode: string }): void {
    // Before any code, and after a successful reset, the stored id is null, which no sent string
    // equals.
    if (this.stateOf(cardId).smsChallengeId !== sent.smsChallengeId) {
      throw new Refusal(409, 'F45_RESET_SMS_REQUIRED', 'a code has to be asked for first');
    }
    this.sms.check(phone, PIN_RESET, sent.smsCode, 'F45_RESET_SMS_INVALID');
  }

  /** Signs the card's challenge `rb`, with one of the service's own behind it. */
  allow(cardId: string, smsChallengeId: string, rb: Uint8Array) {
    const [resetOperationId, resetOperationProof, ra] = [randomUUID(), newToken(), randomBytes(16)];
    const proofHash = tokenHash(resetOperationProof);
    this.operations.put(resetOperationId, { cardId, smsChallengeId, proofHash, state: 'challenged' });
    // The order matters to whoever verifies: the card's bytes first, the service's 16 behind them.
    const sab = Buffer.from(sm2Sign(SERVICE_PRIVATE_KEY, Buffer.concat([rb, ra])));
    return { resetOperationId, resetOperationProof, raHex: ra.toString('hex'), sabHex: sab.toString('hex') };
  }

  /** A success stands, however often it or anything else is reported afterwards. */
  report(
    phone: string,
    report: { cardId: string; resetOperationId: string; resetOperationProof: string; outcome: ResetOutcome },
  ): { resetOperationState: string; forcedModifyPending: boolean } {
    const { cardId, resetOperationId, outcome } = report;
    const operation = this.operations.get(resetOperationId);
    // An unknown operation, another card's and a wrong proof all get the same refusal.
    if (operation?.cardId !== cardId || operation.proofHash !== tokenHash(report.resetOperationProof)) {
      throw new Refusal(409, 'F45_RESET_OPERATION_INVALID', 'no such reset was allowed');
    }
    const settled = operation.state === 'native-success';
    // Failed and unknown may still change: `native-unknown`, then `native-success`, ends as a
    // success, and a later `native-failed` is answered with `native-success`. Skipping settled
    // operations also keeps a repeated success from making a new PIN due again after one was set.
    if (!settled) {
      this.store.atomically(() => {
        this.operations.put(resetOperationId, { ...operation, state: outcome });
        if (outcome === 'native-success') this.succeeded(operation, phone);
      });
    }
    const { forcedModifyPending } = this.stateOf(cardId);
    return { resetOperationState: settled ? operation.state : outcome, forcedModifyPending };
  }

  newPinSet(cardId: string): void {
    this.change(cardId, { forcedModifyPending: false });
  }

  stateOf(cardId: string): Readonly<PinState> {
    // A card without an entry has no code and nothing due; reading doesn't store this default.
    return this.states.get(cardId) ?? { smsChallengeId: null, forcedModifyPending: false };
  }

  private succeeded({ cardId, smsChallengeId }: Readonly<ResetOperation>, phone: string): void {
    // Set before the comparison below, because the card has its factory PIN again whichever code
    // was sent since.
    this.change(cardId, { forcedModifyPending: true });
    // A report may come late, when another code has been sent.
    if (this.stateOf(cardId).smsChallengeId !== smsChallengeId) return;
    // Both the id and the code are used up now, so the next reset has to begin with a new code.
    this.change(cardId, { smsChallengeId: null });
    this.sms.spend(phone, PIN_RESET);
  }

  private change(cardId: string, changes: Partial<PinState>): void {
    // Fields not named in `changes` keep their value, so a new code doesn't clear a PIN change
    // that is still due.
    this.states.put(cardId, { ...this.stateOf(cardId), ...changes });
  }
}

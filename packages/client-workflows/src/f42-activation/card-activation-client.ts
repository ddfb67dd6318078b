/*
 * Activates cards and unlocks locked ones, carrying values between card and server. An activation
 * runs through `start`, which fetches the key, `importAndConfirm`, which puts it into the card,
 * and `confirm`, which reports it. These steps write their progress into a stored intent, one
 * object passed along and changed in place. After a break `resumeActivation` compares that intent
 * with what card and server say and joins the same path where it fits, still under the first
 * request id. Unlocking is a single exchange and keeps no such record.
 */
import { randomUUID } from 'node:crypto';
import {
  asciiHexLowercase,
  bytesOf,
  type CardPublicKeys,
  devicePubkeysHashHex,
  devicePubkeysOf,
} from '../frame/encodings';
import type { PinVerifyOutcome } from '../frame/pin-verify-outcome';
import type { Reply } from '../frame/reply';
import { codeOf, messageOf, WorkflowError } from '../frame/workflow-error';
import { type CardChangingOptions, pathWith, WorkflowFrame } from '../frame/workflow-frame';
import {
  type ActivationIntent,
  type ActivationIntentStore,
  InMemoryActivationIntentStore,
} from './activation-intent';

/**
 * The class matters beyond its name: `isFinalRefusal` doesn't take an error of another class as
 * final.
 */
export class F42Error extends WorkflowError {
  override readonly name = 'F42Error';
}

export interface F42CardPort {
  /** `bit1` logged in, `bit2` activated, `bit3` locked. Null when the card can't be read. */
  queryCardInfo(): Promise<{ bit1: boolean; bit2: boolean; bit3: boolean; leftRetryCnt: number } | null>;
  exportPubkeys(): Promise<CardPublicKeys>;
  /**
   * Status 0 means that the key was taken. A rejection is handled like any other status.
   */
  importKey(key: Uint8Array): Promise<{ adapterStatus: number }>;
  verifyPinCode(pin: string): Promise<PinVerifyOutcome>;
  getChallengeCode(): Promise<Uint8Array>;
  unlockCard(
    rb: Uint8Array,
    ra: Uint8Array,
    sab: Uint8Array,
  ): Promise<{ ok: boolean; adapterStatus: number }>;
}

export interface CardActivationClientOptions extends CardChangingOptions {
  card: F42CardPort;
  intentStore?: ActivationIntentStore;
}

export interface CardSessionState {
  cardId: string;
  isActivated: boolean;
  isPinVerified: boolean;
  isLocked: boolean;
  leftRetryCnt: number;
}

export interface ActivationOutcome {
  cardId: string;
  isActivated: true;
  serverState: string;
}

/**
 * In bytes, counted after decoding from base64url.
 */
export const IMPORT_KEY_LEN = 128;

const SCOPE = 'card-activation-bootstrap';
const SERVER_FAILED = 'F42_ACTIVATION_SERVER_FAILED';
const IMPORT_FAILED = 'F42_ACTIVATION_KEY_IMPORT_FAILED';
const UNBINDING = 'F42_CARD_UNBINDING_IN_PROGRESS';
/**
 * The server's code. The loss check made on this side fails with `F42_CARD_LOST_OP_FORBIDDEN`
 * instead.
 */
const CARD_LOST = 'F43_LOST_CARD_OP_FORBIDDEN';

/** Activates a card: the server's key goes into the card, and the server is told that it arrived. */
export class CardActivationClient {
  private readonly frame: WorkflowFrame;
  private readonly card: F42CardPort;
  private readonly intents: ActivationIntentStore;

  constructor(options: CardActivationClientOptions) {
    this.frame = new WorkflowFrame({ prefix: 'F42', ErrorClass: F42Error }, options);
    this.card = options.card;
    this.intents = options.intentStore ?? new InMemoryActivationIntentStore();
  }

  async activateCard(cardId: string): Promise<ActivationOutcome> {
    // This check and the one for loss come before the intent, so a refusal by either leaves
    // nothing to resume.
    if ((await this.requireCardInfo()).bit2) throw new F42Error('F42_ALREADY_ACTIVATED', 0);
    this.assertLossAllowed(cardId);
    const intent: ActivationIntent = {
      cardId,
      requestId: randomUUID(),
      phase: 'intent-created',
      localProgress: 'not-imported',
      createdAt: this.frame.nowMs(),
    };
    // Stored before the first request: if the answer gets lost, `resumeActivation` still has the
    // request id to ask with.
    this.intents.put(intent);
    return this.importAndConfirm(intent, await this.start(intent));
  }

  /**
   * Goes on from what card and server say has happened. Null when there is nothing to go on with: none was begun, or
   * the server refuses to confirm it, as when another computer has given the card its key since.
   */
  async resumeActivation(cardId: string): Promise<ActivationOutcome | null> {
    const intent = this.intents.getByCardId(cardId);
    if (!intent) return null;
    const { bit2: activated } = await this.requireCardInfo('card status unavailable for reconcile');
    return this.reconcile(intent, activated).catch((error: unknown) => {
      // The intent stays: should that have been a gateway's word, nothing else could ever confirm the card's key.
      if (activated && isFinalRefusal(error)) return null;
      throw error;
    });
  }

  private async reconcile(intent: ActivationIntent, activated: boolean): Promise<ActivationOutcome> {
    const { cardId } = intent;
    const serverState = await this.serverStateOf(intent);
    if (serverState === 'aborted-binding-lost') {
      this.intents.clear(cardId);
      throw new F42Error(UNBINDING, 409, 'activation aborted: binding lost');
    }
    // Apart from a lost binding, the card's word goes before the server's: without `bit2` the key
    // is fetched and imported again, whatever state the server gave.
    if (!activated) return this.importAndConfirm(intent, await this.start(intent));
    // Only the answer to the confirmation was missing, so nothing is sent again.
    if (serverState === 'server-confirmed') return this.finished(cardId, serverState);
    // An import that failed or was cut off here may still have reached the card. With `bit2` set,
    // `import-failed-local` is therefore reported as `unknown-after-crash` and not as 0.
    const adapterStatus = intent.localProgress === 'import-succeeded-local' ? 0 : 'unknown-after-crash';
    return this.confirm(intent, { adapterStatus, recoveredFromIntent: true });
  }

  async getCardSessionState(cardId: string): Promise<CardSessionState> {
    const { bit1, bit2, bit3, leftRetryCnt } = await this.requireCardInfo();
    return { cardId, isActivated: bit2, isPinVerified: bit1, isLocked: bit3, leftRetryCnt };
  }

  /** A card that can't be read doesn't count as locked. */
  async isLocked(): Promise<boolean> {
    return (await this.card.queryCardInfo())?.bit3 ?? false;
  }

  verifyPin(_cardId: string, pin: string): Promise<PinVerifyOutcome> {
    return this.card.verifyPinCode(pin);
  }

  async requestUnlockSmsCode(cardId: string): Promise<{ cooldownSec: number }> {
    const request = { method: 'POST', path: '/card-unlock/sms-code', body: { cardId } };
    const reply = await this.frame.ask('card-unlock-owner', request, SERVER_FAILED);
    return { cooldownSec: reply.cooldownSec() };
  }

  async unlockCard(
    cardId: string,
    smsCode: string,
    passwordReauthProof: string,
  ): Promise<{ ok: true; cardId: string }> {
    // Both checks come before the challenge, so a refusal costs no request to the server.
    if (!(await this.requireCardInfo()).bit3) throw new F42Error('F42_CARD_NOT_LOCKED', 0);
    this.assertLossAllowed(cardId);
    // The same `rb` goes to the server and back to the card, because `ra` and `sab` are the answer
    // to this one challenge.
    const rb = await this.frame.failingAs('F42_CHALLENGE_FETCH_FAILED', () => this.card.getChallengeCode());
    const body = { cardId, rbHex: asciiHexLowercase(rb), smsCode, passwordReauthProof };
    const request = { method: 'POST', path: '/card-unlock/challenge', body };
    const reply = await this.frame.ask('card-unlock-owner', request, 'F42_UNLOCK_CHALLENGE_FAILED');
    const ra = bytesOf(reply.text('raHex'), 'hex');
    const { ok, adapterStatus } = await this.card.unlockCard(rb, ra, bytesOf(reply.text('sabHex'), 'hex'));
    // `ok` decides; the status only goes into the message.
    if (!ok) throw new F42Error('F42_UNLOCK_CHALLENGE_FAILED', 0, `adapterStatus=${adapterStatus}`);
    return { ok: true, cardId };
  }

  private async requireCardInfo(detail?: string) {
    // An unreadable card is an error here, whereas `isLocked` takes it as not locked.
    const info = await this.card.queryCardInfo();
    if (!info) throw new F42Error('F42_CARD_NOT_PRESENT', 0, detail);
    return info;
  }

  private assertLossAllowed(cardId: string): void {
    this.frame.assertLossAllowed(cardId, 'F42_CARD_LOST_OP_FORBIDDEN');
  }

  /**
   * Changes the caller's object as well as the store. `confirm` depends on that: it reads the
   * transaction id that `start` has put there.
   */
  private record(intent: ActivationIntent, progress: Partial<ActivationIntent>): void {
    this.intents.put(Object.assign(intent, progress));
  }

  /** Gives the key for the card. */
  private async start(intent: ActivationIntent): Promise<Uint8Array> {
    // A resumed run without `bit2` comes through here again, with the old request id but with keys
    // exported anew.
    const { cardId, requestId } = intent;
    const keys = await this.frame.failingAs('F42_EXPORT_PUBKEY_FAILED', () => this.card.exportPubkeys());
    const body = { cardId, devicePubkeys: devicePubkeysOf(keys), requestId };
    const reply = await this.post(cardId, '/card-activations', body);
    // Recorded before the key is read from the reply, so an answer with an unusable key still
    // leaves the transaction id for a later run.
    this.record(intent, {
      phase: 'server-txn-known',
      activationTxnId: reply.text('activationTxnId'),
      devicePubkeysHash: devicePubkeysHashHex(keys),
    });
    return bytesOf(reply.text('encryptedAtRestKey'), 'base64url');
  }

  private async importAndConfirm(intent: ActivationIntent, key: Uint8Array): Promise<ActivationOutcome> {
    // Stands ahead of the next record, so with a key of 96 bytes the phase stays
    // `server-txn-known` and the card isn't asked to import.
    if (key.length !== IMPORT_KEY_LEN) {
      throw new F42Error(IMPORT_FAILED, 0, `key length ${key.length} != ${IMPORT_KEY_LEN}`);
    }
    // Written before the card is touched: a run cut off during the import leaves this phase
    // together with the local progress it had before.
    this.record(intent, { phase: 'import-attempted' });
    // A rejection becomes a text just as a bad status does, so both are recorded below before
    // anything is thrown.
    const failure = await this.card
      .importKey(key)
      .then(
        ({ adapterStatus }) => (adapterStatus === 0 ? null : `adapterStatus=${adapterStatus}`),
        messageOf,
      );
    this.record(intent, {
      localProgress: failure === null ? 'import-succeeded-local' : 'import-failed-local',
    });
    if (failure !== null) throw new F42Error(IMPORT_FAILED, 0, failure);
    // Status 0 alone isn't enough: the card is read again and must show `bit2`. If it doesn't, the
    // local progress remains `import-succeeded-local` but nothing is confirmed.
    const { bit2: activated } = await this.requireCardInfo('card removed before confirm');
    if (!activated) throw new F42Error(IMPORT_FAILED, 0, 'bit2 not set after import');
    return this.confirm(intent, { adapterStatus: 0 });
  }

  private async confirm(
    intent: ActivationIntent,
    ofImport: { adapterStatus: 0 | 'unknown-after-crash'; recoveredFromIntent?: true },
  ): Promise<ActivationOutcome> {
    const { cardId, requestId, activationTxnId, devicePubkeysHash } = intent;
    // Reached when the start got no usable answer and the card has a key all the same. Status 0
    // counts as final in `isFinalRefusal`, so `resumeActivation` returns null.
    if (!activationTxnId) throw new F42Error(SERVER_FAILED, 0, 'missing activationTxnId for confirm');
    this.record(intent, { phase: 'confirm-attempted' });
    const queriedAt = this.frame.nowMs();
    // `cardStatusBit2AfterImport` can be a constant: both callers come here only after reading
    // `bit2` as set.
    const reply = await this.post(cardId, pathWith`/card-activations/${activationTxnId}/confirm`, {
      requestId,
      localImportReceipt: { ...ofImport, cardStatusBit2AfterImport: true, queriedAt, devicePubkeysHash },
    });
    return this.finished(cardId, reply.text('state'));
  }

  /**
   * Both callers pass a state that came from the server, so the intent is never cleared on the
   * card's word alone.
   */
  private finished(cardId: string, serverState: string): ActivationOutcome {
    this.intents.clear(cardId);
    return { cardId, isActivated: true, serverState };
  }

  /** A card that is being unbound won't be activated: its intent goes with that answer. */
  private async post(cardId: string, path: string, body: object): Promise<Reply> {
    // Call and read are kept apart so that the code of a refusal can be looked at before `read`
    // turns it into an error.
    const answer = await this.frame.call(SCOPE, { method: 'POST', path, body });
    if (answer.status !== 200 && codeOf(answer, SERVER_FAILED) === UNBINDING) this.intents.clear(cardId);
    return this.frame.read(answer, SERVER_FAILED);
  }

  /**
   * Asks by transaction id, then by request id when there is none or the first answer isn't 200.
   * If that finds nothing either, the state counts as `started`: after a 404 and `found: false`, a
   * card with its key goes on to the confirmation.
   */
  private async serverStateOf({ activationTxnId, requestId }: ActivationIntent): Promise<string> {
    if (activationTxnId) {
      const path = pathWith`/card-activations/${activationTxnId}`;
      const answer = await this.frame.call(SCOPE, { method: 'GET', path });
      if (answer.status === 200)
        return this.frame.read(answer, SERVER_FAILED).record('activationTxn').text('state');
    }
    const path = pathWith`/card-activations/by-request/${requestId}`;
    const reply = await this.frame.ask(SCOPE, { method: 'GET', path }, SERVER_FAILED);
    const transaction = reply.fields.found ? reply.optionalRecord('activationTxn') : undefined;
    return transaction?.text('state') ?? 'started';
  }
}

/** No later run will be told otherwise, as it may be with another session, or once a lost card is found. */
function isFinalRefusal(error: unknown): boolean {
  // These two codes are ruled out whatever their status, so a 403 is final unless it carries
  // `CARD_LOST`.
  if (!(error instanceof F42Error) || [UNBINDING, CARD_LOST].includes(error.code)) return false;
  // By this 404 and 409 are final, while 401, 408, 429 and 503 leave the error to the caller.
  const { status } = error;
  // 0: it never got a key that it could confirm.
  return status === 0 || (status >= 400 && status < 500 && ![401, 408, 429].includes(status));
}

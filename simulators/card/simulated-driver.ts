/*
 * Answers the card driver's calls from the state of a shared desk, for the first card that is
 * plugged in. Short calls read it through look or alter it through change. Calls that need
 * cryptography read first, compute outside the desk, and where they have something to store do so
 * through changeSame, which refuses if the card was pulled meanwhile. PIN, tries, bindings and
 * activation belong to the card; login, challenge and session keys belong to one insertion. The
 * driver itself remembers only which card moves its waiting caller has seen.
 */
import { randomBytes } from 'node:crypto';
import { setTimeout as pause } from 'node:timers/promises';
import { FACTORY_PIN } from '@corvel/card-defaults';
import { SM3_CONTEXT_BYTES, sm3Init, XTS_UNIT_BYTES } from '@corvel/gm-crypto';
import { SERVICE_PUBLIC_KEY } from '../service-key/public';
import type { Compute } from './card-processor';
import { type Card, type Desk, type Insertion, PIN_TRIES } from './desk';
import type { DriverLibrary } from './driver-library';
import type { Revisions } from './revisions';
import { done, type Failure, give, isRefusal, refuse, STATUS } from './statuses';

/**
 * Added up in cardStatus: an activated card, logged in on a bound computer, gives 2 + 4 + 16 = 22.
 */
const BIT = { loggedIn: 2, activated: 4, locked: 8, bound: 16 };

const COMPUTERS = 5;
const SLOTS = 128;
const KEY_BYTES = 32;
/**
 * SM2 adds 96 bytes to what it seals, a 64-byte point and a 32-byte hash, so a 32-byte key takes
 * 128.
 */
const SEALED_KEY_BYTES = 128;
const MOST_BYTES = 4 * 1024 * 1024;
const PIN = /^[0-9]{8}$/;
const WATCH_EVERY_MS = 100;

const hexOf = (bytes: Uint8Array) => Buffer.from(bytes).toString('hex');
const bytesOf = (hex: string) => new Uint8Array(Buffer.from(hex, 'hex'));

/** A wrong PIN costs a try; the last one locks the card and ends its login. */
function wrongPin(card: Card, insertion: Insertion, pin: string): Failure {
  // Callers must have ruled out a locked card before, or the count would fall below zero.
  card.tries -= 1;
  card.refusedPins = [...(card.refusedPins ?? []), pin];
  if (card.tries === 0) insertion.login = null;
  return pinRefusal(STATUS.verifyPinFail, card);
}

/** Callers tell a wrong PIN from a locked card, and both from other failures, by the tries left. */
export function pinRefusal(status: number, card: Card | undefined): Failure {
  const counted = card && (status === STATUS.verifyPinFail || status === STATUS.cardLocked);
  if (!counted) return refuse(status);
  // A locked card is reported with 0 tries, whatever the card's own count says.
  const leftRetryCnt = status === STATUS.cardLocked ? 0 : card.tries;
  return { ...refuse(status), out: { leftRetryCnt } };
}

/** The next free slot after the last one given out, so that a freed number comes back as late as possible. */
function takeSlot(insertion: Insertion, key: string): number | null {
  // Slots run from 1 to 128. After slot 1 the search starts at 1 % 128 + 1 = 2, after slot 128 at
  // 128 % 128 + 1 = 1. The last slot given out is looked at last; null means that all are taken.
  for (let step = 0; step < SLOTS; step++) {
    const slot = ((insertion.lastSlot + step) % SLOTS) + 1;
    if (insertion.slots[slot]) continue;
    insertion.slots[slot] = key;
    insertion.lastSlot = slot;
    return slot;
  }
  return null;
}

/**
 * Gives the slot number or a refusal to hand on as it is; callers tell them apart by typeof.
 */
function keepSessionKey(insertion: Insertion, key: Uint8Array): number | Failure {
  return takeSlot(insertion, hexOf(key)) ?? refuse(STATUS.noSkSpace);
}

/** The driver library over the cards that are plugged in on the desk. */
export function simulatedDriver(desk: Revisions<Desk>, compute: Compute): DriverLibrary {
  /** Moves seen by who waits for a card change; null until the first call asks for them. */
  let movesSeen: number | null = null;

  interface Present {
    card: Card;
    insertion: Insertion;
    /** This computer's MAC address. */
    computer: string;
  }

  const present = (state: Desk): Present | null => {
    // Only the first card in the reader is ever served; a second one gets its turn when the first
    // is pulled.
    const insertion = state.inserted[0];
    return insertion ? { card: state.cards[insertion.card]!, insertion, computer: state.computer } : null;
  };

  /** Reads the card; a missing one is refused. */
  const look = <Result extends object>(work: (present: Present) => Result): Result | Failure => {
    const now = present(desk.read());
    return now ? work(now) : refuse(STATUS.cardNotExist);
  };

  /** Changes the card, or what it knows of this insertion. */
  const change = <Result extends object>(work: (present: Present) => Result): Result | Failure =>
    desk.change((state) => {
      // A refusal is returned and not thrown, and what `work` altered before it stays. Counting a
      // wrong PIN and spending a challenge both depend on this.
      const now = present(state);
      return now ? work(now) : refuse(STATUS.cardNotExist);
    });

  /** The last step of longer work: the card must still be the one it began with, never pulled since. */
  const changeSame = <Result extends object>(begun: Insertion, work: (present: Present) => Result) =>
    change((now) => (now.insertion.id === begun.id ? work(now) : refuse(STATUS.commFail)));

  // A login on an unbound computer is enough here, because the first binding has to be made from
  // one.
  const loggedIn = <Result extends object>(work: (present: Present) => Result) =>
    change((now) => (now.insertion.login ? work(now) : refuse(STATUS.cardNotLogin)));

  /** What the service must have signed before the card gives up its PIN or its memory. */
  const challenged = async (
    admit: (card: Card) => Failure | null,
    { rb, ra, sab }: { rb: Uint8Array; ra: Uint8Array; sab: Uint8Array },
    work: (present: Present) => void,
  ) => {
    // A challenge serves once, whatever comes of it.
    const begun = change(({ card, insertion }) => {
      // Comes before the challenge is touched, so a call that doesn't suit the card's state leaves
      // it usable for the right one.
      const refusal = admit(card);
      if (refusal) return refusal;
      const { challenge } = insertion;
      // Cleared before the comparison, so a wrong rb or a bad signature spends it too. Without an
      // open challenge the stored null equals no hex text, and the call is refused.
      insertion.challenge = null;
      return challenge === hexOf(rb) ? { insertion } : refuse(STATUS.clgVrfFail);
    });
    if (isRefusal(begun)) return begun;
    // The order is part of what was signed: the card's number first, then the caller's.
    const signed = Buffer.concat([rb, ra]);
    if (!(await compute('sm2Verify', SERVICE_PUBLIC_KEY, signed, sab))) return refuse(STATUS.clgVrfFail);
    return changeSame(begun.insertion, (now) => {
      work(now);
      return done;
    });
  };

  // Leaves bindings and activation as they are; a factory reset clears those itself.
  const toFactoryPin = ({ card, insertion }: Present) => {
    card.pin = FACTORY_PIN;
    card.tries = PIN_TRIES;
    insertion.login = null;
  };

  return {
    QCRDGetCardCnt: () => give({ cnt: desk.read().inserted.length }),

    QCRDCheckCardPresent: () => give({ present: desk.read().inserted.length > 0 }),

    QCRDQueryCardInfo: () =>
      look(({ card, insertion, computer }) => {
        // Being locked has no flag of its own: it is the count of tries at zero, so the two can't
        // disagree.
        const cardStatus =
          (insertion.login ? BIT.loggedIn : 0) |
          (card.activated ? BIT.activated : 0) |
          (card.tries === 0 ? BIT.locked : 0) |
          (card.computers.includes(computer) ? BIT.bound : 0);
        const sSN = new TextEncoder().encode(card.serial);
        return give({ sSN, nSNLen: sSN.length, cardStatus });
      }),

    // `login.bound` tells how things stood at the login. Who binds the computer afterwards must
    // log out and in again before there is a session.
    QCRDQuerySessionState: () =>
      look(({ card, insertion }) =>
        give({ hasActiveDecryptSession: card.activated && insertion.login?.bound === true }),
      ),

    QCRDGetVersion: () =>
      give({
        sdkVersion: '1.0.0',
        requiredDriverProtocol: 1,
        loadedDriverProtocol: 1,
        controlDevicePresent: false,
        compatible: true,
      }),

    QCRDWaitCardChange: async (timeoutMs) => {
      // The first call takes the present count as seen, so moves from before it are never
      // reported.
      movesSeen ??= desk.read().moves;
      const until = performance.now() + timeoutMs;
      while (desk.read().moves === movesSeen) {
        // The pause is cut to the time left, so a timeout of 20 ms ends after about 20 and not
        // after a whole watch interval.
        const left = until - performance.now();
        if (left <= 0) return give({ changed: false, supported: true });
        await pause(Math.min(WATCH_EVERY_MS, left));
      }
      // With a timeout of 0 the answer is "unchanged" even after a move, and movesSeen stays as it
      // was, so the next call that waits still reports the move.
      if (timeoutMs === 0) return give({ changed: false, supported: true });
      // Reads the count afresh, so several moves in a row are reported as one change.
      movesSeen = desk.read().moves;
      return give({ changed: true, supported: true });
    },

    QCRDVerifyPinCode: (pin) =>
      change(({ card, insertion, computer }) => {
        const bound = card.computers.includes(computer);
        // Checked before the PIN, so during a login no PIN is compared and none costs a try.
        if (insertion.login) return refuse(bound ? STATUS.cardHasLogin : STATUS.hasLoginButNotBind);
        if (card.tries === 0) return pinRefusal(STATUS.cardLocked, card);
        if (pin !== card.pin) return wrongPin(card, insertion, pin);
        card.tries = PIN_TRIES;
        // The login is made even on an unbound computer; the refusal below only tells the caller
        // that the binding is lacking.
        insertion.login = { bound };
        return bound ? done : refuse(STATUS.hasLoginButNotBind);
      }),

    QCRDCardLoginOut: () =>
      change(({ insertion }) => {
        // Also succeeds without a login. Session keys stay, since they hang on the insertion and
        // not on the login.
        insertion.login = null;
        return done;
      }),

    QCRDSetPinCode: (oldPin, newPin) =>
      change(({ card, insertion }) => {
        if (card.tries === 0) return pinRefusal(STATUS.cardLocked, card);
        if (!insertion.login) return refuse(STATUS.cardNotLogin);
        // Checked before the old PIN, so a malformed new one never costs a try.
        if (!PIN.test(newPin)) return refuse(STATUS.invalidParam);
        if (oldPin !== card.pin) return wrongPin(card, insertion, oldPin);
        card.pin = newPin;
        card.tries = PIN_TRIES;
        return done;
      }),

    QCRDGetChallengeCode: () =>
      change(({ insertion }) => {
        const clgCode = new Uint8Array(randomBytes(16));
        // Replaces a challenge that is still open; only the latest can be answered.
        insertion.challenge = hexOf(clgCode);
        return give({ clgCode });
      }),

    QCRDUnlockCard: (rb, ra, sab) =>
      challenged(
        (card) => (card.tries > 0 ? refuse(STATUS.cardNotLocked) : null),
        { rb, ra, sab },
        ({ card }) => {
          // Only the tries come back; the PIN stays what it was.
          card.tries = PIN_TRIES;
        },
      ),

    // The new PIN is always the factory's, whatever the caller names.
    QCRDResetPin: (rb, ra, _pin17, sab) =>
      challenged(
        (card) => (card.tries === 0 ? refuse(STATUS.cardLocked) : null),
        { rb, ra, sab },
        toFactoryPin,
      ),

    QCRDZeroSetCard: (rb, ra, sab) =>
      challenged(
        (card) => (card.tries === 0 ? refuse(STATUS.cardLocked) : null),
        { rb, ra, sab },
        (now) => {
          // Serial and key pairs aren't touched, so it remains the same card. The slots are
          // emptied but lastSlot stays, so numbering goes on from there.
          toFactoryPin(now);
          now.card.activated = false;
          now.card.computers = [];
          now.insertion.slots = {};
        },
      ),

    QCRDImportKey: async (key, keyLen) => {
      // Asks for a bound computer but not for a login.
      const begun = look(({ card, insertion, computer }) =>
        card.computers.includes(computer) ? { card, insertion } : refuse(STATUS.cardNotBind),
      );
      if (isRefusal(begun)) return begun;
      if (keyLen !== key.length) return refuse(STATUS.invalidParam);
      const opened = await compute('sm2Decrypt', bytesOf(begun.card.enc.privateKey), key);
      // Covers both a key that couldn't be opened and one that opened to another length than 32
      // bytes.
      if (opened?.length !== KEY_BYTES) return refuse(STATUS.sm2DecFail);
      const volumes = { privateKey: hexOf(opened), publicKey: hexOf(await compute('sm2PublicKey', opened)) };
      // Writes to the card handed in here, which is part of the state being changed; begun.card
      // comes from an earlier reading.
      return changeSame(begun.insertion, ({ card }) => {
        Object.assign(card, { activated: true, volumes });
        return done;
      });
    },

    QCRDExportPubkeys: () =>
      look(({ card }) =>
        give({ pubkeySign: bytesOf(card.sign.publicKey), pubkeyEnc: bytesOf(card.enc.publicKey) }),
      ),

    QCRDSm2SignIn: async (data) => {
      // A missing card is told before bad parameters, so the reading comes first here and in the
      // calls below.
      const begun = look(({ card }) => ({ key: bytesOf(card.sign.privateKey) }));
      if (isRefusal(begun)) return begun;
      if (data.length === 0) return refuse(STATUS.invalidParam);
      return give({ sign: await compute('sm2Sign', begun.key, data) });
    },

    QCRDGmGenSessionKey: async (pke) => {
      const begun = look(({ insertion }) => ({ insertion }));
      if (isRefusal(begun)) return begun;
      const key = new Uint8Array(randomBytes(KEY_BYTES));
      // A failure to seal, as with a pke that is no valid key, becomes a refusal here and not a
      // rejected promise.
      const wrap = await compute('sm2Encrypt', pke, key).catch(() => null);
      if (!wrap) return refuse(STATUS.sm2EncFail);
      return changeSame(begun.insertion, ({ insertion }) => {
        const slot = keepSessionKey(insertion, key);
        // The key itself is never returned, only its slot and its wrapped form.
        return typeof slot === 'number' ? give({ slot, wrap }) : slot;
      });
    },

    QCRDGmImportSessionKey: async (wrap) => {
      const begun = look(({ card, insertion }) => ({ insertion, key: bytesOf(card.enc.privateKey) }));
      if (isRefusal(begun)) return begun;
      // A wrap of another length isn't even tried and gets the same refusal as one that can't be
      // opened.
      const key = wrap.length === SEALED_KEY_BYTES ? await compute('sm2Decrypt', begun.key, wrap) : null;
      if (!key) return refuse(STATUS.sm2DecFail);
      return changeSame(begun.insertion, ({ insertion }) => {
        const slot = keepSessionKey(insertion, key);
        return typeof slot === 'number' ? give({ slot }) : slot;
      });
    },

    QCRDGmDestroySessionKey: (slot) =>
      change(({ insertion }) => {
        if (!insertion.slots[slot]) return refuse(STATUS.keyNotExist);
        delete insertion.slots[slot];
        return done;
      }),

    QCRDGmXtsUnits: async (slot, firstUnit, data, encrypt) => {
      // Takes its own copy of the key, so a slot destroyed during the computation doesn't disturb
      // this call.
      const begun = look(({ insertion }) => {
        const key = insertion.slots[slot];
        return key ? { key: bytesOf(key) } : refuse(STATUS.keyNotExist);
      });
      if (isRefusal(begun)) return begun;
      const whole = data.length > 0 && data.length % XTS_UNIT_BYTES === 0 && data.length <= MOST_BYTES;
      // BigInt throws on a fraction, and beyond the safe integers a number may no longer be exact,
      // so both are refused first.
      if (!whole || !Number.isSafeInteger(firstUnit) || firstUnit < 0) return refuse(STATUS.invalidParam);
      return give({ data: await compute('sm4XtsUnits', begun.key, BigInt(firstUnit), data, encrypt) });
    },

    // Nothing is read from the card, yet it must be there. The context goes to the caller, who
    // hands it back with each update, so the card keeps no hash state.
    QCRDGmSm3Init: () => look(() => give({ ctx: sm3Init() })),

    QCRDGmSm3Update: async (ctx, data) => {
      const begun = look(() => done);
      if (isRefusal(begun)) return begun;
      if (ctx.length !== SM3_CONTEXT_BYTES || data.length > MOST_BYTES) return refuse(STATUS.invalidParam);
      return give({ ctx: await compute('sm3Update', ctx, data) });
    },

    QCRDGmSm3Final: async (ctx) => {
      const begun = look(() => done);
      if (isRefusal(begun)) return begun;
      if (ctx.length !== SM3_CONTEXT_BYTES) return refuse(STATUS.invalidParam);
      return give({ hash: await compute('sm3Final', ctx) });
    },

    QCRDBindCurMac: () =>
      loggedIn(({ card, computer }) => {
        // Checked before the room, so a bound computer learns that it is bound even when the card
        // is full.
        if (card.computers.includes(computer)) return refuse(STATUS.macHasBind);
        if (card.computers.length === COMPUTERS) return refuse(STATUS.noMacSpace);
        card.computers.push(computer);
        return done;
      }),

    QCRDUnbindMac: (mac) =>
      loggedIn(({ card }) => {
        const place = card.computers.indexOf(hexOf(mac));
        if (place < 0) return refuse(STATUS.macNotBind);
        // Later computers move up by one, which changes the index that QCRDQueryBindedMac gives
        // them.
        card.computers.splice(place, 1);
        return done;
      }),

    // An unbound computer gets index 0, since indexOf gives -1. The joined hex addresses become
    // six bytes each, in the order of binding.
    QCRDQueryBindedMac: () =>
      loggedIn(({ card, computer }) =>
        give({
          curMacIndexOneBased: card.computers.indexOf(computer) + 1,
          hasBindedCnt: card.computers.length,
          leftBindedCnt: COMPUTERS - card.computers.length,
          bindedMac: bytesOf(card.computers.join('')),
        }),
      ),
  };
}

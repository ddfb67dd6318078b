import { setTimeout as pause } from 'node:timers/promises';
import type { CardAdapter } from '@corvel/card-adapter';
import { FACTORY_PIN } from '@corvel/card-defaults';
import { CardAdapterF45Port, type NativeSessionGate } from '@corvel/card-host';
import { log } from '@corvel/log';
import { CARD_PIN_RE } from '#shared/card-pin';
import type { CardPinCheck } from './activation-host';
import { errorCodeOf } from './error-code';

export const TRANSIENT_CODES: ReadonlySet<string> = new Set([
  'COMM_FAIL',
  'ADAPTER_TIMEOUT',
  'ADAPTER_DISCONNECTED',
]);
const READ_ATTEMPTS = 3;
const READ_PAUSE_MS = 500;

/** Only for calls that may be repeated without harm. */
export async function retryTransientRead<T>(operation: () => Promise<T>): Promise<T> {
  for (let attempt = 1; ; attempt++) {
    try {
      return await operation();
    } catch (error) {
      if (attempt === READ_ATTEMPTS || !TRANSIENT_CODES.has(errorCodeOf(error))) throw error;
      await pause(READ_PAUSE_MS);
    }
  }
}

export interface CardReading {
  cardSn: string;
  activated: boolean;
  locked: boolean;
}

export type CardReadResult = ({ kind: 'ok' } & CardReading) | { kind: 'none' | 'multiple' | 'error' };

/** Why work on a card came to nothing: it isn't the inserted one any more, or it is and failed. */
export type CardTrouble = 'card-changed' | 'error';
export type FactoryPinProbe = 'factory' | 'not-factory' | 'locked' | CardTrouble;
export type FactoryPinSetOutcome = 'ok' | 'not-factory' | 'locked' | 'unknown' | CardTrouble;

/** What setup and settings do with the card alone. Each procedure keeps presence reads away while it runs. */
export class CardSteps {
  readonly pins: CardAdapterF45Port;

  constructor(
    readonly getCard: () => CardAdapter | null,
    readonly gate: Pick<NativeSessionGate, 'run'>,
  ) {
    this.pins = new CardAdapterF45Port(getCard);
  }

  /** Null unless exactly one card is inserted. */
  presentSerial(): Promise<string | null> {
    return this.gate.run(async () => {
      const identity = await retryTransientRead(() => this.adapter().session.getPresenceIdentity());
      return identity?.sn ?? null;
    });
  }

  /** A card that can't be read counts as another. */
  async isInserted(cardSn: string): Promise<boolean> {
    return (await this.presentSerial().catch(() => null)) === cardSn;
  }

  readCard(): Promise<CardReadResult> {
    return this.gate.run(async (): Promise<CardReadResult> => {
      try {
        const { session } = this.adapter();
        const cardSn = await this.presentSerial();
        if (cardSn === null) {
          return { kind: (await retryTransientRead(() => session.getCardCount())) > 1 ? 'multiple' : 'none' };
        }
        const { activated, locked } = (await retryTransientRead(() => session.queryCardInfo())).status;
        return { kind: 'ok', cardSn, activated, locked };
      } catch (error) {
        log.warn('[setup] the card could not be read', error);
        return { kind: 'error' };
      }
    });
  }

  /** Runs `work` only while this card is the inserted one. Never fails. */
  onCard<T>(cardSn: string, work: () => Promise<T>): Promise<T | CardTrouble> {
    return this.attempt(cardSn, async () =>
      (await this.presentSerial()) === cardSn ? work() : 'card-changed',
    );
  }

  private attempt<T>(cardSn: string, work: () => Promise<T>): Promise<T | CardTrouble> {
    return this.gate.run(async () => {
      if (this.getCard() === null) return 'error';
      try {
        return await work();
      } catch (error) {
        log.warn('[setup] work on the card failed', error);
        return (await this.isInserted(cardSn)) ? 'error' : 'card-changed';
      }
    });
  }

  /** A card that is logged in takes any PIN. So a logout may fail only if the card is logged out all the same. */
  async logout(): Promise<void> {
    const { session } = this.adapter();
    try {
      await retryTransientRead(() => session.logout());
    } catch (error) {
      if ((await retryTransientRead(() => session.queryCardInfo())).status.loggedIn) throw error;
    }
  }

  /** After "ok" the card stays logged in. */
  async verifyPin(cardSn: string, pin: string): Promise<CardPinCheck> {
    if (!CARD_PIN_RE.test(pin)) return { kind: 'error' };
    let isTried = false;
    const check = await this.attempt(cardSn, async () => {
      await this.logout();
      isTried = true;
      return this.pins.verifyPin(pin, cardSn);
    });
    if (check === 'error' && !isTried) return { kind: 'error', untried: true };
    if (typeof check === 'string') return { kind: check };
    if (check.ok) return { kind: 'ok' };
    return check.locked ? { kind: 'locked' } : { kind: 'wrong', leftRetryCnt: check.leftRetryCnt };
  }

  /** Costs a card with another PIN one of its tries. */
  probeFactoryPin(cardSn: string): Promise<FactoryPinProbe> {
    return this.attempt(cardSn, async () => {
      const { ok, locked } = await this.logInFromFactory(cardSn);
      if (!ok) return locked ? 'locked' : 'not-factory';
      await this.leave();
      return 'factory';
    });
  }

  setPinFromFactory(cardSn: string, pin: string): Promise<FactoryPinSetOutcome> {
    return this.attempt(cardSn, async () => {
      const { ok, locked } = await this.logInFromFactory(cardSn);
      if (!ok) return locked ? 'locked' : 'not-factory';
      const { kind } = await this.pins.changePin(FACTORY_PIN, pin);
      await this.leave();
      return SET_OUTCOMES[kind];
    });
  }

  /** A logout after the work is done, whose result stands whatever becomes of it. */
  leave(): Promise<void> {
    return this.logout().catch((error) => log.warn('[setup] the card stays logged in', error));
  }

  signInCard(cardSn: string, data: Uint8Array): Promise<Uint8Array> {
    return this.gate.run(async () => {
      const { session, key } = this.adapter();
      if ((await session.getPresenceIdentity())?.sn !== cardSn) throw new Error('card-changed');
      return key.sm2SignIn(data);
    });
  }

  private async logInFromFactory(cardSn: string) {
    await this.logout();
    return this.pins.verifyPin(FACTORY_PIN, cardSn);
  }

  private adapter(): CardAdapter {
    const card = this.getCard();
    if (card === null) throw new Error('card-unavailable');
    return card;
  }
}

const SET_OUTCOMES = {
  ok: 'ok',
  locked: 'locked',
  'old-pin-incorrect': 'not-factory',
  'io-unknown': 'unknown',
  'not-login': 'error',
} as const;

import { type LoggedCall, readCalls } from './call-log';
import { type CardName, type Desk, type Fault, openDesk, PIN_TRIES, plugIn, pullOut } from './desk';

export interface CardIdentity {
  serial: string;
  /** Public keys, X then Y. */
  sign: Uint8Array;
  enc: Uint8Array;
}

/** What a person does with cards at the desk, and what can befall them. Everything has happened on return. */
export interface CardLevers {
  /** The card that was pulled last; at first the client's own. */
  insert(): void;
  pull(): void;
  /** Pulls the card and inserts another in one go; the next time it brings the first one back. */
  swap(): void;
  /** A second card beside the client's. */
  addSecond(): void;
  pullSecond(): void;
  /** Whether the inserted card has been activated; without one, the card that was pulled last. */
  isInService(): boolean;
  /** Leaves the inserted card as setup would: with this PIN, activated, and this computer bound to it. */
  putIntoService(pin: string): void;
  /** The PIN is locked, as after too many wrong ones. */
  lock(): void;
  /** The login is gone, as after sleep. */
  forgetLogin(): void;
  /** At the given call of a driver function, 1 being the next. */
  fault(fault: Fault): void;
  /** Of the inserted card; without one, of the card that was pulled last. */
  identity(): CardIdentity;
  /** Every driver call so far, in the order in which they began. */
  log(): LoggedCall[];
}

const bytesOf = (hex: string) => new Uint8Array(Buffer.from(hex, 'hex'));

/** Where the client's card, or the one it was swapped for, is plugged in; -1 without one. */
const placeOfMain = (desk: Desk) => desk.inserted.findIndex(({ card }) => card !== 'second');
const placeOfSecond = (desk: Desk) => desk.inserted.findIndex(({ card }) => card === 'second');

/** The client's card, or the one it was swapped for: that which is plugged in, or else was pulled last. */
const mainCard = (desk: Desk) => desk.inserted[placeOfMain(desk)]?.card ?? desk.lastPulled ?? 'own';
/** What the levers without a name of a card are about. */
const firstCard = (desk: Desk) => desk.cards[desk.inserted[0]?.card ?? mainCard(desk)]!;

function putMain(desk: Desk, name: CardName): void {
  const place = placeOfMain(desk);
  if (desk.inserted[place]?.card !== name) plugIn(desk, name, place < 0 ? desk.inserted.length : place);
}

/** The levers of the desk in the given folder, whether or not a client is running there. */
export function cardLevers(folder: string): CardLevers {
  const desk = openDesk(folder);
  const pullAt = (find: (state: Desk) => number) =>
    desk.change((state) => {
      const place = find(state);
      if (place >= 0) pullOut(state, place);
    });

  return {
    insert: () => desk.change((state) => putMain(state, mainCard(state))),
    pull: () => pullAt(placeOfMain),
    swap: () =>
      desk.change((state) => {
        putMain(state, mainCard(state) === 'other' ? 'own' : 'other');
      }),
    addSecond: () =>
      desk.change((state) => {
        if (placeOfSecond(state) < 0) plugIn(state, 'second', state.inserted.length);
      }),
    pullSecond: () => pullAt(placeOfSecond),
    isInService: () => firstCard(desk.read()).activated,
    putIntoService: (pin) =>
      desk.change((state) => {
        const insertion = state.inserted[0];
        if (insertion) insertion.login = null;
        const card = firstCard(state);
        const computers = [...new Set([...card.computers, state.computer])];
        Object.assign(card, { pin, tries: PIN_TRIES, activated: true, computers });
      }),
    lock: () =>
      desk.change((state) => {
        const insertion = state.inserted[0];
        if (insertion) insertion.login = null;
        firstCard(state).tries = 0;
      }),
    forgetLogin: () =>
      desk.change((state) => {
        for (const insertion of state.inserted) insertion.login = null;
      }),
    fault: (fault) =>
      desk.change((state) => {
        state.faults.push({ ...fault });
      }),
    identity: () => {
      const { serial, sign, enc } = firstCard(desk.read());
      return { serial, sign: bytesOf(sign.publicKey), enc: bytesOf(enc.publicKey) };
    },
    log: () => readCalls(folder),
  };
}

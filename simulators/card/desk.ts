import { randomBytes, randomInt } from 'node:crypto';
import { homedir } from 'node:os';
import { join } from 'node:path';
import { FACTORY_PIN } from '@corvel/card-defaults';
import { sm2KeyPair } from '@corvel/gm-crypto';
import { Revisions } from './revisions';

export const PIN_TRIES = 6;

/** A key pair in hexadecimal. */
interface KeyPair {
  privateKey: string;
  publicKey: string;
}

/** What a card keeps without power. */
export interface Card {
  serial: string;
  sign: KeyPair;
  enc: KeyPair;
  pin: string;
  /** PIN tries left; the PIN is locked at 0. */
  tries: number;
  /** The wrong PINs, each of which has cost a try. */
  refusedPins?: string[];
  activated: boolean;
  /** From the key that its activation brought, which a replacement card gets too: volumes are encrypted for it. */
  volumes?: KeyPair;
  /** MAC addresses of the computers bound to the card. */
  computers: string[];
}

/** What a card knows from the moment it is plugged in until it is pulled. */
export interface Insertion {
  card: CardName;
  /** No two insertions have the same. */
  id: number;
  /** Whether this computer was bound already when the PIN was verified; null without a login. */
  login: { bound: boolean } | null;
  challenge: string | null;
  /** Session keys by slot number. */
  slots: Record<number, string>;
  lastSlot: number;
}

/** A call that is to go wrong. */
export interface Fault {
  fn: string;
  /** Calls of the function until it happens; 1 is the next. */
  call: number;
  how: FaultKind;
}

/**
 * A driver status, answered without the effect; an answer after 5 seconds; none at all, without or with the
 * effect; or the end of the card host.
 */
export type FaultKind = number | 'late' | 'silent-before' | 'silent-after' | 'crash' | MountFault;

/** For QCRDMountVolume alone: it answers with success, and the drive has no file system, or never appears. */
export type MountFault = 'raw' | 'no-drive';

/** The client's own card, the one it is swapped for, and one that is plugged in beside them. */
export type CardName = 'own' | 'other' | 'second';

/** All that lies on the desk: this computer, the cards, and which of them are plugged in. */
export interface Desk {
  /** This computer's MAC address. */
  computer: string;
  cards: Partial<Record<CardName, Card>>;
  /** In the order in which they came; the driver talks to the first. */
  inserted: Insertion[];
  /** The one of the client's two cards that was pulled last; its own without it. */
  lastPulled?: Exclude<CardName, 'second'>;
  /** Insertions and removals so far. */
  moves: number;
  faults: Fault[];
}

function newKeyPair(): KeyPair {
  const pair = sm2KeyPair();
  return {
    privateKey: Buffer.from(pair.privateKey).toString('hex'),
    publicKey: Buffer.from(pair.publicKey).toString('hex'),
  };
}

function newCard(): Card {
  const digits = Array.from({ length: 12 }, () => randomInt(10)).join('');
  return {
    serial: `CVL${digits}`,
    sign: newKeyPair(),
    enc: newKeyPair(),
    pin: FACTORY_PIN,
    tries: PIN_TRIES,
    activated: false,
    computers: [],
  };
}

function newComputer(): string {
  const mac = randomBytes(6);
  // An address of its own making, for one device.
  mac[0] = (mac[0]! & 0xfc) | 0x02;
  return mac.toString('hex');
}

/** Plugs a card in at the given place, for the card that was there. */
export function plugIn(desk: Desk, name: CardName, place: number): void {
  desk.cards[name] ??= newCard();
  desk.moves += 1;
  desk.inserted[place] = {
    card: name,
    id: desk.moves,
    login: null,
    challenge: null,
    slots: {},
    lastSlot: 0,
  };
}

export function pullOut(desk: Desk, place: number): void {
  desk.moves += 1;
  const [{ card }] = desk.inserted.splice(place, 1) as [Insertion];
  if (card !== 'second') desk.lastPulled = card;
}

function newDesk(): Desk {
  const desk: Desk = { computer: newComputer(), cards: {}, inserted: [], moves: 0, faults: [] };
  plugIn(desk, 'own', 0);
  return desk;
}

/** Where the cards lie when no other folder is named. */
export function deskFolder(): string {
  if (process.env.CVL_CARD_FOLDER) return process.env.CVL_CARD_FOLDER;
  const data = process.env.LOCALAPPDATA ?? join(homedir(), '.local', 'share');
  // A second client on this computer is another person's, with a card of its own.
  const instance = /^[A-Za-z0-9]{1,8}$/.exec(process.env.CVL_INSTANCE ?? '');
  return join(data, 'corvel', instance ? `card-${instance[0]}` : 'card');
}

/** The desk in that folder. Whoever reads these files holds the cards, with their PINs and keys. */
export function openDesk(folder: string): Revisions<Desk> {
  return new Revisions(join(folder, 'desk'), newDesk, ({ cards }) => cards);
}

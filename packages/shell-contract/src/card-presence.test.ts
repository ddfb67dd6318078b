/*
 * Checks how a status byte becomes a card state, and how card events fold into the view that
 * screens decide from. Each view case replays a list of events from the initial view and compares
 * the result with one written out here. The last test compares the view of a snapshot with the one
 * reached through events.
 */
import { describe, expect, it } from 'vitest';
import {
  type CardPresenceView,
  INITIAL_CARD_PRESENCE_VIEW,
  type RendererCard,
  type RendererCardEvent,
  reduceCardPresence,
  viewFromSnapshot,
} from './card-presence';
import { type CardState, cascadeCardState } from './card-status';

// Bytes are sums of the status bits. 31 sets all five, and the fault still wins; 8 is locked and
// also not activated, and the lock wins. 22 is 16 + 4 + 2, and without the 2 for logged in it is
// only ready.
it.each<[string, number, CardState]>([
  ['a fault outranks the lock', 31, 'present-fault'],
  ['locked outranks not activated', 8, 'present-locked'],
  ['logged in but not activated', 2, 'present-inactive'],
  ['logged in but not bound', 6, 'present-unbound'],
  ['activated, bound and logged in', 22, 'present-active'],
  ['activated and bound', 20, 'present-ready'],
  ['the upper three bits say nothing', 20 + 32 + 64 + 128, 'present-ready'],
])('card state: %s', (_case, byte, expected) => expect(cascadeCardState(byte)).toBe(expected));

const card = (state: CardState, fault = false): RendererCard => ({
  serial: 'A1',
  state,
  status: { fault, loggedIn: false, activated: true, locked: false, boundToThisPC: true },
  lastQueryAt: 5,
});
/**
 * Takes faulted separately because it can be true while the card's own fault flag is clear.
 */
const connected = (card: RendererCard, faulted: boolean): CardPresenceView => ({
  connection: 'connected',
  cardState: card.state,
  serial: card.serial,
  faulted,
  multiCardCount: null,
  status: card.status,
});
/**
 * Serial and status stay null: while the first query runs, nothing is known but that a card is
 * there.
 */
const querying = { ...INITIAL_CARD_PRESENCE_VIEW, connection: 'connected', cardState: 'present-querying' };
const twoCards = { ...INITIAL_CARD_PRESENCE_VIEW, connection: 'multi-card', multiCardCount: 2 };

describe('the presence view', () => {
  const ready = card('present-ready');
  // Faulty by state with a clear flag; the next card is the reverse. Each covers one half of the
  // fault condition in viewFromCard.
  const mute = card('present-fault');
  const broken = card('present-ready', true);

  it.each<[string, RendererCardEvent[], unknown]>([
    ['a card appears', [{ type: 'detecting' }, { type: 'inserted', card: ready }], connected(ready, false)],
    ['it is asked for the first time', [{ type: 'detecting' }], querying],
    [
      'asking again leaves the card on the screen',
      [{ type: 'inserted', card: ready }, { type: 'detecting' }],
      connected(ready, false),
    ],
    ['its communication fails', [{ type: 'inserted', card: mute }], connected(mute, true)],
    ['it reports a fault', [{ type: 'inserted', card: broken }], connected(broken, true)],
    ['a fault event', [{ type: 'fault', card: ready, error: 'hardware-fault' }], connected(ready, true)],
    [
      'a sound card after a broken one',
      [
        { type: 'fault', card: broken, error: 'hardware-fault' },
        { type: 'inserted', card: ready },
      ],
      connected(ready, false),
    ],
    [
      'a second card',
      [
        { type: 'inserted', card: ready },
        { type: 'multi-card-detected', cnt: 2 },
      ],
      twoCards,
    ],
    ['one of two cards remains', [{ type: 'multi-card-detected', cnt: 2 }, { type: 'detecting' }], querying],
    [
      'both cards are gone',
      [
        { type: 'multi-card-detected', cnt: 2 },
        { type: 'removed', serial: '', durationMs: 0 },
      ],
      INITIAL_CARD_PRESENCE_VIEW,
    ],
  ])('%s', (_case, events, expected) => {
    // Events apply from left to right, each to the view the one before it left.
    expect(events.reduce(reduceCardPresence, INITIAL_CARD_PRESENCE_VIEW)).toEqual(expected);
  });

  it('is the same from a snapshot as from the events', () => {
    const fromEvents = reduceCardPresence(INITIAL_CARD_PRESENCE_VIEW, { type: 'inserted', card: ready });
    // Guards against a page that starts from a snapshot showing something else than one that
    // followed the events.
    expect(viewFromSnapshot(ready)).toEqual(fromEvents);
    expect(viewFromSnapshot(null)).toEqual(INITIAL_CARD_PRESENCE_VIEW);
  });
});

/*
 * Drives DevSignalSource through inject alone and checks both its getters and what it sends. Two
 * arrays record the traffic: one for events published in the normal way, one for those sent again
 * past the counter. Both arrays and the source are new for each test, so numbering starts at 0
 * again.
 */
import { INITIAL_CARD_PRESENCE_VIEW, type RendererCardEvent } from '@corvel/shell-contract/card-presence';
import { beforeEach, expect, it } from 'vitest';
import { DevSignalSource } from './dev-signal-source';

let published: { topic: string; payload: unknown; seq: number }[];
let resent: unknown[];
let source: DevSignalSource;

beforeEach(() => {
  published = [];
  resent = [];
  source = new DevSignalSource(
    {
      publish(topic, payload) {
        // The number is taken before the push, so it equals the event's index in the array: the
        // first has 0.
        const event = { topic, payload, seq: published.length };
        published.push(event);
        return event;
      },
    },
    (event) => resent.push(event),
    'bus',
  );
});

const cardEvents = () => published.map((event) => (event.payload as RendererCardEvent).type);

it('shows each injected card state in the view and in the events', () => {
  source.inject({ kind: 'card', state: 'inserted' });
  expect(source.presenceView()).toMatchObject({ connection: 'connected', cardState: 'present-active' });
  source.inject({ kind: 'card', state: 'locked' });
  expect(source.presenceView()).toMatchObject({ cardState: 'present-locked', status: { locked: true } });
  source.inject({ kind: 'card', state: 'fault' });
  expect(source.presenceView()).toMatchObject({ cardState: 'present-fault', faulted: true });
  // Several cards count as no usable card, so the view returns to its initial state.
  source.inject({ kind: 'card', state: 'multi-card' });
  expect(source.presenceView()).toEqual(INITIAL_CARD_PRESENCE_VIEW);
  source.inject({ kind: 'card', state: 'removed' });
  expect(cardEvents()).toEqual(['inserted', 'state-changed', 'fault', 'multi-card-detected', 'removed']);
});

// The count is held between 2 and 50: 1 is raised, 7 stays, 100 is cut.
it.each([
  [1, 2],
  [7, 7],
  [100, 50],
])('a burst of %i sends %i events', (count, sent) => {
  source.inject({ kind: 'burst', count });
  expect(cardEvents()).toEqual(
    Array.from({ length: sent }, (_, i) => (i % 2 === 0 ? 'inserted' : 'removed')),
  );
  // An even burst ends with a removal and leaves no card; one of 7 ends with an insertion.
  expect(source.snapshot() === null).toBe(sent % 2 === 0);
});

it('sends its last event again as it was, or under the number before', () => {
  source.inject({ kind: 'duplicate' });
  source.inject({ kind: 'out-of-order' });
  // Nothing has been published yet, so there is nothing to repeat.
  expect(resent).toEqual([]);
  source.inject({ kind: 'notifications-changed' });
  source.inject({ kind: 'preflight', blocked: true });
  source.inject({ kind: 'duplicate' });
  source.inject({ kind: 'out-of-order' });
  // The last event is the preflight one with number 1. It returns unchanged first, then as a copy
  // with number 0.
  expect(resent).toEqual([published[1], { ...published[1], seq: 0 }]);
  expect(source.unreadCount()).toBe(1);
  expect(source.preflightSnapshot()).toEqual({ blocked: true, reasonCode: 'dev-controlled-source' });
});

it('changes the session without an event', () => {
  source.inject({ kind: 'session', effectiveValid: false, continuityKnown: true });
  expect(source.sessionView()).toEqual({ effectiveValid: false, continuityKnown: true });
  expect(published).toEqual([]);
});

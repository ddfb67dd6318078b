/*
 * Collects what an `EventBridge` sends and checks numbering, refusal and the shape of the events.
 * The bus id is fixed to `bus`, since the default one depends on the clock.
 */
import type { IpcEvent } from '@corvel/shell-contract';
import { expect, it } from 'vitest';
import { EventBridge } from './event-bridge';

it('numbers the events of all topics in one series, leaving out what it refuses', () => {
  const sent: IpcEvent[] = [];
  const events = new EventBridge((event) => void sent.push(event), 'bus');
  events.publish('host.space.status', { kind: 'checking' });
  // Prefixes are case-sensitive, and the refusal comes before the counter moves, so the next event
  // gets 1, not 2.
  expect(() => events.publish('Card.presence', {})).toThrow(
    '[event-bridge] topic not whitelisted: Card.presence',
  );
  const last = events.publish('card.presence', undefined, { coalesceKey: 'card.presence' });
  const scope = { kind: 'eventbus-instance', id: 'bus' };
  const base = { v: 1, lane: 'data', kind: 'event', source: 'main', sequenceScope: scope };
  // `toEqual` ignores keys set to undefined, so the second event's empty `payload` need not be
  // listed.
  expect(sent).toEqual([
    { ...base, topic: 'host.space.status', seq: 0, payload: { kind: 'checking' } },
    { ...base, topic: 'card.presence', seq: 1, coalesceKey: 'card.presence' },
  ]);
  expect(last).toBe(sent[1]);
});

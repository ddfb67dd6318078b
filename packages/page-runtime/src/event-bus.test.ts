/*
 * Pins down how the bus copies payloads, numbers and stores events, and contains failing
 * listeners. Each test starts with a fresh bus and looks at it from outside: at the returned
 * envelope, the history, the internal diagnostics and the calls that listeners record. Most use
 * the untyped methods, since their event names are made up. Where a failure arrives late, the test
 * waits for it by polling.
 */
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest';
import { type BusEnvelope, EventBus } from './event-bus';

const names = (events: readonly BusEnvelope[]) => events.map(({ name }) => name);

describe('EventBus', () => {
  let bus: EventBus;
  beforeEach(() => {
    bus = new EventBus();
  });

  it('hands a frozen copy and its own marks to every listener', () => {
    const heard: BusEnvelope[] = [];
    bus.onUnknown('a', (event) => heard.push(event));
    const payload = { list: [{ n: 1 }] };
    // The caller's `snapshot` must lose against the bus's own mark, while `source` is kept.
    const sent = bus.emitUnknown('a', payload, { snapshot: 'x', source: 'here' });
    // Changed after the emit: the listener's event must still hold 1.
    payload.list[0]!.n = 2;
    expect(heard).toEqual([sent]);
    expect(sent).toMatchObject({
      sequence: 0,
      payload: { list: [{ n: 1 }] },
      metadata: { source: 'here', snapshot: 'by-value', replayable: true },
    });
    expect(Object.isFrozen(sent.payload.list[0])).toBe(true);
  });

  it.each([
    ['a function', { run: () => 1 }, 'snapshot-clone-failed'],
    ['bytes, which cannot be frozen', { bytes: new Uint8Array(2) }, 'snapshot-freeze-failed'],
  ])('passes on as it is a payload with %s', (_case, payload, source) => {
    const { id, payload: received, metadata } = bus.emitUnknown('a', payload);
    // The very same object, not a copy, which is why the event is marked as not replayable.
    expect(received).toBe(payload);
    expect(metadata).toEqual({ snapshot: 'by-reference', replayable: false });
    expect(bus.getInternalDiagnostics()).toEqual([expect.objectContaining({ source, originalEventId: id })]);
  });

  it('with room for one event, drops the previous one at each emit and says so', () => {
    bus = new EventBus({ historyCapacity: 1 });
    const dropped: unknown[] = [];
    bus.on('eventbus:history:overflow', ({ payload }) => dropped.push(payload.droppedEvent.name));
    bus.emitUnknown('a', 0);
    bus.emitUnknown('b', 0);
    const last = bus.emitUnknown('c', 0);
    expect(dropped).toEqual(['a', 'b']);
    // Numbers go a 0, b 1, the overflow event for a 2, c 3. The overflow event uses up a number
    // but never enters the history, or it would push out c.
    expect(last.sequence).toBe(3);
    expect(names(bus.history())).toEqual(['c']);
  });

  it('filters its history from the oldest on', () => {
    for (const name of ['a', 'b', 'a', 'a', 'a']) bus.emitUnknown(name, 0);
    const sequences = (filter: object) => bus.history(filter).map(({ sequence }) => sequence);
    // The names get the numbers 0 to 4, with b at 1. After 0, which is itself excluded, a has 2, 3
    // and 4, and the limit keeps the two oldest.
    expect(sequences({ sinceSequence: 0, name: 'a', limit: 2 })).toEqual([2, 3]);
    expect(sequences({ limit: 0 })).toEqual([]);
    // A negative limit is ignored, while 0 above is a real limit.
    expect(sequences({ limit: -1 })).toHaveLength(5);
  });

  it('shields everybody from a failing listener, and reports it after all others were called', async () => {
    const calls: string[] = [];
    bus.onUnknown('a', () => {
      throw new Error('at once');
    });
    bus.onUnknown('a', () => Promise.reject(new Error('later')));
    bus.onUnknown('a', () => calls.push('second'));
    bus.on('eventbus:listener:error', ({ payload }) => {
      calls.push(`${payload.originalEvent.name}: ${payload.error.message}`);
      throw new Error('in the error listener');
    });
    bus.emitUnknown('a', 0);
    // The first listener threw before the second was called, yet its report comes after. The
    // rejected promise can't have been noticed yet, because nothing has been awaited.
    expect(calls).toEqual(['second', 'a: at once']);
    await vi.waitFor(() => expect(calls).toEqual(['second', 'a: at once', 'a: later']));
    // Two reports for two failures. The error listener fails on both, and these failures go to the
    // diagnostics only, or they would raise error events without end.
    expect(names(bus.history())).toEqual(['a', 'eventbus:listener:error', 'eventbus:listener:error']);
    expect(bus.getInternalDiagnostics().map(({ source }) => source)).toEqual([
      'listener-error-recursion',
      'listener-error-recursion',
    ]);
  });

  it('only notes the failures of those who listen to everything', () => {
    bus.onAny(() => {
      throw new Error('x');
    });
    bus.emitUnknown('a', 0);
    // No error event follows: the catch-all listener would hear that one too and fail again.
    expect(names(bus.history())).toEqual(['a']);
    expect(bus.getInternalDiagnostics()).toMatchObject([{ source: 'on-any-listener-error' }]);
  });

  it('calls for each event those who listened when it was built', () => {
    const heard: string[] = [];
    const second = () => heard.push('second');
    bus.onUnknown('a', () => {
      heard.push('first');
      // Both changes come during delivery and must count from the next event on: `second` is still
      // called, `late` is not.
      bus.offUnknown('a', second);
      bus.onUnknown('a', () => heard.push('late'));
    });
    bus.onUnknown('a', second);
    bus.emitUnknown('a', 0);
    expect(heard).toEqual(['first', 'second']);
  });

  it('counts each registration of a listener', () => {
    const listener = vi.fn();
    const stopFirst = bus.onUnknown('a', listener);
    bus.onUnknown('a', listener);
    stopFirst();
    // Stopping twice must not take away the other registration of the same function.
    stopFirst();
    bus.emitUnknown('a', 0);
    expect(listener).toHaveBeenCalledTimes(1);
    // Removal by function finds the registration that is left.
    bus.offUnknown('a', listener);
    bus.emitUnknown('a', 0);
    expect(listener).toHaveBeenCalledTimes(1);
  });

  it('calls a once-listener once, even when the event is raised again during its delivery', () => {
    const listener = vi.fn();
    bus.onUnknown('a', ({ payload }) => {
      if (payload === 'outer') bus.emitUnknown('a', 'inner');
    });
    bus.once('a', listener);
    // Has no effect: `once` registers a wrapper of its own, so the listener can't be found by
    // itself. Only the returned function removes it.
    bus.offUnknown('a', listener);
    bus.emitUnknown('a', 'outer');
    // The inner event reaches the once-listener first. The outer delivery still has it in its
    // list, but must skip it.
    expect(listener.mock.calls).toEqual([[expect.objectContaining({ payload: 'inner' })]]);
  });

  it('numbers deferred events at the call and delivers them later', async () => {
    const heard: unknown[] = [];
    bus.onUnknown('a', async ({ payload }) => {
      await Promise.resolve();
      heard.push(payload);
    });
    bus.onAny(({ payload }) => heard.push(`any ${payload}`));
    const deferred = bus.emitAsyncUnknown('a', 'deferred');
    // The deferred event already took 0, though nobody has heard it.
    expect(bus.emitUnknown('b', 'now').sequence).toBe(1);
    expect(heard).toEqual(['any now']);
    expect((await deferred).sequence).toBe(0);
    // The catch-all listener hears the deferred event only after the asynchronous one has
    // finished.
    expect(heard).toEqual(['any now', 'deferred', 'any deferred']);
  });

  describe('with many listeners', () => {
    // Gives `console.warn` back its own behaviour even when the test fails.
    afterEach(() => vi.restoreAllMocks());

    it('warns once, at the 33rd', () => {
      const warn = vi.spyOn(console, 'warn').mockImplementation(() => undefined);
      for (let i = 1; i <= 34; i++) {
        bus.onUnknown('a', () => undefined);
        // Nothing up to 32, one note at 33, and still one at 34.
        expect(bus.getInternalDiagnostics()).toHaveLength(i < 33 ? 0 : 1);
      }
      expect(warn).toHaveBeenCalledOnce();
      expect(warn.mock.calls[0]![0]).toContain("event 'a' exceeded soft cap 32 (count=33)");
    });
  });

  it.each([0, 2.5, -1])('refuses a capacity of %d', (historyCapacity) =>
    expect(() => new EventBus({ historyCapacity })).toThrow(
      `EventBus capacity must be a positive integer, got: ${historyCapacity}`,
    ),
  );

  it('ends for good, but keeps its diagnostics', async () => {
    bus.onUnknown('a', () => Promise.reject(new Error('late')));
    bus.emitUnknown('a', 0);
    // Destroyed in the same run as the emit, so the rejection is handled only when the bus is
    // already gone.
    bus.destroy();
    await vi.waitFor(() =>
      expect(bus.getInternalDiagnostics()).toMatchObject([{ source: 'listener-error-after-destroy' }]),
    );
    expect(bus.history()).toEqual([]);
    for (const [operation, call] of Object.entries({
      emit: () => bus.emitUnknown('a', 0),
      emitAsync: () => bus.emitAsyncUnknown('a', 0),
      on: () => bus.onUnknown('a', () => undefined),
      once: () => bus.once('a', () => undefined),
      onAny: () => bus.onAny(() => undefined),
    })) {
      // Even `emitAsync` throws at the call instead of giving a rejected promise.
      expect(call).toThrow(`EventBus has been destroyed; ${operation}() is no longer available.`);
    }
  });
});

/*
 * Drives a real host on a real event bus and checks what a caller can observe: results,
 * announcements, history, diagnostics and errors. Every test starts with a fresh pair, because a
 * bus accepts one host for good. A small helper walks the host to the phase a test needs, awaiting
 * each step, since a second trigger during a transition is refused.
 */
import { beforeEach, describe, expect, it } from 'vitest';
import { EventBus } from './event-bus';
import { createLifecycleHost, type LifecycleHost, type LifecyclePhase } from './lifecycle-host';

describe('LifecycleHost', () => {
  let bus: EventBus;
  let host: LifecycleHost;
  // Reduces the diagnostics to their sources, which leaves out timestamps and stacks that differ
  // from run to run.
  const sources = () => host.getDiagnostics().map(({ source }) => source);

  beforeEach(() => {
    bus = new EventBus();
    host = createLifecycleHost({ bus });
  });

  // Only "recover" gets a checkpoint here: it is refused without one, and each other phase is
  // refused with one.
  async function go(...phases: LifecyclePhase[]): Promise<void> {
    for (const phase of phases) {
      await host.trigger(phase, phase === 'recover' ? { checkpoint: {} } : {});
    }
  }

  it('announces start and end of a transition and changes the phase last', async () => {
    const heard: unknown[] = [];
    // Reads the host at the moment of each announcement, so the list proves that the old phase
    // still holds at the exit event.
    bus.onAny(({ name }) => heard.push([name, host.current(), host.inFlight()]));
    const result = await host.trigger('spawn', { reason: 'r' });
    expect(result).toMatchObject({ prev: null, next: 'spawn', sequenceEnter: 0, sequenceExit: 1 });
    expect(heard).toEqual([
      ['lifecycle:spawn:enter', null, 'spawn'],
      ['lifecycle:spawn:exit', null, 'spawn'],
    ]);
    expect(host.status()).toEqual({ current: 'spawn', inFlight: null, inert: false });
  });

  // Each row gives the phases to pass first, the phase to try, its payload, the start or whole of
  // the message, and the diagnostics expected. The missing checkpoint is the one refusal here that
  // leaves no diagnostic.
  it.each<[LifecyclePhase[], LifecyclePhase, object, string, string[]]>([
    [
      [],
      'activate',
      {},
      "trigger('activate'): only 'spawn' is allowed before any phase (INV-023-2).",
      ['illegal-transition'],
    ],
    [
      ['spawn', 'activate'],
      'resume',
      {},
      "trigger('resume'): transition from 'activate' to 'resume' is not legal (INV-023-2).",
      ['illegal-transition'],
    ],
    [
      ['spawn', 'activate', 'suspend'],
      'recover',
      {},
      "trigger('recover'): payload.checkpoint is required (INV-023-11).",
      [],
    ],
    [
      ['spawn', 'activate'],
      'suspend',
      { checkpoint: 1 },
      "trigger('suspend'): checkpoint is only legal when next === 'recover' (INV-023-11).",
      ['illegal-transition'],
    ],
    [[], 'spawn', { ctx: () => 1 }, "trigger('spawn'): ctx is not ", ['ctx-clone-failed']],
  ])('after %j refuses %s with %j', async (before, phase, payload, message, diagnostics) => {
    await go(...before);
    await expect(host.trigger(phase, payload)).rejects.toThrow(message);
    // A refusal changes neither the phase nor the history: after three phases the history still
    // holds three records.
    expect(host.current()).toBe(before.at(-1) ?? null);
    expect(sources()).toEqual(diagnostics);
    expect(host.history()).toHaveLength(before.length);
  });

  it('recovers from a recovery', async () => {
    // "recover" is the one phase that may follow itself.
    await go('spawn', 'activate', 'suspend', 'recover', 'recover', 'activate');
    expect(host.current()).toBe('activate');
  });

  it('refuses at once a second transition while one is under way', async () => {
    // Not awaited on purpose, so the transition is still in flight at the next line.
    const first = host.trigger('spawn');
    expect(() => host.trigger('spawn')).toThrow(
      "trigger('spawn'): another transition is in flight ('spawn') (INV-023-7).",
    );
    await first;
    expect(sources()).toEqual(['reentrancy-rejected']);
  });

  it('runs handlers in order, exits in reverse, and survives a failing one', async () => {
    const order: string[] = [];
    // Waits a moment before it notes its name, so the order below holds only if the host awaits
    // each handler before the next.
    const note = (name: string) => async () => {
      await Promise.resolve();
      order.push(name);
    };
    host.onPhase('activate', () => Promise.reject(new Error('x')));
    host.onPhase('activate', note('enter'));
    host.onPhase('activate', note('exit A'), { stage: 'exit' });
    host.onPhase('activate', note('exit B'), { stage: 'exit' });
    await go('spawn');
    // One failing and one good enter handler plus two exit handlers make 4, and the failure does
    // not stop the other three.
    expect(await host.trigger('activate')).toMatchObject({ handlerCount: 4, errorCount: 1 });
    expect(order).toEqual(['enter', 'exit B', 'exit A']);
  });

  it('does not spawn when a handler fails, and can be spawned again', async () => {
    const later: string[] = [];
    const remove = host.onPhase('spawn', () => {
      throw new Error('not yet');
    });
    // Registered after the failing handler, so it must not run: the first failure ends a spawn.
    host.onPhase('spawn', () => later.push('ran'));
    await expect(host.trigger('spawn')).rejects.toMatchObject({
      name: 'LifecycleSpawnError',
      message: 'spawn handler failed: not yet',
      cause: new Error('not yet'),
    });
    expect(later).toEqual([]);
    expect(host.current()).toBeNull();
    // Without the failing handler the second spawn succeeds, which shows that a failed one leaves
    // the host at its beginning.
    remove();
    await go('spawn');
    expect(host.history()).toMatchObject([
      { status: 'failed', sequenceEnter: 0, sequenceExit: null, errorCount: 1 },
      { status: 'completed' },
    ]);
  });

  it('waits for a transition under way before it ends', async () => {
    await go('spawn', 'activate');
    const suspending = host.trigger('suspend');
    // Asked for while "suspend" is in flight. From here on triggers are refused, though the host
    // is not inert yet.
    const ending = host.destroy();
    expect(host.destroy()).toBe(ending);
    expect(() => host.trigger('resume')).toThrow('host.destroy() requested');
    await Promise.all([suspending, ending]);
    expect(host.history().map(({ next }) => next)).toEqual(['spawn', 'activate', 'suspend', 'destroy']);
    expect(host.inert).toBe(true);
    expect(() => host.trigger('spawn')).toThrow('trigger: host is inert (INV-023-4).');
    expect(() => host.onPhase('spawn', () => undefined)).toThrow('onPhase: host already inert');
  });

  it('ends without ever having begun, when an observed signal fires', async () => {
    const heard: string[] = [];
    bus.onAny(({ name }) => heard.push(name));
    const abort = new AbortController();
    host.observe(abort.signal);
    abort.abort();
    // Joins the destruction that the signal has begun, which gives the test something to await.
    await host.destroy();
    expect(heard).toEqual(['lifecycle:destroy:enter', 'lifecycle:destroy:exit']);
    expect(sources()).toEqual(['abort-signal']);
  });

  it('ends once, although a handler of its end asks for it again', async () => {
    // Runs in the middle of the destruction. Its promise is not returned, because a handler
    // awaiting the end it belongs to would never finish.
    host.onPhase('destroy', () => void host.destroy());
    await host.destroy();
    expect(host.history().map(({ next }) => next)).toEqual(['destroy']);
  });

  it('is the only one on its bus, for good', async () => {
    // Even a destroyed host keeps its claim on the bus.
    await host.destroy();
    expect(() => createLifecycleHost({ bus })).toThrow('bus already has a LifecycleHost attached');
  });
});

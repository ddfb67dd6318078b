/*
 * Runs `installProjections` on a fresh runtime for each test, with the real client over a
 * `BridgeStandIn` as the main process. `install` swaps in a bridge with the given answers and
 * installs the whole client table; a test then sends events with chosen sequence numbers and looks
 * at the atoms, the bus and `projection.stats`. The last cases skip `install` and hand over small
 * tables of their own, which must be refused before anything is subscribed.
 */
import { createRuntime, type Runtime } from '@corvel/page-runtime';
import { beforeEach, describe, expect, it, vi } from 'vitest';
import { INITIAL_ATOM_VALUES } from './atoms';
import { type Answers, BridgeStandIn } from './bridge-stand-in';
import { clientProjectors } from './client-projectors';
import { type EventSource, installProjections, type Projector } from './install-projections';

describe('installProjections', () => {
  let runtime: Runtime;
  let bridge: BridgeStandIn;
  const stats = () => runtime.atoms.get('projection.stats').get();

  beforeEach(() => {
    runtime = createRuntime({ historyCapacity: 256 });
    // `projection.stats` has to be among these atoms, or every install would be refused.
    for (const [id, value] of Object.entries(INITIAL_ATOM_VALUES)) runtime.atoms.create(id, value);
    bridge = new BridgeStandIn();
  });

  const listening = () => bridge.subscriptions.length;
  const install = (answers?: Answers) => {
    // The variable is replaced before installing, so `listening` and answers that call
    // `bridge.send` reach the new bridge.
    bridge = new BridgeStandIn(answers);
    return installProjections(runtime, bridge.client.events as EventSource, clientProjectors(bridge.client));
  };

  it('follows all 14 topics and ends every subscription', async () => {
    const uninstall = await install();
    expect(listening()).toBe(14);
    expect(stats().snapshotPulled).toBe(14);
    uninstall();
    expect(listening()).toBe(0);
  });

  it('drops what is older than the last event of the same scope, and only that', async () => {
    await install();
    const dropped: unknown[] = [];
    runtime.bus.on('projection:space-status:stale-dropped', ({ payload }) => dropped.push(payload));
    const space = runtime.atoms.get('space.status');
    bridge.send('host.space.status', { kind: 'no-card' }, 7);
    // 5 is below the 7 already applied, so this one is dropped and the mark stays at 7.
    bridge.send('host.space.status', { kind: 'unknown' }, 5);
    expect(space.get()).toEqual({ kind: 'no-card' });
    expect(stats()).toMatchObject({
      accepted: 1,
      staleDropped: 1,
      lastEvent: 'space-status stale-dropped seq=5 < water=7',
    });
    expect(dropped).toEqual([{ topic: 'host.space.status', seq: 5, water: 7 }]);
    bridge.send('host.space.status', { kind: 'unbinding' }, 8);
    // Another generation or another bus id makes a new key with no mark yet, so sequence number 1
    // passes although 8 came before. Together with 7 and 8 that makes four accepted events.
    bridge.send('host.space.status', { kind: 'unknown' }, 1, { generationId: 'next' });
    bridge.send('host.space.status', { kind: 'not-open' }, 1, { id: 'another bus' });
    expect(space.get()).toEqual({ kind: 'not-open' });
    expect(stats().accepted).toBe(4);
  });

  it('applies what came during the snapshot after it, as one announcement', async () => {
    const changes: unknown[] = [];
    runtime.bus.on('state:card.presence:change', ({ payload }) => changes.push(payload.batchCount));
    await install({
      'card.presenceSnapshot': async () => {
        // Sent while the snapshot request is still open, so both events wait until its answer is
        // in the atom.
        bridge.send('card.presence', { type: 'multi-card-detected', cnt: 2 }, 1);
        bridge.send('card.presence', { type: 'multi-card-detected', cnt: 3 }, 2);
        return null;
      },
    });
    // The snapshot is a plain set without a batch count; the two waiting events then share one
    // announcement that counts 2.
    expect(changes).toEqual([undefined, 2]);
    expect(runtime.atoms.get('card.presence').get()).toMatchObject({
      connection: 'multi-card',
      multiCardCount: 3,
    });
    expect(stats()).toMatchObject({ coalesceRouted: 2, coalescedBatches: 1, maxBatchCount: 2 });
  });

  it('keeps the newer job list and takes an equal one', async () => {
    await install();
    const announced = vi.fn();
    const tasks = runtime.atoms.get('tasks.state');
    const list = (version: number) => ({ kind: 'ready', version, tasks: [], partial: false }) as const;
    bridge.send('host.tasks.state', list(5), 1);
    tasks.subscribe(announced);
    // The sequence number rises while the version falls from 5 to 4. The event passes the sequence
    // check and counts as accepted, but the reducer hands back the current list, so nothing is
    // announced.
    bridge.send('host.tasks.state', list(4), 2);
    expect(announced).not.toHaveBeenCalled();
    expect(stats().accepted).toBe(2);
    bridge.send('host.tasks.state', { ...list(5), partial: true }, 3);
    expect(tasks.get()).toEqual({ ...list(5), partial: true });
  });

  it('asks once more for all the signals that came while it was asking', async () => {
    const answers: ((count: number) => void)[] = [];
    const ask = vi.fn(() => new Promise<number>((resolve) => answers.push(resolve)));
    const installed = install({ 'notifications.unreadCount': ask });
    // The rows before this one must finish their snapshots first, so the request doesn't come at
    // once. This first call is the row's own snapshot.
    await vi.waitFor(() => expect(answers).toHaveLength(1));
    answers[0]!(0);
    await installed;
    // Signal 1 starts the second call; 2 and 3 find it open and only mark that one more is due.
    for (const seq of [1, 2, 3]) bridge.send('notifications.changed', undefined, seq);
    expect(ask).toHaveBeenCalledTimes(2);
    answers[1]!(1);
    await vi.waitFor(() => expect(ask).toHaveBeenCalledTimes(3));
    answers[2]!(3);
    await vi.waitFor(() => expect(runtime.atoms.get('notifications.unread').get()).toBe(3));
    // One snapshot, one refetch and one follow-up, not a call for each signal.
    expect(ask).toHaveBeenCalledTimes(3);
    expect(stats()).toMatchObject({ refetched: 2, refetchCoalesced: 2 });
  });

  it('goes on without a state that cannot be had', async () => {
    await install({ 'vault.status': () => Promise.reject(new Error('[E_NO_HANDLER] none')) });
    // 14 rows less the one whose request failed; the rows after it are still installed.
    expect(stats().snapshotPulled).toBe(13);
    expect(runtime.atoms.get('vault.status').get()).toEqual(INITIAL_ATOM_VALUES['vault.status']);
    bridge.send('host.vault.status', { kind: 'loading' }, 1);
    expect(runtime.atoms.get('vault.status').get()).toEqual({ kind: 'loading' });
  });

  // A row that passes all the checks, so that each case below breaks just one rule.
  const row = (change: Partial<Projector>): Projector => ({
    id: 'a',
    topic: 't',
    atom: 'space.status',
    reduce: (_current, payload) => payload,
    ...change,
  });
  it.each<[string, Projector[], string]>([
    ['a topic', [row({ topic: '' })], 'projector "a" topic 非法'],
    ['an atom', [row({ atom: 'nowhere' })], 'projector "a" 目标 atom "nowhere" 未注册'],
    [
      'an owner of its own',
      [row({}), row({ id: 'b' })],
      'atom "space.status" 双写：projector "a" 与 "b" 争同一 owner',
    ],
    [
      'one way to its value',
      [row({ reduce: undefined })],
      'projector "a" 必须恰有 reduce 或 refetchOnSignal 之一',
    ],
  ])('refuses a table in which a row lacks %s', async (_case, table, message) => {
    // `toThrow` looks for the text as a part of the message, so the expected texts can leave out
    // the ending in brackets.
    await expect(installProjections(runtime, bridge.client.events as EventSource, table)).rejects.toThrow(
      message,
    );
    expect(listening()).toBe(0);
  });
});

/*
 * Runs movePieces on fake timers, so minutes of waiting pass at once. Each test starts a transfer
 * through one helper, advances the clock with later and reads the shared state object, where the
 * probe, the waiting mark and the final answer are recorded. Changing isOnline or request on that
 * object while the transfer runs plays the network's return or a pause.
 */
import type { ServerApiReason } from '@corvel/contract';
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import type { ServerApiResult } from '../server-api/server-api-client';
import { CLOUD_TUNING } from './job-deps';
import { movePieces, type Pieces } from './passes';

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

const MINUTE = 60_000;
const SENT = { ok: true, value: undefined } as const;
const refused = (reason: ServerApiReason) => ({ ok: false, reason }) as const;

/**
 * Starts the transfer without awaiting it and hands back the live state. An end of undefined means
 * it is still running; null means it went through or was asked to stop.
 */
function transfer(missing: number[], move: Pieces['move']) {
  const state = {
    isOnline: false,
    request: null as 'pause' | null,
    mark: null as string | null,
    probes: 0,
    end: undefined as ServerApiReason | null | undefined,
  };
  const probe = async () => {
    state.probes += 1;
    // Even a refusal shows that the server is there: 'unauthenticated' counts as reachable,
    // 'network' doesn't.
    return refused(state.isOnline ? 'unauthenticated' : 'network');
  };
  const context = {
    control: () => state.request,
    waiting: (mark: string | null) => void Object.assign(state, { mark }),
  };
  void movePieces({ client: { probe }, tuning: CLOUD_TUNING }, context, {
    missing,
    move,
    isWatched: true,
  }).then((end) => Object.assign(state, { end }));
  return state;
}

const later = (ms: number) => vi.advanceTimersByTimeAsync(ms);

it('moves four at a time, and tries a piece three times before it waits', async () => {
  const tries: number[] = [];
  const state = transfer([1, 2, 3, 4, 5, 6], async (piece) => {
    tries.push(piece);
    await new Promise((resolve) => setTimeout(resolve, 10));
    // The current try is already in the list, so piece 2 fails with one and two entries and gets
    // through with three.
    return piece === 2 && tries.filter((each) => each === 2).length < 3 ? refused('unknown') : SENT;
  });
  await later(5);
  expect(tries).toEqual([1, 2, 3, 4]);
  await later(100);
  expect([tries.toSorted(), state.end, state.probes]).toEqual([[1, 2, 2, 2, 3, 4, 5, 6], null, 0]);
});

it('does not wait for the network once the server has refused a piece', async () => {
  const state = transfer([1, 2], async (piece) => refused(piece === 1 ? 'invalid' : 'network'));
  await later(0);
  expect(state).toMatchObject({ end: 'invalid', mark: null });
});

it('probes every 5 s, and gives up 10 minutes after the last piece that got through', async () => {
  let takesFirst = false;
  const state = transfer([1, 2], async (piece) => (piece === 1 && takesFirst ? SENT : refused('network')));
  await later(9 * MINUTE);
  expect(state).toMatchObject({ mark: 'network', probes: 9 * 12, end: undefined });
  // From now on the server answers probes, yet never takes the second piece.
  takesFirst = true;
  state.isOnline = true;
  // The first piece gets through at the first successful probe after minute 9, and that restarts
  // the ten minutes. They are therefore not quite over here, but are within the next minute.
  await later(10 * MINUTE);
  expect(state.end).toBeUndefined();
  await later(MINUTE);
  expect(state).toMatchObject({ mark: null, end: 'network' });
});

it('stops waiting within a tenth of a second of a pause', async () => {
  const state = transfer([1], async () => refused('network'));
  await later(1000);
  state.request = 'pause';
  await later(100);
  expect(state).toMatchObject({ mark: null, end: null, probes: 0 });
});

it('leaves a slow piece alone while the server answers, and gives it up when it does not', async () => {
  const hang = (_piece: number, signal: AbortSignal) =>
    new Promise<ServerApiResult<void>>((resolve) =>
      signal.addEventListener('abort', () => resolve(refused('unknown'))),
    );
  const state = transfer([1], hang);
  state.isOnline = true;
  // With a stall limit of 15 s the watch probes at 15 s and, as the answer restarts the count,
  // again at 30 s. The next probe is due at 45 s, finds the server gone and aborts the piece.
  await later(31_000);
  expect(state).toMatchObject({ mark: null, probes: 2 });
  state.isOnline = false;
  await later(15_000);
  expect(state.mark).toBe('network');
});

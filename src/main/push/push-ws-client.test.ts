/*
 * Drives the client with fake sockets and fake timers, so an hour of waiting passes at once and
 * without a network. Each test begins with a started client, whose first socket exists but has not
 * yet opened. The factory appends each new socket to a list; emit speaks to the newest, and a
 * replaced one is reached by its index.
 */
import { EventEmitter } from 'node:events';
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { type PushSocket, PushWsClient } from './push-ws-client';

class Socket extends EventEmitter {
  ping = vi.fn();
  close = vi.fn();
  terminate = vi.fn();
}

let sockets: Socket[];
let push: PushWsClient;
const onWake = vi.fn();
const onEventKind = vi.fn();
const isBehind = vi.fn(() => false);
const openSocket = vi.fn(() => sockets[sockets.push(new Socket()) - 1] as unknown as PushSocket);
const emit = (event: string, value?: unknown) => sockets.at(-1)!.emit(event, value);

beforeEach(() => {
  vi.useFakeTimers();
  vi.clearAllMocks();
  sockets = [];
  const session = () => ({ authToken: 'token', accountDeviceId: 'device', userId: 'li' });
  push = new PushWsClient({
    baseUrl: 'Https://example.test/',
    session,
    onWake,
    onEventKind,
    isBehind,
    openSocket,
  });
  push.start();
});
afterEach(() => void vi.useRealTimers());

it('opens one socket, with the session', () => {
  push.start();
  expect(openSocket.mock.calls).toEqual([
    [
      'wss://example.test/v1/push/connect',
      { authorization: 'Bearer token', 'x-account-device-id': 'device' },
    ],
  ]);
});

it('wakes once for the frames of a moment, whatever they hold', () => {
  onEventKind.mockImplementationOnce(() => {
    throw new Error('a listener');
  });
  for (const frame of [
    '{"type":"push","kind":"profile-changed"}',
    '{"type":"other","kind":"x"}',
    'null',
    '{',
  ]) {
    emit('message', Buffer.from(frame));
  }
  // The four frames share the wake due after 250 ms; the one sent at 300 ms starts another, hence
  // two. The throwing listener prevents neither.
  vi.advanceTimersByTime(300);
  emit('message', Buffer.from('?'));
  vi.advanceTimersByTime(250);
  expect([onWake.mock.calls.length, onEventKind.mock.calls]).toEqual([2, [['profile-changed']]]);
});

it('waits longer after each failure, up to half a minute, and no longer once it was connected', () => {
  const waitAfter = (code: number) => {
    const [before, beganMs] = [sockets.length, Date.now()];
    emit('close', code);
    // Must not cut the wait short: start leaves a pending reconnect timer alone.
    push.start();
    while (sockets.length === before) vi.advanceTimersToNextTimer();
    return Date.now() - beganMs;
  };
  // Each wait is half the limit plus a random part below the other half: 500 to 999 ms at first.
  // The sixth would be 32,000 and is capped at 30,000.
  for (const mostMs of [1000, 2000, 4000, 8000, 16_000, 30_000, 30_000]) {
    expect(waitAfter(1006)).toSatisfy((ms: number) => ms >= mostMs / 2 && ms < mostMs);
  }
  expect(waitAfter(4429)).toBe(60_000);
  emit('open');
  expect(waitAfter(1006)).toBeLessThan(1000);
});

it('stays away after its session was refused, until it is started', () => {
  emit('close', 4401);
  vi.advanceTimersByTime(3_600_000);
  expect(sockets).toHaveLength(1);
  push.start();
  expect(sockets).toHaveLength(2);
});

it('hears nothing more of a socket that it has stopped', () => {
  emit('open');
  push.stop();
  push.start();
  // The late close finds another socket current and schedules nothing. No wake comes either, since
  // stop cleared the one that open had set.
  sockets[0]!.emit('close', 1000);
  vi.advanceTimersByTime(60_000);
  expect([sockets.length, push.connected(), onWake.mock.calls, sockets[0]!.close.mock.calls]).toEqual([
    2,
    true,
    [],
    [[1000, 'client stop']],
  ]);
});

it('wakes at an answered ping only after a wake that came to nothing', () => {
  emit('open');
  // One wake follows the opening, one the first pong; the other three pongs find nothing behind.
  isBehind.mockReturnValueOnce(true);
  for (let ping = 0; ping < 4; ping++) {
    vi.advanceTimersByTime(15_000);
    emit('pong');
  }
  expect(onWake).toHaveBeenCalledTimes(2);
});

it('connects anew when a ping stays unanswered', () => {
  emit('open');
  vi.advanceTimersByTime(15_000);
  emit('pong');
  // The second ping leaves at 30 s and still has no answer when the timer fires again at 45 s.
  vi.advanceTimersByTime(29_999);
  expect([sockets.length, sockets[0]!.ping.mock.calls.length]).toEqual([1, 2]);
  vi.advanceTimersByTime(1);
  sockets[0]!.emit('close', 1006);
  vi.advanceTimersByTime(60_000);
  expect([sockets.length, sockets[0]!.terminate.mock.calls.length]).toEqual([2, 1]);
});

/*
 * Runs CardPresenceHost against a mocked card session on fake timers and checks which events it
 * publishes and how often it calls the card. Before each test the session holds one ready card; a
 * test changes single answers, calls `start` and moves the clock with `pass`. Events land in
 * `published`, poll failures in `errors`, and `busy` makes the guard skip reads. The exact call
 * counts rest on an interval of one second, with the first read at time zero.
 */
import { CardAdapterError, type CardInfo } from '@corvel/card-adapter';
import type { RendererCardEvent } from '@corvel/shell-contract/card-presence';
import { projectCardStatus } from '@corvel/shell-contract/card-status';
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest';
import type { PresenceSession } from './detect-port';
import { CardPresenceHost, type CardPresenceHostOptions } from './presence-host';

type Session = Required<PresenceSession>;

const infoOf = (statusByte: number): CardInfo => ({
  sn: 'A',
  status: projectCardStatus(statusByte),
  rawCardStatusByte: statusByte,
});

let published: RendererCardEvent[];
let errors: unknown[];
let busy: boolean;
let host: CardPresenceHost;
/** One card, ready to be used. */
let session: { [Call in keyof Session]: ReturnType<typeof vi.fn<Session[Call]>> };

beforeEach(() => {
  vi.useFakeTimers();
  vi.spyOn(console, 'log').mockReturnValue();
  published = [];
  errors = [];
  busy = false;
  session = {
    getCardCount: vi.fn(async () => 1),
    checkCardPresent: vi.fn(async () => true),
    queryCardInfo: vi.fn(async () => infoOf(20)),
    queryDecryptSessionState: vi.fn(async () => false),
    waitCardChange: vi.fn(async () => ({ changed: false, supported: true })),
  };
});
afterEach(() => {
  host.stop();
  vi.useRealTimers();
  vi.restoreAllMocks();
});

function start(options: Partial<CardPresenceHostOptions> = {}): void {
  host = new CardPresenceHost({
    session: () => session,
    publish: (_topic, event) => published.push(event),
    guardPoll: async (read) => (busy ? undefined : read()),
    onPollError: (error) => errors.push(error),
    fastPresenceHeartbeat: true,
    ...options,
  });
  host.start();
}
const types = () => published.map(({ type }) => type);
const pass = (ms: number) => vi.advanceTimersByTimeAsync(ms);

it('reads once in each interval, and at once when asked, without a second loop', async () => {
  start();
  await pass(3500);
  expect(session.checkCardPresent).toHaveBeenCalledTimes(4);
  expect(types()).toEqual(['detecting', 'inserted']);

  host.resync();
  host.resync();
  await pass(900);
  // One query came with the insertion and one with each resync. Neither resync made the quick
  // test, so that count stays at 4.
  expect(session.queryCardInfo).toHaveBeenCalledTimes(3);
  expect(session.checkCardPresent).toHaveBeenCalledTimes(4);
  await pass(2000);
  // The last resync at 3.5 s restarts the interval, so planned reads follow at 4.5 s and 5.5 s: 4
  // + 2 = 6. A second loop would add more.
  expect(session.checkCardPresent).toHaveBeenCalledTimes(6);

  host.stop();
  await pass(5000);
  expect(session.checkCardPresent).toHaveBeenCalledTimes(6);
});

it('goes on after a card that does not answer in time', async () => {
  // Never settles, so only a time limit can end this read and let the next one be planned. The
  // card was announced but not read, hence the second 'detecting' before 'inserted'.
  session.queryCardInfo.mockReturnValueOnce(new Promise(() => undefined));
  start();
  await pass(4000);
  expect([types(), errors]).toEqual([['detecting'], [expect.objectContaining({ code: 'ADAPTER_TIMEOUT' })]]);
  await pass(1000);
  expect(types()).toEqual(['detecting', 'detecting', 'inserted']);
});

it.each(['checkCardPresent', 'getCardCount', 'queryDecryptSessionState'] as const)(
  'waits four seconds for %s, takes that for no fault, and sees the card go afterwards',
  async (call) => {
    start();
    await pass(0);
    for (let times = 0; times < 2; times++)
      session[call].mockReturnValueOnce(new Promise<never>(() => undefined));
    if (call !== 'checkCardPresent') host.resync();
    // Long enough for both hanging answers. With checkCardPresent they begin at 1 s and 6 s, each
    // is given up after four seconds, and the reads from 11 s on are answered again.
    await pass(12_500);
    expect(types()).toEqual(['detecting', 'inserted']);
    if (call === 'queryDecryptSessionState') {
      expect(host.rendererSnapshot()?.status).not.toHaveProperty('decryptSessionActive');
    }
    session.checkCardPresent.mockResolvedValue(false);
    session.getCardCount.mockResolvedValue(0);
    await pass(1000);
    expect(types().slice(2)).toEqual(['removed']);
  },
);

it('reports a fault, and how long the card stayed, although the clock was set back', async () => {
  start();
  await pass(0);
  session.queryCardInfo.mockRejectedValue(new CardAdapterError('COMM_FAIL'));
  host.resync();
  await pass(0);
  // Date loses an hour while only two seconds pass between insertion and removal. A duration taken
  // from Date would be 2000 - 3600000 = -3598000 ms instead of 2000.
  vi.setSystemTime(Date.now() - 3_600_000);
  await pass(1000);
  expect(types().slice(2)).toEqual(['state-changed', 'fault']);
  // The quick test still answers true here: after a failed query the host must find the removal by
  // counting.
  session.getCardCount.mockResolvedValue(0);
  await pass(1000);
  expect(published.at(-1)).toEqual({ type: 'removed', serial: 'A', durationMs: 2000 });
});

it('manages with a card host that only counts and describes cards', async () => {
  const { getCardCount, queryCardInfo } = session;
  start({ session: () => ({ getCardCount, queryCardInfo }), eventDrivenPresence: true });
  vi.spyOn(console, 'warn').mockReturnValue();
  await pass(2500);
  getCardCount.mockResolvedValue(0);
  await pass(1000);
  expect(types()).toEqual(['detecting', 'inserted', 'removed']);
});

it('counts cards where the driver has no quick test, and says so once', async () => {
  const warn = vi.spyOn(console, 'warn').mockReturnValue();
  const missing = new CardAdapterError('ADAPTER_NATIVE_CRASH', 'QCRDCheckCardPresent is not declared');
  session.checkCardPresent.mockRejectedValue(missing);
  start();
  await pass(3500);
  expect(types()).toEqual(['detecting', 'inserted']);
  expect(session.checkCardPresent).toHaveBeenCalledTimes(1);
  expect(warn).toHaveBeenCalledTimes(1);
});

describe('a live decrypt session', () => {
  // Byte 6 is 4 + 2, activated and logged in without the bound bit 16; the live session makes up
  // for that. Byte 22 is 16 + 4 + 2, so the byte alone looks fully usable, and
  // `decryptSessionActive: false` is what tells that the session is gone.
  it.each([
    [
      'proves that this computer is bound',
      6,
      true,
      'present-active',
      { boundToThisPC: true, decryptSessionActive: true },
    ],
    ['is missing after sleep', 22, false, 'present-active', { loggedIn: true, decryptSessionActive: false }],
  ])('%s', async (_case, byte, active, state, status) => {
    session.queryCardInfo.mockResolvedValue(infoOf(byte));
    session.queryDecryptSessionState.mockResolvedValue(active);
    start();
    await pass(0);
    expect(published.at(-1)).toMatchObject({ type: 'inserted', card: { state, status } });
    expect(host.rendererSnapshot()).toMatchObject({ state, status });
  });

  it('is not mentioned when the driver does not tell', async () => {
    session.queryDecryptSessionState.mockRejectedValue(new Error('not declared'));
    start();
    await pass(0);
    expect(host.rendererSnapshot()?.status).not.toHaveProperty('decryptSessionActive');
  });
});

describe('waiting for the driver’s word', () => {
  it('registers once no card operation runs, then reads at each change', async () => {
    busy = true;
    start({ eventDrivenPresence: true });
    // Skipped registrations are tried again after 250 ms, so tries fall at 0, 250 and 500 ms. The
    // next one, at 750 ms, lies inside the following `pass(250)`.
    await pass(600);
    expect(session.waitCardChange).not.toHaveBeenCalled();

    busy = false;
    let change!: (answer: { changed: boolean; supported: boolean }) => void;
    session.waitCardChange.mockImplementation((timeoutMs) =>
      timeoutMs === 0
        ? Promise.resolve({ changed: false, supported: true })
        : new Promise((resolve) => {
            change = resolve;
          }),
    );
    await pass(250);
    expect(session.waitCardChange.mock.calls).toEqual([[0], [1000]]);
    expect(types()).toEqual(['detecting', 'inserted']);

    // A swap leaves a card in the reader, so the quick test would notice nothing; the signal makes
    // the host query and find the other serial.
    session.queryCardInfo.mockResolvedValue({ ...infoOf(20), sn: 'B' });
    change({ changed: true, supported: true });
    await pass(0);
    expect(types().slice(2)).toEqual(['removed', 'inserted']);
  });

  it('keeps its pace while every wait fails at once', async () => {
    session.waitCardChange.mockRejectedValue(new Error('no card host'));
    start({ eventDrivenPresence: true });
    await pass(3500);
    // The failed registration is followed at once by a second read and wait; after that the rest
    // of each interval is slept. That gives two of each at 0 s and one of each at 1, 2 and 3 s.
    expect(session.waitCardChange).toHaveBeenCalledTimes(5);
    expect(session.checkCardPresent).toHaveBeenCalledTimes(5);
  });

  it('gives up for good on a driver without notification', async () => {
    const warn = vi.spyOn(console, 'warn').mockReturnValue();
    session.waitCardChange.mockResolvedValue({ changed: false, supported: false });
    start({ eventDrivenPresence: true });
    await pass(3500);
    expect(session.waitCardChange).toHaveBeenCalledTimes(1);
    // One read before the refusal, one right after it, then polling at 1, 2 and 3 s.
    expect(session.checkCardPresent).toHaveBeenCalledTimes(5);
    expect(warn).toHaveBeenCalledTimes(1);
  });
});

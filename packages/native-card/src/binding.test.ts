import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import {
  createNativeHostBindingFactory,
  NativeHostBindingProxy,
  type NativeHostExit,
  type NativeHostTransport,
} from './binding';
import type { NativeHostCall, NativeHostReply, QcrdResult } from './protocol';

/** A card host that answers when the test says so. */
class HostStandIn implements NativeHostTransport {
  /**
   * Read before the new host is pushed: the first one sees length 0 and becomes `host 1`.
   */
  readonly isolateId = `host ${hosts.length + 1}`;
  readonly calls: NativeHostCall[] = [];
  private reply: (message: NativeHostReply) => void = () => undefined;
  private exit: (exit: NativeHostExit) => void = () => undefined;

  postRequest(call: NativeHostCall) {
    this.calls.push(call);
  }
  onMessage(listener: (message: NativeHostReply) => void) {
    this.reply = listener;
  }
  onExit(listener: (exit: NativeHostExit) => void) {
    this.exit = listener;
  }
  /**
   * The exit listener runs before this promise settles, so the link already has its proof when
   * `dispose` goes on.
   */
  async kill() {
    this.end(143);
  }

  /**
   * Takes the id from the recorded call, by its position on this host; `generation` replaces the
   * call's own to fake a misnumbered reply.
   */
  answer(call: number, value: unknown, generation?: number) {
    const { id, generation: own } = this.calls[call]!;
    this.reply({
      kind: 'callOk',
      id,
      generation: generation ?? own,
      result: { ok: true, value } as QcrdResult,
    });
  }
  end(code: number) {
    this.exit({ code, reason: code === 0 ? 'exit' : 'crash' });
  }
}

let hosts: HostStandIn[];
let link: NativeHostBindingProxy;

beforeEach(() => {
  vi.useFakeTimers();
  vi.spyOn(console, 'warn').mockReturnValue();
  hosts = [];
  // The constructor starts a host at once and notes the time, so fake timers and the empty list
  // must be in place before it.
  link = new NativeHostBindingProxy(() => {
    hosts.push(new HostStandIn());
    return hosts.at(-1)!;
  });
});
afterEach(() => {
  vi.useRealTimers();
  vi.restoreAllMocks();
});

/**
 * Reads the generation at the moment of the call, so a call made after a restart passes the fence.
 */
const call = (fn: 'QCRDGetCardCnt' | 'QCRDCheckCardPresent' = 'QCRDGetCardCnt') =>
  link.call({ fn }, { timeoutMs: 30_000, generation: link.generationId });

it('pairs replies with calls in whatever order they come', async () => {
  const first = call();
  const second = call('QCRDCheckCardPresent');
  hosts[0]?.answer(1, { present: true });
  hosts[0]?.answer(0, { cnt: 1 });
  expect(await first).toEqual({ ok: true, value: { cnt: 1 } });
  expect(await second).toEqual({ ok: true, value: { present: true } });
});

it('ends an unanswered call at its time limit and ignores what comes later', async () => {
  // The expectation is attached before time moves; otherwise the rejection would come while nobody
  // handles it.
  const late = expect(call()).rejects.toThrow('native-host call timed out after 30000ms in QCRDGetCardCnt');
  await vi.advanceTimersByTimeAsync(30_000);
  await late;
  hosts[0]?.answer(0, { cnt: 1 });

  const misnumbered = expect(call()).rejects.toThrow('timed out');
  // The id is right but generation 7 is not the current 0, so the call stays pending until its
  // limit.
  hosts[0]?.answer(1, { cnt: 1 }, 7);
  await vi.advanceTimersByTimeAsync(30_000);
  await misnumbered;
});

it('fails what is outstanding when the card host ends, and sends the next call to a new one', async () => {
  const endless = { timeoutMs: Number.POSITIVE_INFINITY, generation: link.generationId };
  const outstanding = [call(), link.call({ fn: 'QCRDCheckCardPresent' }, endless)];
  const failures = Promise.allSettled(outstanding);
  // Short of the 30 s limit, so it is the exit that fails both calls, the one without a timer
  // included.
  await vi.advanceTimersByTimeAsync(20_000);
  hosts[0]?.end(3);
  expect((await failures).map((result) => result.status === 'rejected' && result.reason.message)).toEqual([
    'native-host crashed during QCRDGetCardCnt: native-host exit code=3 (crash)',
    'native-host crashed during QCRDCheckCardPresent: native-host exit code=3 (crash)',
  ]);
  // Generation is 1 by now. The fence refuses the call before it is posted, so the second host
  // counts one call below.
  await expect(link.call({ fn: 'QCRDGetCardCnt' }, { timeoutMs: 1000, generation: 0 })).rejects.toThrow(
    'generation fence: call gen=0 != current 1',
  );

  const next = call();
  hosts[1]?.answer(0, { cnt: 0 });
  expect(await next).toEqual({ ok: true, value: { cnt: 0 } });
  expect(hosts.map((host) => host.calls.length)).toEqual([2, 1]);
  expect(hosts[1]?.calls[0]?.generation).toBe(1);
});

it('pauses longer and longer while card hosts end right after their start, and recovers after a long life', async () => {
  // Short lives 1 and 2 are within the free restarts, so each end starts the next host
  // immediately.
  for (const host of [0, 1]) hosts[host]?.end(1);
  expect(hosts).toHaveLength(3);

  // Third short life: 500 ms pause. Until it is over there is no host, and a call fails at once
  // with the last exit as its reason.
  hosts[2]?.end(1);
  expect(hosts).toHaveLength(3);
  await expect(call()).rejects.toThrow('native-host exit code=1 (crash)');
  await vi.advanceTimersByTimeAsync(500);
  expect(hosts).toHaveLength(4);

  // Fourth short life: 500 * 2 = 1000 ms, so the first 500 ms bring no host yet.
  hosts[3]?.end(1);
  await vi.advanceTimersByTimeAsync(500);
  expect(hosts).toHaveLength(4);
  await vi.advanceTimersByTimeAsync(500);
  expect(hosts).toHaveLength(5);

  // A life of 60 s is beyond the 1500 ms that count as short. It sets the count back to 0, and the
  // next start needs no pause.
  await vi.advanceTimersByTimeAsync(60_000);
  hosts[4]?.end(0);
  expect(hosts).toHaveLength(6);
});

it('starts no card host after it was disposed of', async () => {
  const outstanding = expect(call()).rejects.toThrow('native-host exit');
  const proof = await link.dispose();
  expect(proof).toMatchObject({ isolateId: 'host 1', generationBefore: 0, generationAfter: 1 });
  // The same object: a second `dispose` shares the first one's promise and ends nothing again.
  expect(await link.dispose()).toBe(proof);
  await outstanding;
  await expect(call()).rejects.toThrow('native binding disposed (terminal)');
  expect(hosts).toHaveLength(1);
});

const volume = { fileName: 'M:\\space', deviceIndex: 1, driveLetter: 'S' };
const softMount = { fn: 'QCRDMountVolume', param: volume, bSoft: true, nativeKeyRef: 'key' } as const;
const lateMount = { target: volume.fileName, deadlineMs: 1, maxAttempts: 1, generation: 0 };

it.each<[string, () => Promise<unknown>]>([
  [
    'the main process never holds the raw 32-byte key',
    () => link.createNativeSecureKeyLease(new Uint8Array(32)),
  ],
  [
    'cross-process soft-recovery mount is not supported',
    () => link.call(softMount, { timeoutMs: 1000, generation: 0 }),
  ],
  [
    'cross-process recovery supervisor is not implemented',
    () =>
      createNativeHostBindingFactory(() => hosts[0]!)
        .createRecoverySupervisor({})
        .proveSoftMountSafe(lateMount),
  ],
])('lets no key from outside the card through: %s', async (message, step) => {
  await expect(step()).rejects.toThrow(message);
  // Refused before anything was posted to the host.
  expect(hosts[0]?.calls).toEqual([]);
});

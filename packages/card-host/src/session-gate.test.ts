/*
 * Checks when NativeSessionGate lets presence reads, flows and encryption calls start, and when it
 * reports idle. The first test settles its work by hand; the encryption tests use fake timers and
 * write starts, ends and idle reports into one list, `told`, so that their order can be compared.
 */
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest';
import { NativeSessionGate } from './session-gate';

/** A piece of work that ends when the test says so. */
function work() {
  let end!: () => void;
  let fail!: (error: Error) => void;
  const settled = new Promise<void>((resolve, reject) => {
    end = resolve;
    fail = reject;
  });
  const started = { yet: false };
  const run = () => {
    started.yet = true;
    return settled;
  };
  return { run, end, fail, started };
}
const turn = () => new Promise((resolve) => setImmediate(resolve));

it('keeps presence reads away from card operations, and reports idle once', async () => {
  const gate = new NativeSessionGate();
  let idle = 0;
  gate.setOnIdle(() => {
    idle += 1;
    throw new Error('a hook of its own');
  });
  const [read, a, b] = [work(), work(), work()];

  const firstPoll = gate.poll(read.run);
  const first = gate.run(a.run);
  expect(await gate.poll(() => expect.fail('read during an operation'))).toBeUndefined();
  expect(a.started.yet).toBe(false);

  read.fail(new Error('no answer'));
  await expect(firstPoll).rejects.toThrow('no answer');
  await turn();
  expect(a.started.yet).toBe(true);

  const second = gate.run(b.run);
  await turn();
  expect(b.started.yet).toBe(true);
  a.fail(new Error('refused'));
  await expect(first).rejects.toThrow('refused');
  // `a` has failed but `b` still runs, so the gate stays busy. The hook throws once idle comes,
  // and `second` must resolve all the same.
  expect([gate.isBusy(), idle]).toEqual([true, 0]);
  b.end();
  await second;
  expect([gate.isBusy(), idle]).toEqual([false, 1]);
});

describe('encryption', () => {
  let gate: NativeSessionGate;
  let told: string[];
  const pass = (ms: number) => vi.advanceTimersByTimeAsync(ms);
  const taking = (ms: number, name: string) => async () => {
    told.push(name);
    await new Promise((resolve) => setTimeout(resolve, ms));
    told.push(`${name} done`);
  };

  beforeEach(() => {
    vi.useFakeTimers();
    gate = new NativeSessionGate();
    told = [];
    gate.setOnIdle(() => told.push('idle'));
  });
  afterEach(() => vi.useRealTimers());

  it('is idle at the end of a batch, and when it leaves the card alone for half a second', async () => {
    void gate.batch(async () => {
      await gate.call(taking(10, 'a'));
      await taking(400, 'short step')();
      await gate.call(taking(200, 'b'));
      await taking(8000, 'long step')();
    });
    await pass(9000);
    // The short step of 400 ms ends before the pause of 500 ms does, so no idle comes there. `b`
    // ends at 610 ms, and the first idle falls at 1110 ms, within the long step.
    expect(told.slice(3)).toEqual([
      'short step done',
      'b',
      'b done',
      'long step',
      'idle',
      'long step done',
      'idle',
    ]);
  });

  it('lets a due read in between calls that always overlap', async () => {
    for (const [name, ms] of [
      ['a', 300],
      ['b', 200],
    ] as const) {
      void gate.batch(async () => {
        for (const step of [1, 2]) await gate.call(taking(ms, name + step));
      });
    }
    await pass(100);
    void gate.poll(taking(10, 'read'));
    await pass(1000);
    // The read asked for at 100 ms waits for a1 and b1. b2 is due at 200 ms but is held until the
    // read ends at 310 ms; otherwise the calls would leave no gap.
    expect(told.join(', ')).toBe('a1, b1, b1 done, a1 done, read, read done, b2, a2, b2 done, a2 done, idle');
  });

  it('holds no call back for a read that waits behind one that hangs', async () => {
    void gate.call(taking(30_000, 'hanging'));
    void gate.poll(taking(10, 'read'));
    void gate.call(taking(10, 'other'));
    await pass(2100);
    // After 2000 ms the hanging call is no longer waited for: the read is skipped and `other` runs
    // until 2010 ms. Idle is missing because the hanging call still counts as running.
    expect(told).toEqual(['hanging', 'other', 'other done']);
  });
});

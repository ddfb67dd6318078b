import { expect, it } from 'vitest';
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
  expect([gate.isBusy(), idle]).toEqual([true, 0]);
  b.end();
  await second;
  expect([gate.isBusy(), idle]).toEqual([false, 1]);
});

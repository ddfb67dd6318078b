/*
 * Forks the built card host program and speaks its message protocol directly, without the adapter
 * or its proxy in between. Each test has a temporary folder that serves as the card, so several
 * hosts over it share one card and its state outlives them. `startHost` records each child, and
 * the cleanup kills those still running before it deletes the folder. The tests cover what depends
 * on the process itself: order of answers, sharing, sudden death, a bad driver and signals.
 */
import { type ChildProcess, fork } from 'node:child_process';
import { once } from 'node:events';
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { FACTORY_PIN } from '@corvel/card-defaults';
import type { NativeHostReply } from '@corvel/native-card/protocol';
import { hasLetterTable, toWindows } from '@corvel/windows-files';
import { afterEach, beforeEach, expect, it } from 'vitest';
import { openDesk } from '../../simulators/card/desk';
import { cardLevers } from '../../simulators/card/levers';

/**
 * This is build output, so the main program has to be built before these tests run.
 */
const PROGRAM = join(import.meta.dirname, '..', '..', 'dist', 'main', 'native-host.js');

let folder: string;
let started: ChildProcess[];
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'corvel-card-'));
  started = [];
});
afterEach(async () => {
  for (const child of started) {
    // A child that has already exited emits no further `exit`, and waiting for one would hang the
    // cleanup.
    if (child.exitCode !== null || child.signalCode !== null) continue;
    child.kill('SIGKILL');
    await once(child, 'exit');
  }
  rmSync(folder, { recursive: true, force: true });
});

/** A card host over the card in `folder`, spoken to in its own messages. */
function startHost(env: Record<string, string> = {}) {
  // With `advanced` serialization byte arrays cross the channel as byte arrays; JSON would turn
  // them into plain objects.
  const child = fork(PROGRAM, [], {
    serialization: 'advanced',
    env: { ...process.env, CVL_CARD_FOLDER: folder, ...env },
    stdio: ['ignore', 'ignore', 'ignore', 'ipc'],
  });
  started.push(child);
  const answers = new Map<string, (reply: NativeHostReply) => void>();
  child.on('message', (reply: NativeHostReply) => {
    if (reply.kind !== 'disposed') answers.get(reply.id)?.(reply);
  });
  const call = (fn: string, args = {}): Promise<unknown> =>
    new Promise((resolve) => {
      // Entries are never removed from `answers`, so its size grows with each call and gives an id
      // unused in this host.
      const id = `test#0#${answers.size}`;
      // An error reply resolves too, as the whole reply, so tests can inspect it. If the host dies
      // first, the promise stays pending.
      answers.set(id, (reply) => resolve('result' in reply ? reply.result : reply));
      child.send({ kind: 'call', id, generation: 0, timeoutMs: 30_000, cmd: { fn, ...args } });
    });
  return { child, call };
}

it('answers a presence read while long work is under way', async () => {
  const { call } = startHost();
  const { value } = (await call('QCRDGmSm3Init')) as { value: { ctx: Uint8Array } };
  const order: string[] = [];
  const noted = (fn: string, args = {}) => call(fn, args).then(() => order.push(fn));
  const data = new Uint8Array(4 * 1024 * 1024);
  // Ten digests of 4 MiB each are sent first and the presence read last, so in plain order of
  // arrival it would be answered last.
  const long = Array.from({ length: 10 }, () => noted('QCRDGmSm3Update', { ctx: value.ctx, data }));
  await Promise.all([...long, noted('QCRDCheckCardPresent')]);
  expect(order).toHaveLength(11);
  // A digest finishing last means that the presence read overtook at least one of them.
  expect(order.at(-1)).toBe('QCRDGmSm3Update');
});

it('never gives one slot to two keys, though two card hosts run at once', async () => {
  const { enc } = cardLevers(folder).identity();
  const hosts = [startHost(), startHost()];
  // Both hosts must be up before the keys are asked for, or one could finish its 40 before the
  // other begins.
  await Promise.all(hosts.map(({ call }) => call('QCRDGetCardCnt')));
  const keys = hosts.flatMap(({ call }) =>
    Array.from({ length: 40 }, () => call('QCRDGmGenSessionKey', { pke: enc })),
  );
  const slots = ((await Promise.all(keys)) as { value: { slot: number } }[]).map(({ value }) => value.slot);
  // Two hosts with 40 keys each must fill slots 1 to 80 without a gap or a repeat. The sort needs
  // its comparison, since the default one orders numbers as text.
  expect(slots.sort((a, b) => a - b)).toEqual(Array.from({ length: 80 }, (_, i) => i + 1));
});

it('keeps a whole card, with the last confirmed PIN or the one being set, when killed at any moment', async () => {
  const desk = openDesk(folder);
  const pins = Array.from({ length: 1000 }, (_, i) => String(50_000_000 + i));
  let known = FACTORY_PIN;
  for (let round = 0; round < 8; round++) {
    const { child, call } = startHost();
    await call('QCRDVerifyPinCode', { pin: known });
    const ended = once(child, 'exit');
    // `setting` is the PIN under way and `known` the last one confirmed; they differ just while a
    // change is unanswered.
    let setting = known;
    const changes = (async () => {
      for (const pin of pins) {
        setting = pin;
        expect(await call('QCRDSetPinCode', { oldPin: known, newPin: pin })).toMatchObject({ ok: true });
        known = pin;
      }
    })();
    // The delay grows from 5 ms in the first round to 54 ms in the last, so that the kill hits
    // different moments of a change.
    setTimeout(() => child.kill('SIGKILL'), 5 + 7 * round);
    // After the kill the open call never settles, so `changes` alone would hang; racing it still
    // brings out a failed expectation. The second wait covers changes that finish before the kill.
    await Promise.race([ended, changes]);
    await ended;
    const now = desk.read().cards.own;
    // The card may have stored the new PIN just before the host died without answering, so either
    // of the two is right.
    expect([known, setting]).toContain(now?.pin);
    expect(now?.tries).toBe(6);
    // The next round has to log in with what the card really holds, confirmed or not.
    known = now!.pin;
  }
});

// The paths are functions because the table is built before `beforeEach` has set `folder`.
it.each([
  ['missing', () => join(folder, 'nothing.js')],
  [
    'broken',
    () => {
      const path = join(folder, 'broken.mjs');
      writeFileSync(path, 'this is no driver');
      return path;
    },
  ],
])('answers every call with an error while the driver is %s', async (_what, driver) => {
  const { child, call } = startHost({ CVL_QORUSER_DLL: toWindows(driver()) });
  for (const fn of ['QCRDGetCardCnt', 'QCRDQueryCardInfo']) {
    expect(await call(fn)).toMatchObject({
      kind: 'callError',
      error: { message: expect.stringContaining('could not be loaded') },
    });
  }
  // A driver that can't be loaded must not end the host, which has to stay and answer each call.
  expect(child.exitCode).toBeNull();
});

it('finds the simulated card, whose drive has a letter on Windows too, where its module is named', async () => {
  const env = { CVL_QORUSER_DLL: toWindows(join(PROGRAM, '..', 'card-driver.js')) };
  const { call } = startHost(env);
  expect(await call('QCRDGetCardCnt')).toEqual({ ok: true, value: { cnt: 1 } });
  expect(hasLetterTable({ platform: 'win32', env })).toBe(true);
});

it('outlives Ctrl+C and the end of the session, but not the main process nor an ordered crash', async () => {
  const first = startHost();
  await first.call('QCRDGetCardCnt');
  for (const signal of ['SIGINT', 'SIGHUP', 'SIGTERM'] as const) first.child.kill(signal);
  // The answer to this call is the proof that the host survived the three signals.
  await first.call('QCRDGetCardCnt');
  // Closing the channel is what the host sees when its main process ends; it must then leave by
  // itself with code 0.
  first.child.disconnect();
  expect(await once(first.child, 'exit')).toEqual([0, null]);

  cardLevers(folder).fault({ fn: 'QCRDVerifyPinCode', call: 1, how: 'crash' });
  const second = startHost();
  let answered = false;
  void second.call('QCRDVerifyPinCode', { pin: '11111111' }).then(() => {
    answered = true;
  });
  expect(await once(second.child, 'exit')).toEqual([null, 'SIGKILL']);
  // The ordered crash comes before any answer and before the wrong PIN costs a try, so the card
  // still has 6.
  expect([answered, openDesk(folder).read().cards.own?.tries]).toEqual([false, 6]);
});

import { afterAll, beforeAll, expect, it, vi } from 'vitest';
import { type Server, startServer } from '../client/server';
import { Owner, PASSWORD, PIN } from './owner';

// The pause between two reads of a card that didn't answer.
vi.mock('node:timers/promises', async (original) => ({ ...(await original()), setTimeout: async () => {} }));

const NEW_PIN = '97531864';
const WITH_PIN = ['QCRDVerifyPinCode', 'QCRDSetPinCode', 'QCRDResetPin'];

let server: Server;

beforeAll(async () => {
  for (const level of ['log', 'warn', 'error'] as const)
    vi.spyOn(console, level).mockImplementation(() => {});
  server = await startServer();
});
afterAll(() => server.stop());

const inService = () => Owner.inService(server);

async function withNewCard(): Promise<Owner> {
  const owner = await Owner.start(server);
  await owner.host.detect();
  return owner;
}

async function withPinEntered(): Promise<Owner> {
  const owner = await Owner.start(server);
  await owner.enterPin();
  return owner;
}

async function atSecondComputer(): Promise<Owner> {
  const owner = await inService();
  await owner.moveToAnotherComputer();
  await owner.enterPin();
  return owner;
}

async function withSmsCode(): Promise<Owner> {
  const owner = await inService();
  await owner.host.resetPinSms();
  return owner;
}

const reset = ({ host, phone }: Owner) => host.resetPin(server.smsCode(phone)!, PASSWORD);

async function afterReset(): Promise<Owner> {
  const owner = await withSmsCode();
  expect(await reset(owner)).toEqual({ ok: true });
  return owner;
}

it.each<[string, () => Promise<Owner>, (owner: Owner, serial: string) => Promise<unknown>]>([
  ['the look for the factory PIN', withNewCard, ({ host }) => host.preparePin()],
  ['a first PIN', withNewCard, ({ host }) => host.setPin(PIN)],
  ['the setup of a new card', withPinEntered, ({ host }) => host.activate()],
  ['the setup of a second computer', atSecondComputer, ({ host }) => host.activate()],
  ['the daily PIN', inService, ({ host }, serial) => host.verifyPinForSpace(serial, PIN)],
  ['a change of the PIN', inService, ({ host }, serial) => host.changePin(serial, PIN, NEW_PIN)],
  ['the reset of a PIN', withSmsCode, reset],
  ['a new PIN after a reset', afterReset, ({ host }) => host.completeResetPin(NEW_PIN)],
  ['the unbinding of this computer', inService, ({ host }, serial) => host.unbindThisPc(serial, PIN)],
])(
  'gives no PIN to a card that takes the place of the one it is for, at any moment: %s',
  async (_what, begin, work) => {
    for (let swapAt = 1; ; swapAt++) {
      const owner = await begin();
      const afterSwap: string[] = [];
      let call = 0;
      owner.driver.beforeCall = (fn) => {
        call += 1;
        // On its way the PIN can't be stopped.
        const swaps = afterSwap.length === 0 && call >= swapAt && !WITH_PIN.includes(fn);
        if (swaps) owner.card.swap();
        if (swaps || afterSwap.length > 0) afterSwap.push(fn);
      };
      await work(owner, owner.serial);
      if (afterSwap.length === 0) return;
      for (const fn of WITH_PIN) expect(afterSwap, `swapped at call ${swapAt}`).not.toContain(fn);
    }
  },
  600_000,
);

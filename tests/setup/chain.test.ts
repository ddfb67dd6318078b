import { afterAll, beforeAll, describe, expect, it, vi } from 'vitest';
import type { ActivateResult } from '#shared/activation';
import { type Server, startServer } from '../client/server';
import { newAccount, Owner, PIN } from './owner';
import type { Spoiling } from './spoilable-card';

// The pause between two reads of a card that didn't answer.
vi.mock('node:timers/promises', async (original) => ({ ...(await original()), setTimeout: async () => {} }));

const DEVICE_ERROR = 18;
const SWEEP_MS = 600_000;
const UNKNOWN = { ok: false, reason: 'unknown' };

let server: Server;

beforeAll(async () => {
  for (const level of ['log', 'warn', 'error'] as const)
    vi.spyOn(console, level).mockImplementation(() => {});
  server = await startServer();
});
afterAll(() => server.stop());

async function withNewCard(): Promise<Owner> {
  const owner = await Owner.start(server);
  await owner.enterPin();
  return owner;
}

async function atSecondComputer(): Promise<Owner> {
  const owner = await Owner.inService(server);
  await owner.moveToAnotherComputer();
  await owner.enterPin();
  return owner;
}

/** Whether the page offers to press again. */
const offersAnotherPress = (result: ActivateResult) =>
  !result.ok && (result.reason === 'unknown' || (result.reason === 'failed' && result.retryable));

describe.each([
  { what: 'a new card', begin: withNewCard, computers: 1 },
  { what: 'a second computer', begin: atSecondComputer, computers: 2 },
])('setting up $what', ({ begin, computers }) => {
  let requests: string[];
  let calls: string[];

  beforeAll(async () => {
    const owner = await begin();
    const [sent, called] = [server.log().length, owner.driver.calls.length];
    expect(await owner.host.activate()).toEqual({ ok: true });
    requests = server
      .log()
      .slice(sent)
      .map(({ method, path }) => `${method} ${path}`);
    calls = owner.driver.calls.slice(called);
    await owner.expectInService({ computers });
  });

  /** One press meets the fault; at most one more ends in service. */
  async function pressThrough(owner: Owner, fault: string): Promise<void> {
    const first = await owner.host.activate();
    if (!first.ok && first.reason === 'blocked') {
      expect(first.detect, fault).toMatchObject({ blockedReason: 'loss-unverifiable' });
      await owner.enterPin();
    } else if (!first.ok) {
      expect(offersAnotherPress(first), `${fault}: ${JSON.stringify(first)}`).toBe(true);
    }
    if (!first.ok) expect(await owner.host.activate(), fault).toEqual({ ok: true });
    await owner.expectInService({ computers }).catch((cause) => {
      throw new Error(fault, { cause });
    });
  }

  it.each(['cut-before', 'cut-after'] as const)(
    'ends in service with each request %s its handling, and does nothing twice',
    async (how) => {
      for (const [place, request] of requests.entries()) {
        const owner = await begin();
        const sent = server.log().length;
        server.fault({ call: place + 1, how });
        await pressThrough(owner, `${place + 1}. ${request}`);

        const taken = server
          .log()
          .slice(sent)
          .filter((_, at) => at !== place || how === 'cut-after');
        for (const once of [/card-bindings$/, /confirm$/, /commit$/]) {
          const times = taken.filter(({ method, path }) => method === 'POST' && once.test(path)).length;
          expect(times, `${request}: ${once}`).toBeLessThanOrEqual(1);
        }
        expect(owner.driver.calls.filter((fn) => fn === 'QCRDImportKey').length).toBeLessThanOrEqual(1);
      }
    },
    SWEEP_MS,
  );

  it.each<Spoiling>([DEVICE_ERROR, 'silent-before', 'silent-after', 'late'])(
    'ends in service with each call to the card spoiled: %s',
    async (how) => {
      for (const [place, fn] of calls.entries()) {
        const owner = await begin();
        owner.driver.spoil({ call: place + 1, how });
        await pressThrough(owner, `${place + 1}. ${fn}`);
      }
    },
    SWEEP_MS,
  );
});

it('confirms an activation after a restart, when the card has its key and the service never heard of it', async () => {
  const owner = await withNewCard();
  server.fault({ path: '/card-activations/*/confirm', how: 'cut-before' });
  expect(await owner.host.activate()).toEqual(UNKNOWN);
  owner.restart();
  await owner.enterPin();
  // A gateway's word.
  server.fault({ path: '/card-activations/*/confirm', how: { status: 404 } });
  expect(await owner.host.activate()).toMatchObject({ ok: false });
  await owner.enterPin();
  expect(await owner.host.activate()).toEqual({ ok: true });
  await owner.expectInService();
});

it('offers no further press for an activated card whose key the service has no record of', async () => {
  const owner = await withNewCard();
  server.fault({ path: '/card-activations/*/confirm', how: 'cut-before' });
  await owner.host.activate();
  await owner.reinstall();
  await owner.enterPin();
  expect(await owner.host.activate()).toEqual({ ok: false, reason: 'failed', retryable: false });
});

it('ends in service where the service refuses for good an activation that another computer has overtaken', async () => {
  const owner = await withNewCard();
  owner.driver.spoil({ fn: 'QCRDImportKey', how: DEVICE_ERROR });
  expect(await owner.host.activate()).toMatchObject({ ok: false });
  const goBack = await owner.moveToAnotherComputer();
  await owner.enterPin();
  expect(await owner.host.activate()).toEqual({ ok: true });
  goBack();
  await owner.enterPin();
  const overtaken = { status: 409, code: 'F42_TXN_CLOSED' };
  server.fault({ path: '/card-activations/*/confirm', how: overtaken });
  expect(await owner.host.activate()).toEqual({ ok: true });
  await owner.expectInService({ computers: 2 });

  const confirmations = () => server.log().filter(({ path }) => path.includes('/card-activations')).length;
  const refused = confirmations();
  await owner.enterPin();
  expect([await owner.host.activate(), confirmations()]).toEqual([{ ok: true }, refused]);
});

it('does not register a computer again whose client was installed anew', async () => {
  const owner = await Owner.inService(server);
  await owner.reinstall();
  await owner.enterPin();
  expect(await owner.host.activate()).toEqual({ ok: true });
  await owner.expectInService({ computers: 1 });
});

it('refuses a sixth computer, and leaves the five as they are', async () => {
  const owner = await Owner.inService(server);
  for (let computer = 2; computer <= 6; computer++) {
    await owner.moveToAnotherComputer();
    await owner.enterPin();
    expect(await owner.host.activate()).toEqual(
      computer <= 5 ? { ok: true } : { ok: false, reason: 'computer-limit' },
    );
  }
  expect(owner.onCard.computers).toHaveLength(5);
});

it('never gives the card to somebody who signs in while the chain hangs', async () => {
  const owner = await withNewCard();
  const stranger = await newAccount(server);
  owner.beforeRequest = async () => {
    if (owner.host.progress().step === null) return;
    owner.beforeRequest = () => undefined;
    // The request is under way, with a session that the service still knows.
    owner.account.endSession(owner.account.sessionForCardFlows()!.authToken);
    await owner.signIn(stranger);
  };
  expect(await owner.host.activate()).toMatchObject({ ok: false });
  expect(server.world.cards.bySerial(owner.serial)).toBeUndefined();
  expect(await owner.host.activate()).toEqual({ ok: false, reason: 'card-changed' });
});

it('stops at a PIN that was changed elsewhere, after one try', async () => {
  const owner = await atSecondComputer();
  await owner.driver.adapter.pin.changePin(PIN, '11112222');
  expect(await owner.host.activate()).toEqual({ ok: false, reason: 'failed', retryable: false });
  expect(await owner.host.activate()).toEqual({ ok: false, reason: 'pin-expired' });
  expect(owner.onCard.tries).toBe(5);
});

it('says that the card is gone when it is pulled in the middle', async () => {
  const owner = await withNewCard();
  owner.beforeRequest = (request) => request === 'POST /card-bindings' && owner.card.pull();
  expect(await owner.host.activate()).toEqual({ ok: false, reason: 'card-changed' });
  owner.beforeRequest = () => undefined;
  owner.card.insert();
  expect(await owner.host.detect()).toMatchObject({ outcome: 'not-activated', partial: true });
  await owner.enterPin();
  expect(await owner.host.activate()).toEqual({ ok: true });
  await owner.expectInService();
});

it('lets nobody lock a new card by pressing on with a PIN that it refuses', async () => {
  const owner = await withNewCard();
  await owner.driver.adapter.session.verifyPin(PIN);
  await owner.driver.adapter.pin.changePin(PIN, '11112222');
  const answers = [];
  for (let press = 0; press < 2; press++) answers.push(await owner.host.activate());
  const failed = { ok: false, reason: 'failed', retryable: true };
  expect(answers).toEqual([failed, { ok: false, reason: 'pin-expired' }]);
  expect(owner.onCard.tries).toBe(5);
});

it('spends no try on setting a PIN a second time', async () => {
  const owner = await withNewCard();
  expect(await owner.host.setPin(PIN)).toEqual({ ok: false, reason: 'not-factory' });
  expect(owner.onCard.tries).toBe(6);
});

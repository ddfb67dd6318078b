import { randomBytes } from 'node:crypto';
import { FACTORY_PIN } from '@corvel/card-defaults';
import { sm2Sign } from '@corvel/gm-crypto';
import { afterAll, beforeAll, describe, expect, it, vi } from 'vitest';
import type { PinResetResult } from '#shared/settings';
import { SERVICE_PRIVATE_KEY } from '../../simulators/service-key/private';
import { type Server, startServer } from '../client/server';
import { newAccount, Owner, PASSWORD, PIN } from './owner';

const NEW_PIN = '97531864';
const WRONG_PIN = '00000000';
const COMM_FAIL = 17;
const DEVICE_ERROR = 18;
const OK = { ok: true };
const refused = (reason: string, more = {}) => ({ ok: false, reason, ...more });

let server: Server;

beforeAll(async () => {
  for (const level of ['log', 'warn', 'error'] as const)
    vi.spyOn(console, level).mockImplementation(() => {});
  server = await startServer();
});
afterAll(() => server.stop());

describe('the daily PIN check', () => {
  it('takes no PIN on trust from a card that would not log out', async () => {
    const owner = await Owner.inService(server);
    owner.driver.spoil({ fn: 'QCRDCardLoginOut', how: DEVICE_ERROR });
    expect(await owner.host.verifyPinForSpace(owner.serial, WRONG_PIN)).toEqual({
      kind: 'error',
      untried: true,
    });
    expect(await owner.host.verifyPinForSpace(owner.serial, WRONG_PIN)).toEqual({
      kind: 'wrong',
      leftRetryCnt: 5,
    });
    expect(await owner.host.verifyPinForSpace(owner.serial, PIN)).toEqual({ kind: 'ok' });
    expect(await owner.host.checkPcBound(owner.serial)).toBe('bound');
  });

  it("never tries one card's PIN on another", async () => {
    const owner = await Owner.inService(server);
    const { serial } = owner;
    owner.card.swap();
    expect(await owner.host.verifyPinForSpace(serial, PIN)).toEqual({ kind: 'card-changed' });
    expect(await owner.host.changePin(serial, PIN, NEW_PIN)).toEqual(refused('not-ready'));
    expect(await owner.host.unbindThisPc(serial, PIN)).toEqual(refused('not-ready'));
    expect(await owner.host.checkPcBound(serial)).toBe('card-changed');
    await expect(owner.host.signInCard(serial, Uint8Array.of(1))).rejects.toThrow('card-changed');
    expect(owner.onCard.tries).toBe(6);
  });
});

describe('changing the PIN', () => {
  it('takes the new PIN, and ends the login', async () => {
    const { host, serial, driver } = await Owner.inService(server);
    const called = driver.calls.length;
    for (const unfit of [PIN, FACTORY_PIN, '1234']) {
      expect(await host.changePin(serial, PIN, unfit)).toEqual(refused('failed'));
    }
    expect(driver.calls).toHaveLength(called);
    expect(await host.changePin(serial, PIN, NEW_PIN)).toEqual(OK);
    expect(await driver.adapter.session.queryDecryptSessionState()).toBe(false);
    expect(await host.verifyPinForSpace(serial, NEW_PIN)).toEqual({ kind: 'ok' });
  });

  it('costs no try when it is asked for twice at once', async () => {
    const owner = await Owner.inService(server);
    const change = () => owner.host.changePin(owner.serial, PIN, NEW_PIN);
    expect(await Promise.all([change(), change()])).toEqual([OK, refused('not-ready')]);
    expect(owner.onCard).toMatchObject({ pin: NEW_PIN, tries: 6 });
  });

  it('counts down the last three tries, and then says that the card is locked', async () => {
    const { host, serial } = await Owner.inService(server);
    const answers = [];
    for (let attempt = 0; attempt < 6; attempt++)
      answers.push(await host.changePin(serial, WRONG_PIN, NEW_PIN));
    expect(answers).toEqual([
      refused('wrong-pin'),
      refused('wrong-pin'),
      ...[3, 2, 1].map((remaining) => refused('wrong-pin', { remaining })),
      refused('locked'),
    ]);
  });

  it('does not claim to know what became of a change without an answer', async () => {
    const { host, serial, driver } = await Owner.inService(server);
    driver.spoil({ fn: 'QCRDSetPinCode', how: 'silent-after' });
    expect(await host.changePin(serial, PIN, NEW_PIN)).toEqual(refused('unknown'));
  });
});

describe('a forgotten PIN', () => {
  it('is reset with the SMS code and the password, and replaced by a new one', async () => {
    const { host, serial, phone, card } = await Owner.inService(server);
    expect(await host.resetPin('123456', PASSWORD)).toEqual(refused('sms-required'));
    expect(await host.completeResetPin(NEW_PIN)).toEqual(refused('not-ready'));
    expect(await host.resetPinSms()).toEqual({ ok: true, cooldownSec: 60 });
    const code = server.smsCode(phone)!;

    expect(await host.resetPin(code, 'wrong123')).toEqual(refused('password-invalid'));
    expect(await host.resetPin(code === '000000' ? '111111' : '000000', PASSWORD)).toEqual(
      refused('sms-invalid'),
    );
    server.fault({ path: '/pin-reset/challenge', how: 'cut-after' });
    expect(await host.resetPin(code, PASSWORD)).toEqual(refused('unreachable'));
    card.swap();
    expect(await host.resetPin(code, PASSWORD)).toEqual(refused('not-ready'));
    card.swap();
    expect(await host.resetPin(code, PASSWORD)).toEqual(OK);

    expect(await host.completeResetPin(FACTORY_PIN)).toEqual(refused('pin-invalid'));
    expect(await host.completeResetPin(NEW_PIN)).toEqual(OK);
    expect(await host.verifyPinForSpace(serial, NEW_PIN)).toEqual({ kind: 'ok' });
  });

  it('is known over a restart to await a new one, until the card has a PIN', async () => {
    const owner = await Owner.inService(server);
    const isNewPinDue = () => owner.host.newPinDue(owner.serial);
    const resetAndRestart = async () => {
      await owner.host.resetPinSms();
      server.fault({ path: '/pin-reset/reset-outcome', how: 'cut-before' });
      expect(await owner.host.resetPin(server.smsCode(owner.phone)!, PASSWORD)).toEqual(OK);
      owner.restart();
      expect(isNewPinDue()).toBe(true);
    };
    await resetAndRestart();
    server.fault({ path: '/pin-reset/forced-modify/complete', how: 'cut-before' });
    expect(await owner.host.completeResetPin(NEW_PIN)).toEqual(OK);
    expect([isNewPinDue(), owner.onCard]).toMatchObject([false, { pin: NEW_PIN, tries: 6 }]);
    const reports = () => server.log().filter(({ path }) => path.endsWith('/forced-modify/complete')).length;
    const lost = reports();
    owner.restart();
    for (const phone of [await newAccount(server), owner.phone]) {
      await owner.account.logout();
      await owner.signIn(phone);
      await owner.host.inspect();
    }
    // By its owner alone.
    await expect.poll(reports).toBe(lost + 1);

    await resetAndRestart();
    // On another computer.
    owner.card.putIntoService(PIN);
    expect(await owner.host.completeResetPin(NEW_PIN)).toEqual(refused('failed'));
    expect([isNewPinDue(), owner.onCard.tries]).toEqual([false, 5]);
  });

  it('stays as it is, with all its tries, when the card fails before it is reset', async () => {
    const failures: PinResetResult[] = [];
    for (let call = 1; ; call++) {
      const owner = await Owner.inService(server);
      await owner.host.resetPinSms();
      owner.driver.spoil({ call, how: COMM_FAIL });
      const result = await owner.host.resetPin(server.smsCode(owner.phone)!, PASSWORD);
      if (owner.driver.calls.at(-1) === 'QCRDResetPin') {
        if (result.ok) continue;
        expect(result).toEqual(refused('unknown'));
        break;
      }
      failures.push(result);
      expect([owner.onCard.pin, owner.host.newPinDue(owner.serial)], `call ${call}`).toEqual([PIN, false]);
    }
    expect(failures.length).toBeGreaterThan(3);
  });

  it('is reset once more, and never guessed at, after a reset without an answer', async () => {
    const owner = await Owner.inService(server);
    const { host, serial } = owner;
    // Whoever forgets a PIN has tried others.
    for (let attempt = 0; attempt < 5; attempt++) await host.verifyPinForSpace(serial, WRONG_PIN);
    await host.resetPinSms();
    const reset = () => host.resetPin(server.smsCode(owner.phone)!, PASSWORD);
    owner.driver.spoil({ fn: 'QCRDResetPin', how: 'silent-before' });
    expect(await reset()).toEqual(refused('unknown'));
    expect(await host.completeResetPin(NEW_PIN)).toEqual(refused('failed'));
    expect([host.newPinDue(serial), owner.onCard.tries]).toEqual([true, 1]);
    expect(await reset()).toEqual(OK);
    expect(await host.completeResetPin(NEW_PIN)).toEqual(OK);
  });

  it('is no matter any more on a card that was blanked after a reset without an answer', async () => {
    const owner = await Owner.inService(server);
    const { host, driver } = owner;
    await host.resetPinSms();
    driver.spoil({ fn: 'QCRDResetPin', how: 'silent-before' });
    expect(await host.resetPin(server.smsCode(owner.phone)!, PASSWORD)).toEqual(refused('unknown'));
    const { unlock } = driver.adapter;
    const challenge = await unlock.beginChallenge('factoryReset');
    const ra = randomBytes(16);
    const signature = sm2Sign(SERVICE_PRIVATE_KEY, Buffer.concat([challenge.rb, ra]));
    await unlock.factoryResetCard(challenge, ra, signature);

    await host.detect();
    expect(await host.preparePin()).toEqual({ ok: true, mode: 'set' });
    expect(await host.setPin(NEW_PIN)).toEqual(OK);
    expect([host.newPinDue(owner.serial), owner.onCard]).toMatchObject([false, { pin: NEW_PIN, tries: 6 }]);
  });

  it('is replaced by setup too, which asks for no PIN that the card has no more', async () => {
    const owner = await Owner.inService(server);
    const { host } = owner;
    await host.resetPinSms();
    expect(await host.resetPin(server.smsCode(owner.phone)!, PASSWORD)).toEqual(OK);
    await host.detect();
    expect(await host.preparePin()).toEqual({ ok: true, mode: 'set' });
    expect(await host.setPin(NEW_PIN)).toEqual(OK);
    expect(await host.activate()).toEqual(OK);
    await owner.expectInService();
  });

  it('touches no card that is put in while the service is asked', async () => {
    const owner = await Owner.inService(server);
    const { host, card } = owner;
    card.swap();
    card.putIntoService(WRONG_PIN);
    card.swap();
    await host.resetPinSms();
    const reset = () => host.resetPin(server.smsCode(owner.phone)!, PASSWORD);
    owner.beforeRequest = (request) => request === 'GET /card-bindings' && card.swap();
    expect(await reset()).toEqual(refused('not-ready'));
    owner.beforeRequest = () => undefined;
    card.swap();
    expect(await reset()).toEqual(OK);
    card.swap();
    expect(await host.completeResetPin(NEW_PIN)).toEqual(refused('not-ready'));
    expect(owner.onCard).toMatchObject({ pin: WRONG_PIN, tries: 6 });
  });

  it('is not reset on a locked card', async () => {
    const { host, phone, card } = await Owner.inService(server);
    await host.resetPinSms();
    card.lock();
    expect(await host.resetPin(server.smsCode(phone)!, PASSWORD)).toEqual(refused('locked'));
  });
});

describe("the card's computers", () => {
  it('are listed as long as card and service agree, and this one is unbound only with the right PIN', async () => {
    const owner = await Owner.inService(server);
    await owner.moveToAnotherComputer();
    await owner.enterPin();
    await owner.host.activate();
    const { host, serial } = owner;
    expect(await host.listAuthorizedPcs(serial)).toEqual({
      kind: 'known',
      computers: [false, true].map((current) => ({ id: expect.any(String), name: 'DESK', current })),
    });

    expect(await host.unbindThisPc(serial, '1234567')).toEqual(refused('pin-wrong'));
    expect(await host.unbindThisPc(serial, WRONG_PIN)).toEqual(refused('pin-wrong', { remaining: 5 }));
    expect(owner.onCard.computers).toHaveLength(2);
    expect(await host.unbindThisPc(serial, PIN)).toEqual({ ok: true, pendingServerRevoke: true });
    expect(await owner.driver.adapter.session.queryDecryptSessionState()).toBe(false);

    await host.verifyPinForSpace(serial, PIN);
    expect(await host.checkPcBound(serial)).toBe('not-bound');
    expect(await host.listAuthorizedPcs(serial)).toEqual({ kind: 'unknown' });
    await owner.enterPin();
    expect(await host.activate()).toEqual(OK);
    await owner.expectInService({ computers: 2 });
  });
});

describe('a lost card', () => {
  it('is reported while it is away, refused when it turns up, and had back with code and password', async () => {
    const { host, phone, card } = await Owner.inService(server);
    expect(await host.lossState()).toEqual({ kind: 'present' });
    expect(await host.lossReport()).toEqual(refused('not-ready'));
    expect(await host.lossRecoverSms()).toEqual(refused('not-ready'));

    card.pull();
    expect(await host.lossState()).toEqual({ kind: 'reportable' });
    for (const path of ['/card-bindings/me', '/card-loss']) {
      server.fault({ path, how: 'cut-before' });
      expect(await host.lossReport()).toEqual(refused('unreachable'));
    }
    server.fault({ path: '/card-loss/report', how: 'cut-after' });
    expect(await host.lossReport()).toEqual(refused('unreachable'));
    expect(await host.lossReport()).toEqual(refused('already-lost'));
    card.insert();
    expect((await host.inspect()).result).toMatchObject({ blockedReason: 'lost' });

    expect(await host.lossRecoverSms()).toEqual({ ok: true, cooldownSec: 60 });
    const code = server.smsCode(phone)!;
    expect(await host.lossRecover(code, 'wrong123')).toEqual(refused('password-invalid'));
    expect(await host.lossRecover(code === '000000' ? '111111' : '000000', PASSWORD)).toEqual(
      refused('sms-invalid'),
    );
    expect(await host.lossRecover(code, PASSWORD)).toEqual(OK);
    expect((await host.inspect()).result.outcome).toBe('already-current-account');
  });

  it('is told from having no card, and from not knowing', async () => {
    const { host, account, phone } = await Owner.start(server);
    const asked = async () => [
      await host.accountCard(),
      (await host.lossState()).kind,
      await host.accountHandle(),
    ];
    expect(await asked()).toEqual(['none', 'none', server.world.accounts.byPhone(phone)!.handle]);
    await account.logout();
    expect(await asked()).toEqual(['unknown', 'unknown', null]);
  });
});

it("names a card's id to its owner alone", async () => {
  const owner = await Owner.inService(server);
  expect(await owner.host.ownCardId(owner.serial)).toBe(server.world.cards.bySerial(owner.serial)!.cardId);
  await owner.account.logout();
  await expect(owner.host.ownCardId(owner.serial)).rejects.toThrow();
  await owner.signIn(await newAccount(server));
  expect(await owner.host.ownCardId(owner.serial)).toBeNull();
});

it('signs the account out when the service no longer knows its session', async () => {
  const { host, account } = await Owner.start(server);
  server.fault({ path: '/card-bindings', how: { status: 401 } });
  expect(await host.detect()).toMatchObject({ outcome: 'unknown' });
  expect(account.state().authState).toBe('Unauthenticated');
});

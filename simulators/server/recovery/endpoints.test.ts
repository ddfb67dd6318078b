/*
 * Runs the data-recovery endpoints of a real service on a temporary folder, over HTTP. The tests
 * put cards, keys and cases in place directly through `world` and then read the outcome from the
 * answers. `setUp` hands out functions that reach whichever service runs at the moment, so that a
 * test can restart it halfway and go on asking.
 */
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { sm2Encrypt, sm2KeyPair } from '@corvel/gm-crypto';
import { expect, it, onTestFinished } from 'vitest';
import { startService } from '../service';
import type { RecoveryCase } from './recovery-cases';

async function setUp(unattended: boolean) {
  const folder = mkdtempSync(join(tmpdir(), 'recovery-'));
  // Each start takes the same folder, so a restarted service finds the records of the former one;
  // port 0 lets the system pick a free port.
  const start = () =>
    startService({ folder, port: 0, unattended, deliverSms: () => undefined, report: () => undefined });
  let service = await start();
  // This stays the world of the first service: after `restart` only `get` and `post` reach the
  // running one.
  const { world } = service;
  onTestFinished(async () => {
    await service.close();
    rmSync(folder, { recursive: true });
  });
  const { userId } = world.accounts.create('13800000001', 'no password', null);
  const { token, accountDeviceSession } = world.sessions.open(userId, 'installation', 'computer');
  const headers = {
    authorization: `Bearer ${token}`,
    'x-account-device-id': accountDeviceSession.accountDeviceId,
  };
  const ask = async (path: string, method = 'GET') => {
    const url = `http://127.0.0.1:${service.port}/v1/data-recovery${path}`;
    return (await (await fetch(url, { method, headers })).json()) as Record<string, unknown>;
  };
  const restart = async () => {
    await service.close();
    service = await start();
  };
  return { world, userId, get: ask, post: (path: string) => ask(path, 'POST'), restart };
}

it('is ready once the disclosure is confirmed', async () => {
  const { world, userId, get } = await setUp(false);
  expect(await get('/readiness')).toEqual({
    state: 'not-ready',
    disclosureVersion: 'rc-2026-11',
    consentAt: null,
    missing: ['consent'],
  });
  const { confirmedAt } = world.recoveries.consent(userId, 'older');
  expect(await get('/readiness')).toEqual({
    state: 'ready',
    disclosureVersion: 'older',
    consentAt: confirmedAt,
    missing: [],
  });
});

it.each([
  [false, ['not-yet', 'not-yet', 'not-yet']],
  [true, ['not-yet', 'needs-delivery-verification', 'other-card']],
])(
  'takes the first new card for the one sent only where nobody reviews (%s)',
  async (unattended, expected) => {
    const { world, userId, get } = await setUp(unattended);
    world.cards.register({ serial: 'OLD', userId, signKey: '', encKey: '' });
    world.recoveries.create(userId, { clientRequestId: 'request-1', problemType: 'lost', ackVersion: '1' });
    const statuses = [];
    // Where nobody reviews, 'OLD' is a known card and approves nothing, so the case has no new
    // card yet. 'FIRST' is unknown and brings the case to 'card-sent'; 'SECOND' then meets a case
    // that already names 'FIRST'.
    for (const serial of ['OLD', 'FIRST', 'SECOND'])
      statuses.push((await get(`/replacement?cardSn=${serial}`)).status);
    expect(statuses).toEqual(expected);
  },
);

it('wraps the keys for a replacement card while others are answered, and goes on after a restart', async () => {
  const { world, userId, get, post, restart } = await setUp(false);
  const { cards, keys, recoveries } = world;
  const newCard = (serial: string) => {
    const encKey = Buffer.from(sm2KeyPair().publicKey).toString('hex');
    return { serial, userId, signKey: '', encKey };
  };
  cards.register(newCard('OLD'));
  const { epoch, publicKey } = keys.recoveryKey();
  // One key of 32 bytes, the length that `register` insists on, serves under all 60 ids.
  const wrapR = Buffer.from(sm2Encrypt(Buffer.from(publicKey, 'hex'), Buffer.alloc(32, 7)));
  const key = { purpose: 'cloud-file', objectRef: 'test', conversationId: null, rEpoch: epoch };
  const KEYS = 60;
  for (let n = 0; n < KEYS; n++)
    keys.register({ ...key, keyId: `key-${n}`, wrapR: wrapR.toString('base64url') }, userId);
  const { caseId } = recoveries.create(userId, {
    clientRequestId: 'request-1',
    problemType: 'lost',
    ackVersion: '1',
  });
  // The order matters: `cardActivated` does nothing unless the case is 'delivery-verified', and it
  // is what gives the case the counts that a rewrap needs.
  recoveries.approve(userId, 'NEW');
  recoveries.deliveryVerified(recoveries.openCase(userId)!);
  recoveries.cardActivated(cards.update(cards.bind(newCard('NEW')).cardId, { activated: true }));
  const counts = async () => ((await get('/cases/current')).case as RecoveryCase).rewrap!;

  // Not awaited, since the restart is to break it off; the lost connection then becomes the value
  // 'cut'.
  const cut = post(`/cases/${caseId}/rewrap`).catch(() => 'cut');
  await expect.poll(counts).not.toMatchObject({ done: 0 });
  await restart();
  expect(await cut).toBe('cut');
  // The total is stored anew with each key, as done plus left, and stays 60: after five keys it is
  // 5 + 55.
  const { total, done } = await counts();
  expect([total, done > 0, done < KEYS]).toEqual([KEYS, true, true]);

  // An answer doesn't wait for all of them on a busy machine.
  await expect
    .poll(() => post(`/cases/${caseId}/rewrap`))
    .toMatchObject({
      state: 'rewrapping',
      rewrap: { total: KEYS, done: KEYS, failed: 0 },
    });
});

import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, it, onTestFinished } from 'vitest';
import { startService } from '../service';

async function setUp(unattended: boolean) {
  const folder = mkdtempSync(join(tmpdir(), 'recovery-'));
  const { world, port, close } = await startService({
    folder,
    port: 0,
    unattended,
    deliverSms: () => undefined,
  });
  onTestFinished(async () => {
    await close();
    rmSync(folder, { recursive: true });
  });
  const { userId } = world.accounts.create('13800000001', 'no password', null);
  const { token, accountDeviceSession } = world.sessions.open(userId, 'installation', 'computer');
  const headers = {
    authorization: `Bearer ${token}`,
    'x-account-device-id': accountDeviceSession.accountDeviceId,
  };
  const get = async (path: string) =>
    (await (await fetch(`http://127.0.0.1:${port}/v1/data-recovery${path}`, { headers })).json()) as Record<
      string,
      unknown
    >;
  return { world, userId, get };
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
    for (const serial of ['OLD', 'FIRST', 'SECOND'])
      statuses.push((await get(`/replacement?cardSn=${serial}`)).status);
    expect(statuses).toEqual(expected);
  },
);

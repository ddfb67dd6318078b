import { existsSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect } from 'vitest';
import { GIB } from '#shared/storage-sizes';
import { eventually } from '../client/eventually';
import { ask, openDrive, PHONE, PIN, setUpDrive, signUp, spaceStatusIs } from '../client/in-service';
import { newRunFolder } from '../client/run-folders';
import { type Client, startClient } from '../client/start-client';
import { vaultIsReady } from '../vault/client-vault';

/**
 * Ends the client at that step of a replacement card's first activation, counted from the first file that it puts into
 * place on the disk, and starts it again. Gives the step; null when it came to none. "letter.txt" lies in the old drive.
 */
export async function startAfterEndedAdoption(at: number): Promise<{ client: Client; step: string | null }> {
  const order = join(newRunFolder(), 'end-at');
  const NODE_OPTIONS = `--import=${new URL('../space/end-at-step.mjs', import.meta.url).href}`;
  const client = await startClient({
    server: true,
    diskBytes: 100 * GIB,
    env: { NODE_OPTIONS, END_AT_STEP: order },
  });
  try {
    await signUp(client);
    await setUpDrive(client);
    await vaultIsReady(client);
    writeFileSync(join(client.drives.folder('M')!, 'letter.txt'), 'dear all');
    await replaceCard(client);

    writeFileSync(order, String(at));
    const activated = client.invoke('activation.activate').catch(() => undefined);
    await Promise.race([activated, client.ended]);
    // What the client does from now on is no step of the activation.
    rmSync(order, { force: true });
    const step = existsSync(`${order}.ended`) ? readFileSync(`${order}.ended`, 'utf8') : null;
    if (step !== null) {
      await client.ended;
      await client.restart();
      await eventually(async () =>
        expect((await ask(client, 'space.status')).kind).toMatch(/pin-required|needs-setup/),
      );
    }
    return { client, step };
  } catch (error) {
    await client.kill();
    throw error;
  }
}

/** The same, and finds the old drive open. */
export async function endAdoptionAt(at: number): Promise<string | null> {
  const { client, step } = await startAfterEndedAdoption(at);
  try {
    const { kind } = await ask(client, 'space.status');
    if (kind === 'needs-setup') await goOnWithSetup(client);
    else if (kind !== 'open') await openDrive(client);
    await spaceStatusIs(client, { kind: 'open', drive: 'M:' });
    expect(readFileSync(join(client.drives.folder('M')!, 'letter.txt'), 'utf8'), step ?? '').toBe('dear all');
    return step;
  } finally {
    await client.kill();
  }
}

/** Up to the press that activates the new card. */
export async function replaceCard(client: Client): Promise<void> {
  const smsCode = () => client.server.smsCode(PHONE);
  client.card.pull();
  // The closing's own steps don't count.
  await spaceStatusIs(client, { kind: 'no-card', notice: 'closed' });
  await ask(client, 'recovery.sendSms');
  const application = { clientRequestId: 'application-1', smsCode: smsCode(), problemType: 'lost' };
  expect(await ask(client, 'recovery.submit', application)).toMatchObject({ state: 'created' });
  client.card.swap();
  client.server.approveRecovery(PHONE, client.card.identity().serial);
  await spaceStatusIs(client, { kind: 'needs-setup', reason: 'activation' });
  await ask(client, 'activation.recoverySendSms');
  await ask(client, 'activation.recoveryVerifyDelivery', { smsCode: smsCode() });
  await ask(client, 'activation.detect');
  expect(await ask(client, 'activation.setPin', { pin: PIN })).toEqual({ ok: true });
}

/** The same steps as the wizard's. */
async function goOnWithSetup(client: Client): Promise<void> {
  await ask(client, 'activation.detect');
  expect(await ask(client, 'activation.verifyPin', { pin: PIN })).toEqual({ ok: true });
  const activated = await ask(client, 'activation.activate');
  if (activated.ok && activated.localData === 'adoptable')
    expect(await ask(client, 'activation.adoptLocalData')).toEqual({ ok: true });
  const proposal = await ask(client, 'activation.precheckSpace');
  expect(proposal).toEqual({ kind: 'ok', capacityGb: 50, drive: 'M:', existing: true });
  expect(await ask(client, 'activation.buildSpace', proposal)).toMatchObject({ ok: true });
}

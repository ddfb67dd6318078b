/*
 * Tests the growth of an open drive as a background task: its offer, its progress, its
 * interruptions and its outcome. Each test has its own client with a 50 GiB drive, and waits until
 * the task has come to rest before it checks the size and the file. Faults at the card hold or
 * refuse a call, so that a request can arrive in the middle of a growth.
 */
import { expect, it } from 'vitest';
import { GIB } from '#shared/storage-sizes';
import { ask, PIN, spaceStatusIs, verifyPin } from '../client/in-service';
import { endGrowthAtSteps, growthTo, isOpenWith, startWithFile } from './growth';

it('grows the drive straight after setup, once for two requests', async () => {
  const client = await startWithFile();
  const info = await ask(client, 'space.capacity');
  expect(info).toMatchObject({
    state: 'ready',
    supported: true,
    configuredBytes: 50 * GIB,
    spaceState: 'open',
  });
  const possible =
    info.state === 'ready' && info.options.filter(({ ok }) => ok).map(({ targetGiB }) => targetGiB);
  expect(possible).toEqual([60, 70, 80, 90, 100, 110, 120]);

  // Both are sent at once. Which one wins is left open, so the check is that exactly one was
  // turned down, as pending.
  const answers = await Promise.all([1, 2].map(() => ask(client, 'space.growCapacity', { targetGiB: 60 })));
  expect(answers.filter(({ state }) => state !== 'submitted')).toEqual([
    { state: 'failed', reason: 'pending' },
  ]);
  expect(await growthTo(client, 60)).toMatchObject({ status: 'completed' });
  await isOpenWith(client, 60);
});

it('leaves the drive open without the service or while its files are in use, and goes on when asked', async () => {
  const client = await startWithFile();
  await client.server.stop();
  expect(await ask(client, 'space.open')).toMatchObject({ explorer: 'opened' });
  await ask(client, 'space.growCapacity', { targetGiB: 60 });
  const job = await growthTo(client, 60);
  // The growth asks for the service before it closes the drive, so the drive stays open at its old
  // size.
  expect(job).toMatchObject({ status: 'needs-action', reason: 'tasks.reason.offline' });
  await isOpenWith(client, 50);
  await client.server.start();

  const resume = () => ask(client, 'tasks.control', { id: job?.id, action: 'resume' });
  // A refused close leaves the task waiting for the user, and the drive open as before.
  client.card.fault({ fn: 'QCRDDismountVolume', call: 1, how: 1 });
  await resume();
  expect(await growthTo(client, 60)).toMatchObject({ reason: 'tasks.reason.space-busy' });
  await isOpenWith(client, 50);

  // The slow expansion keeps the growth midway, with the drive closed, while the requests below
  // arrive.
  client.card.fault({ fn: 'QCRDExpandVolumeFile', call: 1, how: 'late' });
  await resume();
  await spaceStatusIs(client, { kind: 'not-open' });
  expect(await ask(client, 'space.open')).toEqual({ needsPin: false, status: { kind: 'not-open' } });
  // Either would end the card's login, and the growth with it.
  const pins = { currentPin: PIN, newPin: '13579246' };
  expect(await ask(client, 'settings.changePin', pins)).toEqual({ ok: false, reason: 'space-open' });
  expect(await ask(client, 'settings.unbindThisPc', { pin: PIN })).toEqual({
    ok: false,
    reason: 'space-close-failed',
  });
  expect(await growthTo(client, 60)).toMatchObject({ status: 'completed' });
  await isOpenWith(client, 60);
});

it('lets the owner open the drive whose card was pulled and put back while it closed to grow', async () => {
  const client = await startWithFile();
  // A slow close leaves time to pull the card in the middle of it.
  client.card.fault({ fn: 'QCRDDismountVolume', call: 1, how: 'late' });
  await ask(client, 'space.growCapacity', { targetGiB: 60 });
  await spaceStatusIs(client, { kind: 'not-open' });
  client.card.pull();
  await spaceStatusIs(client, { kind: 'no-card' });
  client.card.insert();
  await verifyPin(client);
  expect(await ask(client, 'space.open', { explorer: false })).toMatchObject({ status: { kind: 'open' } });
});

// With stride 4 the steps are 1, 5, 9 and so on, a sample of what the sweep does in full.
it('tells truthfully what became of a growth that was ended midway', { timeout: 300_000 }, () =>
  endGrowthAtSteps(4),
);

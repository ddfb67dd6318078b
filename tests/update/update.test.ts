/*
 * Takes a running client through an update, from the offer to the started installer and the start
 * after it, against a test service and a local download server. Both tests share the client. The
 * second is one long story in which each step needs the state that the last one left: partial
 * file, offer, finished installer, open drive. It checks what the client publishes, what the
 * download server was asked for, and what was reported to the service.
 */
import { readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { lookup } from '@corvel/i18n';
import { afterAll, beforeAll, expect, it } from 'vitest';
import { ask, openDrive, startInService } from '../client/in-service';
import type { Client } from '../client/start-client';
import { type InstallerServer, serveInstaller } from './installer-server';

let client: Client;
let downloads: InstallerServer;
beforeAll(async () => {
  downloads = await serveInstaller(Buffer.alloc(2 ** 20, 'installer'));
  client = await startInService();
});
afterAll(async () => {
  downloads.stop();
  await client.stop();
});

const state = () => client.page.evaluate(() => cvlClient.update.getState());
/**
 * The latest state that the client sent by itself, or undefined before the first; `state` asks for
 * it through the page.
 */
const published = () => client.events('host.update.state').at(-1)?.payload;
const inUpdates = (name: string) => join(client.folders.config, 'CvlClient', 'updates', name);

it('saves support information where the user says', async () => {
  const path = join(client.folders.home, '支持.txt');
  // The answer has to be in place before the call that opens the dialog.
  client.dialogs.answer({ path });
  const info = { appVersion: '1.0.0', os: 'Windows 10.0', generatedAt: '2026-03-04T05:06:07Z', checks: {} };
  expect(await client.page.evaluate((sent) => cvlClient.app.exportSupportInfo(sent), info)).toEqual({
    state: 'saved',
  });
  expect(readFileSync(path, 'utf8')).toMatch(/^软件版本：1\.0\.0\r\n/);
});

it('goes from the offer to the started installer, through a broken download, a kill and a swapped file', async () => {
  await expect.poll(state).toMatchObject({ phase: 'up-to-date' });
  client.server.offerUpdate({ version: '99.0.0', mandatory: false, releaseNotes: '更快', ...downloads.info });
  expect(await client.invoke('update.check')).toMatchObject({ result: { phase: 'available' } });
  downloads.mishaps.push('break-off');
  await client.invoke('update.download');
  await expect.poll(published).toMatchObject({ errorCode: 'UPDATE_DOWNLOAD_INTERRUPTED' });
  const reports = () => client.server.world.updates.reports();
  // Reports are sent without anyone waiting for them. Both have to arrive before the kill, or the
  // count at the end would fall short.
  await expect.poll(reports).toHaveLength(2);

  await client.kill();
  await client.restart();
  await expect.poll(state).toMatchObject({ phase: 'available', releaseNotes: '更快' });
  await client.invoke('update.download');
  await expect.poll(published).toMatchObject({ phase: 'ready', downloadedBytes: 2 ** 20 });
  // The second request starts behind byte 0, so the partial file outlived the kill and was
  // continued.
  expect(downloads.ranges).toEqual([undefined, expect.stringMatching(/^bytes=[1-9]\d*-$/)]);

  const installer = inUpdates('Corvel-Setup-99.0.0.exe');
  // Swapped after the download was found good, so the installation has to check the file once
  // more. The download that follows is the third request, a whole one.
  writeFileSync(installer, 'another program');
  await client.invoke('update.install');
  await expect.poll(published).toMatchObject({ errorCode: 'UPDATE_CHECKSUM_MISMATCH' });
  await client.invoke('update.download');
  await expect.poll(published).toMatchObject({ phase: 'ready' });

  // With the drive open the user is asked first, and not again when the installer ends the client.
  writeFileSync(join(await openDrive(client), 'letter.txt'), 'saved');
  // One answer for each attempt: button 0 leaves the update at "ready", button 1 lets the
  // installation go on.
  client.dialogs.answer({ button: 0 }, { button: 1 });
  expect(await client.invoke('update.install')).toMatchObject({ result: { phase: 'ready' } });
  expect(await client.invoke('update.install')).toMatchObject({ result: { phase: 'installing' } });
  expect(await client.ended).toBe(0);
  const questions = client.dialogs.shown.filter(({ kind }) => kind === 'message').map(({ title }) => title);
  // Two questions for two attempts. A third would mean that the user was asked again when the
  // client ended.
  expect(questions).toEqual([lookup('quitguard.title'), lookup('quitguard.title')]);
  expect(readFileSync(inUpdates('installer-launch.ps.log'), 'utf8')).toBe(`[installer] ${installer}\n`);
  // Nobody waits for a report, so two of them may change places.
  expect(
    reports()
      .map(({ phase }) => phase)
      .sort(),
  ).toEqual(['completed', 'completed', 'failed', 'failed', 'installed', 'started', 'started', 'started']);
  // The eight reports are three downloads started, two completed, two failures (the broken
  // connection and the swapped file) and one installation. All must carry the same client id and
  // version, also across the kill.
  expect(new Set(reports().map(({ clientId, toVersion }) => `${clientId} ${toVersion}`)).size).toBe(1);

  // The stand-in has installed nothing: the same version starts, and finds the installer without a download.
  await client.restart();
  await expect.poll(state).toMatchObject({ phase: 'ready', latestVersion: '99.0.0' });
  // Still the three requests from before: the installer on disk was recognized and not fetched
  // again.
  expect(downloads.ranges).toHaveLength(3);
  expect(readFileSync(join(await openDrive(client), 'letter.txt'), 'utf8')).toBe('saved');
  await expect.poll(() => ask(client, 'tasks.snapshot')).toMatchObject({ kind: 'ready', partial: false });
});

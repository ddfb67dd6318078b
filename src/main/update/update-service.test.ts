/*
 * Drives the update service through checks, downloads and installs in a fresh temporary folder,
 * with real files and the real resumable downloader. Only the network, the clock reading and the
 * launcher are replaced: `updater` records check URLs, reports and launch hooks, and the tests
 * settle hooks or held answers by hand to fix the order of events. `ready` starts from an
 * installer that is already on disk. The redirect test puts the client alone against a local HTTP
 * server, and the last test covers only the client id.
 */
import { createHash } from 'node:crypto';
import { mkdirSync, mkdtempSync, readdirSync, rmSync, writeFileSync } from 'node:fs';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { toWindows } from '@corvel/windows-files';
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import type { UpdateState } from '#shared/update';
import { updateHandlers } from '../handlers/update';
import { UpdateClient } from './update-client';
import { getOrCreateClientId } from './update-clientid';
import { downloadResumable } from './update-downloader';
import type { LaunchHooks } from './update-installer';
import { DAY_MS, UpdateService, type UpdateServiceOptions } from './update-service';

/**
 * Twelve characters. Its upper-case form, used below, has the same size but another digest, so
 * only the hash can tell the two apart.
 */
const INSTALLER = 'an installer';
const INFO = {
  version: '1.1.0',
  mandatory: true,
  releaseNotes: '更快',
  size: INSTALLER.length,
  downloadUrl: '/files/setup.exe',
  sha512: createHash('sha512').update(INSTALLER).digest('hex'),
};
const NAME = 'Corvel-Setup-1.1.0.exe';

let folder: string;
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'corvel-updates-'));
});
afterEach(() => {
  // A test that faked the timers, even one that failed halfway, must not pass them on to the next.
  vi.useRealTimers();
  rmSync(folder, { recursive: true });
});

const offering = (info: unknown) => Response.json({ update: true, info });
const put = (name: string, content = '') => writeFileSync(join(folder, name), content);

/** `answers` are for the next checks; after them the server offers the update. */
function updater(answers: (Response | Promise<Response>)[] = [], more: Partial<UpdateServiceOptions> = {}) {
  const checks: string[] = [];
  const reports: string[] = [];
  const launches: LaunchHooks[] = [];
  // An object, because the download reads it at each call: a test can swap the bytes between two
  // attempts.
  const served = { installer: INSTALLER };
  let heard = (_state: UpdateState) => {};
  const service = new UpdateService({
    currentVersion: '1.0.0',
    serverUrl: 'https://corvel.test/',
    clientId: 'client',
    artifactDir: toWindows(folder),
    now: () => 5000,
    onState: (state) => heard(state),
    fetch: async (url, init) => {
      if (init?.method !== 'POST') {
        checks.push(String(url));
        return answers.shift() ?? offering(INFO);
      }
      const { phase, error = '' } = JSON.parse(init.body as string);
      reports.push(`${phase} ${error}`.trim());
      // Thrown after the report is noted, so the tests that reach `ready` also show that an update
      // goes on when its reports don't arrive.
      throw new Error('reports get lost');
    },
    download: (request) =>
      downloadResumable({ ...request, fetch: async () => new Response(served.installer) }),
    // `push` returns the new length, so this is true each time; the kept hooks let a test decide
    // later how the launch went.
    launch: (_installer, hooks) => launches.push(hooks) > 0,
    ...more,
  });
  // Hears only states published after the call, and a second call replaces the listener of the
  // first. Call it before the phase can be entered, or the promise stays pending.
  const until = (phase: UpdateState['phase']) =>
    new Promise<UpdateState>((done) => {
      heard = (state) => state.phase === phase && done(state);
    });
  return { service, checks, reports, launches, served, until };
}

async function ready(more: Partial<UpdateServiceOptions> = {}) {
  // The file has the offered size and digest, so the check goes straight to `ready` without a
  // download.
  put(NAME, INSTALLER);
  const updates = updater([], more);
  expect(await updates.service.check()).toMatchObject({ phase: 'ready', downloadedBytes: INFO.size });
  return updates;
}

it('is up to date, and asks nobody, without a server', async () => {
  const { service, checks } = updater([], { serverUrl: '' });
  await service.start();
  expect([service.getState().phase, (await service.check()).phase, checks]).toEqual([
    'up-to-date',
    'up-to-date',
    [],
  ]);
});

it('at its start clears away what is not newer, remembers the last check, and checks daily', async () => {
  // Only the intervals are faked: the daily check can be set off by hand while `expect.poll` keeps
  // real time.
  vi.useFakeTimers({ toFake: ['setInterval', 'clearInterval'] });
  // The running version is 1.0.0. So 1.2.0 stays, even as a partial, while 1.0.0 itself, 0.9.0 and
  // the unparsable x go. The log and `last-check` don't match the artifact pattern at all.
  const kept = ['Corvel-Setup-1.2.0.exe.part', 'installer-launch.log', 'last-check'];
  const old = ['Corvel-Setup-1.0.0.exe', 'Corvel-Setup-0.9.0.exe.part.sha512', 'Corvel-Setup-x.exe.part'];
  for (const name of [...kept, ...old]) put(name, '1234');
  const { service, checks, until } = updater([new Response('', { status: 500 })]);
  await service.start();
  // All the files hold "1234", `last-check` too, and a failed check doesn't touch the time read
  // from it.
  expect(service.getState()).toMatchObject({ phase: 'error', lastCheckedAt: 1234 });
  expect(checks).toEqual([
    'https://corvel.test/v1/app/update/check?version=1.0.0&channel=stable&platform=win&arch=x64&clientId=client',
  ]);
  // `start` doesn't wait for the clean-up, hence the poll.
  await expect.poll(() => readdirSync(folder).sort()).toEqual(kept);

  const offered = until('available');
  vi.advanceTimersByTime(DAY_MS);
  // Strict, so the error fields of the failed first check must be absent, not merely undefined.
  expect(await offered).toStrictEqual({
    phase: 'available',
    currentVersion: '1.0.0',
    latestVersion: '1.1.0',
    mandatory: true,
    downloadedBytes: 0,
    totalBytes: INFO.size,
    releaseNotes: '更快',
    lastCheckedAt: 5000,
  });
  service.stop();
  expect(vi.getTimerCount()).toBe(0);
});

it.each([
  ['a refusal', new Response('', { status: 503 }), 'UPDATE_CHECK_HTTP_503'],
  ['a portal’s page', new Response('<html>'), 'UPDATE_CHECK_NETWORK_ERROR'],
  [
    'a version that leads out of the folder',
    offering({ ...INFO, version: '..\\..\\x' }),
    'UPDATE_CHECK_NETWORK_ERROR',
  ],
  ['an offer without address', offering({ ...INFO, downloadUrl: '' }), 'UPDATE_CHECK_NETWORK_ERROR'],
  ['an offer without digest', offering({ ...INFO, sha512: 5 }), 'UPDATE_CHECK_NETWORK_ERROR'],
])('takes %s for a failed check, which offers no download', async (_case, answer, errorCode) => {
  // The good offer of the first check is still held when the second fails. `download` must refuse
  // it all the same, because `failedDuring` is `check`.
  const { service } = updater([offering(INFO), answer]);
  await service.check();
  await service.check();
  expect(service.download()).toMatchObject({ phase: 'error', errorCode, failedDuring: 'check' });
});

it('lets no redirect lead a check or a report elsewhere', async () => {
  const asked: string[] = [];
  // A 307 keeps the method, so a report that followed it would show up as `POST /elsewhere`.
  const server = createServer(({ method, url }, response) => {
    asked.push(`${method} ${url?.split('?')[0]}`);
    response.writeHead(307, { location: '/elsewhere' }).end();
  });
  await new Promise<void>((done) => server.listen(0, '127.0.0.1', done));
  const serverUrl = `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
  const client = new UpdateClient({ currentVersion: '1.0.0', serverUrl, clientId: 'client' });
  client.report('1.1.0', 'started');
  // `report` gives nothing to wait for. Once its request has arrived, the check can't overtake it
  // in `asked`.
  await expect.poll(() => asked.length).toBeGreaterThan(0);
  expect(await client.check()).toEqual({ ok: false, code: 'UPDATE_CHECK_HTTP_307' });
  server.close();
  expect(asked).toEqual(['POST /v1/app/update/report', 'GET /v1/app/update/check']);
});

it('forgets an offer that was taken back, and doesn’t trust a file by its name', async () => {
  // Right name and right size, wrong bytes: the size test passes and the digest turns the file
  // away.
  put(NAME, INSTALLER.toUpperCase());
  const { service } = updater([offering(INFO), Response.json({ update: false })]);
  expect((await service.check()).phase).toBe('available');
  await service.check();
  const { phase, latestVersion } = service.download();
  expect([phase, latestVersion]).toEqual(['up-to-date', undefined]);
});

it('downloads again after a failure, reports each step, and keeps the one installer', async () => {
  // An older installer and a newer partial, both of which have to go once 1.1.0 is complete.
  put('Corvel-Setup-1.0.5.exe');
  put('Corvel-Setup-1.2.0.exe.part');
  const { service, served, reports, until } = updater();
  await service.check();
  served.installer = INSTALLER.toUpperCase();
  expect(service.download().phase).toBe('downloading');
  expect(await until('error')).toMatchObject({
    errorCode: 'UPDATE_CHECKSUM_MISMATCH',
    failedDuring: 'download',
  });
  served.installer = INSTALLER;
  service.download();
  // Finds the phase `downloading` and starts nothing; otherwise `reports` would hold a third
  // `started`.
  service.download();
  expect(await until('ready')).not.toHaveProperty('errorCode');
  expect(readdirSync(folder).sort()).toEqual([NAME, 'last-check']);
  expect(reports).toEqual([
    'started',
    expect.stringMatching(/^failed UPDATE_CHECKSUM_MISMATCH size=12 /),
    'started',
    'completed',
  ]);
});

it('counts a disk that refuses the download as its failure', async () => {
  vi.spyOn(console, 'warn').mockImplementation(() => undefined);
  // A folder stands where the downloader wants a file, so writing there fails. The service has to
  // turn that into a state.
  mkdirSync(join(folder, `${NAME}.part.sha512`));
  const { service, until } = updater();
  await service.check();
  service.download();
  expect((await until('error')).errorCode).toBe('UPDATE_DOWNLOAD_FAILED');
});

it('drops the answers of overtaken checks once the download has begun', async () => {
  // Resolvers of the two held answers, in the order of the checks. The third check finds the queue
  // empty and gets the offer at once.
  const give: ((answer: Response) => void)[] = [];
  const late = () => new Promise<Response>((resolve) => give.push(resolve));
  const { service, checks, until } = updater([late(), late()]);
  const [first, second] = [service.check(), service.check()];
  await service.check();
  service.download();
  const finished = until('ready');
  give[0]!(new Response('', { status: 500 }));
  expect((await first).phase).toBe('downloading');
  await finished;
  // A newer offer that comes this late must not replace the version whose installer was just
  // stored.
  give[1]!(offering({ ...INFO, version: '1.2.0' }));
  expect(await second).toMatchObject({ phase: 'ready', latestVersion: '1.1.0' });
  // In `ready` no request is made, so the count stays at 3.
  await service.check();
  expect(checks).toHaveLength(3);
});

it('is ready again after a launch that failed, and after one that left the client running', async () => {
  const { service, launches, reports } = await ready();
  // Faked before the launch, since the watchdog takes its `setTimeout` when `launched` is called.
  vi.useFakeTimers();
  service.install();
  expect([service.install().phase, launches.length]).toEqual(['installing', 1]);
  launches[0]!.failed(null);
  expect(service.getState()).toMatchObject({ phase: 'ready', errorCode: 'UPDATE_INSTALL_NOT_LAUNCHED' });
  // The error code of the failed launch doesn't block another try: `install` goes by the phase
  // alone, which is `ready`.
  service.install();
  launches[1]!.launched();
  vi.advanceTimersByTime(29_999);
  expect(service.getState().phase).toBe('installing');
  vi.advanceTimersByTime(1);
  expect(service.getState()).toMatchObject({ phase: 'ready', errorCode: 'UPDATE_INSTALL_LAUNCH_TIMEOUT' });
  expect(reports).toEqual([
    'failed install-not-launched code=error',
    'installed',
    'failed install-launch-timeout',
  ]);
});

it('deletes an installer that was altered since its download, and offers the download again', async () => {
  const { service, launches, until } = await ready();
  service.install();
  // 2 is `INSTALLER_CHANGED`. The deletion is awaited before the state changes, so `until` on the
  // next line is still in time.
  launches[0]!.failed(2);
  expect(await until('error')).toMatchObject({ errorCode: 'UPDATE_CHECKSUM_MISMATCH', downloadedBytes: 0 });
  expect(readdirSync(folder)).toEqual(['last-check']);
  service.download();
  await until('ready');
});

it('launches only after the user’s yes, and says so when the script host can’t be asked', async () => {
  const { service } = await ready({ launch: () => false });
  const allowsQuit = vi.fn().mockResolvedValueOnce(false).mockResolvedValueOnce(true);
  const handlers = updateHandlers({ updates: () => service, quitGuard: { allowsQuit } });
  const install = () => handlers['update.install'](undefined, {} as never);
  expect((await install()).phase).toBe('ready');
  expect(await install()).toMatchObject({
    errorCode: 'UPDATE_INSTALLER_SPAWN_FAILED',
    failedDuring: 'install',
  });
  // The phase is now `error`, so there is nothing to install and the user isn't asked a third
  // time.
  await install();
  expect(allowsQuit).toHaveBeenCalledTimes(2);
});

it('keeps its client id, and replaces a damaged one', () => {
  const id = getOrCreateClientId(toWindows(folder));
  expect(getOrCreateClientId(toWindows(folder))).toBe(id);
  // Works only after the calls above, which create the `update` folder; `writeFileSync` makes
  // none.
  put('update/client-id', 'damaged');
  const next = getOrCreateClientId(toWindows(folder));
  expect([next === id, next.length, getOrCreateClientId(toWindows(folder))]).toEqual([false, 36, next]);
});

/*
 * Works the client's window by mouse and keyboard, sends commands to the main process through
 * `client.invoke`, and checks what the page shows after either. The tests of the group share one
 * client and one page and run in order, so they close the drawers, overlays and blocks that they
 * open. The two tests at the end each start a client with an environment of its own and stop it in
 * `finally`, so that a failed expectation leaves no client running.
 */
import { readFileSync } from 'node:fs';
import { createRequire } from 'node:module';
import type { Page } from 'playwright-core';
import { preview } from 'vite';
import { afterAll, beforeAll, describe, expect, it } from 'vitest';
import type { NavRequestResult, VerdictProjection } from '#shared/navigation';
import { type Client, startClient } from './start-client';

/** Over the development source, which shows and does what it is told. */
describe('the frame of the window', () => {
  let client: Client;
  let page: Page;

  beforeAll(async () => {
    client = await startClient({ env: { CVL_NATIVE_HOST: '0' } });
    page = client.page;
    await page.getByTestId('nav-rail').waitFor();
  });
  afterAll(() => client.stop());

  // Unwraps an answer. A failed one becomes `undefined` despite the cast, so the expectation or
  // destructuring that follows fails on it.
  const resultOf = async <Result>(method: string, params?: unknown) => {
    const response = await client.invoke(method, params);
    return (response.ok ? response.result : undefined) as Result;
  };
  const module = () => page.getByTestId('module-content').getAttribute('data-module');
  const focused = () => page.evaluate(() => (document.activeElement as HTMLElement).dataset.testid);

  it('lets in by the verdicts that the page holds', async () => {
    const { snapshotRevision, verdicts } = await resultOf<VerdictProjection>('reachability.snapshot');
    // Holds only while nothing has asked for navigation yet, since each of the two admitted
    // requests below raises the revision by one. This test therefore has to come before those that
    // navigate.
    expect(snapshotRevision).toBe(1);
    // Rows without a `policyVersion` give `false` here, which sets the ungoverned modules apart
    // from the governed ones. The order of the rows counts as well.
    expect(
      verdicts.map((row) => [row.moduleId, row.kind, 'policyVersion' in row && row.policyVersion]),
    ).toEqual([
      ['workspace', 'reachable', 'hbfc57913'],
      ['vault', 'reachable', 'hb4d44fc5'],
      ['settings', 'reachable', 'h45f48e37'],
      ['overview', 'ungoverned', false],
      ['messaging', 'ungoverned', false],
      ['cloud', 'ungoverned', false],
      ['tasks', 'ungoverned', false],
    ]);
    // The expected revision stays 1 in every call. The second request for the vault is sent when
    // the revision is already 2, and is still let in and moves it to 3.
    const ask = (moduleId: string) =>
      resultOf<NavRequestResult>('nav.request', { moduleId, expectedSnapshotRevision: 1 });
    expect(await ask('vault')).toMatchObject({ ok: true, snapshotRevision: 2 });
    expect(await ask('vault')).toMatchObject({ ok: true, snapshotRevision: 3 });
    // Every plain object inherits `toString`, so a bare property lookup would find something under
    // this name; the answer has to be `unmapped` all the same.
    expect(await ask('toString')).toMatchObject({ ok: false, kind: 'unmapped' });
    expect((await client.invoke('nav.request')).ok).toBe(false);
  });

  it('goes from module to module, by mouse and by keyboard', async () => {
    await page.getByTestId('nav-cloud').click();
    await expect.poll(module).toBe('cloud');
    // `press` focuses the element before it sends the key, so Tab starts from the cloud entry and
    // lands on the next one.
    await page.getByTestId('nav-cloud').press('Tab');
    expect(await focused()).toBe('nav-tasks');
    await page.keyboard.press('Enter');
    await expect.poll(module).toBe('tasks');
    expect(await page.getByTestId('nav-tasks').getAttribute('aria-current')).toBe('page');
  });

  it('opens its drawers by keyboard, one at a time, and gives the focus back', async () => {
    const card = page.getByTestId('card-status-drawer');
    await page.getByTestId('status-device').press('Enter');
    await expect.poll(() => card.getAttribute('data-open')).toBe('true');
    expect(await card.evaluate((drawer) => drawer.contains(document.activeElement))).toBe(true);
    await page.keyboard.press('Escape');
    await expect.poll(focused).toBe('status-device');

    // Opens the card drawer again, this time to see that opening the other one closes it. The
    // second click on `status-unread` then closes that one too, so the next test starts with both
    // shut.
    await page.getByTestId('status-device').click();
    await page.getByTestId('status-unread').click();
    await expect.poll(() => card.getAttribute('data-open')).toBe('false');
    expect(await page.getByTestId('notification-drawer').getAttribute('data-open')).toBe('true');
    await page.getByTestId('status-unread').click();
    await expect.poll(() => page.getByTestId('status-unread').getAttribute('aria-expanded')).toBe('false');
  });

  it('has a name for everything, and contrast enough', async () => {
    // The check covers only what is on the page when it runs, so a dialog and the notification
    // drawer are opened first.
    const overlay = { kind: 'overlay', source: 'risk-confirmation' };
    await client.invoke('dev.inject', { ...overlay, present: true });
    await page.getByRole('dialog').waitFor();
    await page.getByTestId('status-unread').click();
    // Runs the library's text inside the page, where it leaves a global `axe` for the next call to
    // pick up. An import of this file would not exist there.
    await page.evaluate(readFileSync(createRequire(import.meta.url).resolve('axe-core/axe.min.js'), 'utf8'));
    const violations = await page.evaluate(async () => {
      const { axe } = globalThis as unknown as { axe: typeof import('axe-core') };
      const results = await axe.run();
      // One text for each element at fault: a rule broken by two elements gives two entries, and a
      // failing comparison prints where they are.
      return results.violations.flatMap(({ id, nodes }) => nodes.map(({ target }) => `${id}: ${target}`));
    });
    expect(violations).toEqual([]);
    await client.invoke('dev.inject', { ...overlay, present: false });
    await page.getByTestId('status-unread').click();
  });

  it('works the window', async () => {
    const maximized = () => page.getByTestId('win-maximize').getAttribute('data-maximized');
    // The starting state is read instead of assumed. The click has to reverse it, and the space
    // key has to bring it back.
    const before = await maximized();
    await page.getByTestId('win-maximize').click();
    await expect.poll(maximized).toBe(before === 'true' ? 'false' : 'true');
    await page.getByTestId('win-maximize').press(' ');
    await expect.poll(maximized).toBe(before);
  });

  it('closes what the main process blocks, and shows why in a layer that lets clicks through', async () => {
    await client.invoke('dev.inject', { kind: 'preflight', blocked: true });
    const settings = page.getByTestId('nav-settings');
    await expect.poll(() => settings.isDisabled()).toBe(true);
    expect(await settings.getAttribute('data-reason')).toBe('reachability.block.preflight-blocked');
    const layer = page.getByTestId('overlay-layer-overlay:preflight-blocked');
    expect(await layer.getAttribute('data-blocking')).toBe('visual-only');
    // Playwright clicks only when the element itself would receive the pointer, so a layer that
    // caught clicks would make this time out.
    await page.getByTestId('nav-overview').click();
    await expect.poll(module).toBe('overview');
    await client.invoke('dev.inject', { kind: 'preflight', blocked: false });
    await expect.poll(() => settings.isEnabled()).toBe(true);
    // Needs no polling of its own: the layer has to be gone by the time the button is enabled
    // again.
    expect(await layer.count()).toBe(0);
  });
});

it('shows what the page is made of in development, and lets it be cut off and joined again', async () => {
  const client = await startClient({ env: { CVL_NATIVE_HOST: '0', CVL_DEVPANEL: '1' } });
  const { page } = client;
  try {
    // Finds a row by the start of its accessible name. The blank after the id keeps a longer id
    // with the same beginning from matching.
    const atom = (id: string) => page.getByRole('row', { name: new RegExp(`^${id} `) }).textContent();
    await page.getByTestId('spine-detach').click();
    await expect.poll(() => page.getByTestId('spine-state').textContent()).toBe('spine=suspended');
    await page.getByTestId('inject-card-inserted').click();
    // The event has reached the client's record, so the unchanged row below shows that the page is
    // cut off, not that the event is still on its way.
    await expect.poll(() => client.events('card.presence').length).toBe(1);
    expect(await atom('card.presence')).toContain('disconnected');
    await page.getByTestId('spine-reattach').click();
    // Nothing is injected again: joining alone has to bring the page the state it missed.
    await expect.poll(() => atom('card.presence')).toContain('present-active');
    await expect.poll(() => page.getByTestId('panel-lifecycle').textContent()).toContain('resume → activate');
    await page.getByTestId('inject-card-removed').click();
    await expect.poll(() => atom('card.presence')).toContain('disconnected');
    await page.getByTestId('inject-out-of-order').click();
    await expect.poll(() => page.getByTestId('stat-stale').textContent()).toBe('1');
  } finally {
    await client.stop();
  }
});

it('shows the page of a development server, which does not wait for the client', async () => {
  // Serves the built page from `dist/renderer`, without reading a Vite configuration. Port 0 lets
  // the system choose a free one, so the address is known only from `resolvedUrls` afterwards.
  const server = await preview({
    configFile: false,
    logLevel: 'error',
    build: { outDir: 'dist/renderer' },
    preview: { host: '127.0.0.1', port: 0 },
  });
  const url = server.resolvedUrls?.local[0] ?? '';
  const client = await startClient({ env: { CVL_NATIVE_HOST: '0', CVL_DEV_SERVER_URL: url } });
  try {
    await client.page.getByTestId('nav-vault').click();
    expect(client.page.url().startsWith(url)).toBe(true);
  } finally {
    // The client goes first, so that its page no longer uses the server when that closes.
    await client.stop();
    await server.close();
  }
});

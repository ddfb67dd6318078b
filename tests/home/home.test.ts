/*
 * Takes one client through its home page, the drive's page, the settings and the list of tasks,
 * mostly by keyboard. The tests build on each other and cannot be reordered: the card pulled in
 * the first is inserted in the second, the drive opened there is lost in the third, and the
 * capacity grows from 50 to 60 GiB before the last asks for 70.
 */
import { lookup } from '@corvel/i18n';
import { afterAll, beforeAll, expect, it } from 'vitest';
import { ask, PIN, spaceStatusIs, startInService } from '../client/in-service';
import { keyTo, pressButton, tabTo } from '../client/keyboard';
import type { Client } from '../client/start-client';
import { importBytes, vaultIsReady } from '../vault/client-vault';
import { saysOf } from './says';

const WAIT = { timeout: 30_000, interval: 25 };

let client: Client;
beforeAll(async () => {
  client = await startInService();
  await vaultIsReady(client);
});
afterAll(() => client.kill());

const part = (testId: string) => client.page.getByTestId(testId);
/**
 * `saysOf` is called on each use, because `client` has no value until `beforeAll` has run.
 */
const says = (testId: string, text: string) => saysOf(client)(testId, text);

/** By keyboard, as everything here. */
async function press(name: string): Promise<void> {
  // Limited to the module's content and to the exact name, so that a similar button elsewhere is
  // not pressed.
  const button = part('module-content').getByRole('button', { name, exact: true });
  await keyTo(button, 'Tab');
  await client.page.keyboard.press('Enter');
}

async function enterPin(): Promise<void> {
  await client.page.getByRole('dialog').waitFor();
  await client.page.keyboard.type(PIN);
  await client.page.keyboard.press('Enter');
  // Waits until the dialog is gone, so that the next key does not land in it.
  await client.page.getByRole('dialog').waitFor({ state: 'detached' });
}

it('shows what drive, vault and cloud space hold, and nothing of it once the card is out', async () => {
  await says('ov-summary-assets', `0 ${lookup('overview.summary.asset-count')}`);
  await importBytes(client, 'a.txt', 'kept');
  await says('ov-summary-assets', `1 ${lookup('overview.summary.asset-count')}`);
  // The one file holds four bytes: too little for two decimals, yet not shown as nothing.
  await says('ov-summary-storage', '<0.01 GiB');
  await says('ov-summary-space', '已用 0 GB / 共 50 GB');
  await says('ov-summary-cloud', '已用 0 B / 共 ');

  client.card.pull();
  await says('ov-status', lookup('settings.hw.no-card'));
  await part('ov-summary').waitFor({ state: 'detached' });
  await part('ov-quick').waitFor({ state: 'detached' });
  for (const id of ['messaging', 'workspace', 'vault', 'cloud'])
    await says(`ov-module-${id}`, lookup('overview.module.hidden'));
});

it('takes the PIN and opens the drive from the home page', async () => {
  client.card.insert();
  await press(lookup('drawer.card-status.action.verify-pin'));
  await enterPin();
  await says('ov-status', lookup('space.state.not-open.title'));
  await press(lookup('space.action.open'));
  await says('ov-module-workspace', lookup('overview.module.open'));
  await expect.poll(() => client.opened, WAIT).toEqual([client.drives.folder('M')]);
});

it('tells on its own page that the drive went with the card, and opens it straight after the PIN', async () => {
  await pressButton(client.page, 'ov-module-workspace');
  await says('space-drive', 'M:');
  client.card.pull();
  await says('space-notice', lookup('space.notice.removed-closed'));
  // This and the count below look once without waiting, so they must follow the notice, which
  // shows that the page has caught up.
  expect(await part('space-page').textContent()).not.toContain(lookup('space.engine.confirmed'));
  expect(await part('space-drive').count()).toBe(0);

  client.card.insert();
  // Here the opening is asked for first and the PIN second. No further press follows, so the drive
  // has to open by itself.
  await press(lookup('space.action.open'));
  await enterPin();
  await part('space-state-check').waitFor();
  // The list keeps the opening from the test before, so this one makes two.
  await expect.poll(() => client.opened, WAIT).toHaveLength(2);
});

it('makes the drive larger from the settings', async () => {
  await vaultIsReady(client);
  await part('nav-settings').click();
  await part('settings-nav-space-capacity').click();
  await says('cap-current', '50.00 GiB');
  await press(lookup('settings.cap.grow'));
  await part('cap-dialog').waitFor();
  await pressButton(client.page, 'cap-confirm');
  await says('cap-task', lookup('settings.cap.task.done-desc', { actual: '60.00 GiB' }));
  await says('cap-current', '60.00 GiB');
});

it('offers no opening while the drive grows, and shows the job until the card goes', async () => {
  // Has to be set before the job starts, as it applies to the first call of that function. The
  // pages below then still find the drive growing.
  client.card.fault({ fn: 'QCRDExpandVolumeFile', call: 1, how: 'silent-before' });
  await ask(client, 'space.growCapacity', { targetGiB: 70 });
  await spaceStatusIs(client, { kind: 'not-open' });
  for (const [page, testId] of [
    ['workspace', 'space-page'],
    ['overview', 'overview-page'],
  ] as const) {
    await part(`nav-${page}`).click();
    await says(testId, lookup('settings.cap.task.growing-desc'));
    // Meaningful only after the wait above, since `count` does not wait and would also be 0 on a
    // page not yet drawn.
    expect(
      await part(testId)
        .getByRole('button', { name: lookup('space.action.open') })
        .count(),
    ).toBe(0);
  }
  await press(lookup('settings.cap.view-task'));
  await says('tasks-row', lookup('tasks.kind.space-grow'));
  await tabTo(client.page, 'tasks-row');
  await client.page.keyboard.press('Enter');
  await says('tasks-detail', lookup('tasks.stage.space-growing'));

  client.card.pull();
  await says('tasks-page', lookup('tasks.restricted'));
});

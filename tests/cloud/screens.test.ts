/** The cloud space in the real window, by keyboard alone. */
import { randomBytes } from 'node:crypto';
import { readdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { lookup, type TextKey } from '@corvel/i18n';
import type { Locator } from 'playwright-core';
import { afterAll, beforeAll, expect, it } from 'vitest';
import { MIB } from '#shared/storage-sizes';
import { ask, startInService, verifyPin } from '../client/in-service';
import { hasFocus, keyTo } from '../client/keyboard';
import type { Client } from '../client/start-client';
import { exportedBytes, importBytes, userFolder, vaultIsReady } from '../vault/client-vault';
import { WAIT } from './cloud-user';

/** One red pixel. */
const PICTURE = Buffer.from(
  'iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAIAAACQd1PeAAAADElEQVR4nGP4z8AAAAMBAQDJ/pLvAAAAAElFTkSuQmCC',
  'base64',
);
/**
 * Random bytes of an uneven size, so that only the true content, whole and in order, can equal
 * them when it comes back.
 */
const REPORT = randomBytes(2 * MIB + 7);
const NOTES = randomBytes(5000);

/**
 * One window serves all tests, and each goes on from where the one before left it: the first fills
 * the space, the second takes files back out of the folder 合同, and the third begins by leaving
 * that folder.
 */
let client: Client;
beforeAll(async () => {
  client = await startInService();
  await vaultIsReady(client);
});
afterAll(() => client.kill());

const drive = () => client.drives.folder('M')!;
/**
 * The label must match exactly, but may occur more than once on the page; the first such button is
 * taken.
 */
const button = (key: TextKey) => client.page.getByRole('button', { name: lookup(key), exact: true }).first();
/**
 * Matches any row whose text contains the name, so the names used here must not be part of one
 * another.
 */
const row = (name: string) => client.page.getByTestId('asset-list-row').filter({ hasText: name });
const rowNames = () =>
  client.page.locator('[data-testid="asset-list-row"] [data-column="name"]').allTextContents();

/**
 * A string is taken as a text key and stands for the button with that label; a locator is used as
 * it is. The target must be reachable with Tab, or this fails.
 */
async function press(target: Locator | TextKey): Promise<void> {
  await keyTo(typeof target === 'string' ? button(target) : target, 'Tab');
  await client.page.keyboard.press('Enter');
}

/** What the page has put the focus on by itself. */
async function enterAt(target: Locator, text?: string): Promise<void> {
  // Waits for the focus without moving it, so a page that fails to set the focus itself fails
  // here. Without `text`, the field keeps the value that the page suggested.
  await expect.poll(() => hasFocus(target), WAIT).toBe(true);
  if (text) await client.page.keyboard.insertText(text);
  await client.page.keyboard.press('Enter');
}

async function chooseInMenu(name: string, entry: TextKey): Promise<void> {
  await keyTo(client.page.locator('[data-testid="asset-list-row"][data-current="true"]'), 'Tab');
  // The arrow search below only goes down, so it must begin at the first row; otherwise a row
  // above the current one might not be found.
  await client.page.keyboard.press('Home');
  await keyTo(row(name), 'ArrowDown');
  await press(row(name).getByTestId('asset-row-more'));
  await keyTo(client.page.getByRole('menuitem', { name: lookup(entry) }), 'ArrowDown');
  await client.page.keyboard.press('Enter');
}

/**
 * `choose` runs after the source is pressed and picks the file, in the system's dialog or on the
 * page. The suggested name is then accepted as it is, and the button back must have the focus once
 * the upload is done.
 */
async function upload(source: string, choose: () => unknown = () => undefined): Promise<void> {
  await press('cloud.action.import');
  await press(client.page.getByTestId(`cloud-source-${source}`));
  await choose();
  await enterAt(client.page.getByLabel(lookup('cloud.upload.name')));
  await client.page.locator('[data-state="result-done"]').waitFor();
  await enterAt(button('cloud.back'));
}

it('takes files from this computer, the drive and the vault, into folders', async () => {
  const { page, dialogs } = client;
  const local = join(userFolder(client), '照片.PNG');
  writeFileSync(local, PICTURE);
  await press(page.getByTestId('nav-cloud'));
  await upload('local', () => dialogs.answer({ path: local }));

  await press('cloud.action.new-folder');
  await enterAt(page.getByLabel(lookup('cloud.folder.name')), '合同');
  await chooseInMenu('合同', 'cloud.menu.open');
  await page.getByText(lookup('cloud.state.folder-empty')).waitFor();
  writeFileSync(join(drive(), '报告.docx'), REPORT);
  await upload('space', () => dialogs.answer({ path: join(drive(), '报告.docx') }));
  // The vault must hold the note before the upload from there, which picks an asset on the page
  // and needs no dialog answer.
  await importBytes(client, '笔记.txt', NOTES);
  await upload('assets', () => press(page.getByTestId('add-file-asset')));
  // The name column leaves out the extension, so 报告.docx appears as 报告.
  await expect.poll(rowNames, WAIT).toEqual(['报告', '笔记']);
});

it('gives them back, to the drive and to the vault', async () => {
  const { page, dialogs } = client;
  await chooseInMenu('笔记', 'cloud.detail.retrieve');
  // The answer is laid ready before the button that opens the dialog is pressed.
  dialogs.answer({ path: join(drive(), '取回.txt') });
  await press('cloud.retrieve.confirm');
  await page.getByText(lookup('cloud.retrieve.done')).waitFor();
  await page.keyboard.press('Enter');
  expect(readFileSync(join(drive(), '取回.txt')).equals(NOTES)).toBe(true);
  // The finished file must not have left its partial file beside it on the drive.
  expect(readdirSync(drive()).filter((name) => name.endsWith('.cvl-part'))).toEqual([]);
  // Closing the dialog must give the focus back to the row it was opened from, or someone using
  // only the keyboard would lose their place.
  await expect.poll(() => hasFocus(row('笔记')), WAIT).toBe(true);

  await chooseInMenu('报告', 'cloud.menu.save-assets');
  // Enter is sent only once, so it has to wait until the save can be confirmed.
  await expect.poll(() => button('cloud.save.confirm').isEnabled(), WAIT).toBe(true);
  await enterAt(page.getByLabel(lookup('cloud.save.name')));
  await page.getByText(lookup('cloud.save.done')).waitFor();
  await page.keyboard.press('Enter');
  // The vault is asked directly, since the page still shows the cloud space. A failed listing
  // leaves `saved` undefined, which the next check refuses.
  const top = await ask(client, 'vault.list', { folderId: null });
  const saved = top.ok ? top.listing.assets.find(({ name }) => name === '报告') : undefined;
  expect(saved).toMatchObject({ extension: 'docx', source: 'cloud' });
  expect((await exportedBytes(client, saved!.id)).equals(REPORT)).toBe(true);
});

it('shows a picture, renames it twice and deletes it', async () => {
  const { page } = client;
  // The earlier tests left the page inside 合同, while the picture lies at the top.
  await press('cloud.folder.root');
  await chooseInMenu('照片', 'cloud.menu.detail');
  const picture = page.getByTestId('asset-detail-page').locator('canvas');
  // An HTML canvas is 300 pixels wide until told otherwise, so a width of 1 shows that the
  // one-pixel picture has set it.
  await expect.poll(() => picture.evaluate((canvas: HTMLCanvasElement) => canvas.width), WAIT).toBe(1);
  // The second rename succeeds only if the page has taken over the revision that the first one
  // made.
  for (const name of ['全家福', '合影']) {
    await press('assets.rename.title');
    await enterAt(page.getByLabel(lookup('cloud.rename.file-name')), name);
    await page.getByRole('heading', { name }).waitFor();
  }
  await press('cloud.menu.delete');
  await press('cloud.delete.file-confirm');
  await expect.poll(rowNames, WAIT).toEqual(['合同']);
});

it('shuts when the card is pulled, opens with its PIN, and has told the log no name', async () => {
  const { page, card } = client;
  card.pull();
  // Awaited first, because the count below doesn't wait and could still see the old page.
  await page.getByText(lookup('cloud.state.no-card.desc')).waitFor();
  expect(await page.getByText('合同').count()).toBe(0);
  card.insert();
  await verifyPin(client);
  await page.getByTestId('asset-home-folder').filter({ hasText: '合同' }).waitFor();
  // Filters out the offending lines, so that a failure prints them.
  expect(client.log.filter((line) => /合同|照片|报告|笔记/.test(line))).toEqual([]);
});

/*
 * Drives the client's vault pages in one running client, mostly by keyboard, from an empty vault
 * to an import that is cut off and resumed. The cases share the page, the vault's contents, the
 * open page and even the focus, so they must run in this order and none can run alone. Small
 * helpers press keys and wait for a test id, a state or a focused text, and the cases are written
 * in terms of them. Results are checked in the page and, for exports and copies, in the files on
 * disk. Page errors gather from the start and are judged once, at the very end.
 */
import { mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import { basename, join } from 'node:path';
import { lookup } from '@corvel/i18n';
import type { Page } from 'playwright-core';
import { afterAll, beforeAll, expect, it, onTestFinished } from 'vitest';
import { samplePdf } from '../../src/page/gallery/sample-pdf';
import { openDrive, PIN, startInService } from '../client/in-service';
import { pressButton, tabTo } from '../client/keyboard';
import type { Client } from '../client/start-client';
import { importBytes, userFolder, vaultIsReady } from './client-vault';
import { gifOf, jpegOf, scannedJpegOf, webpOf } from './large-pictures';

// One client, and one story: each case goes on where the one before has ended.
let client: Client;
let page: Page;
let folder: string;
/**
 * Filled by the listeners below and read only by the last case, so an error in any earlier case
 * makes that one fail.
 */
const errors: string[] = [];

const PNG = Buffer.from(
  'iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR42mNk+M9QDwADhgGAWjR9awAAAABJRU5ErkJggg==',
  'base64',
);

beforeAll(async () => {
  // Nothing but the client's own font has the signs that documents only name a font for.
  const FONTCONFIG_FILE = join(import.meta.dirname, 'no-chinese-fonts.conf');
  client = await startInService({ env: { FONTCONFIG_FILE } });
  await vaultIsReady(client);
  page = client.page;
  folder = userFolder(client);
  page.on('pageerror', ({ message }) => errors.push(message));
  // A blocked resource throws nothing in the page and shows only as a console line. Other console
  // lines are let through.
  page.on('console', (line) => /Content Security Policy/.test(line.text()) && errors.push(line.text()));
});
// The client is undefined if its start has failed, and that failure should be the one reported.
afterAll(() => client?.kill());

const shows = (testId: string, state: string) =>
  page.locator(`[data-testid="${testId}"][data-state="${state}"]`).waitFor();
/**
 * Matches part of the text, so a file's name is enough to find its card. An element marked as an
 * arrival does not count, even while it has the focus.
 */
const focusIsOn = (text: string) => page.locator(':focus:not([data-arrival])', { hasText: text }).waitFor();
const keys = async (...names: string[]) => {
  for (const name of names) await page.keyboard.press(name);
};

/** Goes back with the Tab key. */
async function tabBackTo(selector: string) {
  // Looks before it presses, so it does nothing where the focus is already right. After 40 presses
  // without success the expectation fails, which keeps a missing element from looping without end.
  for (let tabs = 0; (await page.locator(`${selector}:focus`).count()) === 0; tabs++) {
    expect(tabs).toBeLessThan(40);
    await keys('Shift+Tab');
  }
}

async function press(testId: string) {
  await page.getByTestId(testId).waitFor();
  await pressButton(page, testId);
}

/** In a folder: finds the file by its name, and opens it. */
async function openFile(name: string) {
  await page.getByTestId('asset-grid-cards').waitFor();
  await tabBackTo('[type="search"]');
  // Enters the text without key presses, which suits signs that no key has.
  await page.keyboard.insertText(name);
  // The search has to leave exactly one card. A name that finds two files, or none, fails here and
  // does not open the wrong one.
  await expect.poll(() => page.getByTestId('asset-grid-card').count()).toBe(1);
  await pressButton(page, 'asset-grid-card');
  await page.getByTestId('vault-detail-delete').waitFor();
}

/**
 * Does not wait for the page it leads to; openFile does that by waiting for the grid.
 */
async function goBack() {
  await tabBackTo('.cvl-page__back');
  await keys('Enter');
}

const inked = () =>
  page.getByTestId('asset-preview-pdf').evaluate((canvas: HTMLCanvasElement) => {
    // Reads no more than the top 1000 rows, which bounds the copy for very tall pages. Ink further
    // down goes unseen.
    const { data } = canvas.getContext('2d')!.getImageData(0, 0, canvas.width, Math.min(canvas.height, 1000));
    // Looks at the red byte of each pixel and at its alpha. An untouched pixel is 0, 0, 0, 0 and
    // would pass for black without the alpha test; white fails at 255, and 20, 20, 20, 255 counts
    // as ink.
    return data.some((byte, at) => at % 4 === 0 && byte < 100 && data[at + 3] === 255);
  });

const drawn = () =>
  page.getByTestId('asset-preview-pdf').evaluate((canvas: HTMLCanvasElement) => canvas.toDataURL());

const onDrive = (...names: string[]) => join(client.drives.folder('M')!, ...names);

function fileOf(name: string, content: Uint8Array | string): string {
  writeFileSync(join(folder, name), content);
  return join(folder, name);
}

it('imports from the computer and from the drive by keyboard, and ends at the new file', async () => {
  await press('nav-vault');
  await shows('vault-home-page', 'empty');
  // The answer is laid ready before the step that opens the dialog. The three texts become the
  // pages that the PDF case turns through.
  client.dialogs.answer({ path: fileOf('发票.pdf', samplePdf(['饕', '龘', ''])) });
  await press('asset-home-import');
  await focusIsOn(lookup('assets.import.source.local'));
  await keys('Enter');
  await shows('vault-import-page', 'confirm');
  await keys('Enter');
  await focusIsOn(lookup('assets.import.back'));
  await keys('Enter');
  await focusIsOn('发票');

  writeFileSync(onDrive('photo.png'), PNG);
  client.dialogs.answer({ path: onDrive('photo.png') });
  await tabBackTo('[data-testid="vault-import-open"]');
  await keys('Enter');
  await press('import-source-space');
  await shows('vault-import-page', 'confirm');
  await page.getByText(lookup('assets.import.source.space')).waitFor();
  // Selects the suggested name first, so that the new one replaces it.
  await keys('Control+a');
  await page.keyboard.insertText('照片');
  await keys('Enter');
  await focusIsOn(lookup('assets.import.back'));
  await keys('Enter');
  await focusIsOn('照片');
});

it('shows a picture in the quick view and on its page', async () => {
  // Gives back a function, so that the poll can measure again until the picture is drawn.
  const widthIn = (testId: string) => () =>
    page
      .getByTestId(testId)
      .locator('canvas')
      .evaluate((picture: HTMLCanvasElement) => picture.width);
  // Acts on the card that the import has left focused.
  await keys('Space');
  await expect.poll(widthIn('asset-quick-picture')).toBe(1);
  await keys('Enter');
  await expect.poll(widthIn('asset-preview-area')).toBe(1);
  await goBack();
  await focusIsOn('照片');
});

it('draws a PDF page by page, and loads the renderer for it, not before', async () => {
  const loaded = () =>
    page.evaluate(() =>
      performance
        .getEntriesByType('resource')
        .map(({ name }) => name)
        .join(),
    );
  // Browsers keep 250 entries by default and drop later ones, so a full buffer could hide that the
  // renderer was loaded.
  await page.evaluate(() => performance.setResourceTimingBufferSize(10_000));
  expect(await loaded()).not.toContain('pdf-renderer');
  await openFile('发票');
  await expect.poll(inked).toBe(true);
  expect(await loaded()).toContain('pdf-renderer');
  const turnPage = () => page.getByLabel(lookup('assets.preview.next')).press('Enter');
  // In place of signs that no font has, the same box may stand everywhere.
  const first = await drawn();
  await turnPage();
  // Both conditions are needed: a canvas just cleared for the next page also differs from the
  // first.
  await expect.poll(async () => (await inked()) && (await drawn()) !== first).toBe(true);
  await turnPage();
  await expect.poll(inked).toBe(false);
});

it('draws a page that is longer than a canvas can be', async () => {
  await importBytes(client, '清单.pdf', samplePdf(['清单'], [100, 14_400]));
  await goBack();
  await openFile('清单');
  await expect.poll(inked).toBe(true);
});

it('draws a photo of 200 million pixels, and nothing that would keep the window still', async () => {
  const photo = scannedJpegOf(4000, 2);
  // Each picture goes with the state its preview must reach. The largest to be drawn has 14,142 ×
  // 14,142 = 199,996,164 pixels; the first one, with 16,384 × 16,384 = 268,435,456, must be
  // refused.
  const pictures = {
    'unfolding.webp': [webpOf(16_384, 16_384), 'unsupported'],
    'widened.gif': [gifOf(16_384, 1), 'unsupported'],
    'dense.jpg': [jpegOf(16_384), 'unsupported'],
    'wordy.jpg': [jpegOf(16_384, 5), 'unsupported'],
    'moving.gif': [gifOf(4000, 2), 'unsupported'],
    'scanned.jpg': [scannedJpegOf(5000, 40_000), 'unsupported'],
    'photo.webp': [webpOf(10_000, 8000), 'image'],
    'phone.jpg': [scannedJpegOf(14_142, 2), 'image'],
    'cut.jpg': [scannedJpegOf(5000, 2).subarray(0, -20_000), 'image'],
    // No reader gets past the second beginning.
    'damaged.jpg': [Buffer.concat([photo.subarray(0, -2), photo]), 'image'],
    'small.gif': [gifOf(4, 2), 'image'],
  } as const;
  for (const [name, [bytes]] of Object.entries(pictures)) await importBytes(client, name, bytes);
  // The client gives up a picture that takes too long, and on a busy machine an honest one may.
  const hurried = await page.evaluateHandle(() => {
    // The page's own function is kept here and returned as a handle, because a function cannot be
    // passed out of the page by value.
    const { setTimeout } = window;
    // Only long waits are stretched: 9,999 ms stays as it is, 10,000 ms becomes 100,000 ms.
    const patient = (work: () => void, ms = 0, ...more: []) =>
      setTimeout(work, ms < 10_000 ? ms : 10 * ms, ...more);
    Object.assign(window, { setTimeout: patient });
    return setTimeout;
  });
  // Runs even when the case fails, since the later cases use the same window.
  onTestFinished(() => hurried.evaluate((setTimeout) => void Object.assign(window, { setTimeout })));
  for (const [name, [, state]] of Object.entries(pictures)) {
    await goBack();
    await openFile(name.replace(/\..*/, ''));
    await shows('asset-preview-area', state);
    // The count does not wait, so it is taken only after the preview has reached its state.
    expect(await page.getByText(lookup('assets.detail.too-complex')).count()).toBe(state === 'image' ? 0 : 1);
  }
});

it('reads texts in three encodings', async () => {
  // All three stand for the same text, the one expected below. The last one opened stays open for
  // the next case.
  const texts = { utf8: 'e59088e5908c', utf16: 'fffe08540c54', gb18030: 'bacfcdac' };
  for (const [name, hex] of Object.entries(texts))
    await importBytes(client, `${name}.txt`, Buffer.from(hex, 'hex'));
  for (const name of Object.keys(texts)) {
    await goBack();
    await openFile(name.replace(/\..*/, ''));
    expect(await page.getByLabel(lookup('assets.preview.text')).textContent()).toBe('合同');
  }
});

it('renames an asset, and hands a copy of that name to its application', async () => {
  await page.getByLabel(lookup('assets.rename.title')).press('Enter');
  await page.getByLabel(lookup('assets.import.name')).fill('租约');
  await keys('Enter');
  await page.getByRole('heading', { name: '租约' }).waitFor();
  await press('vault-detail-open');
  await press('vault-open-confirm');
  // The new name was typed without an ending, and the copy still has the ending of the imported
  // file.
  await expect.poll(() => client.opened.map((path) => basename(path))).toEqual(['租约.txt']);
  await focusIsOn(lookup('assets.work.open-action'));
});

it('files, replaces, exports, copies and deletes by keyboard', async () => {
  await tabTo(page, 'asset-detail-category');
  await keys('Enter');
  await focusIsOn(lookup('assets.detail.uncategorized'));
  await keys('Enter');
  await page.locator(`input:focus:enabled[value="${lookup('assets.detail.uncategorized')}"]`).waitFor();

  client.dialogs.answer({ path: fileOf('new.txt', '新的内容') });
  await tabBackTo('[data-testid="vault-detail-replace"]');
  await keys('Enter');
  await press('replace-source-local');
  await press('vault-replace-confirm');
  await shows('vault-replace-page', 'done');
  await keys('Enter');
  await page.getByText('新的内容').waitFor();

  client.dialogs.answer({ path: join(folder, 'out.txt') });
  await press('vault-detail-export');
  await press('vault-export-confirm');
  await shows('vault-export-page', 'done');
  // Reads the file itself, so the page's word that it is done is not enough.
  expect(readFileSync(join(folder, 'out.txt'), 'utf8')).toBe('新的内容');
  await press('vault-export-back');

  mkdirSync(onDrive('work'));
  client.dialogs.answer({ path: onDrive('work', 'copy.txt') });
  await press('vault-detail-work');
  await shows('vault-work-page', 'confirm');
  await keys('Enter');
  await shows('vault-work-page', 'done');
  expect(readFileSync(onDrive('work', 'copy.txt'), 'utf8')).toBe('新的内容');
  await press('vault-work-back');

  await press('vault-detail-delete');
  await press('vault-delete-confirm');
  // Two files from the first case, the long PDF, 11 pictures and 3 texts make 17, less the one
  // deleted here. Replacing, exporting and copying add none.
  await page.getByText(lookup('assets.card.file-count', { count: 16 })).waitFor();
});

it('shows nothing of the vault once the card is pulled, on any page', async () => {
  // Each key is the test id that proves the page is reached, each value the way there from the
  // grid.
  const ways: Record<string, () => Promise<unknown>> = {
    'asset-quick-picture': () => page.getByTitle('照片.png').click(),
    'asset-detail-page': () => page.getByTitle('照片.png').dblclick(),
    'vault-import-submit': async () => {
      // Chosen but never submitted, so its name too must vanish from the page.
      client.dialogs.answer({ path: fileOf('照片2.png', PNG) });
      await page.getByTestId('vault-import-open').click();
      await page.getByTestId('import-source-local').click();
    },
    'vault-replace-page': () => fromDetail('vault-detail-replace'),
    'vault-export-confirm': () => fromDetail('vault-detail-export', join(folder, '照片.png')),
    'vault-work-back': () => fromDetail('vault-detail-work', onDrive('照片.png')),
    'vault-delete-dialog': () => fromDetail('vault-detail-delete'),
  };
  async function fromDetail(button: string, path?: string) {
    if (path) client.dialogs.answer({ path });
    await page.getByTitle('照片.png').dblclick();
    await page.getByTestId(button).click();
  }

  for (const [shown, go] of Object.entries(ways)) {
    await go();
    await page.getByTestId(shown).waitFor();
    client.card.pull();
    await shows('vault-home-page', 'no-card');
    // The test id serves as the message, to tell which page kept the name.
    expect(await page.locator('body').textContent(), shown).not.toContain('照片');
    client.card.insert();
    await openDrive(client);
    // Back to the grid, where the next way looks for its card.
    await page.getByRole('button', { name: lookup('assets.home.view-all') }).click();
  }
});

it('asks for the PIN of a card that has come back', async () => {
  client.card.pull();
  await shows('vault-home-page', 'no-card');
  client.card.insert();
  await focusIsOn(lookup('assets.action.verify-pin'));
  await keys('Enter');
  await page.getByTestId('pin-verify-dialog').waitFor();
  await page.keyboard.type(PIN);
  await keys('Enter');
  await page.getByText(lookup('assets.home.recent')).waitFor();
});

it('tells of an import that the pulled card has cut off, and finishes it from the task center', async () => {
  client.dialogs.answer({ path: fileOf('录音.bin', Buffer.alloc(3 * 2 ** 20, 1)) });
  await page.getByTestId('vault-import-open').click();
  await page.getByTestId('import-source-local').click();
  const calls = () => client.card.log().filter(({ fn }) => fn === 'QCRDGmXtsUnits').length;
  // Earlier imports may have logged such calls too, so only the increase counts: from 40, the poll
  // below waits for 45. The pull then falls within the job.
  const before = calls();
  // Well after the job has been written down, and long before its end.
  client.card.fault({ fn: 'QCRDGmXtsUnits', call: 6, how: 'late' });
  await page.getByTestId('vault-import-submit').click();
  await expect.poll(calls).toBeGreaterThanOrEqual(before + 5);
  client.card.pull();
  await page.getByText(lookup('assets.import.interrupted.title')).waitFor();
  client.card.insert();
  await openDrive(client);
  await vaultIsReady(client);

  await page.getByTestId('nav-tasks').click();
  const row = page.getByTestId('tasks-row').filter({ hasText: '录音.bin' });
  await row.locator('[data-action="check-result"]').click();
  await row.locator('[data-action="resume"]').press('Enter');
  await row.getByText(lookup('tasks.status.completed')).waitFor();
  await page.getByTestId('nav-vault').click();
  await page.getByTitle('录音.bin').waitFor();
  // Covers the whole story, so this has to stay the last check of the last case.
  expect(errors).toEqual([]);
});

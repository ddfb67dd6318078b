/** Two people in two windows. The cases follow one another, as their acquaintance does. */
import { randomBytes } from 'node:crypto';
import { readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { lookup, type TextKey } from '@corvel/i18n';
import type { Page } from 'playwright-core';
import { afterAll, beforeAll, expect, it } from 'vitest';
import { eventually } from '../client/eventually';
import { ask, PIN, verifyPin } from '../client/in-service';
import { pressButton, tabTo } from '../client/keyboard';
import type { Client } from '../client/start-client';
import { conversationsAreReady, startStrangers, WU_PHONE } from '../conversation/contacts';
import { exportedBytes, importBytes, userFolder, vaultIsReady } from '../vault/client-vault';
import { webpOf } from '../vault/large-pictures';

/**
 * Spread into a fault together with its own `how`, so that it strikes the sending of a message and
 * nothing else on the page.
 */
const SEND = { method: 'POST', path: '/conversations/*/messages' };

let li: Client;
let wu: Client;
let stop: () => Promise<void>;

beforeAll(async () => {
  ({ li, wu, stop } = await startStrangers());
  await Promise.all([li, wu].map(vaultIsReady));
});
// If the start fails, `stop` is still undefined; the optional call keeps a second error from
// joining the first.
afterAll(() => stop?.());

const id = ({ page }: Client, testId: string) => page.getByTestId(testId);
const told = ({ page }: Client, text: TextKey) => page.getByText(lookup(text)).first().waitFor();
/**
 * Matches any message that contains the text. Waiting on it is strict, so a text found in two
 * messages makes the wait throw, as 'a2' would in the case about fast typing; counting is not
 * strict.
 */
const row = (client: Client, text: string) => id(client, 'conv-message').filter({ hasText: text });
const rowSays = (client: Client, text: string, status: TextKey) =>
  row(client, text).getByText(lookup(status)).waitFor();
const fieldOf = (client: Client) => id(client, 'conv-compose-field');

async function press(client: Client, testId: string) {
  // A disabled button takes no focus, so the keyboard could not reach it before this wait is over.
  await id(client, testId).and(client.page.locator(':enabled')).first().waitFor();
  await pressButton(client.page, testId);
}

/** As an input method does: letters first, a key that is its own, then the word. */
async function compose(page: Page, word: string, key = 'Enter') {
  const input = await page.context().newCDPSession(page);
  await input.send('Input.imeSetComposition', { text: 'pin', selectionStart: 3, selectionEnd: 3 });
  // In the protocol's bit field 2 stands for Control.
  const modifiers = key === 'Control+Enter' ? 2 : 0;
  // Key code 229 tells the page that the input method has taken the key, though `key` still says
  // Enter. A page that looks at `key` alone would send or save the half-written word here.
  await input.send('Input.dispatchKeyEvent', {
    type: 'rawKeyDown',
    key: 'Enter',
    windowsVirtualKeyCode: 229,
    modifiers,
  });
  // Ends the composition: the word takes the place of the letters 'pin'.
  await input.send('Input.insertText', { text: word });
  await input.detach();
}

async function write(client: Client, text: string) {
  await fieldOf(client).fill(text);
  await id(client, 'conv-compose-send').click();
}

it('asks for a profile at first use, and takes the middle of a picture for it', async () => {
  await id(li, 'nav-messaging').click();
  await id(li, 'profile-field-name').waitFor();
  await tabTo(li.page, 'profile-field-name');
  // Selects what the field may already hold, so that the composed name replaces it.
  await li.page.keyboard.press('Control+A');
  await compose(li.page, '李明');
  await li.page.keyboard.press('Tab');
  await compose(li.page, '远山科技');
  // Three squares of 300 by 300 side by side. A square cut from the middle runs from 300 to 600
  // and is blue throughout; any other cut brings in red.
  const photo = await li.page.evaluate(() => {
    const canvas = Object.assign(document.createElement('canvas'), { width: 900, height: 300 });
    const context = canvas.getContext('2d')!;
    for (const [at, colour] of ['red', 'blue', 'red'].entries()) {
      context.fillStyle = colour;
      context.fillRect(at * 300, 0, 300, 300);
    }
    return canvas.toDataURL().split(',')[1]!;
  });
  const chooser = li.page.locator('input[type="file"]');
  await chooser.setInputFiles({ name: 'a.png', mimeType: 'image/png', buffer: Buffer.from('no picture') });
  await told(li, 'conv.profile.avatar.unreadable');
  await chooser.setInputFiles({ name: 'a.png', mimeType: 'image/png', buffer: Buffer.from(photo, 'base64') });
  await id(li, 'profile-avatar-remove').waitFor();
  // The refused picture must not displace the one chosen before it: the corner checked below still
  // has to be blue.
  const huge = webpOf(16_000, 16_000);
  await chooser.setInputFiles({ name: 'a.webp', mimeType: 'image/webp', buffer: huge });
  await told(li, 'conv.profile.avatar.unreadable');

  // The service has saved the profile, but its answer is lost. The page then offers a check, which
  // finds the profile saved without sending it again.
  li.server.fault({ method: 'PUT', path: '/profile/me', how: 'cut-after' });
  await press(li, 'profile-save');
  await press(li, 'profile-check');
  await told(li, 'conv.profile.saved');
  const corner = await id(li, 'conv-self')
    .locator('img')
    .evaluate(async (image: HTMLImageElement) => {
      await image.decode();
      const context = new OffscreenCanvas(1, 1).getContext('2d')!;
      // Moves pixel (8, 8) of the picture onto the single pixel of the canvas. Had the whole
      // picture been squeezed into 256 by 256, red would reach to about 85 and show here.
      context.drawImage(image, -8, -8);
      const [red, , blue] = context.getImageData(0, 0, 1, 1).data;
      return { size: [image.naturalWidth, image.naturalHeight], isBlue: blue! > 200 && red! < 50 };
    });
  expect(corner).toEqual({ size: [256, 256], isBlue: true });

  await id(wu, 'nav-messaging').click();
  await press(wu, 'profile-leave');
  await id(wu, 'conv-list-empty').waitFor();
});

it('makes contacts of them by keyboard, though the answer to the request is lost', async () => {
  await id(li, 'conv-open-contacts').click();
  await press(li, 'contacts-add');
  // The steps back, right and forward change the choice that stands before the field and return to
  // the field, which then takes the phone number.
  await li.page.keyboard.press('Shift+Tab');
  await li.page.keyboard.press('ArrowRight');
  await li.page.keyboard.press('Tab');
  await li.page.keyboard.type(WU_PHONE);
  await li.page.keyboard.press('Enter');
  li.server.fault({ method: 'POST', path: '/relationships/requests', how: 'cut-after' });
  await press(li, 'add-contact-send');
  // The request did arrive, so checking has to show it as waiting; the user need not send it
  // twice.
  await press(li, 'add-contact-check');
  await told(li, 'conv.contacts.waiting');

  await press(wu, 'conv-open-contacts');
  await tabTo(wu.page, 'tab-contacts');
  await wu.page.keyboard.press('ArrowRight');
  await press(wu, 'contacts-row-accept');
  // The accepted request leaves the incoming list, which was its only entry. The arrow back then
  // leads to the contacts, where the new one stands with the picture chosen in the first case.
  await told(wu, 'conv.contacts.empty.incoming');
  await wu.page.keyboard.press('ArrowLeft');
  await id(wu, 'contacts-row').filter({ hasText: '李明' }).locator('img').waitFor();
  await press(wu, 'contacts-row-open');
  await id(wu, 'conv-header').getByText('远山科技').waitFor();

  await id(li, 'tab-contacts').click();
  await press(li, 'contacts-row-remark');
  // The Enter within the composition belongs to the input method and must not save the remark. The
  // next one does.
  await compose(li.page, '小吴');
  await li.page.keyboard.press('Enter');
  await id(li, 'contacts-row').getByText('小吴').waitFor();
});

it('carries texts both ways, and counts them as unread until they are seen', async () => {
  // The contact book is a part of the conversations: their button leads out of it.
  await press(li, 'nav-messaging');
  // Names no field: the text goes wherever the focus is, so opening the conversation must have put
  // it into the compose field.
  await compose(wu.page, '你好', 'Control+Enter');
  // Control+Enter during a composition must only complete the word. The same keys, pressed again
  // afterwards, send it.
  expect([await fieldOf(wu).inputValue(), await id(wu, 'conv-message').count()]).toEqual(['你好', 0]);
  await wu.page.keyboard.press('Control+Enter');
  await rowSays(wu, '你好', 'conv.status.delivered');

  // Read before the conversation is opened on this side, since opening it takes the count away.
  expect(await id(li, 'conv-list-unread').textContent()).toBe('1');
  await press(li, 'conv-list-item');
  await row(li, '你好').waitFor();
  await id(li, 'conv-list-unread').waitFor({ state: 'detached' });
  await compose(li.page, '早上好');
  await li.page.keyboard.press('Shift+Tab');
  await li.page.keyboard.press('Shift+Tab');
  await press(li, 'conv-compose-emoji');
  // The arrow must not be pressed before the focus is among the emoji, or it would act on whatever
  // had the focus until then.
  await li.page.locator('.cvl-compose__emoji :focus').waitFor();
  await li.page.keyboard.press('ArrowDown');
  await li.page.keyboard.press('Enter');
  await li.page.keyboard.press('Control+Enter');
  // The emoji has to land behind the text written before it, and the focus has to be back in the
  // field for Control+Enter to send both.
  await row(wu, '早上好😍').waitFor();
});

it('loses no text while the service is slow, cuts the line or is gone', async () => {
  // A plain refusal leaves no doubt: the text stays in the field and no message appears in the
  // timeline.
  li.server.fault({ ...SEND, how: { status: 409, code: 'F51_CONVERSATION_KEY_STALE' } });
  await write(li, '被拒绝');
  await told(li, 'conv.compose.failed');
  expect([await fieldOf(li).inputValue(), await row(li, '被拒绝').count()]).toEqual(['被拒绝', 0]);

  // The line breaks before the service has the message. The client cannot know that, so the
  // message stays in the timeline as unknown until the user has it checked.
  li.server.fault({ ...SEND, how: 'cut-before' });
  await write(li, '没有到');
  await rowSays(li, '没有到', 'conv.status.unknown');
  await fieldOf(li).fill('接着写');
  await id(li, 'conv-message-action').click();
  await told(li, 'conv.status.not-sent');
  // The text that was not sent returns ahead of what was typed meanwhile, on a line of its own,
  // and its message leaves the timeline.
  expect([await fieldOf(li).inputValue(), await row(li, '没有到').count()]).toEqual(['没有到\n接着写', 0]);

  // The answer is still on its way while the user leaves the page and returns. Neither the message
  // nor the next draft may be lost, and the message may not appear twice.
  li.server.fault({ ...SEND, how: 'late' });
  await write(li, '慢慢来');
  await fieldOf(li).fill('下一条');
  await id(li, 'nav-overview').click();
  await id(li, 'nav-messaging').click();
  await id(li, 'conv-list-item').click();
  await rowSays(li, '慢慢来', 'conv.status.delivered');
  await id(li, 'conv-compose-send').and(li.page.locator(':enabled')).waitFor();
  expect([await fieldOf(li).inputValue(), await row(li, '慢慢来').count()]).toEqual(['下一条', 1]);

  await li.server.stop();
  await id(li, 'conv-compose-send').click();
  const check = id(li, 'conv-message-action');
  // With the service gone, either outcome will do: a message that waits to be checked, or the text
  // back in the field.
  await eventually(async () =>
    expect((await check.isVisible()) || (await fieldOf(li).inputValue()) === '下一条').toBe(true),
  );
  await li.server.start();
  await eventually(async () => {
    // The button can vanish between the look and the click, and a check can fail while the service
    // is starting. The short limit lets the next attempt look afresh.
    if (await check.isVisible()) await check.click({ timeout: 1000 });
    expect(await fieldOf(li).inputValue()).toBe('下一条');
  });
  await id(li, 'conv-compose-send').click();
  await row(wu, '下一条').waitFor({ timeout: 60_000 });
  // The refused text and the one that never arrived are absent, and no text that was tried again
  // stands there twice.
  expect(await id(wu, 'conv-message-text').allTextContents()).toEqual([
    '你好',
    '早上好😍',
    '慢慢来',
    '下一条',
  ]);
});

it('takes texts as fast as they are typed, each on its own and in their order', async () => {
  // 'a2' comes twice on purpose: equal texts are separate messages and may not be merged.
  const texts = ['a1', 'a2', 'a2', 'a3', 'a4'];
  await fieldOf(li).focus();
  for (const text of texts) {
    await li.page.keyboard.type(text);
    await li.page.keyboard.press('Control+Enter');
  }
  await rowSays(li, 'a4', 'conv.status.delivered');
  await row(wu, 'a4').waitFor();
  // Skips the four texts that the case before has left in both windows.
  for (const client of [li, wu])
    expect((await id(client, 'conv-message-text').allTextContents()).slice(4)).toEqual(texts);
});

it('sends a file from each of the three sources, and saves each to the three places', async () => {
  for (const source of ['local', 'space', 'assets']) {
    const [name, bytes] = [`报告 ${source}.pdf`, randomBytes(70_000)];
    const path = join(source === 'space' ? li.drives.folder('M')! : userFolder(li), name);
    writeFileSync(path, bytes);
    // The answer has to be ready before the button that opens the system's dialog is pressed. A
    // file from the vault is chosen within the page and needs none.
    if (source === 'assets') await importBytes(li, name, bytes);
    else li.dialogs.answer({ path });
    await fieldOf(li).focus();
    await li.page.keyboard.press('Shift+Tab');
    await press(li, 'conv-compose-file');
    await press(li, `add-file-${source}`);
    if (source === 'assets') await press(li, 'add-file-asset');
    await press(li, 'add-file-confirm');
    await rowSays(li, name, 'conv.status.delivered');
    expect(await row(li, name).count()).toBe(1);

    const received = row(wu, name);
    const places = { 'conv-file-save': userFolder(wu), 'conv-file-space': wu.drives.folder('M')! };
    for (const [tool, folder] of Object.entries(places)) {
      wu.dialogs.answer({ path: join(folder, name) });
      await received.getByTestId(tool).press('Enter');
      // Reading throws while the file does not exist yet, which counts as one more failed attempt
      // and not as the end of the test.
      await eventually(() => expect(readFileSync(join(folder, name)).equals(bytes)).toBe(true));
      // The tool is disabled while it saves; the next one starts only when this one is done.
      await received.getByTestId(tool).and(wu.page.locator(':enabled')).waitFor();
    }
    await received.getByTestId('conv-file-vault').press('Enter');
    await wu.page.keyboard.press('Enter');
    await id(wu, 'save-vault-dialog').waitFor({ state: 'detached' });
    const root = await ask(wu, 'vault.list', { folderId: null });
    // The vault lists the file without its ending: '报告 local.pdf' is found as '报告 local'. If it is
    // missing, the next line throws and the case fails.
    const asset = root.ok ? root.listing.assets.find((saved) => saved.name === `报告 ${source}`) : undefined;
    expect((await exportedBytes(wu, asset!.id)).equals(bytes)).toBe(true);
  }
  expect(await id(wu, 'conv-info-attachment').count()).toBe(3);
});

it('says what is true of a file whose line is cut, on its way out and on its way in', async () => {
  const bytes = randomBytes(70_000);
  async function sendFile(name: string) {
    const path = join(userFolder(li), name);
    writeFileSync(path, bytes);
    li.dialogs.answer({ path });
    for (const step of ['conv-compose-file', 'add-file-local', 'add-file-confirm'])
      await id(li, step).click();
  }
  li.server.fault({ ...SEND, how: 'cut-before' });
  await sendFile('未到.pdf');
  await rowSays(li, '未到.pdf', 'conv.status.unknown');
  await id(li, 'conv-message-action').click();
  // Unlike a text, a file that did not arrive is not put back into the field. It stays in the
  // timeline as a task that needs attention.
  await rowSays(li, '未到.pdf', 'conv.status.task-attention');
  expect(await li.page.getByText(lookup('conv.status.not-sent')).count()).toBe(0);
  expect([await fieldOf(li).inputValue(), await row(wu, '未到.pdf').count()]).toEqual(['', 0]);

  li.server.fault({ ...SEND, how: 'cut-after' });
  await sendFile('已到.pdf');
  // Here the service has the message and only the answer is lost. The client finds that out by
  // itself, with no check by the user, and shows the file once.
  await rowSays(li, '已到.pdf', 'conv.status.delivered');
  await eventually(async () => expect(await row(li, '已到.pdf').count()).toBe(1));

  const path = join(userFolder(wu), '已到.pdf');
  // The first piece breaks off halfway. The saved file must still equal the original byte for
  // byte.
  wu.server.fault({ method: 'GET', path: '/conversations/*/attachments/*/chunk/0', how: 'half' });
  wu.dialogs.answer({ path });
  const save = row(wu, '已到.pdf').getByTestId('conv-file-save');
  await save.click();
  await eventually(() => expect(readFileSync(path).equals(bytes)).toBe(true));
  await save.and(wu.page.locator(':enabled')).waitFor();
});

it('shows the other person a picture that was chosen in the settings', async () => {
  await id(wu, 'nav-settings').click();
  await id(wu, 'settings-nav-profile').click();
  await id(wu, 'acct-edit-profile').click();
  await press(wu, 'profile-avatar-pick');
  // The arrow counts from the entry that has the focus, so the menu must have taken it first.
  await wu.page.locator('[role="menuitem"]:focus').waitFor();
  await wu.page.keyboard.press('ArrowDown');
  await wu.page.keyboard.press('Enter');
  await id(wu, 'profile-avatar-remove').waitFor();
  await press(wu, 'profile-save');
  await id(wu, 'settings-profile').locator('img').waitFor();
  // Nothing is done in this window: the new picture has to reach the open conversation by itself.
  await id(li, 'conv-header').locator('img').waitFor();
});

it('leaves nothing to be read when the card is pulled, on any page and in any dialog', async () => {
  const path = join(userFolder(li), '机密.pdf');
  writeFileSync(path, 'secret');
  li.dialogs.answer({ path });
  // In each way the last name is what must be on the page when the card is pulled; those before it
  // are clicked to get there.
  const ways = [
    ['conv-start', 'conv-start-contact'],
    ['conv-compose-file', 'add-file-local', 'add-file-summary'],
    ['conv-file-vault', 'save-vault-name'],
    ['conv-info-remark', 'remark-field'],
    ['conv-self', 'profile-field-name'],
    ['conv-open-contacts', 'contacts-row-remark', 'remark-field'],
    ['contacts-add', 'add-contact-query'],
  ];
  await fieldOf(li).fill('草稿');
  for (const way of ways) {
    for (const step of way.slice(0, -1)) await id(li, step).first().click();
    await id(li, way.at(-1)!).waitFor();
    li.card.pull();
    await id(li, 'module-content').locator('[data-state="no-card"]').waitFor();
    // Searches the whole markup, hidden parts included, for names, texts, file names, pictures and
    // open dialogs. The joined way tells which one failed.
    expect(await li.page.content(), way.join()).not.toMatch(
      /小吴|李明|你好|报告|机密|草稿|data:image\/webp|role="dialog"/,
    );
    li.card.insert();
    // The first round enters the PIN through the page's own button, the others by the shorter
    // helper.
    if (way === ways[0]) {
      await li.page
        .getByRole('button', { name: lookup('assets.action.verify-pin') })
        .last()
        .click();
      await li.page.keyboard.type(PIN);
      await li.page.keyboard.press('Enter');
    } else await verifyPin(li);
    await conversationsAreReady(li);
  }
  await id(li, 'contacts-row-open').click();
  await row(li, '你好').waitFor();
  // The draft was written before the first pull and is not brought back with the conversation.
  expect(await fieldOf(li).inputValue()).toBe('');
});

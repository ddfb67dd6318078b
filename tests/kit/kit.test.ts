/*
 * Drives the kit page in a real Chromium, mostly by keyboard, and checks where the focus goes,
 * what opens and closes, and what is shown. The server and the browser are started once and shared
 * through `kit`, while each test loads a page of its own that is closed after it. A bare `expect`
 * reads the page once, so it also demands that the change is there as soon as the key press is
 * over; `expect.poll` and `waitFor` stand where a change may come later. Keys go to whatever has
 * the focus, so the order of the steps within a test matters.
 */
import { lookup } from '@corvel/i18n';
import type { Locator, Page } from 'playwright-core';
import { afterAll, afterEach, beforeAll, describe, expect, it } from 'vitest';
import { faults } from './accessibility';
import { type OpenKit, openKit } from './open-kit';

let kit: OpenKit;
beforeAll(async () => {
  kit = await openKit();
});
// This closes every context of the shared browser, so tests of this file can't run side by side:
// the first to end would take the pages of the others with it.
afterEach(() => kit.closePages());
afterAll(() => kit.stop());

const hasFocus = (element: Locator) => element.evaluate((node) => node === document.activeElement);
/**
 * A node contains itself, so this is also true when the dialog or menu as a whole has the focus
 * and not something inside it.
 */
const focusIsIn = (element: Locator) => element.evaluate((node) => node.contains(document.activeElement));

describe('a menu opened from a dialog', () => {
  it('closes alone on the first Escape, the dialog on the second, and the focus finds its way back', async () => {
    const page = await kit.page('dialogs');
    const opener = page.getByTestId('open-move');
    const dialog = page.getByRole('dialog', { name: '移动到文件夹' });
    const field = dialog.getByRole('combobox');
    const menu = page.getByRole('menu', { name: '目标文件夹' });
    await opener.focus();
    await page.keyboard.press('Enter');
    expect(await hasFocus(field)).toBe(true);

    await page.keyboard.press('Space');
    await menu.waitFor();
    // The arrow below would go to the field if it were pressed before the menu has taken the
    // focus, so this has to be waited for.
    await expect.poll(() => hasFocus(menu.getByRole('menuitem', { name: '合同' }))).toBe(true);
    await page.keyboard.press('ArrowUp');
    expect(await hasFocus(menu.getByRole('menuitem', { name: '发票' }))).toBe(true);
    await page.keyboard.press('Escape');
    await menu.waitFor({ state: 'detached' });
    expect(await hasFocus(field)).toBe(true);
    // Faster than the menu can take the focus.
    await page.keyboard.press('Space');
    // If the focus is still in the field, this Escape reaches the dialog's content and not the
    // menu. Even then it may close nothing but the menu.
    await page.keyboard.press('Escape');
    await menu.waitFor({ state: 'detached' });
    expect(await dialog.isVisible()).toBe(true);

    // The menu is gone, so this press is for the dialog. The focus is checked before the dialog
    // has left the document: it has to return at once and not after the closing is done.
    await page.keyboard.press('Escape');
    expect(await hasFocus(opener)).toBe(true);
    await dialog.waitFor({ state: 'detached' });
  });

  it('chooses with Enter without confirming the dialog, and opens from any place of its frame', async () => {
    const page = await kit.page('dialogs');
    await page.getByTestId('open-move').click();
    const select = page.getByTestId('dialog-select');
    const frame = select.locator('.cvl-input-outline__field');
    const { width } = (await frame.boundingBox())!;
    // Near the right end of the frame, away from the start of the text: in a frame 300 pixels wide
    // the press lands at 294, 8 pixels below the top.
    await frame.click({ position: { x: width - 6, y: 8 } });
    const menu = page.getByRole('menu');
    await expect.poll(() => focusIsIn(menu)).toBe(true);
    await page.keyboard.press('ArrowDown');
    await page.keyboard.press('Enter');
    await menu.waitFor({ state: 'detached' });
    expect(await select.getByRole('combobox').inputValue()).toBe('照片');
    // The focus in the dialog's own field shows that Enter ended with the menu. A dialog confirmed
    // by the same press would have passed the focus on.
    expect(await hasFocus(select.getByRole('combobox'))).toBe(true);
  });
});

it.each(['Enter', 'Space'])('takes %s for one press, however long it is held', async (key) => {
  const page = await kit.page('fields');
  const field = page.getByTestId('folder-select').getByRole('combobox');
  const menu = page.getByRole('menu');
  await field.focus();
  await page.keyboard.down(key);
  await expect.poll(() => focusIsIn(menu)).toBe(true);
  // A second `down` without an `up` between them is sent as a repeat, as a held key sends it. The
  // focus is in the menu by now, so a repeat that counted as a new press would choose an entry and
  // close the menu. The release comes after it because a key may also act when it is let go.
  await page.keyboard.down(key);
  await page.keyboard.up(key);
  expect(await field.inputValue()).toBe('合同');
  expect(await menu.getAttribute('data-shown')).toBe('true');
});

it('keeps Tab inside a dialog in both directions', async () => {
  const page = await kit.page('dialogs');
  await page.getByTestId('open-move').click();
  const dialog = page.getByRole('dialog');
  const first = dialog.getByRole('combobox');
  const last = dialog.getByRole('button', { name: '移动' });
  // The focus starts at the first element, so one step back has to come round to the last, and the
  // next Tab from there to the first again.
  await page.keyboard.press('Shift+Tab');
  expect(await hasFocus(last)).toBe(true);
  await page.keyboard.press('Tab');
  expect(await hasFocus(first)).toBe(true);
  // The two ends say nothing about the stops between them, so the focus is checked after each of
  // nine more presses.
  for (let press = 0; press < 9; press++) {
    await page.keyboard.press('Tab');
    expect(await focusIsIn(dialog)).toBe(true);
  }
});

it('lets the keyboard scroll a text that is too long for its dialog', async () => {
  const page = await kit.page('dialogs');
  await page.getByTestId('open-text').click();
  const dialog = page.getByRole('dialog');
  const text = dialog.locator('.cvl-dialog__content');
  expect(await hasFocus(dialog.getByRole('button'))).toBe(true);
  // The dialog has a single button, and the text is a stop of its own beside it. Without that stop
  // End would have nothing to scroll, as the key works on what has the focus.
  await page.keyboard.press('Tab');
  expect(await hasFocus(text)).toBe(true);
  await page.keyboard.press('End');
  // Scrolling may go on after the key press has returned, so the position is polled.
  await expect.poll(() => text.evaluate((node) => node.scrollTop)).toBeGreaterThan(0);
  await page.keyboard.press('Tab');
  expect(await hasFocus(dialog.getByRole('button'))).toBe(true);
});

it('returns the focus to the button whose menu opened the dialog, though the menu entry is gone', async () => {
  const page = await kit.page('dialogs');
  const button = page.getByTestId('asset-menu-button');
  await button.focus();
  await page.keyboard.press('Enter');
  await expect.poll(() => hasFocus(page.getByTestId('menu-delete'))).toBe(true);
  await page.keyboard.press('Enter');
  const dialog = page.getByTestId('delete-dialog');
  // The entry had the focus when the dialog was opened. Waiting until it has left the document
  // makes sure that its removal doesn't pull the focus out of the dialog, and that Escape then
  // can't simply return to the element focused before.
  await page.getByTestId('menu-delete').waitFor({ state: 'detached' });
  expect(await focusIsIn(dialog)).toBe(true);
  await page.keyboard.press('Escape');
  expect(await hasFocus(button)).toBe(true);
});

it('gives the focus back to the row whose menu was chosen from', async () => {
  const page = await kit.page('choices');
  const button = page.getByTestId('row-menu-button');
  const menu = page.getByRole('menu', { name: '更多操作' });
  await button.focus();
  await page.keyboard.press('Enter');
  // Both arrows count from this entry, so the menu must hold the focus before the first of them is
  // pressed.
  await expect.poll(() => hasFocus(menu.getByRole('menuitem', { name: '查看详情' }))).toBe(true);
  await page.keyboard.press('ArrowUp');
  await page.keyboard.press('ArrowUp');
  expect(await hasFocus(menu.getByRole('menuitem', { name: '重命名' }))).toBe(true);
  await page.keyboard.press('Enter');
  await menu.waitFor({ state: 'detached' });
  expect(await hasFocus(button)).toBe(true);
});

it('walks through a picker with Tab, leaves it at its ends as if it stood in the page, and closes it by a press outside', async () => {
  const page = await kit.page('choices');
  const button = page.getByTestId('picker-button');
  const picker = page.getByRole('dialog', { name: '表情' });
  await button.focus();
  await page.keyboard.press('Enter');
  await expect.poll(() => focusIsIn(picker)).toBe(true);
  await page.keyboard.press('Tab');
  expect(await hasFocus(picker.getByRole('button').nth(1))).toBe(true);
  await page.keyboard.press('Shift+Tab');
  // The press before went from the second button back to the first. This one steps over the start
  // of the picker: it closes and the focus goes on to a button of the page, where a dialog would
  // have come round to its last element.
  await page.keyboard.press('Shift+Tab');
  await picker.waitFor({ state: 'detached' });
  expect(await hasFocus(page.getByTestId('row-menu-button'))).toBe(true);

  await button.click();
  await picker.waitFor();
  await page.getByRole('heading', { level: 1 }).click();
  await picker.waitFor({ state: 'detached' });
});

it('asks for the PIN through every outcome by keyboard alone', async () => {
  const page = await kit.page('pin');
  await page.getByTestId('ask-pin').focus();
  await page.keyboard.press('Enter');
  const dialog = page.getByRole('dialog', { name: '当前操作需要验证PIN' });
  const field = dialog.getByLabel('PIN');
  const helper = dialog.getByTestId('input-helper');
  // Types wherever the focus is and never looks for the field. Each call thus also relies on the
  // step before having left the focus in the field, and on the field being empty.
  const enter = async (pin: string) => {
    await page.keyboard.type(pin);
    await page.keyboard.press('Enter');
  };

  await enter('');
  expect(await helper.textContent()).toBe('请输入PIN');
  // Seven digits, one short of the eight that the message asks for.
  await enter('1234567');
  expect(await helper.textContent()).toBe('请输入8位数字PIN。');
  // One changed digit is enough to take the message away, before anything is sent again. Six
  // digits are left, which `clear` has to remove, or the next PIN would be added to them.
  await page.keyboard.press('Backspace');
  expect(await helper.count()).toBe(0);
  await field.clear();

  await enter('11111111');
  // While the card judges, nothing else can be asked of it and the dialog can't be left.
  expect(await dialog.getByRole('button', { name: '正在验证PIN' }).isDisabled()).toBe(true);
  // Pressed while the answer is pending. That the message then appears inside the same dialog
  // shows that Escape didn't close it.
  await page.keyboard.press('Escape');
  await expect.poll(() => helper.textContent()).toBe('PIN不正确，请检查后重试。');
  // A refused PIN is emptied out and the focus is back in the field, which is why the next one can
  // be typed without clearing or clicking.
  expect(await field.inputValue()).toBe('');
  expect(await hasFocus(field)).toBe(true);

  await enter('22222222');
  await expect.poll(() => helper.textContent()).toBe('PIN不正确，请检查后重试。还可尝试 2 次。');

  await enter('44444444');
  const unsettled = page.getByRole('dialog', { name: '验证结果待确认' });
  await unsettled.waitFor();
  expect(await unsettled.locator('input').count()).toBe(0);
  expect(await focusIsIn(unsettled)).toBe(true);
  // The focus starts at the first stop of this step. Tab moves to the second, and Enter there
  // brings the PIN field back under the first title, since `field` is looked up within the dialog
  // of that name.
  await page.keyboard.press('Tab');
  await page.keyboard.press('Enter');
  await field.waitFor();

  await enter('33333333');
  const locked = page.getByRole('dialog', { name: 'PIN已锁定' });
  await locked.waitFor();
  expect(await locked.getByRole('button').allTextContents()).toEqual(['返回']);
  await page.keyboard.press('Escape');
  await locked.waitFor({ state: 'detached' });
  expect(await hasFocus(page.getByTestId('ask-pin'))).toBe(true);

  // Works because the focus is back on the button that asks for the PIN: Enter opens the dialog
  // anew, after the lock was left with Escape.
  await page.keyboard.press('Enter');
  await enter('87654321');
  // One success is counted, so none of the refused, unsettled or locked attempts before it was
  // taken for one.
  await expect.poll(() => page.getByTestId('pin-verified').textContent()).toBe('已验证 1 次');
  await dialog.waitFor({ state: 'detached' });
});

it('starts each step of the PIN dialog at its first element, also when a button led there', async () => {
  const page = await kit.page('pin');
  await page.getByTestId('ask-pin').click();
  const dialog = page.getByTestId('pin-verify-dialog');
  await page.keyboard.type('44444444');
  // The click puts the focus on a button of the step that is about to go. The next step must set
  // the focus itself and not leave it where the pointer was.
  await dialog.getByRole('button', { name: '验证并继续' }).click();
  await expect.poll(() => hasFocus(dialog.getByRole('button', { name: '返回' }))).toBe(true);
  await dialog.getByRole('button', { name: '重新检查状态' }).click();
  await expect.poll(() => hasFocus(dialog.getByTestId('pin-verify-field').locator('input'))).toBe(true);
});

it('shows four messages at most and keeps the one under the pointer', async () => {
  const page = await kit.page('messages');
  await page.clock.install({ time: 0 });
  // From here on the page's timers move with `runFor` alone, so the times below are exact however
  // slow the machine is.
  await page.clock.pauseAt(1000);
  const messages = page.getByTestId('snackbar');
  // In one go, as a job that reports five results would.
  await page.evaluate(() => {
    for (const severity of ['info', 'success', 'warning', 'error', 'success'])
      document.querySelector<HTMLElement>(`[data-testid="show-${severity}"]`)?.click();
  });
  await expect.poll(() => messages.count()).toBe(5);
  // All five are in the document for a moment, but one of them is already on its way out. After
  // 200 ms it is removed and four remain.
  expect(await page.locator('.cvl-snackbar__slot[data-leaving="true"]').count()).toBe(1);
  await page.clock.runFor(200);
  await expect.poll(() => messages.count()).toBe(4);
  // A screen reader lets a status wait for its turn, while an alert interrupts, so the role has to
  // follow the severity.
  expect(await messages.nth(0).getAttribute('role')).toBe('status');
  expect(await messages.nth(1).getAttribute('role')).toBe('alert');

  await messages.nth(1).hover();
  // Ten seconds are enough for the three others to go; the one under the pointer stays.
  await page.clock.runFor(10_000);
  await expect.poll(() => messages.count()).toBe(1);
  await page.mouse.move(5, 5);
  // The message outlasts 4,900 ms after the pointer has left and is gone by 4,900 + 400 = 5,300
  // ms. The ten seconds under the pointer therefore don't count towards its time.
  await page.clock.runFor(4_900);
  expect(await messages.count()).toBe(1);
  await page.clock.runFor(400);
  await expect.poll(() => messages.count()).toBe(0);
});

describe('while an input method composes', () => {
  async function keyboard(page: Page) {
    // Playwright's keyboard has no composition, so the input goes through a session of the
    // DevTools protocol, which works with Chromium only.
    const input = await page.context().newCDPSession(page);
    return {
      compose: () =>
        input.send('Input.imeSetComposition', { text: 'bao', selectionStart: 3, selectionEnd: 3 }),
      commit: (text: string) => input.send('Input.insertText', { text }),
      // The key arrives with its ordinary code even while a composition runs, so the page can tell
      // from the composition alone that the press isn't meant for it. `text` is the character that
      // the key brings along, as a real Enter does; Escape has none.
      press: (key: string, code: number, text?: string) =>
        input.send('Input.dispatchKeyEvent', { type: 'keyDown', key, windowsVirtualKeyCode: code, text }),
    };
  }

  it('Enter picks a word and sends no form', async () => {
    const page = await kit.page('fields');
    const { compose, commit, press } = await keyboard(page);
    const field = page.getByTestId('composed-field');
    await field.locator('input').focus();
    await compose();
    await press('Enter', 13, '\r');
    await commit('报');
    expect(await field.getByTestId('input-helper').textContent()).toBe('已提交 0 次');
    // The same press without a composition does send the form. This shows that the count of 0
    // above came from the composition and not from a key that has no effect.
    await press('Enter', 13, '\r');
    await expect.poll(() => field.getByTestId('input-helper').textContent()).toBe('已提交 1 次');
  });

  it('Escape drops the word and closes no dialog', async () => {
    const page = await kit.page('dialogs');
    const { compose, commit, press } = await keyboard(page);
    await page.getByTestId('open-move').click();
    const dialog = page.getByTestId('move-dialog');
    await dialog.getByLabel('备注').focus();
    await compose();
    await press('Escape', 27);
    // A dialog that is closing can still be in the document for a while, so its state is read and
    // not its presence.
    expect(await dialog.getAttribute('data-state')).toBe('open');
    await commit('');
    await press('Escape', 27);
    await dialog.waitFor({ state: 'detached' });
  });
});

it('puts the sources side by side, or one above the other when the page is enlarged to 200%', async () => {
  const page = await kit.page('sources');
  const [local, space] = [page.getByTestId('gallery-open-local'), page.getByTestId('gallery-open-space')];
  const top = async (card: Locator) => (await card.boundingBox())!.y;
  expect(await top(space)).toBe(await top(local));
  // Enlarging to 200% halves the page's own pixels: the 1440 × 900 that `kit.page` opens become
  // 720 × 450.
  await page.setViewportSize({ width: 720, height: 450 });
  expect(await top(space)).toBeGreaterThan(await top(local));
});

it('opens a drawer with the focus, closes it on Escape and gives the focus back', async () => {
  const page = await kit.page('drawers', { reducedMotion: 'reduce' });
  const opener = page.getByTestId('open-card-drawer');
  const drawer = page.getByTestId('card-drawer');
  expect(await drawer.isVisible()).toBe(false);
  await opener.focus();
  await page.keyboard.press('Enter');
  // The drawer as a whole takes the focus first; its close button is one Tab further.
  expect(await hasFocus(drawer)).toBe(true);
  await page.keyboard.press('Tab');
  expect(await hasFocus(drawer.getByRole('button', { name: '关闭' }))).toBe(true);
  await page.keyboard.press('Escape');
  expect(await hasFocus(opener)).toBe(true);
  expect(await drawer.isVisible()).toBe(false);
});

it('closes a drawer on Escape from anywhere, unless a dialog takes the key', async () => {
  const page = await kit.page('drawers', { reducedMotion: 'reduce' });
  const drawer = page.getByTestId('card-drawer');
  await page.getByTestId('open-card-drawer').click();
  await page.getByTestId('open-over-drawer').click();
  await page.getByRole('dialog').waitFor();
  await page.keyboard.press('Escape');
  await page.getByRole('dialog').waitFor({ state: 'detached' });
  // The dialog has used up the key, so the drawer behind it has to be open still.
  expect(await drawer.getAttribute('data-open')).toBe('true');

  const field = page.getByLabel('页面内容');
  await field.focus();
  await page.keyboard.press('Escape');
  expect(await drawer.getAttribute('data-open')).toBe('false');
  // The focus was outside the drawer when it closed, so it stays where the user is working and
  // isn't sent to the button that opened the drawer.
  expect(await hasFocus(field)).toBe(true);
});

it('makes full-width digits plain when they are pasted or their composition ends, and not before', async () => {
  const { page } = await kit.scene('sign-in', 'ok');
  const phone = page.getByLabel('手机号');
  await phone.fill('138');
  const inputMethod = await page.context().newCDPSession(page);
  // While these two digits are being composed they must stay full-width, since changing the text
  // would disturb the input method. They become plain when the composition ends.
  await inputMethod.send('Input.imeSetComposition', { text: '００', selectionStart: 2, selectionEnd: 2 });
  expect(await phone.inputValue()).toBe('138００');
  await inputMethod.send('Input.insertText', { text: '００' });
  expect(await phone.inputValue()).toBe('13800');

  // Puts the caret before the last 0 of 13800, to see that it survives the rewriting. The next
  // digits give 1380123|0, and 456 typed there gives 13801234560. Had the caret jumped to the end,
  // the result would be 13801230456.
  await page.keyboard.press('ArrowLeft');
  await page.keyboard.insertText('１２３');
  await page.keyboard.type('456');
  // What the form holds is what it shows: the number passes, and the password is asked for.
  await page.keyboard.press('Enter');
  expect(await phone.inputValue()).toBe('13801234560');
  expect(await hasFocus(page.locator('#login-password-input'))).toBe(true);
});

it('lets a page that fills the work area scroll inside, and hides a heading that repeats the title', async () => {
  const page = await kit.page('page-frame');
  const filled = page.getByTestId('filled-page');
  const overflowOf = (element: Locator) => element.evaluate((node) => node.scrollHeight - node.clientHeight);
  // Nothing is left to scroll around the page, while the card inside it has more than it can show.
  expect(await overflowOf(filled.locator('..'))).toBe(0);
  expect(await overflowOf(filled.locator('.cvl-page-card'))).toBeGreaterThan(0);

  const heightOf = async (name: string) =>
    (await page.getByRole('region', { name, exact: true }).getByRole('heading').boundingBox())?.height;
  // `exact` is needed because PIN is also a part of the other name. The heading that repeats the
  // title is one pixel high: out of sight, but still in the document for a screen reader to find.
  expect([await heightOf('PIN'), await heightOf('忘记PIN')]).toEqual([1, 24]);
});

it('keeps the focus in a PDF at its first and last page', async () => {
  const { page } = await kit.scene('vault', 'pdf');
  const area = page.locator('.cvl-pdf__page');
  const shown = (number: number) =>
    page.getByRole('img', { name: lookup('assets.preview.pdf-page', { page: number, total: 3 }) }).waitFor();
  await page.getByLabel(lookup('assets.preview.next')).press('Enter');
  await shown(2);
  // Goes to the same button again, so turning a page has to leave the focus on it as long as there
  // is a page to come.
  await page.keyboard.press('Enter');
  await shown(3);
  // At the last page the focus moves from the button to the page area, and is not lost. Shift+Tab
  // goes from there to the way back, and two presses lead from page 3 over 2 to 1, where the same
  // must happen.
  expect(await hasFocus(area)).toBe(true);
  await page.keyboard.press('Shift+Tab');
  await page.keyboard.press('Enter');
  await page.keyboard.press('Enter');
  await shown(1);
  expect(await hasFocus(area)).toBe(true);
});

it('says of a PDF with a password that it has no preview, not that it has none for now', async () => {
  const { page } = await kit.scene('vault', 'pdf-with-password');
  await page.getByText(lookup('assets.detail.unsupported')).waitFor();
});

it.each([
  ['a message', 'conversations', '[data-testid="conv-message-text"]'],
  ['a text file', 'vault', '.cvl-asset-preview__text > div'],
])('sets endless words of %s in little time, and as if they were in one piece', async (_, section, text) => {
  const { page } = await kit.scene(section, 'endless-words');
  await page.locator(text).first().waitFor();
  const { faster, ...shown } = await page.evaluate((selector) => {
    const letters = document.querySelector<HTMLElement>(selector)!;
    // A copy of the element without its children, filled with the same text as a single node. It
    // stands right beside the original and so inherits the same styles, and it is made fully
    // visible so that none of its layout is skipped.
    const whole = letters.cloneNode() as HTMLElement;
    whole.textContent = letters.textContent;
    whole.style.contentVisibility = 'visible';
    letters.after(whole);
    /** Of finding its lines anew, without what else the machine does meanwhile. */
    const timeOf = (element: HTMLElement) =>
      Math.min(
        ...[301, 302, 303].map((width) => {
          // Each width differs from the one before, so the lines have to be found anew, and
          // reading the box forces that to happen within the measured time. The shortest of the
          // three times is the least disturbed one.
          const begun = performance.now();
          element.style.width = `${width}px`;
          element.getBoundingClientRect();
          return performance.now() - begun;
        }),
      );
    // If the whole text takes 30 ms and the pieces take 6, this is 5. Measuring leaves both
    // elements 303 pixels wide, which the comparison of their heights below depends on.
    const faster = timeOf(whole) / timeOf(letters);

    const selection = getSelection()!;
    selection.selectAllChildren(letters);
    // A zero-width joiner ties several emoji into one, such as a family. A piece that begins or
    // ends with it has been cut in the middle of such a sign.
    const pieces = [...document.querySelectorAll(`${selector} > span`)];
    return {
      faster,
      height: letters.offsetHeight - whole.offsetHeight,
      copied: selection.toString() === whole.textContent,
      families: pieces.some(({ textContent }) => /^\u200d|\u200d$/.test(textContent)) ? 'cut' : 'whole',
    };
  }, text);
  expect(faster).toBeGreaterThan(3);
  expect(shown).toEqual({ height: 0, copied: true, families: 'whole' });
});

describe('accessibility', () => {
  it('finds nothing nameless and nothing too pale on the whole page', async () => {
    expect(await faults(await kit.page('all'))).toEqual([]);
  });

  it('keeps 4.5:1 for text and 3:1 for glyphs on the tints of every tone', async () => {
    const page = await kit.page('theme');
    const tooPale = await page.evaluate(() => {
      const canvas = document.createElement('canvas').getContext('2d', { willReadFrequently: true })!;
      const probe = document.body.appendChild(document.createElement('span'));
      /** Of the colours laid over one another. */
      const luminance = (...colours: string[]) => {
        // Each colour is painted over the same pixel, so a translucent tint blends with the
        // surface beneath it. The first one has to be opaque, or the pixel of the call before
        // would shine through. The probe turns the variable into a colour that the canvas
        // understands.
        for (const colour of colours) {
          probe.style.color = `var(--cvl-${colour})`;
          canvas.fillStyle = getComputedStyle(probe).color;
          canvas.fillRect(0, 0, 1, 1);
        }
        // Undoes the sRGB curve for each channel, giving 0 for byte 0 and 1 for 255. The part near
        // black is straight: 10 / 255 is about 0.039 and still belongs to it, 11 / 255 doesn't.
        const [r, g, b] = [...canvas.getImageData(0, 0, 1, 1).data].map((byte) =>
          byte <= 10 ? byte / 255 / 12.92 : ((byte / 255 + 0.055) / 1.055) ** 2.4,
        );
        return 0.2126 * r! + 0.7152 * g! + 0.0722 * b!;
      };
      // Each on the darkest surface that it is used on.
      const pairs = [
        ['main', '8', 'page', 4.5],
        ['dark', '16', 'page', 4.5],
        ['dark', '32', 'page', 4.5],
        ['glyph', '8', 'page', 3],
        ['glyph', '12', 'paper', 3],
        ['glyph', 'lighter', 'page', 3],
      ] as const;
      return ['primary', 'secondary', 'info', 'success', 'warning', 'error', 'neutral'].flatMap((tone) => {
        // The tone is set on the probe before any colour is read, as the `tone-` variables take
        // their values from it.
        probe.dataset.tone = tone;
        return pairs.flatMap(([shade, tint, surface, least]) => {
          // Expects the text to be darker than its ground: black on white gives 1.05 / 0.05 = 21,
          // while text lighter than its ground falls below 1 and is reported. The ground is
          // painted first, so a translucent shade would blend with it as it does on the page.
          const ratio =
            (luminance(`surface-${surface}`, `tone-${tint}`) + 0.05) / (luminance(`tone-${shade}`) + 0.05);
          return ratio >= least ? [] : [`${tone} ${shade} on ${tint} on ${surface}: ${ratio.toFixed(2)}`];
        });
      });
    });
    expect(tooPale).toEqual([]);
  });

  it('finds nothing in what opens over the page', async () => {
    const messages = await kit.page('messages');
    // Four messages, just as many as may be shown together, so none pushes another out before the
    // look.
    for (const severity of ['info', 'success', 'warning', 'error'])
      await messages.getByTestId(`show-${severity}`).click();
    expect(await faults(messages)).toEqual([]);

    const dialogs = await kit.page('dialogs');
    await dialogs.getByTestId('open-move').click();
    // Looks at the dialog alone, not at the page behind it. No wait is needed after the click,
    // because `faults` itself waits for running animations that have an end.
    expect(await faults(dialogs, '.cvl-dialog')).toEqual([]);
    await dialogs.getByTestId('dialog-select').getByRole('combobox').click();
    expect(await faults(dialogs, '.cvl-popover')).toEqual([]);

    const drawers = await kit.page('drawers');
    await drawers.getByTestId('open-card-drawer').click();
    expect(await faults(drawers)).toEqual([]);
  });
});

/**
 * A random owner. A life begins with files in drive and vault; then its owner presses what the window offers, while
 * this and that befalls card, network, service and client. In the end the right card is in the reader and the network
 * there, and the window alone must lead back to the files. On the way no PIN may be asked for that the card refuses.
 *
 *   npm run sweep -- owner                      ten minutes of lives, or OWNER_MINUTES
 *   OWNER_SEED=17 npm run sweep -- owner        a life that failed, once more; OWNER_LIVES=5 also the four after it
 */
import { createHash, randomInt } from 'node:crypto';
import { existsSync, rmSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { setTimeout as pause } from 'node:timers/promises';
import { FACTORY_PIN } from '@corvel/card-defaults';
import type { Dialog } from 'playwright-core';
import { expect, it } from 'vitest';
import { GIB } from '#shared/storage-sizes';
import { type Card, type CardName, openDesk, plugIn, pullOut } from '../../simulators/card/desk';
import { importBytes, vaultIsReady } from '../vault/client-vault';
import { ask, PASSWORD, PHONE, setUpDrive, signUp } from './in-service';
import { type Client, startClient } from './start-client';

const { OWNER_SEED, OWNER_LIVES, OWNER_MINUTES = 10, OWNER_AT_ONCE = 3 } = process.env;

/** Presses, after which even a patient person gives up. */
const PATIENCE = 80;
/** Nobody changes a card more quickly. */
const HANDS_MS = 1200;
const FILE = 'letters';

/** What an owner can be after, by the words on the buttons that seem to lead there. */
const WISHES = {
  'the drive': /加密空间$|^开始|^PIN已|处理|丢失|^解挂/,
  'the vault': /个人资产$/,
  'a forgotten PIN': /^设置$|^PIN$|^重置/,
  'another PIN': /^设置$|^PIN$|修改/,
  'another card': /^设置$|丢失|挂失$|^解挂|数据恢复$/,
  'another computer': /^设置$|电脑|解除/,
  'to sign out': /^设置$|退出/,
};
/** Who isn't after this keeps away from it. */
const DETOURS = /返回|取消|稍后|暂不|退出|解除|删除|重置|忘记|注册|挂失$|发起交流|导入|保存/;

const DRIVER_FUNCTIONS = [
  'QCRDQueryCardInfo',
  'QCRDVerifyPinCode',
  'QCRDSetPinCode',
  'QCRDCardLoginOut',
  'QCRDMountVolume',
  'QCRDDismountVolume',
  'QCRDImportKey',
  'QCRDBindCurMac',
  'QCRDResetPin',
  'QCRDGmImportSessionKey',
];
const COMM_FAIL = 17;

/** What can befall an owner. */
const EVENTS: Record<string, (life: Life) => unknown> = {
  'no card': (life) => life.plugIn(),
  'another card': (life) => life.plugIn(life.otherCard),
  'a second card': (life) => life.plugIn(life.rightCard, life.otherCard),
  'a second card before it': (life) => life.plugIn(life.otherCard, life.rightCard),
  'the card forgets its login': ({ client }) => client.card.forgetLogin(),
  'the card fails once': (life) => {
    const how = life.oneOf([COMM_FAIL, 'late', 'silent-before', 'silent-after', 'crash'] as const);
    life.client.card.fault(life.told({ fn: life.oneOf(DRIVER_FUNCTIONS), call: 1, how }));
  },
  'the card is lost or locked': (life) => life.oneOf([life.lockPin, life.reportLost]).call(life),
  'the PIN is forgotten': (life) => life.forgetPin(),
  'the post comes': (life) => life.deliver(),
  'the network goes or comes back': ({ client: { server } }) =>
    server.world.store.isOpen ? server.stop() : server.start(),
  'a request fails': (life) => {
    const how = life.oneOf(['late', 'cut-before', 'cut-after', { status: 503 }] as const);
    life.client.server.fault(life.told({ call: 1 + life.below(3), how }));
  },
  killed: async ({ client }) => {
    await client.kill();
    await client.restart();
  },
  quit: ({ client }) => client.restart(),
  asleep: (life) => life.sleep(),
  'the page loads again': async ({ client: { page } }) => {
    // With the drive open the browser asks first, and the client may say no before this yes is heard.
    const agree = (question: Dialog) => question.accept().catch(() => undefined);
    page.on('dialog', agree);
    await page.reload({ timeout: 20_000 }).catch(() => undefined);
    page.off('dialog', agree);
  },
};

/** Runs in the page: what its front layer says, and what can be pressed and filled in there. */
function look() {
  const front =
    [...document.querySelectorAll<HTMLElement>('[aria-modal="true"]:not([inert])')].at(-1) ?? document.body;
  const controls = [...document.querySelectorAll<HTMLButtonElement | HTMLInputElement>('button, input')];
  const offers = controls.flatMap((control) => {
    control.dataset.offer ??= `${Math.random()}`;
    const isOffered = front.contains(control) && !control.disabled && control.checkVisibility();
    if (!isOffered || control.closest('[inert], [aria-current], .cvl-window-controls')) return [];
    const { type, role, readOnly, checked, value } = control as HTMLInputElement;
    return {
      selector: `[data-offer="${control.dataset.offer}"]`,
      label: (control.labels?.[0] ?? control).textContent || control.ariaLabel || '',
      kind: role === 'combobox' ? role : readOnly ? 'reading' : type,
      isEmpty: type === 'checkbox' ? !checked : value === '',
      isBig: control.dataset.variant === 'filled',
    };
  });
  const marks = [...front.querySelectorAll('[aria-busy="true"], .cvl-circular-progress')];
  return {
    title: front.querySelector('h1, h2')?.textContent ?? '',
    isDialog: front !== document.body,
    // biome-ignore lint/performance/useDomNodeTextContent: only what can be seen
    text: front.innerText.replace(/\s+/g, ' '),
    isBusy: marks.some((mark) => mark.checkVisibility()),
    offers,
  };
}

type Screen = ReturnType<typeof look>;
type Offer = Screen['offers'][number];

class Life {
  /** For whoever reads of a failure. */
  readonly moves: string[] = [];
  private wish: RegExp = WISHES['the drive'];
  /** How often each button was pressed on each page, in vain so far. */
  private pressed: Record<string, number> = {};
  private draws = 0;
  private closedDialogs = 0;
  private isLocked = false;
  private forgottenPin: string | null = null;
  private hasFiles = false;
  private readonly isUnlucky;
  private readonly desk;

  constructor(
    private readonly seed: number,
    readonly client: Client,
  ) {
    this.isUnlucky = this.below(2) === 0;
    this.desk = openDesk(join(client.folders.config, 'card'));
  }

  /** From 0 on. The same seed gives the same numbers. */
  below(limit: number): number {
    const draw = createHash('md5').update(`${this.seed} ${this.draws++}`);
    return draw.digest().readUInt32BE() % limit;
  }

  oneOf<T>(choices: readonly T[]): T {
    return choices[this.below(choices.length)]!;
  }

  /** From now on these cards are in the reader; the client talks to the first. */
  async plugIn(...names: CardName[]): Promise<void> {
    const { inserted } = this.desk.read();
    if (`${inserted.map(({ card }) => card)}` === `${names}`) return;
    this.desk.change((desk) => {
      while (desk.inserted.length > 0) pullOut(desk, 0);
    });
    if (inserted.length > 0) await pause(HANDS_MS);
    this.desk.change((desk) => {
      for (const [place, name] of names.entries()) plugIn(desk, name, place);
    });
  }

  private get cards(): [CardName, Card][] {
    return Object.entries(this.desk.read().cards) as [CardName, Card][];
  }

  private get userId(): string {
    return this.client.server.world.accounts.byPhone(PHONE)!.userId;
  }

  /** The one that the service has sent last, or else knows as the account's. */
  get rightCard(): CardName {
    const { cards, recoveries } = this.client.server.world;
    const right = recoveries.openCase(this.userId)?.newCardSn ?? cards.boundTo(this.userId).at(-1)?.serial;
    return this.cards.find(([, { serial }]) => serial === right)?.[0] ?? 'own';
  }

  get otherCard(): CardName {
    return this.rightCard === 'own' ? 'other' : 'own';
  }

  /** Among the moves, too. */
  told<T>(fault: T): T {
    this.moves.push(`  ${JSON.stringify(fault)}`);
    return fault;
  }

  async sleep(): Promise<void> {
    this.client.power.suspend();
    await pause(HANDS_MS);
    this.client.power.resume();
  }

  /** On somebody else's computer. While a replacement is under way the service would take no other application. */
  async lockPin(): Promise<void> {
    if (!this.isUnlucky || this.client.server.world.recoveries.openCase(this.userId)) return;
    const name = this.rightCard;
    await this.plugIn();
    this.desk.change(({ cards }) => void Object.assign(cards[name]!, { tries: 0 }));
    this.isLocked = true;
  }

  /** For as long as the card has it. */
  forgetPin(): void {
    this.forgottenPin = this.desk.read().cards[this.rightCard]!.pin;
  }

  reportLost(): void {
    const { cards, store } = this.client.server.world;
    const card = cards.inService(this.userId);
    if (this.isUnlucky && card && store.isOpen) cards.update(card.cardId, { lost: true });
  }

  /** Brings a new card, if the owner has applied for one. */
  async deliver(): Promise<void> {
    const { recoveries, store } = this.client.server.world;
    if (!store.isOpen || recoveries.openCase(this.userId)?.state !== 'submitted') return;
    const name = this.otherCard;
    await this.plugIn();
    this.desk.change(({ cards }) => void delete cards[name]);
    await this.plugIn(name);
    this.client.server.approveRecovery(PHONE, this.client.card.identity().serial);
    this.moves.push('a new card has come');
  }

  /** What the window shows once it is at rest. Whatever the system asks is called off. */
  async screen(): Promise<Screen> {
    const end = performance.now() + 60_000;
    for (let last = ''; ; await pause(100)) {
      for (const { shown } = this.client.dialogs; this.closedDialogs < shown.length; this.closedDialogs++)
        this.client.dialogs.answer('close');
      // While it loads there is none.
      const screen = await this.client.page.evaluate(look).catch(() => null);
      if (performance.now() > end) throw new Error('the window is busy for good');
      if (screen?.text && !screen.isBusy && screen.text === last) return screen;
      last = screen?.text ?? '';
    }
  }

  /** Each card has two PINs of its own, which take turns, so that a PIN tells whom it was typed for. */
  private pinFor(label: string): string {
    const { cards, inserted } = this.desk.read();
    const { serial, pin } = cards[inserted[0]?.card ?? 'own']!;
    const [one, two] = ['1', '2'].map((first) => first + serial.slice(-7)) as [string, string];
    if (/新|确认/.test(label)) {
      this.forgottenPin = null;
      return pin === one ? two : one;
    }
    if (pin === this.forgottenPin) return '';
    return pin === FACTORY_PIN ? one : pin;
  }

  private async fillIn({ offers }: Screen): Promise<void> {
    const { page, server } = this.client;
    for (const { selector, label, kind, isEmpty } of offers) {
      const control = page.locator(selector);
      if (kind === 'checkbox' && isEmpty) await control.check({ timeout: HANDS_MS });
      if (kind === 'combobox' && isEmpty) {
        await control.click({ timeout: HANDS_MS });
        await page.getByRole('menuitem').first().click({ timeout: HANDS_MS });
      }
      if (!['tel', 'text', 'password'].includes(kind)) continue;
      if (label.includes('验证码')) {
        const send = offers.find((offer) => offer.label.includes('获取验证码'));
        if (send) await page.locator(send.selector).click({ timeout: HANDS_MS });
        await this.screen();
      }
      const texts = { 手机号: PHONE, PIN: this.pinFor(label), 密码: PASSWORD, 验证码: server.smsCode(PHONE) };
      const text = Object.entries(texts).find(([asked]) => label.includes(asked))?.[1];
      if (text) await control.fill(text, { timeout: HANDS_MS });
    }
  }

  /** Does what the text asks for; then the big button first, unless another promises more, and not the same for ever. */
  private async press(atRandom = false): Promise<void> {
    const { page } = this.client;
    const { text } = await this.screen();
    if (/未连接|等待连接|重新连接|插拔|多张/.test(text)) {
      await this.plugIn();
      await this.plugIn(this.rightCard);
    }
    await this.fillIn(await this.screen()).catch(() => this.moves.push('the form went away'));
    const { title, isDialog, offers } = await this.screen();
    // The way back out of a dialog is another than the page's below it.
    const spotOf = ({ label, isBig }: Offer) => (isBig || isDialog ? title + label : label);
    const worth = (offer: Offer) => {
      const { label, isBig } = offer;
      const isWished = this.wish.test(label);
      const past = this.pressed[spotOf(offer)] ?? 0;
      return (isBig ? 3 : 0) + (isWished ? 4 : DETOURS.test(label) ? -5 : 0) - 2 * past;
    };
    const buttons = offers.filter(({ kind }) => kind === 'button' || kind === 'submit');
    const chosen = atRandom ? this.oneOf(buttons) : buttons.sort((a, b) => worth(b) - worth(a))[0];
    if (!chosen) return;
    this.moves.push(`  ${title}: ${chosen.label}`);
    const spot = spotOf(chosen);
    this.pressed[spot] = (this.pressed[spot] ?? 0) + 1;
    await page
      .locator(chosen.selector)
      .click({ timeout: HANDS_MS })
      .catch(() => this.moves.push('the button went away'));
    if (chosen.label !== '设置并完成') return;
    // Whether a card has its new PIN after no answer, only a try can tell.
    await this.screen();
    this.desk.change(({ cards }) => {
      for (const card of Object.values(cards)) card.refusedPins = [];
    });
  }

  private wants(wish: keyof typeof WISHES): void {
    if (this.wish === WISHES[wish]) return;
    this.moves.push(`wants ${wish}`);
    this.wish = WISHES[wish];
    this.pressed = {};
  }

  /** Without this a life begins with a card that nobody has set up. */
  async keepFiles(): Promise<void> {
    const { client } = this;
    await setUpDrive(client);
    writeFileSync(join(client.drives.folder('M')!, FILE), '');
    await vaultIsReady(client);
    await importBytes(client, `${FILE}.txt`, '');
    await this.sleep();
    this.hasFiles = true;
  }

  async move(): Promise<void> {
    if (this.below(5) < 2) {
      const event = this.oneOf(Object.keys(EVENTS));
      this.moves.push(event);
      await EVENTS[event]!(this);
    } else {
      if (this.below(6) === 0) this.wants(this.oneOf(Object.keys(WISHES) as (keyof typeof WISHES)[]));
      await this.press(this.below(6) === 0);
    }
    this.checkTries();
  }

  /** Looking for the factory PIN costs a try that nobody has typed. */
  private checkTries(): void {
    for (const [name, { refusedPins = [], tries }] of this.cards) {
      const vain = refusedPins.find((pin) => pin !== FACTORY_PIN);
      const typedFor = this.cards.find(([, { serial }]) => vain?.endsWith(serial.slice(-7)))?.[0];
      if (vain) throw new Error(`the card "${name}" has refused a PIN that was typed for "${typedFor}"`);
      if (tries === 0 && !this.isLocked)
        throw new Error(`the card "${name}" was locked by the client itself`);
    }
  }

  /** By the window alone, though with everything at hand. */
  async findBack(): Promise<void> {
    const { client } = this;
    this.moves.push('', 'and in the end');
    await client.server.start();
    this.desk.change((desk) => void Object.assign(desk, { faults: [] }));
    // What was still to befall a request.
    for (let call = 0; call < 3; call++) fetch(client.server.url).catch(() => undefined);
    this.pressed = {};
    for (let presses = 0; presses < PATIENCE; presses++) {
      await this.deliver();
      await this.plugIn(this.rightCard);
      const { text } = await this.screen();
      const status = await ask(client, 'space.status');
      const drive = status.kind === 'open' && client.drives.folder(status.drive.charAt(0));
      if (drive && this.hasFiles && !existsSync(join(drive, FILE)))
        throw new Error('the drive has lost its file');
      if (drive && text.includes(this.hasFiles ? FILE : '还没有资料')) return;
      // Only a computer that is set up for the card can have it reset.
      if (status.kind === 'needs-setup') this.forgottenPin = null;
      const hasPin = status.kind !== 'pin-required' || (!status.newPinDue && this.pinFor('PIN') !== '');
      this.wants(drive ? 'the vault' : hasPin ? 'the drive' : 'a forgotten PIN');
      await this.press();
      this.checkTries();
    }
    throw new Error('no way leads back to the files');
  }
}

/** Whether it came to its end. */
async function live(seed: number): Promise<boolean> {
  const client = await startClient({ server: true, diskBytes: 100 * GIB });
  const life = new Life(seed, client);
  const begun = performance.now();
  try {
    await signUp(client);
    if (life.below(5) > 0) await life.keepFiles();
    for (let moves = 10 + life.below(31); moves > 0; moves--) await life.move();
    await life.findBack();
    console.log(`life ${seed}: ${((performance.now() - begun) / 1000).toFixed(0)} s`);
    return true;
  } catch (error) {
    const last = await client.page.evaluate(look).catch(() => null);
    const story = [`OWNER_SEED=${seed}: ${error}`, ...life.moves, '', last?.text ?? 'the window is gone'];
    console.log(story.join('\n'));
    return false;
  } finally {
    await client.kill();
    await client.server.stop();
    rmSync(dirname(client.folders.home), { recursive: true, force: true });
  }
}

it('always finds the way back to drive and vault', async () => {
  const end = performance.now() + Number(OWNER_MINUTES) * 60_000;
  const first = Number(OWNER_SEED ?? randomInt(1e6));
  const lives = Number(OWNER_LIVES ?? (OWNER_SEED ? 1 : Number.POSITIVE_INFINITY));
  const failed: number[] = [];
  let next = first;
  const liveOn = async () => {
    while (next < first + lives && performance.now() < end) {
      const seed = next++;
      if (!(await live(seed))) failed.push(seed);
    }
  };
  await Promise.all(Array.from({ length: Number(OWNER_AT_ONCE) }, liveOn));
  expect(failed).toEqual([]);
});

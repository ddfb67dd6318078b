// @vitest-environment jsdom
import { lookup } from '@corvel/i18n';
import { act, cleanup, fireEvent, screen } from '@testing-library/react';
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest';
import type {
  FileSaveResult,
  PendingSend,
  PickForSendResult,
  SendResult,
  TimelineItem,
  TimelinePage,
  VaultSaveResult,
} from '#shared/conversation';
import type { TaskStatus } from '#shared/tasks';
import { requestConversationTarget } from '../kit';
import { NoticeFeeder } from '../notices/notice-feeder';
import { bookOf } from '../overview/sample-answers';
import type { Answers } from '../runtime/bridge-stand-in';
import { held } from '../runtime/held-answer';
import { sampleTask, snapshotOf } from '../tasks/sample-tasks';
import { ConversationPage } from './conversation-page';
import { messageOf, messagesUpTo, pageOf, SAMPLE_PROFILE } from './sample-conversations';
import { fill, press, showMessages, shows } from './show-messages';

/**
 * The name has two dots, so the vault test can tell that only the last extension is cut off: its
 * field starts as "a.tar".
 */
const FILE = messageOf(1, { file: { name: 'a.tar.gz', ext: 'gz', size: 1 } });
const PICKED: PickForSendResult = {
  state: 'picked',
  token: 't',
  fileName: 'a',
  extension: '',
  size: 1,
  source: 'local',
};

let page: Awaited<ReturnType<typeof showMessages>>;
/**
 * The default answers in `show` read `messages` and `pending` at the time of each request. A test
 * can therefore change them and reload, without registering a new answer.
 */
let messages: TimelineItem[];
let pending: PendingSend[];
let revision: number;

// This runs before the `beforeEach` of the inner groups, so the clock and the data are in place by
// the time those call `show`.
beforeEach(() => {
  vi.useFakeTimers();
  vi.spyOn(document, 'hasFocus').mockReturnValue(true);
  [messages, pending, revision] = [[FILE], [], 0];
});
// Unmounting comes first, so that timers started under the fake clock are also cleared under it.
afterEach(() => {
  cleanup();
  vi.useRealTimers();
});

async function show(answers: Answers = {}) {
  // The target is requested before the page is rendered, so the tests begin with this conversation
  // open.
  requestConversationTarget({ kind: 'conversation', conversationId: 'shen' });
  // `answers` is spread last, so a test can replace the defaults. NoticeFeeder is rendered beside
  // the page because several tests look for messages that must outlast a screen or dialog.
  page = await showMessages(
    <>
      <ConversationPage />
      <NoticeFeeder />
    </>,
    {
      'conversation.timeline': () => pageOf(messages, undefined, pending),
      'conversation.pending': () => pending,
      'vault.folders': () => ({ ok: true, folders: [] }),
      ...answers,
    },
  );
}

const pass = (ms: number) => act(() => vi.advanceTimersByTimeAsync(ms));
/**
 * Counting up before use gives each status a revision of its own: the first in a test is 1, the
 * next 2.
 */
const revise = () => page.send('host.conversation.status', { kind: 'ready', revision: ++revision });
/**
 * A changed revision reloads only after 300 ms of quiet, so the clock has to be moved before the
 * result can be seen.
 */
async function reloaded() {
  await revise();
  await pass(300);
}
const pullCard = () => page.send('host.conversation.status', { kind: 'card', card: { kind: 'no-card' } });
const open = (conversationId: string) =>
  act(async () => requestConversationTarget({ kind: 'conversation', conversationId }));
const field = () => screen.getByTestId<HTMLTextAreaElement>('conv-compose-field');
const texts = () => screen.queryAllByTestId('conv-message-text').map((bubble) => bubble.textContent);
const statuses = () => screen.queryAllByTestId('conv-message-status').map((status) => status.textContent);
const write = (text: string) => fill('conv-compose-field', text);
const pressCtrlEnter = () => act(async () => fireEvent.keyDown(field(), { key: 'Enter', ctrlKey: true }));
async function send(text: string) {
  await write(text);
  await press('conv-compose-send');
}

describe('a text', () => {
  // The answer is held back until `give`, which lets a test look at the page while the send is
  // still on its way.
  const sending = held<SendResult>();
  beforeEach(() => show({ 'conversation.sendText': sending.ask }));

  it('stands in the timeline at once, and once, in whichever order the news of it come', async () => {
    await send('好');
    // The row is there and the field is empty before any answer has come.
    expect([texts(), statuses(), field().value]).toEqual([['好'], ['正在发送'], '']);
    // Now the host reports the same send as pending. It must be matched with the row already
    // shown, or the text would stand there twice.
    pending = [{ clientMessageId: 'c', text: '好', state: 'sending' }];
    await reloaded();
    expect(texts()).toEqual(['好']);

    // The answer before the timeline, and the same words again.
    const reading = held<TimelinePage>();
    // From here the timeline is held back as well, so the answer to the send is what changes the
    // first row to sent.
    page.bridge.answer({ 'conversation.timeline': reading.ask });
    await sending.give({ state: 'sent', seq: 2, messageId: 'm-2' });
    await send('好');
    // Two sends with the same words stay two rows, each with its own status.
    expect(statuses()).toEqual(['已发送', '正在发送']);
    messages.push(messageOf(2, { fromMe: true, text: '好', delivered: true }));
    await reading.give(pageOf(messages));
    expect(statuses()).toEqual(['已送达', '正在发送']);

    // The timeline before the answer.
    await reloaded();
    // The third message reaches the timeline while its send is unanswered. The row counts as sent
    // from then on, and the later answer must neither add a row nor change one.
    await reading.give(pageOf([...messages, messageOf(3, { fromMe: true, text: '好' })]));
    expect(statuses()).toEqual(['已送达', '已发送']);
    await sending.give({ state: 'sent', seq: 3, messageId: 'm-3' });
    expect(statuses()).toEqual(['已送达', '已发送']);
  });

  // The failed text is put in front of the newer one on a line of its own: "一" and then "二" give
  // "一\n二". The contact book is open when the failure comes, so the draft has to survive without
  // its field on the screen.
  it('goes back before what was written meanwhile, also when it fails while the contact book is open', async () => {
    await send('一');
    await write('二');
    await press('conv-open-contacts');
    await sending.give({ state: 'failed', reason: 'network' });
    expect(shows('conv.compose.failed')).toBe(true);
    await press('contacts-back');
    expect([field().value, texts()]).toEqual(['一\n二', []]);
  });

  describe('that is sent by key while another is on its way', () => {
    const asked = () => page.bridge.sent('conversation.sendText').map(({ text }) => text);
    // Three texts are sent without an answer in between. Two of them are the same, so matching by
    // words alone would confuse them.
    beforeEach(async () => {
      for (const text of ['好', '好', '三']) {
        await write(text);
        await pressCtrlEnter();
      }
    });

    it('has its row at once, and leaves in its turn', async () => {
      // All three have rows, but only the first has been asked for: the others wait for its
      // answer.
      expect([texts(), field().value, asked()]).toEqual([['好', '好', '三'], '', ['好']]);
      // The timeline already holds the first text, yet the second leaves only once the first send
      // has been answered.
      messages.push(messageOf(2, { fromMe: true, text: '好' }));
      await reloaded();
      expect(statuses()).toEqual(['已发送', '正在发送', '正在发送']);
      await sending.give({ state: 'sent', seq: 2, messageId: 'm-2' });
      expect([statuses(), asked()]).toEqual([
        ['已发送', '正在发送', '正在发送'],
        ['好', '好'],
      ]);
      // The queue belongs to its conversation: with another one open, the last text still goes to
      // "shen". An unknown outcome doesn't hold up what waits behind it, unlike a failure.
      await open('lin');
      await sending.give({ state: 'unknown', clientMessageId: 'c' });
      expect(page.bridge.sent('conversation.sendText').at(-1)).toEqual({
        conversationId: 'shen',
        text: '三',
      });
    });

    it('goes back with one before it that fails, in the order they were written', async () => {
      await write('四');
      // The failure takes the two waiting texts back with it, ahead of the draft "四". Nothing more
      // was asked for, so sending the joined text makes the second request.
      await sending.give({ state: 'failed', reason: 'network' });
      expect([field().value, texts(), asked()]).toEqual(['好\n好\n三\n四', [], ['好']]);
      await pressCtrlEnter();
      expect(asked()).toHaveLength(2);
    });

    // The card goes while the first text is on its way. Even with the status ready again and that
    // text sent, the waiting ones are not sent, and the user is told so.
    it('is told as not sent when the card goes first', async () => {
      await pullCard();
      await revise();
      await sending.give({ state: 'sent', seq: 2, messageId: 'm-2' });
      expect([shows('conv.status.not-sent'), asked()]).toEqual([true, ['好']]);
    });
  });

  it('keeps its row when the same words are in a timeline that was still being read', async () => {
    // The reading of "lin" is still open when "好" is sent there. The answer brings an older "好"
    // with `seq` 1, which must not be taken for the new one, so two rows remain.
    const reading = held<TimelinePage>();
    page.bridge.answer({ 'conversation.timeline': reading.ask });
    await open('lin');
    await send('好');
    await reading.give(pageOf([messageOf(1, { fromMe: true, text: '好' })]));
    expect(statuses()).toEqual(['已发送', '正在发送']);
  });

  it('leaves the reader of older messages in place as it arrives; a new message is shown', async () => {
    const timeline = screen.getByTestId('conv-timeline');
    await send('好');
    // A position of 0 is the newest end, and a negative one lies further back among older
    // messages.
    timeline.scrollTop = -500;
    messages.push(messageOf(2, { fromMe: true, text: '好' }));
    await sending.give({ state: 'sent', seq: 2, messageId: 'm-2' });
    expect(timeline.scrollTop).toBe(-500);
    // This message is from the other person. Its arrival moves the view to the newest end, whereas
    // the arrival of the user's own text left it at -500.
    messages.push(messageOf(3));
    await reloaded();
    expect(timeline.scrollTop).toBe(0);
  });

  it('ends with the card, whichever screen is shown, and is not said to be back then', async () => {
    await send('一');
    await write('二');
    await press('conv-open-contacts');
    await pullCard();
    // The failure arrives after the card has gone. It is told as not sent, since the usual message
    // would speak of a text that is back in the field, and nothing is put back there.
    await sending.give({ state: 'failed', reason: 'not-ready' });
    expect([shows('conv.compose.failed'), shows('conv.status.not-sent')]).toEqual([false, true]);
    await revise();
    await press('contacts-back');
    expect([field().value, texts()]).toEqual(['', []]);
  });

  // The counter appears above 4500 and sending stops above 5000, so 4501 is still sent and 5001 is
  // not.
  it.each([
    [4500, '', 1],
    [4501, '4501/5000', 1],
    [5001, `${lookup('conv.compose.too-long')} 5001/5000`, 0],
  ])('of %i code points shows "%s"', async (count, counter, sent) => {
    // Each of these characters takes two UTF-16 units, so 4500 of them have a `length` of 9000.
    // Counting by `length` would refuse the first case.
    await write('😀'.repeat(count));
    expect(screen.getByTestId('conv-compose-count').textContent).toBe(counter);
    await pressCtrlEnter();
    expect(page.bridge.sent('conversation.sendText')).toHaveLength(sent);
  });
});

// `progress` tells the two cases apart: a text goes back into the field with advice to send it
// again, while for a file the row just goes, with no name left in the field.
it.each([
  ['a text', undefined, 'a.pdf', true],
  ['a file, whose job can go on,', { phase: 'uploading', done: 1, total: 1 } as const, '', false],
])('after a check that finds no trace of %s the field holds what is to be sent again', async (...row) => {
  const [, progress, value, isToSendAgain] = row;
  pending = [{ clientMessageId: 'c', text: 'a.pdf', state: 'unknown', progress }];
  await show({ 'conversation.checkSend': () => ({ state: 'not-sent' }) });
  // Emptied only after `show`, so the page has the open send on display first and finds it gone
  // when it reads again.
  pending = [];
  await press('conv-message-action');
  expect([field().value, statuses(), shows('conv.status.not-sent')]).toEqual([value, [], isToSendAgain]);
});

it('calls no send open that has arrived by itself before the check', async () => {
  pending = [{ clientMessageId: 'c', text: '你好', state: 'unknown' }];
  await show({ 'conversation.checkSend': () => ({ state: 'failed', reason: 'not-found' }) });
  // The text arrives in the timeline although the check finds nothing. The arrival counts, so no
  // unknown outcome is announced.
  [messages, pending] = [[messageOf(2, { fromMe: true, text: '你好' })], []];
  await press('conv-message-action');
  expect([texts(), shows('conv.contacts.op.unknown')]).toEqual([['你好'], false]);
});

it('checks a send once at a time, though its conversation is left and opened again', async () => {
  pending = [{ clientMessageId: 'c', text: '一', state: 'unknown' }];
  // This promise never settles, so the first check is still running when the conversation is
  // opened again. The second press must find that out and send no request.
  await show({ 'conversation.checkSend': () => new Promise(() => undefined) });
  await press('conv-message-action');
  await open('lin');
  await open('shen');
  await press('conv-message-action');
  expect(page.bridge.sent('conversation.checkSend')).toHaveLength(1);
});

it('reloads once after a burst of changes, and asks for each profile once for all who want it', async () => {
  await show();
  const counts = () =>
    (['conversation.timeline', 'conversation.peerProfile'] as const).map(
      (method) => page.bridge.sent(method).length,
    );
  // One reading of the timeline, and four requests for profiles although more than one part of the
  // page may want the same one.
  expect(counts()).toEqual([1, 4]);
  await revise();
  await pass(100);
  // The second change comes 100 ms after the first and starts the wait anew: 299 ms later nothing
  // has been read, and one more millisecond brings the single reload.
  await revise();
  await pass(299);
  expect(counts()[0]).toBe(1);
  await pass(1);
  expect(counts()[0]).toBe(2);
  // Taken after the first reload, so the comparison below measures the second alone: one more
  // timeline and four more profiles.
  const before = counts()[1]!;
  await reloaded();
  expect(counts()).toEqual([3, before + 4]);
});

it('keeps the keyboard in the timeline when the button for older messages goes away', async () => {
  // Pressing the button loads the rest of the 60 messages, and the button goes. Focus on a removed
  // element would be lost, so it has to move to the timeline.
  messages = messagesUpTo(60);
  await show({ 'conversation.timeline': ({ beforeSeq }) => pageOf(messages, beforeSeq) });
  screen.getByTestId('conv-timeline-older').focus();
  await press('conv-timeline-older');
  expect([texts().length, screen.queryByTestId('conv-timeline-older')]).toEqual([60, null]);
  expect(document.activeElement).toBe(screen.getByTestId('conv-timeline'));
});

it('leads somebody without contacts to the contact book', async () => {
  await show({
    'conversation.contacts': () => bookOf(),
    'conversation.list': () => ({ ok: true, conversations: [] }),
  });
  await press('conv-idle-start');
  expect([screen.queryByRole('dialog'), shows('conv.contacts.empty.contacts')]).toEqual([null, true]);
  expect(screen.getByTestId('contacts-back')).toBeTruthy();
});

it('marks as read only what can be seen, once', async () => {
  await show();
  const marks = () => page.bridge.sent('conversation.markRead').map(({ upToSeq }) => upToSeq);
  const focusWindow = (has: boolean) => {
    // The mock is changed before the event is fired, so a handler that asks the document finds the
    // new state.
    vi.spyOn(document, 'hasFocus').mockReturnValue(has);
    return act(async () => fireEvent(window, new Event(has ? 'focus' : 'blur')));
  };
  // Message 2 arrives while the window has no focus, and the user's own profile covers the
  // timeline when the focus returns. Neither moment counts as seen, so only 1 is marked.
  await focusWindow(false);
  messages.push(messageOf(2));
  await reloaded();
  await press('conv-self');
  await focusWindow(true);
  expect(marks()).toEqual([1]);
  // Closing the profile brings message 2 into view and marks it; the reload after it must not mark
  // it again.
  await press('profile-back');
  await reloaded();
  expect(marks()).toEqual([1, 2]);
});

it('offers the first-use editor once', async () => {
  await show({
    'conversation.myProfile': () => ({ ...SAMPLE_PROFILE, onboarding: 'pending' }),
    'conversation.deferOnboarding': () => ({ state: 'failed', reason: 'failed' }),
  });
  // Putting the editor off fails, and then the card goes and comes back with the profile still
  // 'pending'. The failure is told, but the editor is not offered a second time.
  await press('profile-leave');
  await pullCard();
  await reloaded();
  expect([shows('conv.profile.defer-failed'), screen.queryByTestId('profile-page')]).toEqual([true, null]);
});

describe('a picked file', () => {
  const picking = held<PickForSendResult>();
  // Lists the tokens that were given back. A picked file has to be either sent or released, so
  // each test below checks which of the two happened.
  const released = () => page.bridge.sent('conversation.releasePicked').map(({ token }) => token);
  // Each test starts with the pick asked for and unanswered, so it can choose whether the dialog
  // is left before or after the file is there.
  beforeEach(async () => {
    await show({
      'conversation.pickFileForSend': picking.ask,
      'conversation.sendPicked': () => ({ state: 'failed', reason: 'source-changed' }),
    });
    await press('conv-compose-file');
    await press('add-file-local');
  });

  // Each way of leaving the dialog must release the token exactly once, also when it is the card
  // and not the user that ends it.
  it.each([
    ['going back', () => press('add-file-back')],
    ['Escape', () => act(async () => fireEvent.keyDown(document, { key: 'Escape' }))],
    ['another conversation', () => open('lin')],
    ['the card', pullCard],
  ])('is released with %s', async (_, leave) => {
    await picking.give(PICKED);
    await leave();
    expect(released()).toEqual(['t']);
  });

  // Here the token comes only after the dialog has closed, so the release can't depend on the
  // dialog still being there.
  it('is released when its dialog has gone before the pick ends', async () => {
    await open('lin');
    await picking.give(PICKED);
    expect([released(), screen.queryByRole('dialog')]).toEqual([['t'], null]);
  });

  // The send fails, yet nothing is released: with the confirmation the token passes to
  // `sendPicked`, and the page gives it back no more.
  it('is sent and not released once confirmed', async () => {
    await picking.give(PICKED);
    await press('add-file-confirm');
    expect(page.bridge.sent('conversation.sendPicked')).toEqual([{ conversationId: 'shen', token: 't' }]);
    expect([released(), shows('conv.file.err.changed')]).toEqual([[], true]);
  });

  // Only 'not-ready' brings the advice to send again; the other two endings must not show it.
  it.each([
    ['not-ready', true],
    ['failed', false],
    ['cancelled', false],
  ] as const)('whose sending ends as %s is to be sent again: %s', async (reason, isAdvised) => {
    page.bridge.answer({ 'conversation.sendPicked': () => ({ state: 'failed', reason }) });
    await picking.give(PICKED);
    await press('add-file-confirm');
    expect(shows('conv.contacts.op.failed')).toBe(isAdvised);
  });
});

// The second press is for the same message with another destination and is dropped while the first
// save runs. In "lin" the same `seq` goes through, so a running save is known by conversation and
// number together.
it('saves a message once at a time, and the same number of another conversation beside it', async () => {
  const saving = held<FileSaveResult>();
  await show({ 'conversation.saveFile': saving.ask });
  await press('conv-file-save');
  await press('conv-file-space');
  await open('lin');
  await press('conv-file-space');
  expect(page.bridge.sent('conversation.saveFile')).toEqual([
    { conversationId: 'shen', seq: 1, at: 'local' },
    { conversationId: 'lin', seq: 1, at: 'space' },
  ]);
  await saving.give({ state: 'failed', reason: 'outside-space' });
  expect(shows('conv.file.save.outside')).toBe(true);
});

// A null result marks names that are refused before any request, which is why the last check
// expects no call for them. Errors that another name or folder can mend keep the dialog open; the
// other endings close it.
it.each<[string, VaultSaveResult | null, Parameters<typeof shows>[0], boolean]>([
  [' ', null, 'assets.import.name-required', true],
  ['a/b', null, 'assets.name.invalid-chars', true],
  ['b', { state: 'failed', reason: 'name-conflict' }, 'assets.import.name-conflict', true],
  ['b', { state: 'failed', reason: 'folder-not-found' }, 'assets.import.folder-gone', true],
  ['b', { state: 'interrupted' }, 'conv.file.vault.interrupted', false],
  ['b', { state: 'unknown', opId: 'o' }, 'conv.file.vault.failed', false],
])('saving "%s" to the vault, answered %j, says %s', async (name, result, text, staysOpen) => {
  await show({ 'conversation.saveToVault': () => result! });
  await press('conv-file-vault');
  expect(screen.getByTestId<HTMLInputElement>('save-vault-name').value).toBe('a.tar');
  await fill('save-vault-name', name);
  await press('save-vault-submit');
  expect([shows(text), screen.queryByRole('dialog') !== null]).toEqual([true, staysOpen]);
  expect(page.bridge.sent('conversation.saveToVault')).toHaveLength(result ? 1 : 0);
});

it('lets the user go while a save to the vault waits for the network, and tells how it ended', async () => {
  const saving = held<VaultSaveResult>();
  await show({ 'conversation.saveToVault': saving.ask });
  const jobIs = (status: TaskStatus) =>
    page.send(
      'host.tasks.state',
      snapshotOf([sampleTask('t', 'conv-save-file', { name: 'a.tar.gz', status })]),
    );
  await press('conv-file-vault');
  await press('save-vault-submit');
  // While the job merely runs, there is no button to leave by. It appears once the job has waited
  // for the network, and it stays when the job runs again.
  await jobIs('running');
  expect(screen.queryByTestId('save-vault-tasks')).toBeNull();
  await jobIs('waiting-network');
  await jobIs('running');
  expect(shows('tasks.reason.waiting-network')).toBe(true);
  await press('save-vault-tasks');
  expect(page.bridge.sent('nav.request')).toMatchObject([{ moduleId: 'tasks' }]);
  // With the dialog gone and another conversation open, the end of the save must still reach the
  // user as a notice.
  await open('lin');
  await saving.give({ state: 'failed', reason: 'disk-space' });
  expect(shows('assets.storage.disk-space')).toBe(true);
});

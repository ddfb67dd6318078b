// @vitest-environment jsdom
import type { TextKey } from '@corvel/i18n';
import { cleanup, screen } from '@testing-library/react';
import { afterEach, expect, it } from 'vitest';
import type { RelationshipActionResult, RemarkSaveResult, RequestCheckResult } from '#shared/conversation';
import { fill, press, showMessages, shows } from '../conversation/show-messages';
import { contactOf } from '../overview/sample-answers';
import type { Answers } from '../runtime/bridge-stand-in';
import { ContactsScreen } from './contacts-screen';

// Unmounts what a test rendered, so the next test's queries don't find elements of the last one.
afterEach(cleanup);

const nothing = () => undefined;
const show = (answers: Answers) =>
  showMessages(<ContactsScreen onBack={nothing} onOpenConversation={nothing} />, answers);

/**
 * Goes from the contact book through the dialog up to a sent request. The callers give answers for
 * the calls under test; the search has to be answered by the sample data that showMessages brings
 * along.
 */
async function sendRequest(answers: Answers) {
  await show(answers);
  await press('contacts-add');
  await fill('add-contact-query', '8024466135');
  await press('add-contact-find');
  await press('add-contact-send');
}

// A click puts the focus on the tab, and the dialog has to move it on to the query field.
it('lets the number be typed at once after a click on its tab', async () => {
  await show({});
  await press('contacts-add');
  await press('tab-phone');
  expect(document.activeElement).toBe(screen.getByTestId('add-contact-query'));
});

/** The dialog's main button, or else the tab that is open. */
const nextStep = () =>
  document.querySelector<HTMLElement>('[role="dialog"] [data-variant="filled"]')?.dataset.testid ??
  screen.getByRole('tab', { selected: true }).dataset.testid;

// The last column is where the user stands afterwards. A done request closes the dialog and opens
// the tab that holds the person; the others stay in the dialog, at the button for the next try.
it.each<[RelationshipActionResult, TextKey, string]>([
  [
    { state: 'done', contact: contactOf('u', { state: 'outgoing' }) },
    'conv.contacts.done.sent',
    'tab-outgoing',
  ],
  [
    { state: 'done', contact: contactOf('u', { state: 'active' }) },
    'conv.contacts.done.accepted',
    'tab-contacts',
  ],
  [{ state: 'unknown' }, 'conv.add.unknown', 'add-contact-check'],
  [{ state: 'failed', reason: 'cooldown' }, 'conv.add.cooldown', 'add-contact-send'],
  [{ state: 'failed', reason: 'search-again' }, 'conv.add.not-found', 'add-contact-find'],
])('a request answered %j says %s, and goes on at %s', async (result, text, next) => {
  // Text and next step are compared as one pair, so a failure shows both at once.
  await sendRequest({ 'conversation.sendRequest': () => result });
  expect([shows(text), nextStep()]).toEqual([true, next]);
});

// Pending leads out of the dialog, and 'not-sent' allows sending again. The other answers don't
// settle whether a new request is fine, so the check must still be the main button.
it.each<[RequestCheckResult, string]>([
  [{ state: 'done', request: 'pending' }, 'tab-outgoing'],
  [{ state: 'done', request: 'not-sent' }, 'add-contact-send'],
  [{ state: 'done', request: 'declined' }, 'add-contact-check'],
  [{ state: 'failed', reason: 'network' }, 'add-contact-check'],
  [{ state: 'unknown' }, 'add-contact-check'],
])('after an open outcome, a check answered %j leads to %s', async (result, next) => {
  await sendRequest({
    'conversation.sendRequest': () => ({ state: 'unknown' }),
    'conversation.checkRequest': () => result,
  });
  await press('add-contact-check');
  expect(nextStep()).toBe(next);
});

// Opening the screen reads the book once. A successful answer doesn't ask for another read, so the
// count stays at 1; an unknown or failed one reloads to find out how things stand, which makes 2.
it.each<[RelationshipActionResult, TextKey, number]>([
  [{ state: 'done', contact: null }, 'conv.contacts.done.declined', 1],
  [{ state: 'unknown' }, 'conv.contacts.op.unknown', 2],
  [{ state: 'failed', reason: 'request-closed' }, 'conv.contacts.op.closed', 2],
  [{ state: 'failed', reason: 'network' }, 'conv.contacts.op.failed', 2],
])('declining, answered %j, says %s; reads of the book: %i', async (result, text, reads) => {
  const { bridge } = await show({ 'conversation.respond': () => result });
  await press('tab-incoming');
  await press('contacts-row-decline');
  // Exactly one call is expected, which also rules out a silent retry after a failure.
  expect(bridge.sent('conversation.respond')).toEqual([{ requestId: 'request-xu', action: 'decline' }]);
  expect([shows(text), bridge.sent('conversation.contacts').length]).toEqual([true, reads]);
});

// Blanks alone are sent as null, and a leading blank is trimmed. The limit is 32 characters, not
// UTF-16 units: 32 of '𠮷' take 64 units and are still sent, while 33 of '长' take just 33 units and
// are refused.
it.each<[string, RemarkSaveResult, (string | null)[], TextKey]>([
  ['  ', { state: 'saved', remark: null }, [null], 'conv.contacts.done.remark'],
  [` ${'𠮷'.repeat(32)}`, { state: 'unknown' }, ['𠮷'.repeat(32)], 'conv.remark.unknown'],
  ['长'.repeat(33), { state: 'unknown' }, [], 'conv.remark.too-long'],
  ['a', { state: 'failed', reason: 'not-saved' }, ['a'], 'conv.remark.not-saved'],
])('saves the remark "%s", answered %j', async (typed, result, sent, text) => {
  const { bridge } = await show({ 'conversation.setRemark': () => result });
  await press('contacts-row-remark');
  await fill('remark-field', typed);
  await press('remark-save');
  // An empty list means that the remark was refused before anything was sent.
  expect([bridge.sent('conversation.setRemark').map(({ remark }) => remark), shows(text)]).toEqual([
    sent,
    true,
  ]);
});

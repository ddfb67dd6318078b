// @vitest-environment jsdom
import { lookup } from '@corvel/i18n';
import type { Runtime } from '@corvel/page-runtime';
import { RuntimeProvider } from '@corvel/page-runtime/react';
import { act, cleanup, fireEvent, render, screen, waitFor, within } from '@testing-library/react';
import userEvent from '@testing-library/user-event';
import { afterEach, beforeEach, describe, expect, it } from 'vitest';
import type { Contact, RelationshipActionResult } from '#shared/conversation';
import { SnackbarStack } from '../kit';
import { takeConversationTarget } from '../kit/signals';
import { BridgeStandIn } from '../runtime/bridge-stand-in';
import { createClientRuntime } from '../runtime/create-client-runtime';
import { NoticeFeeder } from './notice-feeder';
import { NotificationDrawer } from './notification-drawer';

/**
 * The cast lets this stand for a contact although it has four fields only; a test that depends on
 * another one has to add it here.
 */
const incoming = { requestId: 'q', userId: 'u', remark: 'Lin', requestedAt: null } as Contact;

describe('notices', () => {
  let bridge: BridgeStandIn;
  let runtime: Runtime;
  // Spread last into the answer to `conversation.contacts`, and read anew at each request, so
  // assigning it changes what the next reading finds.
  let book: { incoming: Contact[] };
  /** The list of conversations is answered once this has settled. */
  let listed: Promise<void>;
  // Settles the request made last, so a test decides how long an answer stays under way. It has no
  // value until `conversation.respond` has been called.
  let respond: (result: RelationshipActionResult) => void;

  beforeEach(() => {
    book = { incoming: [incoming] };
    listed = Promise.resolve();
    bridge = new BridgeStandIn({
      'conversation.list': () => listed.then(() => ({ ok: true, conversations: [] })),
      'conversation.contacts': () => ({
        ok: true,
        book: { contacts: [], outgoing: [], ended: [], refreshFailed: false, remarks: 'ok', ...book },
      }),
      'conversation.pendingSummary': () => {
        // The summary fails in all of these tests, so the notices they expect have to come about
        // without it.
        throw new Error('no summary');
      },
      'conversation.respond': () =>
        new Promise<RelationshipActionResult>((resolve) => {
          respond = resolve;
        }),
      'nav.request': () => ({ ok: true, kind: 'ungoverned', moduleId: 'messaging', snapshotRevision: 1 }),
    }).install();
    runtime = createClientRuntime();
    // In this state there is no card notice, which leaves the tests about requests with a single
    // item to find.
    runtime.atoms.get('space.status').set({ kind: 'not-open' });
    runtime.atoms.get('ui.drawer').set('notifications');
    // `show` is declared further down, which works because the hook runs only after the body of
    // `describe` has finished.
    show();
  });
  afterEach(cleanup);

  const show = () =>
    render(
      <RuntimeProvider runtime={runtime}>
        <SnackbarStack>
          <NotificationDrawer />
          <NoticeFeeder />
        </SnackbarStack>
      </RuntimeProvider>,
    );

  // Another revision stands for changed conversations: `ready(2)` after `ready(1)` has to bring a
  // second reading.
  const ready = (revision: number) =>
    act(() => runtime.atoms.get('conversation.status').set({ kind: 'ready', revision }));
  const kinds = () => screen.queryAllByTestId('notice-item').map(({ dataset }) => dataset.kind);

  it('hold back conversations until they are available, but not the card', async () => {
    expect(screen.getByText(lookup('notice.v12.restricted'))).toBeTruthy();
    // Nothing is listed at this point either, but saying so would be wrong while conversations
    // can't be read.
    expect(screen.queryByTestId('notice-empty')).toBeNull();
    act(() => runtime.atoms.get('space.status').set({ kind: 'pin-required' }));
    expect(kinds()).toEqual(['card']);
    ready(1);
    await waitFor(() => expect(kinds()).toEqual(['card', 'request']));
    // Two are unread, the card and the request, as neither has been activated.
    expect(screen.getByTestId('notice-unread').textContent).toBe(lookup('notice.v12.unread', { n: 2 }));
  });

  it('lead to where they are dealt with, by keyboard too', async () => {
    ready(1);
    const item = await screen.findByTestId('notice-item');
    item.focus();
    await userEvent.keyboard('{Enter}');
    // The drawer closes at once, whereas the change of section has to be waited for.
    expect(runtime.atoms.get('ui.drawer').get()).toBeNull();
    await waitFor(() => expect(runtime.atoms.get('nav.section').get()).toBe('messaging'));
    expect(takeConversationTarget()).toEqual({ kind: 'contacts', tab: 'incoming' });
    // Activating the notice marked it as seen before it led away.
    expect(item.dataset.unread).toBeUndefined();
  });

  it('keep to the latest reading when an older one is answered after it', async () => {
    let answerOlder = () => {};
    // The executor runs immediately, so `answerOlder` is the real resolver before the first
    // reading begins.
    listed = new Promise((resolve) => {
      answerOlder = resolve;
    });
    book = { incoming: [] };
    ready(1);
    // A timer fires after the promise callbacks already queued, and `act` then lets React draw
    // what they changed.
    const turn = () => act(() => new Promise<void>((resolve) => setTimeout(resolve)));
    // The first reading has to ask while the list is held back and the book is empty. Without this
    // turn it could pick up the values assigned next, and there would be no older answer to tell
    // apart.
    await turn();
    listed = Promise.resolve();
    book = { incoming: [incoming] };
    ready(2);
    await waitFor(() => expect(kinds()).toEqual(['request']));
    answerOlder();
    // Gives the late answer time to do harm: it belongs to the empty book, so applying it would
    // remove the request.
    await turn();
    expect(kinds()).toEqual(['request']);
  });

  it('are new again when they come back after they were seen', () => {
    // Hides the outer `show` within this test: it changes the state of the space and renders
    // nothing.
    const show = (kind: 'pin-required' | 'not-open') =>
      act(() => runtime.atoms.get('space.status').set({ kind }));
    const isUnread = () => screen.getByTestId('notice-item').dataset.unread !== undefined;
    show('pin-required');
    fireEvent.click(screen.getByTestId('notice-item'));
    // Activating the card put its own drawer in place of this one, so the notices have to be
    // opened again.
    act(() => runtime.atoms.get('ui.drawer').set('notifications'));
    expect(isUnread()).toBe(false);
    // The notice goes away here, and its seen mark has to go with it, or the next one would arrive
    // already read.
    show('not-open');
    show('pin-required');
    expect(isUnread()).toBe(true);
  });

  it('stay seen after setup has had the window', async () => {
    ready(1);
    fireEvent.click(await screen.findByTestId('notice-item'));
    // Unmounts the whole tree but keeps the runtime, so the seen mark has to outlive the
    // components.
    cleanup();
    show();
    expect((await screen.findByTestId('notice-item')).dataset.unread).toBeUndefined();
  });

  it('answer a request in place, once, and look again afterwards', async () => {
    ready(1);
    const item = await screen.findByTestId('notice-item');
    await userEvent.click(within(item).getByTestId('notice-accept'));
    // `respond` hasn't been called yet, so the answer is still under way and both choices are
    // meant to be closed.
    expect(within(item).getByTestId('notice-decline').hasAttribute('disabled')).toBe(true);
    // Pressing a button inside the item mustn't count as activating it, which would have closed
    // the drawer.
    expect(runtime.atoms.get('ui.drawer').get()).toBe('notifications');
    // Changed before the answer arrives, because the answer sets off the reading that has to find
    // the book empty.
    book = { incoming: [] };
    await act(async () => respond({ state: 'done', contact: incoming }));
    expect(screen.getByText(lookup('conv.contacts.done.accepted'))).toBeTruthy();
    await waitFor(() => expect(screen.getByTestId('notice-empty')).toBeTruthy());
    expect(bridge.requests.filter((method) => method === 'conversation.respond')).toHaveLength(1);
  });
});

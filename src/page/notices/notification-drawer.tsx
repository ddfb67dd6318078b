/*
 * Shows the notices from the notice store in a drawer and acts on them in one of two ways.
 * Activating one marks it as seen, then either switches to the card drawer or closes this one,
 * leaves a target for the screen concerned and navigates to its module. Answering a contact
 * request keeps the drawer open, sends the answer, tells the outcome and asks the store for a new
 * reading. The store holds the items and what has been seen; only the answers under way are kept
 * here.
 */
import { lookup } from '@corvel/i18n';
import { useAtomSelector, useRuntime } from '@corvel/page-runtime/react';
import { useState } from 'react';
import type { ModuleId } from '#shared/modules';
import { Drawer, useTell } from '../kit';
import { requestConversationTarget, requestSettingsItem } from '../kit/signals';
import { useNavigate } from '../navigation/nav-intent';
import { applyDrawerCommand } from '../runtime/drawer-command';
import { NoticeItem } from './notice-item';
import { markNoticeSeen, requestNoticeRefresh, useNotices } from './notice-store';
import type { Notice } from './notices';
import './notification-drawer.css';

export const NOTIFICATION_DRAWER_ID = 'notification-drawer';

/** What wants attention, each leading to where it is dealt with. */
export function NotificationDrawer() {
  const { atoms } = useRuntime();
  const drawerAtom = atoms.get('ui.drawer');
  const open = useAtomSelector(drawerAtom, (drawer) => drawer === 'notifications');
  const { items, restricted, avatars, seen, unseen } = useNotices();
  const { answering, answer } = useRequestAnswers();
  const navigate = useNavigate();

  const close = () => applyDrawerCommand({ kind: 'close' }, { drawerAtom });

  // The mark goes by fingerprint, not by id, just as the list decides what is unread.
  function activate(notice: Notice) {
    markNoticeSeen(notice.fingerprint);
    if (notice.kind === 'card') {
      // The card has a drawer rather than a module, and both share one atom: opening the other
      // replaces this one, so there is nothing to close or navigate to.
      applyDrawerCommand({ kind: 'open', drawer: 'card-status' }, { drawerAtom });
      return;
    }
    close();
    // The argument is evaluated first, so the target has been left before navigation begins.
    void navigate(prepareTarget(notice));
  }

  return (
    <Drawer
      open={open}
      id={NOTIFICATION_DRAWER_ID}
      data-testid="notification-drawer"
      title={lookup('notice.v12.title')}
      closeLabel={lookup('drawer.close')}
      onClose={close}
    >
      <div className="cvl-notices">
        {unseen > 0 && (
          <p className="cvl-notices__unread" data-testid="notice-unread">
            {lookup('notice.v12.unread', { n: unseen })}
          </p>
        )}
        {restricted && <p className="cvl-notices__restricted">{lookup('notice.v12.restricted')}</p>}
        {items.length === 0 && !restricted && (
          <p className="cvl-notices__empty" data-testid="notice-empty">
            {lookup('notice.v12.empty')}
          </p>
        )}
        {items.length > 0 && (
          <ul className="cvl-notices__list" aria-label={lookup('notice.v12.title')}>
            {items.map((notice) => (
              <li key={notice.id}>
                <NoticeItem
                  notice={notice}
                  unread={!seen.has(notice.fingerprint)}
                  picture={notice.relationshipId ? avatars.get(notice.relationshipId) : undefined}
                  answering={answering.has(notice.id)}
                  onActivate={() => activate(notice)}
                  onAnswer={(action) => void answer(notice, action)}
                />
              </li>
            ))}
          </ul>
        )}
      </div>
    </Drawer>
  );
}

/** Leaves word with the screen that deals with the notice, and names its module. */
function prepareTarget({ kind, conversationId }: Notice): ModuleId {
  // A card never gets here, as `activate` returns before; it would otherwise fall to the default
  // and lead to messaging.
  switch (kind) {
    case 'update':
      requestSettingsItem('update');
      return 'settings';
    case 'tasks-attention':
      return 'tasks';
    case 'request':
      requestConversationTarget({ kind: 'contacts', tab: 'incoming' });
      return 'messaging';
    case 'request-unknown':
      requestConversationTarget({ kind: 'contacts', tab: 'outgoing' });
      return 'messaging';
    default:
      // Without a conversation id no target is left, and messaging is opened as it is.
      if (conversationId) requestConversationTarget({ kind: 'conversation', conversationId });
      return 'messaging';
  }
}

type Answer = 'accept' | 'decline';

/** Contact requests answered in place, several at once if need be. */
function useRequestAnswers() {
  // Holds notice ids. Each change makes a new set, since React takes the same object for an
  // unchanged state.
  const [answering, setAnswering] = useState<ReadonlySet<string>>(new Set());
  const tell = useTell();

  async function answer({ id, fingerprint, requestId }: Notice, action: Answer) {
    // A notice without a request id has nothing to answer, and one whose answer is under way is
    // left alone.
    if (!requestId || answering.has(id)) return;
    markNoticeSeen(fingerprint);
    // Built from the current set rather than the one this call saw, because answers overlap: with
    // a under way, b makes {a, b}, and when a is done {b} remains.
    setAnswering((ids) => new Set([...ids, id]));
    // A rejected call becomes the state `unknown` instead of an exception, so the lines below
    // still run and the buttons don't stay disabled.
    const { state } = await cvlClient.conversation
      .respond({ requestId, action })
      .catch(() => ({ state: 'unknown' }) as const);
    setAnswering((ids) => new Set([...ids].filter((other) => other !== id)));
    if (state === 'done') {
      const done = action === 'accept' ? 'conv.contacts.done.accepted' : 'conv.contacts.done.declined';
      tell('success', done);
    } else {
      // A call that broke off may have been carried out all the same, so it has a text of its own,
      // apart from a failure that was reported.
      const open = state === 'unknown' ? 'conv.contacts.op.unknown' : 'conv.contacts.op.failed';
      tell('warning', open);
    }
    // Done after failures too, since the list may no longer match what the request has become.
    requestNoticeRefresh();
  }

  return { answering, answer };
}

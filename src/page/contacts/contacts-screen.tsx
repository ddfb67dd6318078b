/*
 * Shows the contact book and carries out what the user does with it. useContactBook supplies the
 * book, its avatars and a reload; ContactsTable reports row actions to onRow, which opens a
 * dialog, opens a conversation or sends a request. Rows with a request under way are kept in
 * rowBusy, by relationship id, so several can run side by side. Without ready conversations there
 * is no table and no dialog, just the gate.
 */
import { lookup, type TextKey } from '@corvel/i18n';
import { useAtomSelector, useRuntime } from '@corvel/page-runtime/react';
import { useLayoutEffect, useState } from 'react';
import type { Contact, RequestAnswer } from '#shared/conversation';
import { ContactsStatusPanel, ConversationGate } from '../conversation/conversation-gate';
import { CONTACTS_LOADING_VIEW } from '../conversation/gate-view';
import { usePeerAvatars } from '../conversation/use-peer-avatars';
import { AddPersonIcon, Button, PageFrame, useTell } from '../kit';
import { useAnswer } from '../lib/use-answer';
import { isFocusLost, useArrival } from '../lib/use-arrival';
import { AddContactDialog } from './add-contact-dialog';
import { type ContactsTab, ContactsTable, type RowAction } from './contacts-table';
import { RemarkDialog } from './remark-dialog';

export type { ContactsTab };

const RESPOND_DONE_KEYS: Readonly<Record<RequestAnswer, TextKey>> = {
  accept: 'conv.contacts.done.accepted',
  decline: 'conv.contacts.done.declined',
  withdraw: 'conv.contacts.done.withdrawn',
};

export interface ContactsScreenProps {
  initialTab?: ContactsTab;
  onBack: () => void;
  onOpenConversation: (conversationId: string) => void;
}

/**
 * One value for both dialogs, so they can't be open together, and the remark dialog can't be open
 * without its contact.
 */
type OpenDialog = { kind: 'add' } | { kind: 'remark'; contact: Contact };

/** The contact book: contacts, and the requests in both directions. */
export function ContactsScreen({ initialTab = 'contacts', onBack, onOpenConversation }: ContactsScreenProps) {
  const tell = useTell();
  const arrival = useArrival();
  const [tab, setTab] = useState(initialTab);
  const [dialog, setDialog] = useState<OpenDialog | null>(null);
  const [rowBusy, setRowBusy] = useState<ReadonlyMap<string, RowAction>>(new Map());
  const { ready, book, avatars, reload } = useContactBook();
  // Set during rendering, which makes React render again before it shows anything. Clearing the
  // state, and not just hiding the dialog, keeps it from coming back once conversations are ready
  // again.
  if (!ready && dialog) setDialog(null);

  // A request that was answered takes its buttons along.
  // biome-ignore lint/correctness/useExhaustiveDependencies: a new book is the reason to look
  useLayoutEffect(() => {
    // Waits until no row is busy, then moves a lost focus to the selected tab, so that keyboard
    // users don't start over at the top of the page. A focus that is still somewhere is left
    // alone.
    if (isFocusLost() && rowBusy.size === 0) {
      arrival.ref.current
        ?.querySelector<HTMLElement>('[aria-selected="true"]')
        ?.focus({ preventScroll: true });
    }
  }, [book, rowBusy]);

  async function request(action: RequestAnswer | 'check', { relationshipId, requestId, userId }: Contact) {
    // Built from the latest map, not from the one of this render, so requests on two rows don't
    // erase each other's entries. The copy is needed because React compares by identity.
    setRowBusy((rows) => new Map(rows).set(relationshipId, action));
    const { conversation } = cvlClient;
    const asked =
      action === 'check'
        ? conversation.checkRequest({ userId })
        : conversation.respond({ requestId: requestId ?? '', action });
    // A rejected call may still have been carried out, so it is told as unknown and not as failed.
    const result = await asked.catch(() => ({ state: 'unknown' }) as const);
    setRowBusy((rows) => new Map([...rows].filter(([id]) => id !== relationshipId)));
    if (result.state === 'unknown') tell('warning', 'conv.contacts.op.unknown');
    else if (result.state === 'failed') {
      if (result.reason === 'request-closed') tell('warning', 'conv.contacts.op.closed');
      else tell('error', 'conv.contacts.op.failed');
    } else if (action !== 'check') return tell('success', RESPOND_DONE_KEYS[action]);
    // Reached after an unknown or failed result and after a successful check, where the rows on
    // show may be out of date. A successful answer has returned above without a reload.
    reload();
  }

  // 'open' does nothing for a contact that has no conversation id. Whatever is neither 'open' nor
  // 'edit-remark' is a request to the other side.
  function onRow(action: RowAction, contact: Contact) {
    if (action === 'edit-remark') setDialog({ kind: 'remark', contact });
    else if (action !== 'open') void request(action, contact);
    else if (contact.conversationId) onOpenConversation(contact.conversationId);
  }

  // Closes the dialog after a change and reads the book again, so the change doesn't depend on a
  // new revision to appear. Without an argument the current tab stays.
  function finishDialog(nextTab = tab) {
    setDialog(null);
    setTab(nextTab);
    reload();
  }

  return (
    <PageFrame
      {...arrival}
      title={lookup('conv.contacts.title')}
      data-testid="contacts-page"
      back={{ label: lookup('conv.contacts.back'), onClick: onBack, 'data-testid': 'contacts-back' }}
      actions={
        <Button
          variant="filled"
          leftIcon={<AddPersonIcon />}
          disabled={!ready}
          onClick={() => setDialog({ kind: 'add' })}
          data-testid="contacts-add"
        >
          {lookup('conv.add.title')}
        </Button>
      }
    >
      {!ready && <ConversationGate />}
      {ready && !book && <ContactsStatusPanel status={CONTACTS_LOADING_VIEW} />}
      {book && <ContactsTable {...{ book, tab, rowBusy, avatars, onRow }} onTab={setTab} />}
      {dialog?.kind === 'add' && (
        <AddContactDialog
          onClose={() => setDialog(null)}
          onSent={(outcome) => {
            tell(
              'success',
              outcome === 'accepted' ? 'conv.contacts.done.accepted' : 'conv.contacts.done.sent',
            );
            // Leads to the tab where the person is now listed.
            finishDialog(outcome === 'accepted' ? 'contacts' : 'outgoing');
          }}
          onOpenExisting={(userId) => {
            setDialog(null);
            // The dialog knows just the user id, while opening needs the contact with its
            // conversation id. If the book doesn't have that person, the dialog simply closes.
            const known = book?.contacts.find((contact) => contact.userId === userId);
            if (known) onRow('open', known);
          }}
          onGoIncoming={() => finishDialog('incoming')}
        />
      )}
      {dialog?.kind === 'remark' && (
        <RemarkDialog
          contact={dialog.contact}
          onClose={() => setDialog(null)}
          onDone={() => finishDialog()}
        />
      )}
    </PageFrame>
  );
}

/** Read at once with every revision; gone as soon as conversations aren't ready. */
function useContactBook() {
  const revision = useAtomSelector(useRuntime().atoms.get('conversation.status'), (status) =>
    status.kind === 'ready' ? status.revision : null,
  );
  const [reloads, setReloads] = useState(0);
  // Either number changes the key and so asks again: revision 7 gives '7:0', and a reload after it
  // '7:1'. While conversations aren't ready the key is null.
  const read = useAnswer(revision === null ? null : `${revision}:${reloads}`, () =>
    cvlClient.conversation.contacts(),
  );
  // No answer yet, a failed call and an answer that isn't ok all come out as null.
  const book = read !== 'failed' && read?.ok ? read.book : null;
  const active = book?.contacts.filter(({ state }) => state === 'active') ?? [];
  // A hook has to be called in every render, also without a revision; -1 then fills the place of
  // the number.
  const avatars = usePeerAvatars(
    active.map(({ relationshipId }) => relationshipId),
    revision ?? -1,
  );
  return { ready: revision !== null, book, avatars, reload: () => setReloads((count) => count + 1) };
}

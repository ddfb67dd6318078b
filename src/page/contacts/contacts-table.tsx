/*
 * Renders the contact book as three tabs over one searchable table. ContactsTable draws the tabs
 * from TABS and passes the rest to SearchedList, which filters the open tab's list and renders a
 * ContactRow for each match. The rows hold no state of their own: a button reports its action with
 * the contact through onRow, and the parent answers by changing rowBusy or the book.
 */
import { lookup, type TextKey } from '@corvel/i18n';
import type { Contact, ContactBook, RequestAnswer } from '#shared/conversation';
import { contactDisplayName, contactSecondaryLine, filterContacts } from '../conversation/names';
import { ContactSearchField, Person } from '../conversation/person';
import { formatIsoDate } from '../conversation/times';
import { Alert, Button, EditIcon, IconButton, PageCard, Tabs } from '../kit';
import { useSearchText } from '../lib/use-search-text';
import './contacts.css';

/**
 * The keys are also the names of the lists in ContactBook, since `book[tab]` is read with them. A
 * new tab therefore needs a list of the same name, and its order here is its order on the screen.
 */
const TABS = {
  contacts: { label: 'conv.contacts.tab.contacts', empty: 'conv.contacts.empty.contacts', color: 'default' },
  incoming: { label: 'conv.contacts.tab.incoming', empty: 'conv.contacts.empty.incoming', color: 'warning' },
  outgoing: { label: 'conv.contacts.tab.outgoing', empty: 'conv.contacts.empty.outgoing', color: 'default' },
} as const;

export type ContactsTab = keyof typeof TABS;
/**
 * 'open' and 'edit-remark' are handled on the page without a request, so they don't turn up in
 * rowBusy. The others do while their call runs.
 */
export type RowAction = RequestAnswer | 'open' | 'edit-remark' | 'check';

export interface ContactsTableProps {
  book: ContactBook;
  tab: ContactsTab;
  onTab: (tab: ContactsTab) => void;
  /** By relationship id, as `avatars`. */
  rowBusy: ReadonlyMap<string, RowAction>;
  /**
   * A contact without an entry is rendered with no avatar source.
   */
  avatars: ReadonlyMap<string, string>;
  onRow: (action: RowAction, contact: Contact) => void;
}

/**
 * A tab's colour applies only while its list has entries: two incoming requests give the warning
 * colour and a count of 2, none gives the default colour and a 0. After a failed refresh the
 * counts are left out, because the lists may be out of date.
 */
export function ContactsTable({ book, tab, onTab, ...rows }: ContactsTableProps) {
  return (
    <PageCard className="cvl-contacts">
      <div className="cvl-contacts__tabs">
        <Tabs
          aria-label={lookup('conv.contacts.title')}
          value={tab}
          onChange={onTab}
          items={(Object.keys(TABS) as ContactsTab[]).map((value) => ({
            value,
            label: lookup(TABS[value].label),
            color: book[value].length > 0 ? TABS[value].color : 'default',
            count: book.refreshFailed ? undefined : book[value].length,
          }))}
        />
      </div>
      {/* Each tab begins with an empty search. */}
      <SearchedList key={tab} book={book} tab={tab} {...rows} />
    </PageCard>
  );
}

/**
 * A component of its own so that the key above can remount it and, with it, reset the search
 * state.
 */
function SearchedList({ book, tab, rowBusy, avatars, onRow }: Omit<ContactsTableProps, 'onTab'>) {
  const search = useSearchText();
  // Nothing shown can mean two things, told apart at the end: the tab's list is empty, or it has
  // entries and the search matches none. With three contacts and no match, the text is the one for
  // the search.
  const shown = filterContacts(book[tab], search.query);
  return (
    <>
      <div className="cvl-contacts__tools">
        <ContactSearchField {...search.field} data-testid="contacts-search" />
        {book.refreshFailed && (
          <Alert severity="warning" role="status">
            {lookup('conv.contacts.read-failed')}
          </Alert>
        )}
      </div>
      <table className="cvl-contacts__table" aria-label={lookup(TABS[tab].label)}>
        <thead>
          <tr>
            <th scope="col">{lookup('conv.contacts.col.name')}</th>
            <th scope="col">{lookup('conv.contacts.col.time')}</th>
            <th scope="col">{lookup('conv.contacts.col.actions')}</th>
          </tr>
        </thead>
        <tbody>
          {shown.map((contact) => (
            <ContactRow
              key={contact.relationshipId}
              {...{ contact, tab, onRow }}
              busy={rowBusy.get(contact.relationshipId)}
              avatarSrc={avatars.get(contact.relationshipId)}
            />
          ))}
        </tbody>
      </table>
      {shown.length === 0 && (
        <p className="cvl-contacts__empty" role="status" data-testid="contacts-empty">
          {lookup(book[tab].length === 0 ? TABS[tab].empty : 'conv.contacts.empty.search')}
        </p>
      )}
    </>
  );
}

/**
 * The row gets its own busy action and avatar instead of the whole maps.
 */
interface ContactRowProps extends Pick<ContactsTableProps, 'tab' | 'onRow'> {
  contact: Contact;
  busy?: RowAction;
  avatarSrc?: string;
}

function ContactRow({ contact, tab, busy, avatarSrc, onRow }: ContactRowProps) {
  // Props that the row's buttons share. Any running action disables them all, but only the one
  // that was pressed shows as loading: with busy 'decline', Accept is disabled too, so a request
  // can't be given two answers at once.
  const button = (action: RowAction, label: TextKey) =>
    ({
      size: 'sm',
      children: lookup(label),
      loading: busy === action,
      disabled: busy !== undefined,
      onClick: () => onRow(action, contact),
    }) as const;

  function actions() {
    // Opening needs a conversation, so a null id disables that button even when the row is idle.
    // The spread must come after the shared props to override them; with an id it adds nothing,
    // and the busy rule stands.
    if (tab === 'contacts') {
      return (
        <>
          <Button
            {...button('open', 'conv.contacts.open')}
            {...(contact.conversationId === null && { disabled: true })}
            variant="soft"
            data-testid="contacts-row-open"
          />
          <IconButton
            label={lookup('conv.contacts.edit-remark')}
            disabled={busy !== undefined}
            onClick={() => onRow('edit-remark', contact)}
            data-testid="contacts-row-remark"
          >
            <EditIcon width={18} height={18} />
          </IconButton>
        </>
      );
    }
    // Both answers go through the shared props, so the row is locked from the first click until
    // the result is in.
    if (tab === 'incoming') {
      return (
        <>
          <Button {...button('decline', 'conv.contacts.decline')} data-testid="contacts-row-decline" />
          <Button
            {...button('accept', 'conv.contacts.accept')}
            variant="filled"
            data-testid="contacts-row-accept"
          />
        </>
      );
    }
    // What is left is the outgoing tab. A request whose outcome is unknown offers a check in place
    // of withdrawing, since it may not exist on the other side.
    return (
      <>
        <span className="cvl-contacts__label" data-warning={contact.requestUnknown}>
          {lookup(contact.requestUnknown ? 'conv.contacts.row.unknown' : 'conv.contacts.waiting')}
        </span>
        {contact.requestUnknown ? (
          <Button
            {...button('check', 'conv.contacts.row.check')}
            variant="soft"
            data-testid="contacts-row-check"
          />
        ) : (
          <Button {...button('withdraw', 'conv.contacts.withdraw')} data-testid="contacts-row-withdraw" />
        )}
      </>
    );
  }

  // The name cell is the row's header, so a screen reader can name the row that a button belongs
  // to. The date is that of the contact's beginning in the contacts tab, and that of the request
  // in the other two.
  return (
    <tr data-testid="contacts-row">
      <th scope="row">
        <Person
          size={40}
          name={contactDisplayName(contact)}
          secondary={contactSecondaryLine(contact)}
          avatarSrc={avatarSrc}
        />
      </th>
      <td>{formatIsoDate(tab === 'contacts' ? contact.establishedAt : contact.requestedAt)}</td>
      <td>
        <div className="cvl-contacts__actions">{actions()}</div>
      </td>
    </tr>
  );
}

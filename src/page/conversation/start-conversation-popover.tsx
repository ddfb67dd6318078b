/*
 * Lets the user pick one of their active contacts and hands the id of that contact's conversation
 * to the caller. The contacts are narrowed twice, first to those that can be picked at all and
 * then by the search text. A click on a row and Enter in the field both end in the same wrapped
 * pick, which closes the popover on the way.
 */
import { lookup, type TextKey } from '@corvel/i18n';
import type { KeyboardEvent } from 'react';
import type { Contact } from '#shared/conversation';
import { Popover } from '../kit';
import { isComposing } from '../lib/composition';
import { useSearchText } from '../lib/use-search-text';
import { walkButtons } from './conversation-list';
import { contactDisplayName, contactSecondaryLine, filterContacts } from './names';
import { ContactSearchField, Person } from './person';

interface ChoiceProps {
  /** Null until they are read. */
  contacts: readonly Contact[] | null;
  /** By relationship id. */
  avatars: ReadonlyMap<string, string>;
  onPick: (conversationId: string) => void;
}

export function StartConversationPopover({
  anchorEl,
  onClose,
  onPick,
  ...choice
}: ChoiceProps & { anchorEl: HTMLElement | null; onClose: () => void }) {
  // Stands in for the caller's onPick inside the popover, so that the popover is told to close
  // before the caller acts on the choice.
  function pick(conversationId: string) {
    onClose();
    onPick(conversationId);
  }
  return (
    <Popover
      open={anchorEl !== null}
      anchorEl={anchorEl}
      onClose={onClose}
      role="dialog"
      placement="bottom-start"
      aria-label={lookup('conv.start')}
    >
      <ContactChoice {...choice} onPick={pick} />
    </Popover>
  );
}

function ContactChoice({ contacts, avatars, onPick }: ChoiceProps) {
  const search = useSearchText();
  // Stays undefined while contacts is null, which is how emptyText tells loading from an empty
  // list. Contacts without a conversation id drop out here, and the non-null assertions on
  // conversationId below rely on that.
  const candidates = contacts?.filter(({ state, conversationId }) => state === 'active' && conversationId);
  const shown = filterContacts(candidates ?? [], search.query);

  /** Enter takes the one contact that is left. */
  function keyDown(event: KeyboardEvent) {
    // An Enter that belongs to an input method's composition must not pick. With no match, or with
    // two or more, the key keeps its default.
    if (event.key !== 'Enter' || isComposing(event) || shown.length !== 1) return;
    event.preventDefault();
    onPick(shown[0]!.conversationId!);
  }

  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: hears the arrows for the field and the buttons in it
    <div className="cvl-conv-start" onKeyDown={walkButtons}>
      <ContactSearchField {...search.field} onKeyDown={keyDown} data-testid="conv-start-search" />
      {shown.length === 0 ? (
        <p className="cvl-chat-box__note" role="status">
          {lookup(emptyText(candidates))}
        </p>
      ) : (
        <ul className="cvl-conv-start__list">
          {shown.map((contact) => (
            <li key={contact.relationshipId}>
              <button
                type="button"
                onClick={() => onPick(contact.conversationId!)}
                data-testid="conv-start-contact"
              >
                <Person
                  size={36}
                  name={contactDisplayName(contact)}
                  secondary={contactSecondaryLine(contact)}
                  avatarSrc={avatars.get(contact.relationshipId)}
                />
              </button>
            </li>
          ))}
        </ul>
      )}
    </div>
  );
}

/**
 * An empty list of candidates wins over the search: without one the contacts text shows, whatever
 * was typed. The search text needs at least one candidate that the query has hidden.
 */
function emptyText(candidates: readonly Contact[] | undefined): TextKey {
  if (!candidates) return 'conv.contacts.loading';
  return candidates.length === 0 ? 'conv.contacts.empty.contacts' : 'conv.contacts.empty.search';
}

/*
 * Draws the conversations as a column of buttons that the keyboard can walk through. Only one
 * button takes part in the Tab order; from there the key handler on the list moves the focus.
 * Moving the focus selects nothing: `onSelect` runs on a click.
 */
import { lookup } from '@corvel/i18n';
import { type KeyboardEvent, memo } from 'react';
import { PersonAvatar, usePressRipple, Verbatim } from '../kit';
import { listKeyTarget } from '../kit/layers/list-keys';
import type { ConversationRow } from './conversation-index';
import './conversation-list.css';

/**
 * A count of 99 is shown as it is and 100 as "99+"; the visually hidden text still gives the exact
 * number.
 */
const MAX_COUNT = 99;

export interface ConversationListProps {
  items: readonly ConversationRow[];
  selectedId: string | null;
  onSelect: (id: string) => void;
}

/** For what holds a column of buttons: the arrows walk through them. From a field above, only they do. */
export function walkButtons(event: KeyboardEvent<HTMLElement>): void {
  // Read from the DOM at each key press, so the order is that on the screen. `current` is -1 when
  // the key was pressed in something other than one of these buttons, such as a field.
  const buttons = [...event.currentTarget.querySelectorAll('button')];
  const current = buttons.indexOf(event.target as HTMLButtonElement);
  // During composition the arrows belong to the input method, and in a field the other keys must
  // keep their usual meaning.
  if (current < 0 && (!event.key.startsWith('Arrow') || event.nativeEvent.isComposing)) return;
  const target = listKeyTarget(event.key, 'vertical', current, buttons.length);
  if (target === null) return;
  event.preventDefault();
  buttons[target]?.focus();
}

/** One stop for the Tab key. */
export function ConversationList({ items, selectedId, onSelect }: ConversationListProps) {
  // If the selected conversation is not among the items, as after a search, the first row takes
  // the stop; otherwise the list couldn't be reached with Tab.
  const stop = items.find(({ id }) => id === selectedId) ?? items[0];
  return (
    <ul className="cvl-conv-list" onKeyDown={walkButtons} data-testid="conv-list">
      {items.map((row) => (
        <ConversationListItem
          key={row.id}
          {...row}
          selected={row.id === selectedId}
          tabStop={row === stop}
          onSelect={onSelect}
        />
      ))}
    </ul>
  );
}

interface ItemProps extends ConversationRow {
  selected: boolean;
  tabStop: boolean;
  onSelect: (id: string) => void;
}

/**
 * The row is spread into plain values, so `memo` can skip a row whose content is unchanged
 * although its object is new. That works only while the caller passes the same `onSelect`.
 */
const ConversationListItem = memo((props: ItemProps) => {
  const { id, name, avatarSrc, summary, time, unread, unreadCount, selected, tabStop, onSelect } = props;
  const { node, press } = usePressRipple({ testId: 'conv-item-ripple' }, {});
  return (
    <li>
      <button
        {...press}
        type="button"
        className="cvl-conv-list__item"
        tabIndex={tabStop ? 0 : -1}
        aria-current={selected || undefined}
        data-unread={unread}
        data-testid="conv-list-item"
        onClick={() => onSelect(id)}
      >
        {node}
        <PersonAvatar size={48} src={avatarSrc} />
        <Verbatim className="cvl-conv-list__name">{name}</Verbatim>
        <span className="cvl-conv-list__time">{time}</span>
        <Verbatim className="cvl-conv-list__summary">{summary}</Verbatim>
        {unread && (
          <span
            className="cvl-conv-list__unread cvl-numbers"
            aria-hidden="true"
            data-testid="conv-list-unread"
          >
            {unreadCount && (unreadCount > MAX_COUNT ? `${MAX_COUNT}+` : unreadCount)}
          </span>
        )}
        {unreadCount && (
          <span className="cvl-visually-hidden">{lookup('conv.list.unread', { count: unreadCount })}</span>
        )}
      </button>
    </li>
  );
});

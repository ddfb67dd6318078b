/*
 * Draws SETTINGS_GROUPS as a navigation list without keeping a selection of its own. A click
 * reports the item through onSelect, and the parent's new `selected` then marks the button and
 * brings it into view. Keys move the focus between buttons or hand it to the pane, and leave the
 * selection as it is.
 */
import { lookup } from '@corvel/i18n';
import { useAtomSelector, useRuntime } from '@corvel/page-runtime/react';
import { type KeyboardEvent, useEffect, useId, useRef } from 'react';
import { listKeyTarget } from '../kit/layers/list-keys';
import { reveal } from '../lib/reveal';
import { SETTINGS_GROUPS, type SettingsItemId } from './settings-items';
import { updateHasNews } from './update-news';

export interface SettingsListProps {
  selected: SettingsItemId;
  onSelect: (item: SettingsItemId) => void;
  /** The right arrow key leads from the list to what it shows. */
  onEnterPane: () => void;
}

export function SettingsList({ selected, onSelect, onEnterPane }: SettingsListProps) {
  const hasNews = useAtomSelector(useRuntime().atoms.get('update.state'), updateHasNews);
  const list = useRef<HTMLElement>(null);
  // Sets the heading ids of this instance apart, so that each aria-labelledby finds its own group.
  const id = useId();

  // In a low window, an item that another screen asked for may lie below the list's edge.
  useEffect(() => reveal(list.current!.querySelector(`[data-item="${selected}"]`)), [selected]);

  function keyDown(event: KeyboardEvent<HTMLButtonElement>) {
    // Read from the document at each press, in document order, so positions run on across groups:
    // 'privacy' is 3 and 'card', in the next group, is 4.
    const buttons = [...list.current!.querySelectorAll('button')];
    const to = listKeyTarget(event.key, 'vertical', buttons.indexOf(event.currentTarget), buttons.length);
    // Null means that the key doesn't move within the list, which leaves the right arrow to be
    // looked at next.
    if (to !== null) buttons[to]?.focus();
    else if (event.key === 'ArrowRight') onEnterPane();
    else return;
    // Reached just for keys handled above. The early return leaves the others to the browser.
    event.preventDefault();
  }

  return (
    <nav ref={list} className="cvl-settings-list" aria-label={lookup('settings.v12.title')}>
      {SETTINGS_GROUPS.map((group) => (
        <div key={group.key}>
          <p className="cvl-settings-list__group" id={`${id}-${group.key}`}>
            {lookup(group.labelKey)}
          </p>
          <ul aria-labelledby={`${id}-${group.key}`}>
            {group.items.map(({ key, labelKey }) => (
              <li key={key}>
                <button
                  type="button"
                  className="cvl-settings-list__item"
                  aria-current={key === selected ? 'page' : undefined}
                  data-item={key}
                  data-testid={`settings-nav-${key}`}
                  onClick={() => onSelect(key)}
                  onKeyDown={keyDown}
                >
                  {lookup(labelKey)}
                  {key === 'update' && hasNews && (
                    <span className="cvl-settings-list__dot" data-testid="settings-dot-update" />
                  )}
                </button>
              </li>
            ))}
          </ul>
        </div>
      ))}
    </nav>
  );
}

/*
 * Turns a list's menu setting into the entries for one row, and draws them in a popover beside the
 * button that was pressed. The row control asks rowMenuItems for the entries, and RowMenu gets
 * them together with the anchor. An anchor of null means closed, so there is no separate open flag
 * that could disagree with it.
 */
import { lookup, type TextKey } from '@corvel/i18n';
import type { ReactNode } from 'react';
import { DetailsIcon, EditIcon, MoveToFolderIcon, Popover, PopoverMenuItem, TrashIcon } from '../kit';
import type { VaultListRow } from './list-model';

export interface RowMenuItem {
  key: string;
  label: string;
  icon: ReactNode;
  tone?: 'default' | 'danger';
  onSelect?: () => void;
}

/** No menus, the default menu, or each row's own. */
export type RowMenuSpec = boolean | ((row: VaultListRow) => readonly RowMenuItem[] | null | undefined);

export function rowMenuItem(
  label: TextKey,
  icon: ReactNode,
  onSelect: () => void,
  tone?: RowMenuItem['tone'],
): RowMenuItem {
  // The text key doubles as the React key, so one menu can't hold two items with the same label
  // key.
  return { key: label, label: lookup(label), icon, onSelect, tone };
}

const DEFAULT_ROW_MENU: readonly RowMenuItem[] = [
  { key: 'detail', label: lookup('assets.menu.detail'), icon: <DetailsIcon /> },
  { key: 'rename', label: lookup('assets.menu.rename'), icon: <EditIcon /> },
  { key: 'move', label: lookup('assets.menu.move'), icon: <MoveToFolderIcon /> },
  { key: 'delete', label: lookup('assets.menu.delete'), icon: <TrashIcon />, tone: 'danger' },
];

export function rowMenuItems(menus: RowMenuSpec, row: VaultListRow): readonly RowMenuItem[] {
  // A function may answer null or undefined for a row; that counts as an empty menu, and the row
  // then gets no button.
  if (typeof menus === 'function') return menus(row) ?? [];
  return menus ? DEFAULT_ROW_MENU : [];
}

export interface RowMenuProps {
  anchor: HTMLElement | null;
  items: readonly RowMenuItem[];
  onClose: () => void;
}

export function RowMenu({ anchor, items, onClose }: RowMenuProps) {
  return (
    <Popover
      open={anchor !== null}
      anchorEl={anchor}
      onClose={onClose}
      aria-label={lookup('assets.list.more')}
    >
      {items.map(({ key, label, icon, tone, onSelect }) => (
        <PopoverMenuItem
          key={key}
          icon={icon}
          tone={tone}
          onClick={() => {
            // Closing goes first, so a handler that throws still leaves the menu closed.
            onClose();
            onSelect?.();
          }}
        >
          {label}
        </PopoverMenuItem>
      ))}
    </Popover>
  );
}

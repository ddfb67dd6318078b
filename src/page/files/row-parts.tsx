/*
 * Draws the icon, the name and the menu button of one row in a file list. Icon and name need only
 * the row's own data. The button takes the whole RowState, because it shows whether its menu is
 * open and sends presses back through the shared events.
 */
import { lookup } from '@corvel/i18n';
import { fileNameOf } from '#shared/vault-names';
import { FileKindIcon, fileIconKind, IconButton, MoreVerticalIcon, Verbatim } from '../kit';
import type { VaultListRow } from './list-model';
import type { RowState } from './use-row-control';

export function FileIcon({ extension, size }: { extension: string; size: number }) {
  return <FileKindIcon kind={fileIconKind(extension)} width={size} height={size} />;
}

export function RowIcon({ row, size }: { row: VaultListRow; size: number }) {
  // Only a file's icon depends on its extension; a folder's is fixed.
  if (row.kind === 'file') return <FileIcon extension={row.extension} size={size} />;
  return <FileKindIcon kind="folder" width={size} height={size} />;
}

/** A name that may be cut short tells the whole of it to the pointer. */
export function RowName({ row, className }: { row: { name: string; extension: string }; className: string }) {
  return (
    <Verbatim className={className} title={fileNameOf(row.name, row.extension)}>
      {row.name}
    </Verbatim>
  );
}

export function MoreButton({ row, current, menu, events }: RowState) {
  // 'none' stands for a row without menu items, so no button can open an empty popover.
  if (menu === 'none') return null;
  return (
    <IconButton
      className="cvl-row-more"
      label={lookup('assets.list.more')}
      aria-haspopup="menu"
      aria-expanded={menu === 'open'}
      tabIndex={current ? 0 : -1}
      data-testid="asset-row-more"
      onClick={(event) => events.toggleMenu(row, event.currentTarget)}
    >
      <MoreVerticalIcon width={20} height={20} />
    </IconButton>
  );
}

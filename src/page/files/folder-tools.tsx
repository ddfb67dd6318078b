/*
 * Draws the search field, the new-folder button and the switch between cards and table, and the
 * card that stands in for rows when there are none. Nothing here keeps the search text or the
 * view: both come in as props, and a press only calls back. A view button therefore looks pressed
 * once the caller passes the new view down.
 */
import { lookup, type TextKey } from '@corvel/i18n';
import type { ReactNode } from 'react';
import {
  Button,
  FileKindIcon,
  GridViewIcon,
  ListViewIcon,
  NewFolderIcon,
  OutlineInput,
  SearchIcon,
  StatusCard,
  usePressRipple,
} from '../kit';
import type { useSearchText } from '../lib/use-search-text';
import './folder-tools.css';

export type AssetViewMode = 'card' | 'list';

export interface FolderToolsProps {
  searchLabel: string;
  /**
   * Spread onto the input after the fixed props, so a prop of the same name in it would win.
   */
  search: ReturnType<typeof useSearchText>['field'];
  /**
   * Without it there is no button.
   */
  newFolder?: { label: string; onClick: () => void };
  view: AssetViewMode;
  onView: (view: AssetViewMode) => void;
}

/** The line above a folder's rows: search, new folder, cards or table. */
export function FolderTools({ searchLabel, search, newFolder, view, onView }: FolderToolsProps) {
  return (
    <div className="cvl-folder-tools">
      <OutlineInput
        className="cvl-folder-tools__search"
        type="search"
        size="sm"
        autoComplete="off"
        label={searchLabel}
        labelHidden
        placeholder={searchLabel}
        leftIcon={<SearchIcon />}
        {...search}
      />
      {newFolder && (
        <Button variant="soft" leftIcon={<NewFolderIcon />} onClick={newFolder.onClick}>
          {newFolder.label}
        </Button>
      )}
      <ViewSwitch value={view} onChange={onView} />
    </div>
  );
}

/** In place of the rows. */
export function EmptyFolder(texts: { title: string; description?: string }) {
  const icon = <FileKindIcon kind="folder" width={56} height={56} />;
  return <StatusCard {...texts} state="folder-empty" tone="neutral" icon={icon} />;
}

export function ViewSwitch({
  value,
  onChange,
}: {
  value: AssetViewMode;
  onChange: (view: AssetViewMode) => void;
}) {
  // A `fieldset` is a group to assistive technology, so the label names the two buttons together.
  return (
    <fieldset className="cvl-view-switch" aria-label={lookup('assets.view.label')}>
      <ViewSwitchButton label="assets.view.card" pressed={value === 'card'} onClick={() => onChange('card')}>
        <GridViewIcon width={20} height={20} />
      </ViewSwitchButton>
      <ViewSwitchButton label="assets.view.list" pressed={value === 'list'} onClick={() => onChange('list')}>
        <ListViewIcon width={20} height={20} />
      </ViewSwitchButton>
    </fieldset>
  );
}

interface ViewSwitchButtonProps {
  label: TextKey;
  pressed: boolean;
  onClick: () => void;
  children: ReactNode;
}

function ViewSwitchButton({ label, pressed, onClick, children }: ViewSwitchButtonProps) {
  // The two parts belong together: `press` goes on the button and `node` inside it. `press` is
  // spread first, so the button's own attributes, `onClick` among them, win over any of the same
  // name.
  const { node, press } = usePressRipple({ center: true, testId: 'asset-view-ripple' }, {});
  return (
    <button
      {...press}
      type="button"
      className="cvl-view-switch__button"
      aria-label={lookup(label)}
      title={lookup(label)}
      aria-pressed={pressed}
      onClick={onClick}
    >
      {node}
      {children}
    </button>
  );
}

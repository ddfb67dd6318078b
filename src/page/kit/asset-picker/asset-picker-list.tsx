/*
 * Shows one folder of the vault with breadcrumbs, a search field and rows to press. The parent
 * owns the listing: opening a folder only reports its id, and the new content comes back through
 * props, with null in between. The picker itself keeps the search text, which it clears when the
 * folder changes, and carries the focus across the reading. The filtered folders and assets go to
 * `Rows` as one list, folders first, and presses there come back as an opened folder or a pick.
 */
import { lookup } from '@corvel/i18n';
import { useLayoutEffect, useRef, useState } from 'react';
import { formatBytes } from '../../lib/format-bytes';
import { useSearchText } from '../../lib/use-search-text';
import { Breadcrumbs } from '../breadcrumbs/breadcrumbs';
import { FileKindIcon, fileIconKind } from '../file-icons';
import { ChevronRightIcon, SearchIcon } from '../icons';
import { OutlineInput } from '../input/outline-input';
import { Verbatim } from '../verbatim';
import { useWindowedRows } from '../windowed/use-windowed-rows';
import './asset-picker-list.css';

/** What the picker reads of a folder of the vault. */
export interface PickerListing {
  /**
   * Null at the root.
   */
  folderId: string | null;
  /** From the outermost folder to the listed one; empty at the root. */
  path: readonly { id: string; name: string }[];
  folders: readonly { id: string; name: string }[];
  /**
   * `extension` has no leading dot and is empty for a file without one.
   */
  assets: readonly { id: string; name: string; extension: string; size: number }[];
}

export interface AssetPickerListProps {
  /** Null while it is being read. */
  listing: PickerListing | null;
  /** A pick is being prepared: no other can start. */
  busy: boolean;
  onOpenFolder: (id: string | null) => void;
  onPick: (assetId: string) => void;
}

const ROW_HEIGHT = 52;

/** A small browser of the vault's folders for picking one asset. */
export function AssetPickerList({ listing, busy, onOpenFolder, onPick }: AssetPickerListProps) {
  const search = useSearchText();
  // Null both at the root and while reading. Going from folder `f` to another therefore clears the
  // search as soon as the reading starts; going from the root into `f` clears it when the listing
  // arrives.
  const folder = listing?.folderId ?? null;
  const [searched, setSearched] = useState(folder);
  // Setting state during the drawing makes React start over before it draws the children, so the
  // old query never filters the new folder. The condition is false the second time, which ends the
  // repetition.
  if (searched !== folder) {
    setSearched(folder);
    search.clear();
  }

  // What was pressed to open a folder goes with the old listing. The focus waits on the line meanwhile and goes on at
  // the first row, unless the user has moved it.
  const line = useRef<HTMLParagraphElement>(null);
  const picker = useRef<HTMLDivElement>(null);
  const rows = useRef<HTMLDivElement>(null);
  // A ref, since changing it must not cause a drawing. Only `open` sets it, so a listing that
  // changes for another reason doesn't pull the focus here.
  const opening = useRef(false);
  useLayoutEffect(() => {
    if (!opening.current) return;
    // The flag stays set, because the listing that is being read still has to receive the focus.
    if (listing === null) return line.current?.focus({ preventScroll: true });
    opening.current = false;
    // An empty folder has no rows. The first button of the whole picker is taken then, such as the
    // breadcrumb that leads back.
    const next = (rows.current ?? picker.current)?.querySelector('button');
    // When the focused line is removed, the browser falls back to `body`. Any other active element
    // means that the user has gone elsewhere.
    if (document.activeElement === document.body) next?.focus({ preventScroll: true });
  }, [listing]);

  // The flag comes before the callback, so it is already set when the parent answers with a new
  // listing.
  function open(id: string | null) {
    opening.current = true;
    onOpenFolder(id);
  }

  if (listing === null) {
    return (
      <p ref={line} className="cvl-asset-picker__line" role="status" tabIndex={-1}>
        {lookup('conv.contacts.loading')}
      </p>
    );
  }

  // An empty query is contained in every name, so without a search nothing is filtered out.
  const query = search.query.trim().toLowerCase();
  const folders = listing.folders.filter(({ name }) => name.toLowerCase().includes(query));
  // Compares the name as a file name: `Annual report` with `pdf` becomes "annual report.pdf", so
  // ".pdf" finds it. Without an extension no dot is added.
  const assets = listing.assets.filter(({ name, extension }) =>
    (extension ? `${name}.${extension}` : name).toLowerCase().includes(query),
  );
  // At the root the first place gets no `onClick`, as it would only open the folder already shown.
  const places = [
    {
      key: 'root',
      label: lookup('conv.file.assets.root'),
      onClick: listing.path.length > 0 ? () => open(null) : undefined,
    },
    ...listing.path.map(({ id, name }) => ({
      key: id,
      label: <Verbatim>{name}</Verbatim>,
      onClick: () => open(id),
    })),
  ];

  return (
    <div ref={picker} className="cvl-asset-picker" data-testid="add-file-assets-list">
      <div className="cvl-asset-picker__toolbar">
        <Breadcrumbs aria-label={lookup('conv.file.from-assets')} items={places} />
        <OutlineInput
          className="cvl-asset-picker__search"
          containerTestId="add-file-search"
          type="search"
          size="sm"
          label={lookup('conv.file.assets.search')}
          labelHidden
          placeholder={lookup('conv.file.assets.search')}
          leftIcon={<SearchIcon />}
          {...search.field}
        />
      </div>
      {folders.length + assets.length === 0 ? (
        <p className="cvl-asset-picker__line">
          {lookup(query ? 'conv.file.assets.no-match' : 'conv.file.assets.empty')}
        </p>
      ) : (
        <div ref={rows} className="cvl-asset-picker__list">
          <Rows entries={[...folders, ...assets]} busy={busy} onOpenFolder={open} onPick={onPick} />
        </div>
      )}
    </div>
  );
}

/**
 * Either a folder or an asset; `Rows` tells them apart by the `size` key.
 */
type Entry = PickerListing['folders' | 'assets'][number];

/** Draws those near the view. */
function Rows({
  entries,
  busy,
  onOpenFolder,
  onPick,
}: Omit<AssetPickerListProps, 'listing'> & { entries: readonly Entry[] }) {
  // An index, not an id. It is passed as `keep` so that the row with the focus stays drawn when
  // scrolled away; removing its button would lose the focus.
  const [focused, setFocused] = useState(0);
  // The same ROW_HEIGHT is set on each row below, so the computed positions agree with what is
  // drawn.
  const drawn = useWindowedRows({ count: entries.length, rowHeight: ROW_HEIGHT, keep: focused });
  return (
    <ul ref={drawn.listRef} style={{ height: drawn.height }}>
      {drawn.rows.map(({ index, top }) => {
        const entry = entries[index]!;
        // Tests for the key and not its value, so a file of 0 bytes still counts as an asset.
        const asset = 'size' in entry ? entry : null;
        // Only part of the list is in the document, so each row states its place and the full
        // count itself: index 0 of 2,001 entries reads as 1 of 2,001.
        return (
          <li
            key={entry.id}
            aria-posinset={index + 1}
            aria-setsize={entries.length}
            style={{ top, height: ROW_HEIGHT }}
          >
            <button
              type="button"
              className="cvl-asset-picker__row"
              data-testid={asset ? 'add-file-asset' : undefined}
              disabled={busy}
              onFocus={() => setFocused(index)}
              onClick={() => (asset ? onPick(entry.id) : onOpenFolder(entry.id))}
            >
              <FileKindIcon kind={asset ? fileIconKind(asset.extension) : 'folder'} width={36} height={36} />
              <Verbatim className="cvl-asset-picker__name">{entry.name}</Verbatim>
              {asset ? (
                <span className="cvl-asset-picker__size cvl-numbers">{formatBytes(asset.size)}</span>
              ) : (
                <ChevronRightIcon width={20} height={20} />
              )}
            </button>
          </li>
        );
      })}
    </ul>
  );
}

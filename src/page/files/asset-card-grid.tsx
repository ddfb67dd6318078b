/*
 * Lays out a folder's rows as two blocks of cards, drawn line by line as they come near the view.
 * The rows are sorted once into a single list, and one index runs through both blocks: selection,
 * keyboard steps and the current card all use it. Each block turns that index into a line and a
 * column of its own. The column count is measured from the root element and feeds the styles, the
 * windowing and the arrow keys alike.
 */
import { lookup } from '@corvel/i18n';
import { type CSSProperties, memo, useId, useLayoutEffect, useState } from 'react';
import { useWindowedRows } from '../kit';
import { formatAssetDateTime } from '../lib/format-date';
import './asset-card-grid.css';
import { gridStep } from './grid-step';
import { DEFAULT_SORT, type VaultListRow } from './list-model';
import { RowMenu } from './row-menu';
import { MoreButton, RowIcon, RowName } from './row-parts';
import { useSizeFormat } from './size-format';
import {
  type AssetListProps,
  type RowState,
  rowAttributes,
  useRowControl,
  useSortedRows,
} from './use-row-control';

/** A size and a time have room side by side. */
const MIN_CARD_WIDTH = 240;
/**
 * Used for the column count, the line spacing and the CSS variable, which have to agree or cards
 * would overlap or leave holes.
 */
const GAP = 16;

/**
 * The heights serve both the windowing and the card's own style, so a card's content must fit the
 * height given here.
 */
const BLOCKS = {
  folder: { title: 'assets.card.folders', count: 'assets.card.folder-count', height: 76 },
  file: { title: 'assets.card.files', count: 'assets.card.file-count', height: 136 },
} as const;

/** A folder's rows as cards by name, the folders above the files. It grows with them, and draws those near the view. */
export function AssetCardGrid(props: AssetListProps) {
  const ordered = useSortedRows(props.rows, DEFAULT_SORT);
  // Relies on the sort putting folders first. With folders at 0 and 1 of five rows the last index
  // is 1, giving 2 folders and 3 files; with none, -1 + 1 gives 0.
  const folders = ordered.findLastIndex(({ kind }) => kind === 'folder') + 1;
  const files = ordered.length - folders;
  const [columns, setColumns] = useState(4);
  const control = useRowControl(props, ordered, (key, from) =>
    gridStep(key, from, { folders, files, columns }),
  );
  const { rootRef } = control;

  // A layout effect measures before the browser paints, so the starting guess of four columns
  // isn't seen first.
  useLayoutEffect(() => {
    const root = rootRef.current;
    // A root without width, as in a test environment without layout, keeps the starting count.
    if (!root?.clientWidth) return;
    // One gap is added because n cards have n - 1 gaps between them: 1008 pixels give 1024 / 256 =
    // 4 columns, 1007 give 3. Below 240 the result would be 0, so it is held at 1.
    const countColumns = () =>
      setColumns(Math.max(1, Math.floor((root.clientWidth + GAP) / (MIN_CARD_WIDTH + GAP))));
    countColumns();
    const sizes = new ResizeObserver(countColumns);
    sizes.observe(root);
    return () => sizes.disconnect();
  }, [rootRef]);

  const shared = { columns, current: control.current, stateOf: control.stateOf };
  return (
    <div
      ref={rootRef}
      className="cvl-asset-grid"
      style={{ '--cvl-columns': columns, '--cvl-gap': `${GAP}px` } as CSSProperties}
      data-testid="asset-grid-cards"
    >
      {folders > 0 && <Block {...shared} kind="folder" first={0} count={folders} />}
      {files > 0 && <Block {...shared} kind="file" first={folders} count={files} />}
      <RowMenu {...control.rowMenu} />
    </div>
  );
}

interface BlockProps {
  kind: VaultListRow['kind'];
  /** Of its first card among all. */
  first: number;
  count: number;
  columns: number;
  current: number;
  stateOf: (index: number) => RowState;
}

function Block({ kind, first, count, columns, current, stateOf }: BlockProps) {
  const heading = useId();
  const block = BLOCKS[kind];
  // Tells the windowing which line has the current card, or nothing if the card is in the other
  // block. With first 2, four columns and current 9, the line is floor(7 / 4) = 1.
  const holdsCurrent = current >= first && current < first + count;
  const lines = useWindowedRows({
    count: Math.ceil(count / columns),
    rowHeight: block.height,
    gap: GAP,
    keep: holdsCurrent ? Math.floor((current - first) / columns) : undefined,
  });
  // One flat list: a card stays the same element, and keeps the focus, when the number of columns changes.
  const cards = lines.rows.flatMap(({ index: line, top }) =>
    Array.from({ length: Math.min(columns, count - line * columns) }, (_, column) => {
      const place = line * columns + column;
      const state = stateOf(first + place);
      return <Card key={state.row.id} {...state} place={place} count={count} column={column} top={top} />;
    }),
  );
  return (
    <section aria-labelledby={heading}>
      <div className="cvl-asset-grid__head">
        <h2 id={heading}>{lookup(block.title)}</h2>
        <p>{lookup(block.count, { count })}</p>
      </div>
      <ul ref={lines.listRef} className="cvl-asset-grid__cards" style={{ height: lines.height }}>
        {cards}
      </ul>
    </section>
  );
}

/**
 * The row state is spread into separate props, so memo compares its fields one by one and a new
 * state object alone doesn't redraw the card. Position and set size are given explicitly, because
 * the list element holds only the cards drawn now.
 */
const Card = memo(function Card({
  place,
  count,
  column,
  top,
  ...state
}: RowState & { place: number; count: number; column: number; top: number }) {
  return (
    <li
      {...rowAttributes(state)}
      className="cvl-asset-card"
      aria-posinset={place + 1}
      aria-setsize={count}
      style={{ top, height: BLOCKS[state.row.kind].height, '--cvl-column': column } as CSSProperties}
      data-testid="asset-grid-card"
    >
      <CardFace row={state.row} />
      <MoreButton {...state} />
    </li>
  );
});

/** What an element of the class "cvl-asset-card" shows. */
export function CardFace({ row }: { row: VaultListRow }) {
  // A null size shows nothing, while a size of 0 is still formatted. Folders show their item count
  // in place of a time, and an undefined count is left out, whereas 0 is shown. Blank facts are
  // filtered out so that no stray separator remains.
  const formatSize = useSizeFormat();
  const size = row.size === null ? '' : formatSize(row.size);
  const items = row.childCount === undefined ? '' : lookup('assets.card.items', { count: row.childCount });
  const facts = [size, row.kind === 'folder' ? items : formatAssetDateTime(row.modifiedAt)].filter(Boolean);
  return (
    <>
      <RowIcon row={row} size={44} />
      <span className="cvl-asset-card__texts">
        <RowName row={row} className="cvl-asset-card__name" />
        {facts.length > 0 && <span className="cvl-asset-card__facts">{facts.join(' · ')}</span>}
      </span>
    </>
  );
}

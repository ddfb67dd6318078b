/*
 * Shows a folder's rows as a table with sortable headings, keeping only a window of rows in the
 * document. The chosen sort is held here and puts the rows in order; that ordered list then feeds
 * both the row control and the windowing, so an index means the same row to both. A click on a
 * heading sets a new sort and the path starts again. An index therefore counts in the sorted list,
 * not in the rows as they were passed in.
 */
import { lookup, type TextKey } from '@corvel/i18n';
import { memo, useState } from 'react';
import { ArrowDownIcon, ArrowUpIcon, useWindowedRows } from '../kit';
import { ROW_KEY_STEPS } from '../kit/layers/list-keys';
import { formatAssetDate } from '../lib/format-date';
import './asset-list-table.css';
import { DEFAULT_SORT, nextSort, rowTypeLabel, type VaultSort } from './list-model';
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

/**
 * Both the windowing and each row's own style take the height from here, so the computed `top`
 * values fit the rows as drawn.
 */
const ROW_HEIGHT = 52;

const COLUMNS: readonly [key: VaultSort['key'], label: TextKey][] = [
  ['name', 'assets.list.col.name'],
  ['size', 'assets.list.col.size'],
  ['type', 'assets.list.col.type'],
  ['modified', 'assets.list.col.modified'],
];

/** A folder's rows as a table that sorts. It grows with them, and draws those near the view. */
export function AssetListTable(props: AssetListProps) {
  const [sort, setSort] = useState(DEFAULT_SORT);
  const ordered = useSortedRows(props.rows, sort);
  // The key's step is added to the current index; a key without a step gives null.
  const control = useRowControl(props, ordered, (key, from) =>
    ROW_KEY_STEPS[key] ? from + ROW_KEY_STEPS[key] : null,
  );
  // With only some rows in the document, `aria-rowcount` and `aria-rowindex` tell the real
  // numbers. The heading row is 1, so index 0 becomes row 2, and ten rows make a count of 11.
  const drawn = useWindowedRows({ count: ordered.length, rowHeight: ROW_HEIGHT, keep: control.current });
  // Only an explicit false removes the actions column; undefined keeps it. The heading cell and
  // the row cells hang on this one value, so they come and go together.
  const actions = props.menus !== false;

  return (
    <div
      ref={control.rootRef}
      className="cvl-asset-table"
      data-actions={actions}
      data-testid="asset-list-table"
    >
      <table aria-label={lookup('assets.list.label')} aria-rowcount={ordered.length + 1}>
        <thead>
          <tr aria-rowindex={1}>
            {COLUMNS.map(([key, label]) => (
              <Heading key={key} column={key} label={lookup(label)} sort={sort} onSort={setSort} />
            ))}
            {actions && (
              <th scope="col">
                <span className="cvl-visually-hidden">{lookup('assets.list.col.actions')}</span>
              </th>
            )}
          </tr>
        </thead>
        <tbody ref={drawn.listRef} style={{ height: drawn.height }}>
          {drawn.rows.map(({ index, top }) => (
            <Row
              key={ordered[index]!.id}
              {...control.stateOf(index)}
              index={index}
              top={top}
              actions={actions}
            />
          ))}
        </tbody>
      </table>
      <RowMenu {...control.rowMenu} />
    </div>
  );
}

interface HeadingProps {
  column: VaultSort['key'];
  label: string;
  sort: VaultSort;
  onSort: (sort: VaultSort) => void;
}

function Heading({ column, label, sort, onSort }: HeadingProps) {
  const sorted = sort.direction === 'asc' ? 'ascending' : 'descending';
  // Just the sorted column tells a direction. The others say "none" and carry the up arrow.
  const order = sort.key === column ? sorted : 'none';
  const Arrow = order === 'descending' ? ArrowDownIcon : ArrowUpIcon;
  return (
    <th scope="col" aria-sort={order} data-column={column}>
      <button type="button" className="cvl-asset-table__sort" onClick={() => onSort(nextSort(sort, column))}>
        {label}
        <Arrow width={14} height={14} />
      </button>
    </th>
  );
}

/**
 * A row is drawn anew only when one of its props changes. The comparison is shallow, so this saves
 * work only as far as `stateOf` returns the same values for an unchanged row.
 */
const Row = memo(function Row({
  index,
  top,
  actions,
  ...state
}: RowState & { index: number; top: number; actions: boolean }) {
  // `index`, `top` and `actions` were taken out above, so `state` can go whole to `rowAttributes`
  // and `MoreButton`.
  const { row } = state;
  const formatSize = useSizeFormat();
  const { date, time } = formatAssetDate(row.modifiedAt);
  return (
    <tr
      {...rowAttributes(state)}
      aria-rowindex={index + 2}
      style={{ top, height: ROW_HEIGHT }}
      data-testid="asset-list-row"
    >
      <td data-column="name">
        <RowIcon row={row} size={32} />
        <RowName row={row} className="cvl-asset-table__text" />
      </td>
      <td data-column="size">{row.size === null ? '' : formatSize(row.size)}</td>
      <td data-column="type">
        <span className="cvl-asset-table__text">{rowTypeLabel(row)}</span>
      </td>
      <td data-column="modified">
        <span>{date}</span>
        <span>{time}</span>
      </td>
      {actions && (
        <td>
          <MoreButton {...state} />
        </td>
      )}
    </tr>
  );
});

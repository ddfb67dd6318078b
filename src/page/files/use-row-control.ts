import {
  type KeyboardEvent,
  type MouseEvent,
  useEffect,
  useLayoutEffect,
  useMemo,
  useRef,
  useState,
} from 'react';
import { isFocusLost } from '../lib/use-arrival';
import { rowSorter, type VaultListRow, type VaultSort } from './list-model';
import { type RowMenuItem, type RowMenuProps, type RowMenuSpec, rowMenuItems } from './row-menu';

/** What the card grid and the table both take. */
export interface AssetListProps {
  /** A new list clears the selection and closes the menu: keep it the same while it is the same. */
  rows: readonly VaultListRow[];
  menus?: RowMenuSpec;
  /** After a click or an arrow key it comes once no second one can follow. */
  onSelect?: (row: VaultListRow) => void;
  onOpenFolder?: (id: string) => void;
  onOpenAsset?: (id: string) => void;
  /** The row that the user comes back from: the list opens there. */
  startAt?: string | null;
}

/** In this time a click can still become a double click. */
export const SELECT_DELAY_MS = 300;

/** The same object for the life of a list, so that a row is drawn again only when it has changed itself. */
export interface RowEvents {
  click: (row: VaultListRow) => void;
  open: (row: VaultListRow) => void;
  focus: (row: VaultListRow) => void;
  keyDown: (row: VaultListRow, event: KeyboardEvent) => void;
  toggleMenu: (row: VaultListRow, anchor: HTMLElement) => void;
}

export interface RowState {
  row: VaultListRow;
  /** The list's one stop for Tab. */
  current: boolean;
  selected: boolean;
  menu: 'none' | 'closed' | 'open';
  events: RowEvents;
}

/** Where a key leads from a row; null for a key that doesn't move. */
export type RowStep = (key: string, from: number) => number | null;

export function useSortedRows(rows: readonly VaultListRow[], sort: VaultSort): readonly VaultListRow[] {
  const sorted = useMemo(() => rowSorter(sort), [sort]);
  return useMemo(() => sorted(rows), [sorted, rows]);
}

/** Selecting, opening, the menu and the keyboard of a list whose rows stand as in `ordered`. */
export function useRowControl(
  { rows, menus = true, onSelect, onOpenFolder, onOpenAsset, startAt = null }: AssetListProps,
  ordered: readonly VaultListRow[],
  step: RowStep,
) {
  const [selectedId, setSelectedId] = useState<string | null>(null);
  const [menu, setMenu] = useState<{ id: string; anchor: HTMLElement; items: readonly RowMenuItem[] } | null>(
    null,
  );
  const [currentId, setCurrentId] = useState(startAt);
  const [listed, setListed] = useState(rows);
  if (listed !== rows) {
    setListed(rows);
    setSelectedId(null);
    setMenu(null);
  }
  const current = useMemo(
    () =>
      currentId === null
        ? 0
        : Math.max(
            0,
            ordered.findIndex(({ id }) => id === currentId),
          ),
    [ordered, currentId],
  );

  const rootRef = useRef<HTMLDivElement>(null);
  const goesToCurrent = useRef(startAt !== null && ordered[current]?.id === startAt ? 'center' : null);
  const report = useRef<ReturnType<typeof setTimeout>>(undefined);
  useEffect(() => () => clearTimeout(report.current), []);

  function select(row: VaultListRow, when: 'now' | 'soon') {
    clearTimeout(report.current);
    setSelectedId(row.id);
    if (when === 'now') onSelect?.(row);
    else report.current = setTimeout(() => latest.current.onSelect?.(row), SELECT_DELAY_MS);
  }

  const openerOf = (row: VaultListRow) => (row.kind === 'folder' ? onOpenFolder : onOpenAsset);

  function open(row: VaultListRow) {
    const opener = openerOf(row);
    if (!opener) return;
    clearTimeout(report.current);
    opener(row.id);
  }

  function keyDown(row: VaultListRow, event: KeyboardEvent) {
    if (event.target !== event.currentTarget || event.altKey || event.ctrlKey || event.metaKey) return;
    if (event.key === 'Enter' || event.key === ' ') {
      event.preventDefault();
      if (event.repeat) return;
      return event.key === 'Enter' && openerOf(row) ? open(row) : select(row, 'now');
    }
    // The key goes on to close the quick view; the arrows must not open it again.
    if (event.key === 'Escape') {
      clearTimeout(report.current);
      setSelectedId(null);
    }
    const to = step(event.key, current);
    if (to === null) return;
    event.preventDefault();
    const next = ordered[Math.min(Math.max(to, 0), ordered.length - 1)];
    if (next === undefined || next === row) return;
    goesToCurrent.current = 'nearest';
    setCurrentId(next.id);
    // A selection, once made, goes along.
    if (selectedId !== null) select(next, 'soon');
  }

  function toggleMenu(row: VaultListRow, anchor: HTMLElement) {
    setMenu(menu?.id === row.id ? null : { id: row.id, anchor, items: rowMenuItems(menus, row) });
  }

  const latest = useRef({ onSelect, select, open, keyDown, toggleMenu });
  useLayoutEffect(() => {
    latest.current = { onSelect, select, open, keyDown, toggleMenu };
  });
  const [events] = useState<RowEvents>(() => ({
    click: (row) => latest.current.select(row, 'soon'),
    open: (row) => latest.current.open(row),
    focus: (row) => setCurrentId(row.id),
    keyDown: (row, event) => latest.current.keyDown(row, event),
    toggleMenu: (row, anchor) => latest.current.toggleMenu(row, anchor),
  }));

  // The focus follows the arrow keys, and is taken up where it went with the folder before, or with a deleted row.
  // biome-ignore lint/correctness/useExhaustiveDependencies: the current row's element is another with either
  useLayoutEffect(() => {
    const block = goesToCurrent.current as ScrollLogicalPosition | null;
    goesToCurrent.current = null;
    if (block === null && !isFocusLost()) return;
    const element = rootRef.current?.querySelector<HTMLElement>('[data-current="true"]');
    element?.focus({ preventScroll: true });
    // Once the rows stand where they belong: a grid learns its columns only now.
    if (block) queueMicrotask(() => element?.scrollIntoView?.({ block }));
  }, [current, ordered]);

  function stateOf(index: number): RowState {
    const row = ordered[index]!;
    const closed = rowMenuItems(menus, row).length > 0 ? 'closed' : 'none';
    return {
      row,
      current: index === current,
      selected: row.id === selectedId,
      menu: menu?.id === row.id ? 'open' : closed,
      events,
    };
  }

  const rowMenu: RowMenuProps = {
    anchor: menu?.anchor ?? null,
    items: menu?.items ?? [],
    onClose: () => setMenu(null),
  };
  return { rootRef, current, stateOf, rowMenu };
}

/** For the element of a row. */
export function rowAttributes({ row, current, selected, menu, events }: RowState) {
  const onButton = (event: MouseEvent) => (event.target as Element).closest('button') !== null;
  return {
    tabIndex: current ? 0 : -1,
    'aria-current': selected || undefined,
    'data-kind': row.kind,
    'data-current': current,
    'data-selected': selected,
    'data-menu': menu,
    onClick: (event: MouseEvent) => onButton(event) || events.click(row),
    onDoubleClick: (event: MouseEvent) => onButton(event) || events.open(row),
    onFocus: () => events.focus(row),
    onKeyDown: (event: KeyboardEvent) => events.keyDown(row, event),
  };
}

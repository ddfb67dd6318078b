/*
 * Draws ready-made cells as a plain table, with a head if columns are given and one row of text if
 * there are no rows.
 */
import type { ReactNode } from 'react';

export interface PanelRow {
  /**
   * Used as the React key of the row, so it must be unique within one table.
   */
  key: string | number;
  /**
   * In the order of the columns; nothing checks that the two counts match.
   */
  cells: readonly ReactNode[];
  /** Marks for tests. */
  marks?: Readonly<Record<`data-${string}`, string | number | undefined>>;
}

interface PanelTableProps {
  testId: string;
  columns?: readonly string[];
  rows: readonly PanelRow[];
  /** Shown as the only row when there is none. */
  empty?: string;
}

/**
 * Without an empty text, a table that has no rows gets an empty body. The marks are spread onto
 * the row element itself, not onto its cells.
 */
export function PanelTable({ testId, columns, rows, empty }: PanelTableProps) {
  return (
    <table data-testid={testId}>
      {columns && (
        <thead>
          <tr>
            {columns.map((column) => (
              <th key={column} scope="col">
                {column}
              </th>
            ))}
          </tr>
        </thead>
      )}
      <tbody>
        {rows.map(({ key, cells, marks }) => (
          <tr key={key} {...marks}>
            {cells.map((cell, at) => (
              // biome-ignore lint/suspicious/noArrayIndexKey: cells stand in fixed columns
              <td key={at}>{cell}</td>
            ))}
          </tr>
        ))}
        {rows.length === 0 && empty && (
          <tr>
            <td colSpan={columns?.length}>{empty}</td>
          </tr>
        )}
      </tbody>
    </table>
  );
}

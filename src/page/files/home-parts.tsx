/** What the first pages of the vault and of the cloud space are made of. */

import type { ReactNode } from 'react';
import { Button, PageSection, UploadIcon } from '../kit';
import { formatAssetDateTime } from '../lib/format-date';
import { CardFace } from './asset-card-grid';
import './home-parts.css';
import type { VaultListRow } from './list-model';
import { FileIcon, RowName } from './row-parts';

/**
 * The label is also React's key, so two figures in one list need different labels.
 */
export function HomeFigures({
  label,
  figures,
}: {
  label: string;
  figures: readonly { label: string; value: string }[];
}) {
  return (
    <section aria-label={label}>
      <dl className="cvl-home-figures">
        {figures.map((figure) => (
          <div key={figure.label}>
            <dt>{figure.label}</dt>
            <dd>{figure.value}</dd>
          </div>
        ))}
      </dl>
    </section>
  );
}

/**
 * Without `onClick` the tile stays in its place but is disabled.
 */
export function ImportTile({ label, onClick }: { label: string; onClick?: () => void }) {
  return (
    <button
      type="button"
      className="cvl-import-tile"
      data-testid="asset-home-import"
      disabled={!onClick}
      onClick={onClick}
    >
      <UploadIcon width={48} height={48} />
      {label}
    </button>
  );
}

export interface HomeSectionProps {
  title: string;
  /**
   * Left out, the section has a title and no button.
   */
  viewAll?: { label: string; icon: ReactNode; onClick: () => void };
  /** `HomeFolderCard`s stand side by side, `RecentAssetRow`s under one another. */
  of: 'folders' | 'files';
  children: ReactNode;
}

/**
 * The children go straight into a `ul`, so each has to be a list item, as `HomeFolderCard` and
 * `RecentAssetRow` are.
 */
export function HomeSection({ title, viewAll, of, children }: HomeSectionProps) {
  const action = viewAll && (
    <Button variant="filled" size="sm" leftIcon={viewAll.icon} onClick={viewAll.onClick}>
      {viewAll.label}
    </Button>
  );
  return (
    <PageSection title={title} action={action}>
      <ul className="cvl-home-list" data-of={of}>
        {children}
      </ul>
    </PageSection>
  );
}

/** Opens on a double click or Enter, like a folder in the lists. */
export function HomeFolderCard({ row, onOpen }: { row: VaultListRow; onOpen?: () => void }) {
  // A list item takes no focus by itself, so `tabIndex` and the key handler are what let the
  // keyboard open it. Without `onOpen` the `tabIndex` is undefined rather than 0: the card can't
  // be tabbed to, and Enter does nothing.
  return (
    <li
      className="cvl-asset-card"
      tabIndex={onOpen && 0}
      onDoubleClick={onOpen}
      onKeyDown={({ key }) => key === 'Enter' && onOpen?.()}
      data-testid="asset-home-folder"
    >
      <CardFace row={row} />
    </li>
  );
}

export interface RecentAssetRowProps {
  row: VaultListRow;
  /** The size, as the page writes it. */
  size: string;
  /**
   * Held by the caller: a click only calls `onSelect`, and the row looks chosen when this comes
   * back true.
   */
  pressed: boolean;
  onSelect?: () => void;
}

/**
 * A real button inside the list item, unlike the folder card, so the browser itself turns Enter,
 * Space and a single click into `onSelect`. Without `onSelect` the button is disabled but still
 * shows the file's name, size and time.
 */
export function RecentAssetRow({ row, size, pressed, onSelect }: RecentAssetRowProps) {
  return (
    <li>
      <button
        type="button"
        className="cvl-recent-row"
        aria-pressed={pressed}
        disabled={!onSelect}
        onClick={onSelect}
        data-testid="asset-home-recent"
      >
        <FileIcon extension={row.extension} size={32} />
        <RowName row={row} className="cvl-recent-row__name" />
        <span className="cvl-recent-row__size">{size}</span>
        <span className="cvl-recent-row__time">{formatAssetDateTime(row.modifiedAt)}</span>
      </button>
    </li>
  );
}

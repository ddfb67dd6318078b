/*
 * Lays out what is known of a file as labelled values in a description list. `DetailField` yields
 * a term and its value, so it belongs inside `DetailFields`. `OriginFields` returns its fields
 * without a list around them and needs one from its caller, while `FileFacts` brings its own.
 * Unknown sources and import times leave their field out.
 */
import { lookup, type TextKey } from '@corvel/i18n';
import type { ReactNode } from 'react';
import type { LabelEntry, ProvenanceKind } from '#shared/vault';
import { Verbatim } from '../kit';
import { formatAssetDateTime } from '../lib/format-date';
import './facts.css';
import { typeText } from './list-model';
import { FileIcon } from './row-parts';

/**
 * The `Record` type makes the compiler demand a text for each kind that is added to
 * `ProvenanceKind`.
 */
export const ASSET_SOURCE_KEYS: Readonly<Record<ProvenanceKind, TextKey>> = {
  'local-file': 'assets.import.source.local',
  'encrypted-space': 'assets.import.source.space',
  conversation: 'assets.import.source.conversation',
  cloud: 'assets.import.source.cloud',
};

export function categoryName(
  categoryId: string | null | undefined,
  categories: readonly LabelEntry[],
): string {
  // An id that isn't among the categories reads as uncategorized, just as null and undefined do.
  return categories.find(({ id }) => id === categoryId)?.name ?? lookup('assets.detail.uncategorized');
}

/** `DetailField`s, each label beside its value, or above it when `stacked`. */
export function DetailFields({ stacked = false, children }: { stacked?: boolean; children: ReactNode }) {
  return (
    <dl className="cvl-detail-fields" data-stacked={stacked}>
      {children}
    </dl>
  );
}

export function DetailField({ label, value }: { label: string; value: ReactNode }) {
  return (
    <div className="cvl-detail-fields__field">
      <dt>{label}</dt>
      <dd>{value}</dd>
    </div>
  );
}

/** Where a file came from and when it changed, as far as that is known. */
export function OriginFields({
  of,
}: {
  of: { source?: ProvenanceKind; importedAt?: string; modifiedAt: string };
}) {
  // Stays undefined without a source, which drops the field below. The change time is different:
  // its field is always there, with a dash when the formatted time is empty.
  const source = of.source && ASSET_SOURCE_KEYS[of.source];
  return (
    <>
      {source && <DetailField label={lookup('assets.import.field.source')} value={lookup(source)} />}
      {of.importedAt && (
        <DetailField label={lookup('assets.detail.added')} value={formatAssetDateTime(of.importedAt)} />
      )}
      <DetailField
        label={lookup('assets.detail.updated')}
        value={formatAssetDateTime(of.modifiedAt) || '—'}
      />
    </>
  );
}

export interface FileFactsProps {
  /** What the name is called; by default "file". */
  nameLabel?: string;
  name: string;
  extension: string;
  /**
   * Already written out for reading; it is shown as it comes.
   */
  size: string;
  /**
   * A finished text, unlike the `source` of `OriginFields`, which is a kind whose text is looked
   * up.
   */
  source?: string;
}

/** A file that is about to be taken: its picture, name, type, size and source. */
export function FileFacts({ nameLabel, name, extension, size, source }: FileFactsProps) {
  return (
    <div className="cvl-file-facts">
      <FileIcon extension={extension} size={56} />
      <DetailFields>
        <DetailField
          label={nameLabel ?? lookup('assets.import.field.file')}
          value={<Verbatim>{name}</Verbatim>}
        />
        <DetailField label={lookup('assets.import.field.type')} value={typeText(extension)} />
        <DetailField label={lookup('assets.import.field.size')} value={size} />
        {source && <DetailField label={lookup('assets.import.field.source')} value={source} />}
      </DetailFields>
    </div>
  );
}

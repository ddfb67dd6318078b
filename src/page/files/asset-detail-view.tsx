/*
 * Lays out the page of a single file from props alone: a summary on top, the preview beside a
 * column with filing and origin. The asset may be null while it loads, and then a busy card takes
 * the place of the whole body. Whether the page can be edited hangs on one optional object, which
 * supplies the callbacks and the saving flag; without it the same fields appear as plain text and
 * chips. Changes go out through those callbacks, and the page shows them once a new asset comes
 * in.
 */
import { lookup, type TextKey } from '@corvel/i18n';
import { type ReactNode, useId } from 'react';
import type { AssetDetail, LabelEntry } from '#shared/vault';
import {
  EditIcon,
  IconButton,
  PageCard,
  PageFrame,
  SelectField,
  StatusCard,
  VaultModuleIcon,
  Verbatim,
} from '../kit';
import { formatAssetDateTime } from '../lib/format-date';
import { useArrival } from '../lib/use-arrival';
import './asset-detail-view.css';
import { AssetPreview } from './asset-preview';
import { categoryName, DetailField, DetailFields, OriginFields } from './facts';
import { typeText } from './list-model';
import { FileIcon } from './row-parts';
import { useSizeFormat } from './size-format';
import { TagChips, TagFilter, tagFilterItems } from './tags';
import type { AssetPreviewState } from './use-asset-preview';

/**
 * Drops folderId and makes source and importedAt optional, so a file that has no such record can
 * be shown on the same page.
 */
export type ShownAsset = Omit<AssetDetail, 'folderId' | 'source' | 'importedAt'> &
  Partial<Pick<AssetDetail, 'source' | 'importedAt'>>;

/**
 * Null as a category means uncategorized. The three callbacks come as a set: a caller can't offer
 * renaming without also handling category and tags.
 */
export interface AssetEditing {
  onRename: () => void;
  onCategory: (categoryId: string | null) => void;
  onTags: (tagIds: string[]) => void;
  /**
   * Disables the category and tag fields while it is true; the rename button doesn't look at it.
   */
  saving: boolean;
}

export interface AssetDetailViewProps {
  /** Null while it is being read. */
  asset: ShownAsset | null;
  /**
   * Handed to AssetPreview as it is, so the caller loads the preview and this page holds no
   * loading state of its own.
   */
  preview: AssetPreviewState;
  categories: readonly LabelEntry[];
  tags: readonly LabelEntry[];
  onBack: () => void;
  actions?: ReactNode;
  /**
   * Left out, the page is for reading: no rename button, the category as text and the tags as
   * chips.
   */
  editing?: AssetEditing;
  /** Off where files have no category and no tags. */
  labels?: boolean;
  title?: string;
  /** Under the preview. */
  note?: ReactNode;
  /**
   * Passed straight to AssetPreview, as is the next one; left out, they arrive there as undefined.
   */
  tooLargeKey?: TextKey;
  tooComplexKey?: TextKey;
}

/** The page of one file: what it is, what it holds, where it is filed and where it came from. */
export function AssetDetailView({
  asset,
  preview,
  categories,
  tags,
  onBack,
  actions,
  editing,
  labels = true,
  title = lookup('assets.detail.title'),
  note,
  tooLargeKey,
  tooComplexKey,
}: AssetDetailViewProps) {
  // Spread into the frame ahead of the other props, so title and back win over anything of the
  // same name in it.
  const arrival = useArrival();
  return (
    <PageFrame
      {...arrival}
      title={title}
      back={{ label: lookup('assets.detail.back'), onClick: onBack }}
      data-testid="asset-detail-page"
    >
      {asset === null ? (
        <StatusCard
          className="cvl-after-a-moment"
          state="reading"
          busy
          icon={<VaultModuleIcon size={56} />}
          title={lookup('assets.detail.reading.title')}
          description={lookup('assets.detail.reading.desc')}
        />
      ) : (
        <div className="cvl-asset-detail">
          <Summary asset={asset} onRename={editing?.onRename} actions={actions} />
          <div className="cvl-asset-detail__main">
            <AssetPreview
              asset={asset}
              preview={preview}
              tooLargeKey={tooLargeKey}
              tooComplexKey={tooComplexKey}
            />
            {note}
          </div>
          <PageCard className="cvl-asset-detail__side">
            <SideSection title={lookup('assets.detail.organize')}>
              <DetailFields stacked>
                <DetailField
                  label={lookup('assets.detail.folder')}
                  value={<Verbatim>{folderText(asset)}</Verbatim>}
                />
                {labels && (
                  <LabelFields asset={asset} categories={categories} tags={tags} editing={editing} />
                )}
              </DetailFields>
            </SideSection>
            <SideSection title={lookup('assets.detail.origin')}>
              <DetailFields>
                <OriginFields of={asset} />
              </DetailFields>
            </SideSection>
          </PageCard>
        </div>
      )}
    </PageFrame>
  );
}

/**
 * Joins the names from the path in its own order, as in A / B. An empty path yields an empty
 * string, and the root's label takes its place.
 */
function folderText({ folderPath }: ShownAsset): string {
  return folderPath.map(({ name }) => name).join(' / ') || lookup('assets.folder.root');
}

function Summary({
  asset,
  onRename,
  actions,
}: {
  /**
   * Not nullable here: the page draws the summary only after the null case is dealt with.
   */
  asset: ShownAsset;
  onRename?: () => void;
  actions: ReactNode;
}) {
  const formatSize = useSizeFormat();
  // Any of these texts may be blank; the filter below drops blanks before joining, so no separator
  // is left dangling.
  const facts = [typeText(asset.extension), formatSize(asset.size), formatAssetDateTime(asset.modifiedAt)];
  return (
    <PageCard className="cvl-asset-detail__summary">
      <div className="cvl-asset-detail__identity">
        <FileIcon extension={asset.extension} size={52} />
        <div>
          <div className="cvl-asset-detail__name">
            <h2 className="cvl-verbatim">{asset.name}</h2>
            {onRename && (
              <IconButton label={lookup('assets.rename.title')} onClick={onRename}>
                <EditIcon width={18} height={18} />
              </IconButton>
            )}
          </div>
          <p className="cvl-asset-detail__meta">{facts.filter(Boolean).join(' · ')}</p>
        </div>
      </div>
      {actions && <div className="cvl-asset-detail__actions">{actions}</div>}
    </PageCard>
  );
}

/**
 * The generated id ties the heading to its section for assistive technology, and stays unique
 * though the page has two of these sections.
 */
function SideSection({ title, children }: { title: string; children: ReactNode }) {
  const heading = useId();
  return (
    <section aria-labelledby={heading}>
      <h3 id={heading}>{title}</h3>
      {children}
    </section>
  );
}

/**
 * Represents a null category inside the select, whose options need a string value. It must be
 * falsy, since onChange turns it back into null with id || null, and it must differ from every
 * real category id.
 */
const UNCATEGORIZED = '';

function LabelFields({
  asset,
  categories,
  tags,
  editing,
}: Pick<AssetDetailViewProps, 'categories' | 'tags' | 'editing'> & { asset: ShownAsset }) {
  // An id that isn't among the categories is shown as uncategorized, so the select always has a
  // matching option. The callback is skipped if the choice equals the asset's own categoryId,
  // which spares a save that would change nothing.
  const category = editing ? (
    <SelectField
      label={lookup('assets.kind.label')}
      labelHidden
      containerTestId="asset-detail-category"
      size="sm"
      value={categories.find(({ id }) => id === asset.categoryId)?.id ?? UNCATEGORIZED}
      options={[
        { value: UNCATEGORIZED, label: lookup('assets.detail.uncategorized') },
        ...categories.map(({ id, name }) => ({ value: id, label: name })),
      ]}
      disabled={editing.saving}
      onChange={(id) => id !== (asset.categoryId ?? UNCATEGORIZED) && editing.onCategory(id || null)}
    />
  ) : (
    categoryName(asset.categoryId, categories)
  );
  // Unlike the category, a change of tags goes to onTags directly, with no comparison against the
  // asset's present tags.
  const tagging = editing ? (
    <TagFilter
      tags={tagFilterItems(tags)}
      value={asset.tagIds}
      showLabel={false}
      disabled={editing.saving}
      onChange={editing.onTags}
    />
  ) : (
    <TagChips tagIds={asset.tagIds} tags={tags} />
  );
  return (
    <>
      <DetailField label={lookup('assets.kind.label')} value={category} />
      <DetailField label={lookup('assets.tag.label')} value={tagging} />
    </>
  );
}

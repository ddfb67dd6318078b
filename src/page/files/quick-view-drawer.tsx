/*
 * Shows a picture or icon of the selected file in a side drawer, with its tags and facts below.
 * The outer component decides by `row` whether the drawer is open and passes the contents through
 * the presence hooks; the inner one loads the preview and lays out the fields. Nothing is edited
 * here: closing and opening the full details are left to the caller's callbacks.
 */
import { lookup } from '@corvel/i18n';
import { useState } from 'react';
import type { LabelEntry } from '#shared/vault';
import type { PreviewKind } from '#shared/vault-preview';
import { Button, CircularProgress, Drawer, Verbatim } from '../kit';
import { useLastContent, usePresence } from '../kit/layers/use-presence';
import { categoryName, DetailField, DetailFields, OriginFields } from './facts';
import { typeText, type VaultListRow } from './list-model';
import { Picture } from './picture';
import './quick-view-drawer.css';
import { FileIcon } from './row-parts';
import { useSizeFormat } from './size-format';
import { TagChips } from './tags';
import { type PreviewLoader, useAssetPreview } from './use-asset-preview';

/**
 * Kept outside the component, so that the default is the same array on each render.
 */
export const DEFAULT_QUICK_VIEW_KINDS: readonly PreviewKind[] = ['image'];

/** The drawer has slid out by then. */
const LEAVING_MS = 300;

export interface QuickViewDrawerProps {
  /**
   * Null closes the drawer; there is no separate flag for it.
   */
  row: VaultListRow | null;
  /**
   * Given beside the row, which holds just its parent's id.
   */
  folderName: string;
  /**
   * For turning the row's category id into a name; `tags` does the same for its tag ids.
   */
  categories: readonly LabelEntry[];
  tags: readonly LabelEntry[];
  onClose: () => void;
  loadImage?: PreviewLoader;
  /**
   * Without it the button for the full details is left out.
   */
  onOpenDetail?: (id: string) => void;
  /** Off where files have no category and no tags. */
  labels?: boolean;
  previewKinds?: readonly PreviewKind[];
}

/** A look at the selected file. Stands beside the page's frame, not in it; the focus stays in the list. */
export function QuickViewDrawer({ row, onClose, ...rest }: QuickViewDrawerProps) {
  // `row` is already null while the drawer slides out, so nothing new can be drawn from it.
  // `LEAVING_MS` has to cover that slide, or the drawer would empty before it is gone.
  const content = useLastContent(
    usePresence(row !== null, LEAVING_MS),
    row && <QuickView row={row} {...rest} />,
  );
  return (
    <Drawer
      open={row !== null}
      title={lookup('assets.quick.title')}
      closeLabel={lookup('drawer.close')}
      takesFocus={false}
      onClose={onClose}
      data-testid="asset-quick-view"
    >
      {content}
    </Drawer>
  );
}

/**
 * Has no key of its own, so going from one file to the next keeps this component and its state.
 */
function QuickView({
  row,
  folderName,
  categories,
  tags,
  loadImage,
  onOpenDetail,
  labels = true,
  previewKinds = DEFAULT_QUICK_VIEW_KINDS,
}: Omit<QuickViewDrawerProps, 'onClose'> & { row: VaultListRow }) {
  const formatSize = useSizeFormat();
  const preview = useAssetPreview(row, loadImage, previewKinds);
  // Holds the picture that failed, not a flag. A flag would stay set for the next file and hide
  // its picture too; another picture differs from this value and is tried.
  const [broken, setBroken] = useState<unknown>(null);
  // The file's icon stands in while the preview loads, and also when there is no image or it
  // failed. The spinner is added to it only while loading.
  const loading = preview.kind === 'loading';
  // A size of null leaves its field out, while 0 is shown as a size. `labels` governs two places,
  // the tags and the category field.
  return (
    <div className="cvl-quick-view">
      <div className="cvl-quick-view__picture" aria-busy={loading} data-testid="asset-quick-picture">
        {preview.kind === 'image' && preview.picture !== broken ? (
          <Picture of={preview.picture} onError={() => setBroken(preview.picture)} />
        ) : (
          <FileIcon extension={row.extension} size={88} />
        )}
        {loading && (
          <span className="cvl-quick-view__wait cvl-after-a-moment">
            <CircularProgress size={20} />
          </span>
        )}
      </div>
      <h3 className="cvl-quick-view__name cvl-verbatim">{row.name}</h3>
      {labels && (
        <div>
          <h4>{lookup('assets.tag.label')}</h4>
          <TagChips tagIds={row.tagIds ?? []} tags={tags} />
        </div>
      )}
      <div>
        <h4>{lookup('assets.quick.properties')}</h4>
        <DetailFields>
          <DetailField label={lookup('assets.import.field.type')} value={typeText(row.extension)} />
          {row.size !== null && (
            <DetailField label={lookup('assets.import.field.size')} value={formatSize(row.size)} />
          )}
          <DetailField label={lookup('assets.detail.folder')} value={<Verbatim>{folderName}</Verbatim>} />
          {labels && (
            <DetailField
              label={lookup('assets.kind.label')}
              value={categoryName(row.categoryId, categories)}
            />
          )}
          <OriginFields of={row} />
        </DetailFields>
      </div>
      {onOpenDetail && (
        <Button variant="filled" fullWidth onClick={() => onOpenDetail(row.id)}>
          {lookup('assets.detail.view-full')}
        </Button>
      )}
    </div>
  );
}

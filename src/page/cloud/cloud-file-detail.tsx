/*
 * Shows one cloud file in the detail view for assets, by recasting the cloud item as an asset.
 * Rename and delete both set change, which opens the dialog that carries them out; once done,
 * changed passes the renamed item up or leaves the page. The item belongs to the caller, who has
 * to hand the new one back for the page to show it. Retrieving and saving go straight to the
 * caller.
 */
import { lookup } from '@corvel/i18n';
import { useState } from 'react';
import { CLOUD_PREVIEW_KINDS, type CloudItem } from '#shared/cloud';
import { splitCloudName } from '#shared/cloud-names';
import { AssetDetailView, type ShownAsset, useAssetPreview } from '../files';
import { Alert, Button, DownloadIcon, TrashIcon, VaultModuleIcon } from '../kit';
import { type CloudChange, CloudChangeDialog } from './cloud-dialogs';
import { type CloudPath, loadCloudPreview } from './cloud-model';

export interface CloudFileDetailProps {
  item: CloudItem;
  path: CloudPath;
  onBack: () => void;
  /** With the item as it is now. */
  onRenamed: (item: CloudItem) => void;
  onRetrieve: () => void;
  onSave: () => void;
}

/**
 * Fills the two callbacks for categories and tags, which this view has switched off with labels
 * set to false.
 */
const noLabels = () => undefined;

export function CloudFileDetail({ item, path, onBack, onRenamed, onRetrieve, onSave }: CloudFileDetailProps) {
  const [change, setChange] = useState<CloudChange | null>(null);
  const { base, ext } = splitCloudName(item.name ?? '');
  // What the cloud item lacks gets a plain value: no size becomes 0, no date an empty text, and
  // the root folder, whose id is null, the id root.
  const asset: ShownAsset = {
    id: item.id,
    name: base,
    extension: ext,
    size: item.size ?? 0,
    modifiedAt: item.updatedAt ?? '',
    categoryId: null,
    tagIds: [],
    folderPath: path.map(({ id, name }) => ({ id: id ?? 'root', name })),
    content: 'present',
  };
  const preview = useAssetPreview(asset, loadCloudPreview, CLOUD_PREVIEW_KINDS);

  // The name comes with its extension, which the dialog has put back. The revision goes along with
  // every rename and delete, so it must keep step: after renaming revision 4 the item counts as 5,
  // and a next rename from here sends 5. After a delete there is nothing left to show, hence
  // onBack. Reading change after setChange(null) works, as it keeps the value of this render.
  function changed(name: string) {
    setChange(null);
    // The server counts each rename as one revision.
    if (change?.kind === 'rename') onRenamed({ ...item, name, rev: item.rev + 1 });
    else onBack();
  }

  return (
    <>
      <AssetDetailView
        asset={asset}
        preview={preview}
        title={lookup('cloud.detail.title')}
        tooLargeKey="cloud.preview.too-large"
        tooComplexKey="cloud.preview.too-complex"
        labels={false}
        categories={[]}
        tags={[]}
        editing={{
          onRename: () => setChange({ kind: 'rename', item }),
          onCategory: noLabels,
          onTags: noLabels,
          saving: false,
        }}
        onBack={onBack}
        note={
          <Alert severity="info" role="note">
            {lookup('cloud.detail.no-open')}
          </Alert>
        }
        actions={
          <>
            <Button variant="filled" leftIcon={<DownloadIcon />} onClick={onRetrieve}>
              {lookup('cloud.detail.retrieve')}
            </Button>
            <Button variant="outline" leftIcon={<VaultModuleIcon size={20} />} onClick={onSave}>
              {lookup('cloud.menu.save-assets')}
            </Button>
            <Button
              variant="outline"
              color="error"
              leftIcon={<TrashIcon />}
              onClick={() => setChange({ kind: 'delete', item })}
            >
              {lookup('cloud.menu.delete')}
            </Button>
          </>
        }
      />
      <CloudChangeDialog change={change} onDone={changed} onClose={() => setChange(null)} />
    </>
  );
}

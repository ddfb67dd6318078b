/*
 * Offers the sources for a cloud upload and, for the vault, a picker that walks its folders down
 * to one asset. UploadSources passes on just the kind of source; whoever renders it decides what
 * comes next. UploadAssetPicker keeps the open folder in its own state, asks the vault for that
 * folder's listing, and hands the chosen asset up whole.
 */
import { lookup } from '@corvel/i18n';
import { useAtomSelector, useRuntime } from '@corvel/page-runtime/react';
import { useState } from 'react';
import type { AssetWire } from '#shared/vault';
import {
  AssetPickerList,
  ComputerIcon,
  PageCard,
  SourceCard,
  VaultModuleIcon,
  WorkspaceModuleIcon,
} from '../kit';
import { spaceSourceChoice } from '../lib/space-source-choice';
import { useAnswer } from '../lib/use-answer';
import './cloud.css';

export type UploadSource = 'local' | 'space' | 'assets';

/** The three places that a file can come from. Without `onChoose` none can be used. */
export function UploadSources({ onChoose }: { onChoose?: (source: UploadSource) => void }) {
  const { atoms } = useRuntime();
  const isSpaceOpen = useAtomSelector(
    atoms.get('space.status'),
    (status) => spaceSourceChoice(status) === 'space',
  );
  const isVaultReady = useAtomSelector(atoms.get('vault.status'), ({ kind }) => kind === 'ready');
  // Gives undefined instead of a handler when the source can't be used, so a card gets an onClick
  // only if choosing it would do something. The local card has no condition of its own.
  const chooser = (source: UploadSource, isUsable = true) =>
    onChoose && isUsable ? () => onChoose(source) : undefined;
  return (
    <div className="cvl-source-chooser cvl-cloud-sources">
      <SourceCard
        icon={<ComputerIcon />}
        title={lookup('cloud.import.local.title')}
        desc={lookup('cloud.import.local.desc')}
        onClick={chooser('local')}
        testId="cloud-source-local"
      />
      <SourceCard
        icon={<WorkspaceModuleIcon size={40} />}
        title={lookup('cloud.import.space.title')}
        desc={lookup(isSpaceOpen ? 'cloud.import.space.open-desc' : 'cloud.import.space.closed-desc')}
        onClick={chooser('space', isSpaceOpen)}
        testId="cloud-source-space"
      />
      <SourceCard
        icon={<VaultModuleIcon size={40} />}
        title={lookup('cloud.import.assets.title')}
        desc={lookup(isVaultReady ? 'cloud.import.assets.desc' : 'cloud.import.assets.not-ready')}
        onClick={chooser('assets', isVaultReady)}
        testId="cloud-source-assets"
      />
    </div>
  );
}

/** The vault's folders, for choosing one asset. */
export function UploadAssetPicker({ onPick }: { onPick: (asset: AssetWire) => void }) {
  const [folderId, setFolderId] = useState<string | null>(null);
  const answer = useAnswer(folderId ?? '', () => cvlClient.vault.list({ folderId }));
  const read = answer !== null && answer !== 'failed' && answer.ok ? answer.listing : null;
  // The answer names its folder. One that belongs to another folder is dropped, so the list gets
  // null and not the old folder's assets under the new one.
  const listing = read?.folderId === folderId ? read : null;
  return (
    <PageCard>
      <AssetPickerList
        listing={listing}
        busy={false}
        onOpenFolder={setFolderId}
        onPick={(id) => {
          // The list reports just an id, so the asset is looked up in the listing on show; an id
          // that isn't there is ignored.
          const asset = listing?.assets.find((each) => each.id === id);
          if (asset) onPick(asset);
        }}
      />
    </PageCard>
  );
}

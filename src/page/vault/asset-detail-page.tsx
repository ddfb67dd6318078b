/*
 * Shows one asset and lets the user rename, label, open, replace, export or delete it. useAsset
 * reads the asset and its labels together, and edits merge their result into that state or ask for
 * a new read when the outcome is unclear. Deletion runs as a small stage machine whose current
 * stage is handed to the dialog. A deletion also has to wait for the page's own preview, which is
 * why the preview request is tracked in a ref.
 */
import { lookup, type TextKey } from '@corvel/i18n';
import { useCallback, useEffect, useEffectEvent, useRef, useState } from 'react';
import type { AssetChange, AssetDetail, VaultDeleteResult } from '#shared/vault';
import { isHighRisk } from '#shared/vault-launch';
import { PREVIEW_KINDS } from '#shared/vault-preview';
import { AssetDetailView, NameDialog, nameErrorKey, type PreviewLoader, useAssetPreview } from '../files';
import { Button, DownloadIcon, EditIcon, TrashIcon, useTell, WorkspaceModuleIcon } from '../kit';
import { useIsOpen } from '../lib/use-is-open';
import { AssetDeleteDialog, type AssetDeleteStage } from './asset-delete-dialog';
import { OpenWithAppDialog } from './open-with-app-dialog';
import { NO_LABELS, NOT_READY, readLabels, UNCHECKED, UNKNOWN } from './requests';
import type { ReplaceTarget } from './routes';

const DETAIL_PREVIEW_KINDS = PREVIEW_KINDS;

export interface AssetDetailPageProps {
  assetId: string;
  onBack: () => void;
  onExport?: (assetName: string) => void;
  onWork?: (assetName: string) => void;
  onReplace?: (asset: ReplaceTarget) => void;
  onDeleted?: () => void;
}

/** Nothing that was begun for one asset reaches the next. */
export function AssetDetailPage(props: AssetDetailPageProps) {
  // The key makes React mount a fresh page for each asset id, so open dialogs, stages and refs
  // start again from nothing.
  return <PageOfAsset key={props.assetId} {...props} />;
}

function PageOfAsset({
  assetId,
  onBack,
  onExport,
  onWork,
  onReplace,
  onDeleted = onBack,
}: AssetDetailPageProps) {
  const isOpen = useIsOpen();
  const tell = useTell();
  const { asset, setAsset, labels, reload } = useAsset(assetId, onBack);
  // Null while loading and also when the content isn't present, so the preview hook gets no asset
  // and no action buttons are drawn in either case.
  const present = asset?.content === 'present' ? asset : null;

  const previewUnderWay = useRef<Promise<void> | null>(null);
  const loadPreview = useCallback<PreviewLoader>((id) => {
    const loading = cvlClient.vault.preview({ assetId: id });
    const end = () => {
      // Compares promises because a newer preview may have started meanwhile. An older one that
      // ends late must not clear the newer one's entry.
      if (previewUnderWay.current === ended) previewUnderWay.current = null;
    };
    // Both outcomes run end, so this promise fulfils even when the preview fails, and a deletion
    // can await it without a catch. The caller gets the original promise and still sees the
    // failure.
    const ended: Promise<void> = loading.then(end, end);
    previewUnderWay.current = ended;
    return loading;
  }, []);
  const preview = useAssetPreview(present, loadPreview, DETAIL_PREVIEW_KINDS);

  const [saving, setSaving] = useState(false);
  // Null means the dialog is closed. An object with a null error means it is open with nothing to
  // complain about.
  const [renaming, setRenaming] = useState<{ error: TextKey | null } | null>(null);
  const [opening, setOpening] = useState(false);
  const [deleting, setDeleting] = useState<AssetDeleteStage | null>(null);

  async function edit(change: AssetChange) {
    setSaving(true);
    // A rejected call says nothing about whether the change was stored, so it counts as unknown
    // and leads to a new read rather than an error.
    const result = await cvlClient.vault.updateAsset({ assetId, change }).catch(() => UNKNOWN);
    setSaving(false);
    const reason = result.state === 'failed' ? result.reason : null;
    const error = reason === 'name-conflict' ? 'assets.rename.conflict' : reason && nameErrorKey(reason);
    // A name error keeps the dialog open with its message; every other outcome, success included,
    // gives null and closes it.
    if (change.kind === 'rename') setRenaming(error && { error });
    if (error) return;

    if (result.state === 'completed') {
      // Merges into what is shown now, not what was shown when the edit began, and leaves null
      // alone if nothing is loaded.
      setAsset((shown) => shown && { ...shown, ...result.asset });
      if (change.kind === 'rename') tell('success', 'assets.rename.done');
    } else if (result.state === 'unknown' || reason === 'label-not-found') {
      // An unknown result carries no reason, so a reason here can only be label-not-found. Both
      // cases leave the shown data in doubt, hence the reload.
      tell('warning', reason ? 'assets.detail.label-gone' : 'assets.detail.op-unknown');
      reload();
    } else if (reason !== 'not-found') tell('error', 'assets.folder.op-failed');
    else if (isOpen()) onBack();
  }

  function finishDeletion() {
    setDeleting(null);
    tell('success', 'assets.delete.done');
    // The message is given either way, but navigation happens only if the page is still open, or a
    // late answer would pull the user away from another page.
    if (isOpen()) onDeleted();
  }

  /** The page's own preview keeps the asset busy, and that is no reason to refuse the user. */
  async function requestDeletion(): Promise<VaultDeleteResult> {
    const ask = () => cvlClient.vault.deleteAsset({ assetId }).catch(() => UNKNOWN);
    // Read before asking, because the preview may end while the request runs and clear the ref.
    // The busy answer would then look as if it had another cause.
    const ownPreview = previewUnderWay.current;
    const result = await ask();
    if (ownPreview === null || result.state !== 'failed' || result.reason !== 'busy') return result;
    await ownPreview;
    // Asks a second time at most. If the asset is still busy now, something other than that
    // preview holds it, and the answer goes to the caller as it is.
    return ask();
  }

  async function confirmDeletion() {
    setDeleting('deleting');
    // An asset that is already missing counts as deleted, since the goal is reached. Not-ready
    // closes the dialog without a message, and the remaining reasons show the failed stage.
    const result = await requestDeletion();
    if (result.state === 'unknown') setDeleting('unknown');
    else if (result.state === 'completed' || result.reason === 'not-found') finishDeletion();
    else setDeleting(result.reason === 'not-ready' ? null : 'failed');
  }

  async function checkDeletion() {
    setDeleting('checking');
    const { state } = await cvlClient.vault.checkDelete({ assetId }).catch(() => UNCHECKED);
    // A pending deletion is treated as done. Only a clear answer that the asset is present becomes
    // a failure; anything else stays unknown and can be checked again.
    if (state === 'deleted' || state === 'pending') finishDeletion();
    else setDeleting(state === 'present' ? 'failed' : 'unknown');
  }

  function cancelDeletion() {
    // After a failed or unclear deletion the page may show old data, so closing the dialog reads
    // the asset again.
    if (deleting === 'failed' || deleting === 'unknown') reload();
    setDeleting(null);
  }

  const actions = present && (
    <>
      {onWork && (
        <Button
          variant="filled"
          leftIcon={<WorkspaceModuleIcon />}
          onClick={() => onWork(present.name)}
          data-testid="vault-detail-work"
        >
          {lookup('assets.work.action')}
        </Button>
      )}
      {!isHighRisk(present) && (
        <Button variant="outline" onClick={() => setOpening(true)} data-testid="vault-detail-open">
          {lookup('assets.work.open-action')}
        </Button>
      )}
      {onReplace && (
        <Button variant="outline" onClick={() => onReplace(present)} data-testid="vault-detail-replace">
          {lookup('assets.replace.action')}
        </Button>
      )}
      {onExport && (
        <Button
          variant="outline"
          leftIcon={<DownloadIcon />}
          onClick={() => onExport(present.name)}
          data-testid="vault-detail-export"
        >
          {lookup('assets.export.action')}
        </Button>
      )}
      <Button
        variant="soft"
        color="error"
        leftIcon={<TrashIcon />}
        onClick={() => setDeleting('confirm')}
        data-testid="vault-detail-delete"
      >
        {lookup('assets.delete.action')}
      </Button>
    </>
  );

  return (
    <>
      <AssetDetailView
        {...labels}
        asset={asset}
        preview={preview}
        onBack={onBack}
        actions={actions}
        editing={{
          saving,
          onRename: () => setRenaming({ error: null }),
          onCategory: (categoryId) => edit({ kind: 'category', categoryId }),
          onTags: (tagIds) => edit({ kind: 'tags', tagIds }),
        }}
      />
      <NameDialog
        open={renaming !== null && asset !== null}
        initialName={asset?.name}
        busy={saving}
        error={renaming?.error}
        icon={<EditIcon />}
        titleKey="assets.rename.title"
        fieldKey="assets.import.name"
        submitKey="assets.folder.rename.save"
        requiredKey="assets.import.name-required"
        onCancel={() => setRenaming(null)}
        onSubmit={(name) => {
          // Clears the last error before sending, so an old message doesn't stand beside the new
          // attempt.
          setRenaming({ error: null });
          void edit({ kind: 'rename', name });
        }}
      />
      <AssetDeleteDialog
        open={deleting !== null && asset !== null}
        assetName={asset?.name ?? ''}
        stage={deleting ?? 'confirm'}
        onConfirm={confirmDeletion}
        onCheck={checkDeletion}
        onCancel={cancelDeletion}
      />
      <OpenWithAppDialog open={opening} assetId={assetId} onClose={() => setOpening(false)} />
    </>
  );
}

function useAsset(assetId: string, onGone: () => void) {
  const [asset, setAsset] = useState<AssetDetail | null>(null);
  const [labels, setLabels] = useState(NO_LABELS);
  const [reloads, setReloads] = useState(0);
  // Lets the effect call the latest onGone without depending on it. As a dependency, a new
  // function from the parent would start another read.
  const gone = useEffectEvent(onGone);

  // biome-ignore lint/correctness/useExhaustiveDependencies: each reload reads again
  useEffect(() => {
    // Set to false on cleanup, so a slow answer to an earlier read can't overwrite a later one or
    // call gone after the page has closed.
    let wanted = true;
    void Promise.all([cvlClient.vault.asset({ assetId }).catch(() => NOT_READY), readLabels()]).then(
      ([answer, read]) => {
        if (!wanted) return;
        // Asset and labels are set in one go, so tags aren't drawn against an older label list. A
        // not-ready answer changes nothing and keeps what is on screen.
        if (answer.ok) {
          setAsset(answer.asset);
          setLabels(read ?? NO_LABELS);
        } else if (answer.reason === 'not-found') gone();
      },
    );
    return () => {
      wanted = false;
    };
  }, [assetId, reloads]);

  return { asset, setAsset, labels, reload: () => setReloads((count) => count + 1) };
}

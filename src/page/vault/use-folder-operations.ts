/*
 * Runs the create, rename and delete requests for folders and holds the state of their dialogs.
 * One `dialog` value says which of them is open, so two can't be open together. Each submit goes
 * through `run`, which lets one request through at a time and sorts the result: a refusal about
 * the name or depth stays in the dialog, and anything else closes it, is told if there is
 * something to tell, and reloads the listing.
 */
import type { TextKey } from '@corvel/i18n';
import { useRef, useState } from 'react';
import type { VaultFolderFailure, VaultFolderResult } from '#shared/vault';
import { NAME_ERROR_KEYS, type VaultListRow } from '../files';
import { type Severity, useTell } from '../kit';
import { UNKNOWN } from './requests';

/**
 * Rename and delete carry the row they were asked for, so the request uses that row's id even if
 * the listing changes meanwhile.
 */
type FolderDialog = { kind: 'create' } | { kind: 'rename' | 'delete'; folder: VaultListRow };

/** Refusals that stand under the name field, with the dialog still open. */
const FOLDER_ERROR_KEYS: Partial<Record<VaultFolderFailure, TextKey>> = {
  ...NAME_ERROR_KEYS,
  'name-empty': 'assets.folder.name-required',
  'name-conflict': 'assets.folder.name-conflict',
  'too-deep': 'assets.folder.too-deep',
};

/**
 * Gives null for `not-ready`, which `run` passes over in silence. Only failures without a text in
 * `FOLDER_ERROR_KEYS` arrive here.
 */
function messageOf(result: VaultFolderResult, done: TextKey): [Severity, TextKey] | null {
  if (result.state === 'completed') return ['success', done];
  if (result.state === 'unknown') return ['warning', 'assets.folder.op-unknown'];
  if (result.reason === 'not-empty') return ['warning', 'assets.folder.not-empty'];
  return result.reason === 'not-ready' ? null : ['error', 'assets.folder.op-failed'];
}

/** Creating, renaming and deleting folders in `parentId`: what opens each dialog, and the dialogs' properties. */
export function useFolderOperations(parentId: string | null, reload: () => void) {
  const tell = useTell();
  const [dialog, setDialog] = useState<FolderDialog | null>(null);
  const [error, setError] = useState<TextKey | null>(null);
  const [busy, setBusy] = useState(false);
  // A ref changes at once, while `busy` changes with the next render; two quick clicks would both
  // pass a check of `busy`.
  const running = useRef(false);

  async function run(request: () => Promise<VaultFolderResult>, done: TextKey) {
    if (running.current) return;
    running.current = true;
    setBusy(true);
    setError(null);
    const result = await request().catch(() => UNKNOWN);
    running.current = false;
    setBusy(false);
    // With `name-conflict` the dialog stays open, the text goes under the field and nothing
    // reloads. With `not-empty` there is no entry, so the code goes on to close, warn and reload.
    const refusal = result.state === 'failed' && FOLDER_ERROR_KEYS[result.reason];
    if (refusal) return setError(refusal);
    setDialog(null);
    const message = messageOf(result, done);
    if (message) tell(message[0], message[1]);
    // Reloads after failures and lost answers too, because the folder on the screen may no longer
    // match the vault.
    reload();
  }

  function onCancel() {
    setDialog(null);
    // The next dialog reads the same `error`, so a refusal left here would greet the user there.
    setError(null);
  }

  const renamed = dialog?.kind === 'rename' ? dialog.folder : null;
  const deleted = dialog?.kind === 'delete' ? dialog.folder : null;
  return {
    askCreate: () => setDialog({ kind: 'create' }),
    askRename: (folder: VaultListRow) => setDialog({ kind: 'rename', folder }),
    askDelete(folder: VaultListRow) {
      // Spares a request when the row already shows children. A count of 0 or none at all opens
      // the dialog, and a `not-empty` refusal from the vault is still handled by `messageOf`.
      if (folder.childCount) tell('warning', 'assets.folder.not-empty');
      else setDialog({ kind: 'delete', folder });
    },
    nameDialog: {
      open: dialog?.kind === 'create' || renamed !== null,
      mode: renamed ? ('rename' as const) : ('create' as const),
      initialName: renamed?.name,
      busy,
      error,
      onCancel,
      onSubmit: (name: string) =>
        renamed
          ? run(() => cvlClient.vault.renameFolder({ folderId: renamed.id, name }), 'assets.folder.renamed')
          : run(() => cvlClient.vault.createFolder({ parentId, name }), 'assets.folder.created'),
    },
    deleteDialog: {
      open: deleted !== null,
      busy,
      onCancel,
      onConfirm: () =>
        deleted && run(() => cvlClient.vault.deleteFolder({ folderId: deleted.id }), 'assets.folder.deleted'),
    },
  };
}

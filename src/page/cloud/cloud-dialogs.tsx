import { lookup, type TextKey } from '@corvel/i18n';
import { type ReactNode, useState } from 'react';
import type { CloudChangeResult, CloudItem } from '#shared/cloud';
import { normalizeCloudName, splitCloudName } from '#shared/cloud-names';
import { DeleteDialog, NameDialog } from '../files';
import { Alert, Button, EditIcon, NewFolderIcon, useSnackbar } from '../kit';
import { reveal } from '../lib/reveal';
import { cloudOpError } from './cloud-model';

export type CloudChange =
  | { kind: 'folder'; parentId: string | null }
  | { kind: 'rename' | 'delete'; item: CloudItem };

export interface CloudChangeDialogProps {
  /** Null: no dialog. */
  change: CloudChange | null;
  /** With the name that the item has now. */
  onDone: (name: string) => void;
  onClose: () => void;
}

const FAILURE_KEYS: Readonly<Record<CloudChange['kind'], [failed: TextKey, unknown: TextKey]>> = {
  folder: ['cloud.folder.failed', 'cloud.folder.unknown'],
  rename: ['cloud.rename.failed', 'cloud.rename.unknown'],
  delete: ['cloud.delete.failed', 'cloud.delete.unknown'],
};

const FOLDER_FIELD = { fieldKey: 'cloud.folder.name', requiredKey: 'assets.folder.name-required' } as const;
const RENAMING = { icon: <EditIcon />, submitKey: 'cloud.rename.save' } as const;
const NAME_MODES = {
  folder: {
    ...FOLDER_FIELD,
    icon: <NewFolderIcon />,
    titleKey: 'cloud.folder.title',
    submitKey: 'cloud.folder.create',
  },
  'rename-folder': { ...FOLDER_FIELD, ...RENAMING, titleKey: 'cloud.rename.folder-title' },
  'rename-file': {
    ...RENAMING,
    titleKey: 'cloud.rename.file-title',
    fieldKey: 'cloud.rename.file-name',
    requiredKey: 'cloud.rename.name-required',
  },
} as const;

const DELETE_TEXTS = {
  file: {
    title: 'cloud.delete.file-title',
    desc: 'cloud.delete.file-desc',
    confirm: 'cloud.delete.file-confirm',
    done: 'cloud.delete.file-done',
  },
  folder: {
    title: 'cloud.delete.folder-title',
    desc: 'cloud.delete.folder-desc',
    confirm: 'cloud.delete.folder-confirm',
    done: 'cloud.delete.folder-done',
  },
} as const;

/** Asks what a change needs, makes it, and stays with the reason when it wasn't made. */
export function CloudChangeDialog({ change, onDone, onClose }: CloudChangeDialogProps) {
  const snackbar = useSnackbar();
  const [busy, setBusy] = useState(false);
  const [error, setError] = useState<TextKey | null>(null);
  // The last one stays drawn while its dialog fades.
  const [shown, setShown] = useState(change);
  if (change !== null && change !== shown) {
    setShown(change);
    setError(null);
  }
  if (shown === null) return null;

  async function submit(made: CloudChange, name: string) {
    setBusy(true);
    setError(null);
    const result = await send(made, name).catch((): CloudChangeResult => ({ state: 'unknown' }));
    setBusy(false);
    const failure = cloudOpError(result, ...FAILURE_KEYS[made.kind]);
    if (failure) return setError(failure);
    if (made.kind !== 'folder') {
      const message = lookup(
        made.kind === 'rename' ? 'cloud.rename.done' : DELETE_TEXTS[made.item.kind].done,
      );
      snackbar.show({ severity: 'success', message });
    }
    onDone(normalizeCloudName(name));
  }

  const state = { open: change !== null, busy, error, onCancel: onClose };
  if (shown.kind === 'folder') {
    return <NameDialog {...state} {...NAME_MODES.folder} onSubmit={(name) => submit(shown, name)} />;
  }
  const { item } = shown;
  if (shown.kind === 'delete')
    return <CloudDeleteDialog {...state} item={item} onConfirm={() => submit(shown, '')} />;
  // A file's extension is kept out of the field.
  const whole = item.name ?? '';
  const { base, suffix } = item.kind === 'file' ? splitCloudName(whole) : { base: whole, suffix: '' };
  return (
    <NameDialog
      {...state}
      {...NAME_MODES[item.kind === 'file' ? 'rename-file' : 'rename-folder']}
      initialName={base}
      onSubmit={(name) => submit(shown, name + suffix)}
    />
  );
}

function send(change: CloudChange, name: string): Promise<CloudChangeResult> {
  if (change.kind === 'folder') return cvlClient.cloud.createFolder({ parentId: change.parentId, name });
  const { id, rev, kind } = change.item;
  return change.kind === 'rename'
    ? cvlClient.cloud.rename({ id, rev, name, kind })
    : cvlClient.cloud.remove({ id, rev });
}

interface CloudDeleteDialogProps {
  open: boolean;
  item: CloudItem;
  busy: boolean;
  error: TextKey | null;
  onConfirm: () => void;
  onCancel: () => void;
}

function CloudDeleteDialog({ open, item, busy, error, onConfirm, onCancel }: CloudDeleteDialogProps) {
  const { title, desc, confirm } = DELETE_TEXTS[item.kind];
  return (
    <DeleteDialog
      open={open}
      title={lookup(title)}
      subtitle={lookup(desc)}
      name={item.name}
      busy={busy}
      cancelLabel={lookup('cloud.cancel')}
      onCancel={onCancel}
      action={
        <Button variant="filled" color="error" loading={busy} onClick={onConfirm}>
          {lookup(confirm)}
        </Button>
      }
      data-testid="cloud-delete-dialog"
    >
      <CloudAlert text={error && lookup(error)} />
    </DeleteDialog>
  );
}

/** Nothing without a text. */
export function CloudAlert({ text, action }: { text: string | null; action?: ReactNode }) {
  if (!text) return null;
  return (
    <Alert ref={reveal} severity="error" variant="outline" action={action}>
      {text}
    </Alert>
  );
}

/*
 * Asks for a name in a dialog and wraps that dialog for creating and renaming folders, next to a
 * dialog that confirms a folder's deletion. The caller owns `open`, `busy` and `error`, while the
 * dialog holds the typed text and its own complaint about a blank name. A submitted name goes to
 * the caller, whose refusal can come back as `error`, with `nameErrorKey` turning a reason into a
 * text key.
 */
import { lookup, type TextKey } from '@corvel/i18n';
import { type FormEvent, type ReactNode, useId, useLayoutEffect, useRef, useState } from 'react';
import type { NameFailure } from '#shared/vault-names';
import {
  Button,
  Dialog,
  DialogActions,
  DialogContent,
  DialogTitle,
  EditIcon,
  NewFolderIcon,
  OutlineInput,
} from '../kit';
import { DeleteDialog } from './delete-dialog';
import { FieldError } from './flow-parts';

/** An empty name has a text of its own on each screen. */
export const NAME_ERROR_KEYS: Readonly<Record<Exclude<NameFailure, 'name-empty'>, TextKey>> = {
  'name-too-long': 'assets.name.too-long',
  'name-invalid': 'assets.name.invalid-chars',
  'name-control': 'assets.name.control-chars',
  'name-reserved': 'assets.name.reserved',
  'name-trailing-dot': 'assets.name.trailing-dot',
};

/** The text of a refusal that is about the name itself; null for any other. */
export function nameErrorKey(
  reason: string,
  emptyKey: TextKey = 'assets.import.name-required',
): TextKey | null {
  if (reason === 'name-empty') return emptyKey;
  // `reason` can be any string, so only the table's own keys count. A plain lookup would also find
  // inherited ones such as "toString".
  return Object.hasOwn(NAME_ERROR_KEYS, reason)
    ? NAME_ERROR_KEYS[reason as keyof typeof NAME_ERROR_KEYS]
    : null;
}

export interface NameDialogProps {
  open: boolean;
  /**
   * Also what the field returns to on each opening. If it changes while the dialog is open, the
   * typed text is replaced.
   */
  initialName?: string;
  busy?: boolean;
  /** Stays until the caller takes it back. */
  error?: TextKey | null;
  /** With the name as typed, never a blank one. */
  onSubmit: (name: string) => void;
  /**
   * Not called while `busy`: Escape has no handler then, and the button is disabled.
   */
  onCancel: () => void;
  icon: ReactNode;
  titleKey: TextKey;
  fieldKey: TextKey;
  submitKey: TextKey;
  requiredKey: TextKey;
}

export function NameDialog({
  open,
  initialName = '',
  busy = false,
  error = null,
  onSubmit,
  onCancel,
  icon,
  titleKey,
  fieldKey,
  submitKey,
  requiredKey,
}: NameDialogProps) {
  const titleId = useId();
  const field = useRef<HTMLInputElement>(null);
  const [name, setName] = useState(initialName);
  const [blank, setBlank] = useState(false);
  // Null while closed, so that opening is a change even when the initial name is empty: null
  // becomes ''.
  const start = open ? initialName : null;
  const [started, setStarted] = useState(start);
  // Setting state during render makes React render again before anything is painted, so the text
  // of the last opening doesn't flash up. `setStarted` has to be among these calls, or the
  // condition would stay true and rendering would loop.
  if (started !== start) {
    setStarted(start);
    setName(initialName);
    setBlank(false);
  }
  // Typing replaces the old name.
  useLayoutEffect(() => {
    // Nothing to select when closed or when the name is empty. The effect hangs on `start`, not on
    // `name`, or each keystroke would select the text again.
    if (start) field.current?.setSelectionRange(0, start.length);
  }, [start]);

  function submit(event: FormEvent) {
    event.preventDefault();
    // Enter can still submit the form from a read-only field, so a second submission has to be
    // stopped here.
    if (busy) return;
    // Whatever is wrong with the name is mended there.
    field.current?.focus();
    // Trimmed for the test only: "  " is refused, while " a " goes to the caller with its spaces.
    if (name.trim() === '') setBlank(true);
    else onSubmit(name);
  }

  // The dialog's own complaint hides the caller's error. Typing clears the first, after which an
  // `error` that is still set shows again.
  const shown = blank ? requiredKey : error;
  return (
    <Dialog
      open={open}
      labelledBy={titleId}
      onEscape={busy ? undefined : onCancel}
      data-testid="asset-name-dialog"
    >
      <DialogTitle id={titleId} icon={icon}>
        {lookup(titleKey)}
      </DialogTitle>
      <form onSubmit={submit} noValidate>
        <DialogContent>
          <OutlineInput
            ref={field}
            label={lookup(fieldKey)}
            value={name}
            autoComplete="off"
            readOnly={busy}
            error={shown !== null}
            helperText={shown && <FieldError text={shown} />}
            onChange={({ target }) => {
              setName(target.value);
              setBlank(false);
            }}
          />
        </DialogContent>
        <DialogActions>
          <Button disabled={busy} onClick={onCancel}>
            {lookup('assets.folder.cancel')}
          </Button>
          <Button type="submit" variant="filled" loading={busy}>
            {lookup(submitKey)}
          </Button>
        </DialogActions>
      </form>
    </Dialog>
  );
}

/**
 * What differs between the two modes; the field's label and the text for a blank name are the same
 * in both.
 */
const FOLDER_NAME_MODES = {
  create: { icon: <NewFolderIcon />, titleKey: 'assets.folder.new.title', submitKey: 'assets.folder.create' },
  rename: {
    icon: <EditIcon />,
    titleKey: 'assets.folder.rename.title',
    submitKey: 'assets.folder.rename.save',
  },
} as const;

/**
 * The fixed texts are spread after `rest`, and the type leaves them out of the props, so a caller
 * can't set them.
 */
export function FolderNameDialog({
  mode,
  ...rest
}: { mode: 'create' | 'rename' } & Omit<
  NameDialogProps,
  'icon' | 'titleKey' | 'fieldKey' | 'submitKey' | 'requiredKey'
>) {
  return (
    <NameDialog
      {...rest}
      {...FOLDER_NAME_MODES[mode]}
      fieldKey="assets.folder.name"
      requiredKey="assets.folder.name-required"
    />
  );
}

export interface FolderDeleteDialogProps {
  open: boolean;
  busy?: boolean;
  onConfirm: () => void;
  onCancel: () => void;
}

/**
 * Confirming doesn't close the dialog. The caller sets `busy` while it deletes and then takes
 * `open` back.
 */
export function FolderDeleteDialog({ open, busy = false, onConfirm, onCancel }: FolderDeleteDialogProps) {
  return (
    <DeleteDialog
      open={open}
      title={lookup('assets.folder.delete.title')}
      subtitle={lookup('assets.folder.delete.desc')}
      busy={busy}
      cancelLabel={lookup('assets.folder.cancel')}
      onCancel={onCancel}
      action={
        <Button variant="filled" color="error" loading={busy} onClick={onConfirm}>
          {lookup('assets.folder.delete.confirm')}
        </Button>
      }
    />
  );
}

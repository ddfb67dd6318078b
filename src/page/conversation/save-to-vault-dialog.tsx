/*
 * Asks for a name and a folder and saves a file from a conversation to the vault. `save` checks
 * the name first, then awaits the request: success goes to `onSaved`, a failure the user can mend
 * becomes `problems` in the dialog, and the rest go to `onFailed`. Meanwhile the task state is
 * watched, and once the save waits for the network the cancel button gives way to one that opens
 * the tasks. The request outlives the dialog, so its answer may arrive after unmounting.
 */
import { lookup, type TextKey } from '@corvel/i18n';
import { useAtomSelector, useRuntime } from '@corvel/page-runtime/react';
import { type FormEvent, useId, useRef, useState } from 'react';
import type { VaultSaveResult } from '#shared/conversation';
import type { TaskSnapshot } from '#shared/tasks';
import { checkItemName, nameFailure } from '#shared/vault-names';
import { FieldError, FileNameField, folderOptions, ROOT_FOLDER_OPTION } from '../files/flow-parts';
import { nameErrorKey } from '../files/name-dialogs';
import {
  Alert,
  Button,
  Dialog,
  DialogActions,
  DialogContent,
  DialogTitle,
  SelectField,
  VaultModuleIcon,
} from '../kit';
import { reveal } from '../lib/reveal';
import { useAnswer } from '../lib/use-answer';
import './file-dialogs.css';

export interface SaveToVaultDialogProps {
  conversationId: string;
  seq: number;
  fileName: string;
  onClose: () => void;
  /** Offered while the save waits for the network, which it may do for minutes. */
  onOpenTasks: () => void;
  /**
   * This and `onFailed` may be called after the dialog is unmounted, so neither may count on it
   * still being open.
   */
  onSaved: () => void;
  onFailed: (text: TextKey) => void;
}

/** What the user can mend in the dialog, by where it is told. */
type Problems = Partial<Record<'name' | 'folder' | 'storage', TextKey>>;

/**
 * Keyed by the reason of a failed save; a reason not listed here goes to `onFailed`. Each entry
 * needs at least one text, because `save` passes on the first when the dialog is gone.
 */
const MENDABLE: Readonly<Record<string, Problems>> = {
  'name-conflict': { name: 'assets.import.name-conflict' },
  'folder-not-found': { folder: 'assets.import.folder-gone' },
  'disk-space': { storage: 'assets.storage.disk-space' },
  'space-unknown': { storage: 'assets.storage.space-unknown' },
};

/**
 * Only the last dot counts, and not at the very start: 'a.tar.gz' gives 'a.tar', while '.env' and
 * 'notes' stay whole.
 */
export function fileStem(name: string): string {
  const dot = name.lastIndexOf('.');
  return dot > 0 ? name.slice(0, dot) : name;
}

/**
 * A call that was rejected arrives here as 'unknown' and gets the general text.
 */
function failureText(result: VaultSaveResult): TextKey {
  if (result.state === 'interrupted') return 'conv.file.vault.interrupted';
  const unreadable = result.state === 'failed' && result.reason === 'source-unreadable';
  return unreadable ? 'conv.file.vault.unreadable' : 'conv.file.vault.failed';
}

/**
 * Compared with the file's original name, not the one typed in the dialog.
 */
const waitsForNetwork = (snapshot: TaskSnapshot, fileName: string) =>
  snapshot.kind === 'ready' &&
  snapshot.tasks.some(
    ({ kind, name, status }) =>
      kind === 'conv-save-file' && name === fileName && status === 'waiting-network',
  );

/** Open for as long as it is mounted. */
export function SaveToVaultDialog({
  conversationId,
  seq,
  fileName,
  onClose,
  onOpenTasks,
  onSaved,
  onFailed,
}: SaveToVaultDialogProps) {
  const titleId = useId();
  const field = useRef<HTMLInputElement>(null);
  // The extension is shown apart from the editable name: it is what follows the stem and its dot,
  // 'pdf' for 'a.pdf' and empty where there is no dot.
  const stem = fileStem(fileName);
  const [name, setName] = useState(stem);
  const [folder, setFolder] = useState(ROOT_FOLDER_OPTION);
  const [problems, setProblems] = useState<Problems>({});
  const [busy, setBusy] = useState(false);
  const waiting = useAtomSelector(useRuntime().atoms.get('tasks.state'), (snapshot) =>
    waitsForNetwork(snapshot, fileName),
  );
  // Between two tries the job runs for a moment; the way out stays.
  const [stalled, setStalled] = useState(false);
  // Setting state during render makes React render again at once. `stalled` turns on when a
  // running save waits, holds while `busy` lasts even if `waiting` drops, and goes off with
  // `busy`. The comparison ends the loop: after one flip both sides agree.
  if (stalled !== (busy && (stalled || waiting))) setStalled(!stalled);
  const folders = useAnswer('opened', () => cvlClient.vault.folders());

  async function save(event: FormEvent) {
    event.preventDefault();
    // Keeps a second submit from starting another save while one is running.
    if (busy) return;
    // The name field only becomes read-only during the save, not disabled, so it can hold the
    // focus throughout.
    field.current?.focus();
    const checked = checkItemName(name.trim());
    if (!checked.ok) return setProblems({ name: nameErrorKey(nameFailure(checked.problem)) ?? undefined });
    setBusy(true);
    setProblems({});
    // Turning a rejection into a result means the lines below run in any case and `busy` is always
    // released. An empty folder value is sent as null.
    const result = await cvlClient.conversation
      .saveToVault({ conversationId, seq, name: name.trim(), folderId: folder || null })
      .catch(() => ({ state: 'unknown', opId: '' }) as const);
    setBusy(false);
    if (result.state === 'completed') return onSaved();
    const mendable = result.state === 'failed' && MENDABLE[result.reason];
    // React clears the ref on unmount, so null means the dialog closed while the request ran. Even
    // a mendable problem then has to go to `onFailed`, as there is no field left to show it.
    const isGone = field.current === null;
    if (!mendable) onFailed(failureText(result));
    else if (isGone) onFailed(Object.values(mendable)[0]!);
    else setProblems(mendable);
  }

  function chooseFolder(value: string) {
    setFolder(value);
    // A name conflict holds only for the folder it was found in, so another choice clears it.
    // Other name problems would hold in any folder and stay.
    const conflict = problems.name === 'assets.import.name-conflict';
    setProblems({ ...problems, folder: undefined, name: conflict ? undefined : problems.name });
  }

  const told = (text?: TextKey) => ({
    error: Boolean(text),
    helperText: text && <FieldError text={text} />,
  });
  // While busy, Escape and the cancel button are both off. If the save stalls, the button that
  // opens the tasks becomes the way out.
  return (
    <Dialog open labelledBy={titleId} onEscape={busy ? undefined : onClose} data-testid="save-vault-dialog">
      <DialogTitle id={titleId} icon={<VaultModuleIcon />} subtitle={lookup('conv.file.vault.subtitle')}>
        {lookup('conv.file.vault.title')}
      </DialogTitle>
      <form onSubmit={save} noValidate>
        <DialogContent className="cvl-file-dialog cvl-file-dialog--fields">
          <FileNameField
            {...told(problems.name)}
            ref={field}
            label={lookup('assets.import.name')}
            extension={fileName.slice(stem.length + 1)}
            value={name}
            readOnly={busy}
            onChange={({ target }) => {
              // Typing clears only the problem of the name; one about the folder or storage stays
              // until its own change or the next try.
              setName(target.value);
              setProblems({ ...problems, name: undefined });
            }}
            data-testid="save-vault-name"
          />
          <SelectField
            {...told(problems.folder)}
            label={lookup('assets.import.target')}
            value={folder}
            options={folderOptions(folders !== 'failed' && folders?.ok ? folders.folders : [])}
            disabled={busy}
            onChange={chooseFolder}
            containerTestId="save-vault-folder"
          />
          {problems.storage && (
            <Alert ref={reveal} severity="error" variant="outline">
              {lookup(problems.storage)}
            </Alert>
          )}
          {stalled && (
            <Alert ref={reveal} severity="warning" variant="outline" data-testid="save-vault-waiting">
              {lookup('tasks.reason.waiting-network')}
            </Alert>
          )}
        </DialogContent>
        <DialogActions>
          {stalled ? (
            <Button onClick={onOpenTasks} data-testid="save-vault-tasks">
              {lookup('conv.status.open-tasks')}
            </Button>
          ) : (
            <Button disabled={busy} onClick={onClose}>
              {lookup('conv.file.cancel')}
            </Button>
          )}
          <Button type="submit" variant="filled" loading={busy} data-testid="save-vault-submit">
            {lookup('conv.file.vault.submit')}
          </Button>
        </DialogActions>
      </form>
    </Dialog>
  );
}

/*
 * Draws the form that confirms an import: the facts of the picked file, fields for its name,
 * folder, category and tags, and below them either the progress of the import or a notice about
 * disk room. It keeps no copy of the draft: an edit goes up through `onChange` as a partial change
 * and comes back as new props. A `percent` other than null marks the import as running and locks
 * the fields, and a `room` that has arrived and is not ok blocks the submit.
 */
import { lookup, type TextKey } from '@corvel/i18n';
import { useRef } from 'react';
import { HOST_ATTENTION_BELOW, HOST_URGENT_BELOW } from '#shared/storage-sizes';
import type { FolderOption, ImportSpaceCheck, PickedVaultSource, VaultLabels } from '#shared/vault';
import {
  ASSET_SOURCE_KEYS,
  FieldError,
  FileFacts,
  FlowForm,
  folderOptions,
  ROOT_FOLDER_OPTION,
  TagFilter,
  tagFilterItems,
} from '../files';
import { Alert, Button, OutlineInput, ProgressBar, SelectField } from '../kit';
import { formatBytes } from '../lib/format-bytes';
import { reveal } from '../lib/reveal';
import './vault.css';

/** What the user has filled in, and what was wrong with it. */
export interface ImportDraft {
  name: string;
  /**
   * Null is the root folder. The select needs a string value, so the form swaps in
   * ROOT_FOLDER_OPTION on the way in and turns it back into null on the way out.
   */
  folderId: string | null;
  categoryId: string;
  tagIds: readonly string[];
  /**
   * A message key rather than a text; the form shows it unless `conflict` is set as well.
   */
  nameError: TextKey | null;
  /** The name is taken in that folder. */
  conflict: boolean;
  folderGone: boolean;
}

export interface VaultImportFormProps {
  picked: PickedVaultSource;
  draft: ImportDraft;
  /**
   * Receives just the fields that changed, so the owner has to merge them into the draft it holds.
   */
  onChange: (change: Partial<ImportDraft>) => void;
  folders: readonly FolderOption[];
  labels: VaultLabels;
  /** Null while the disk is being asked. */
  room: ImportSpaceCheck | null;
  /** Null until the import has begun. */
  percent: number | null;
  onRecheck: () => void;
  onRepick: () => void;
  onSubmit: () => void;
}

export function VaultImportForm({
  picked,
  draft,
  onChange,
  folders,
  labels,
  room,
  percent,
  onRecheck,
  onRepick,
  onSubmit,
}: VaultImportFormProps) {
  const nameField = useRef<HTMLInputElement>(null);
  // Compared with null and not tested for truth, because an import that has just begun stands at 0
  // percent.
  const importing = percent !== null;
  // While the disk is still being asked `room` is null and the submit stays open; an unknown
  // answer blocks it just as too little room does.
  const noRoom = room !== null && room.state !== 'ok';
  // One helper line serves both errors, and the conflict wins because it also brings the rename
  // button.
  const nameError = draft.conflict ? 'assets.import.name-conflict' : draft.nameError;

  // Selects the whole name after focusing it, so the next key typed replaces the refused name.
  function selectName() {
    nameField.current?.focus();
    nameField.current?.select();
  }

  const buttons = (
    <>
      <Button disabled={importing} onClick={onRepick}>
        {lookup('assets.import.repick')}
      </Button>
      <Button
        type="submit"
        variant="filled"
        loading={importing}
        disabled={noRoom}
        data-testid="vault-import-submit"
      >
        {lookup(importing ? 'assets.import.running' : 'assets.action.import')}
      </Button>
    </>
  );

  // The submit handler repeats the conditions of the button, since a submit event can reach the
  // form without a click on it. Room comes after progress: once the import runs, its alert gives
  // way to the bar.
  return (
    <FlowForm onSubmit={() => importing || noRoom || onSubmit()} buttons={buttons}>
      <FileFacts
        name={picked.fileName}
        extension={picked.extension}
        size={formatBytes(picked.size)}
        source={lookup(ASSET_SOURCE_KEYS[picked.source])}
      />
      <div className="cvl-vault-field">
        <OutlineInput
          ref={nameField}
          label={lookup('assets.import.name')}
          autoComplete="off"
          value={draft.name}
          readOnly={importing}
          error={nameError !== null}
          helperText={nameError && <FieldError text={nameError} />}
          onChange={({ target }) => onChange({ name: target.value, nameError: null })}
        />
        {draft.conflict && (
          <Button size="sm" onClick={selectName}>
            {lookup('assets.import.rename')}
          </Button>
        )}
      </div>
      <div className="cvl-flow__pair">
        <SelectField
          label={lookup('assets.import.target')}
          value={draft.folderId ?? ROOT_FOLDER_OPTION}
          options={folderOptions(folders)}
          disabled={importing}
          error={draft.folderGone}
          helperText={draft.folderGone && <FieldError text="assets.import.folder-gone" />}
          onChange={(id) =>
            onChange({ folderId: id === ROOT_FOLDER_OPTION ? null : id, folderGone: false, conflict: false })
          }
        />
        <SelectField
          label={lookup('assets.import.field.category')}
          value={draft.categoryId}
          options={labels.categories.map(({ id, name }) => ({ value: id, label: name }))}
          disabled={importing}
          onChange={(categoryId) => onChange({ categoryId })}
        />
      </div>
      {labels.tags.length > 0 && (
        <TagFilter
          tags={tagFilterItems(labels.tags)}
          value={draft.tagIds}
          disabled={importing}
          onChange={(tagIds) => onChange({ tagIds })}
        />
      )}
      {importing && (
        <div ref={reveal} className="cvl-vault-progress">
          <ProgressBar percent={percent} label={lookup('assets.import.running')} />
          <p className="cvl-numbers">{`${lookup('assets.import.running')} · ${lookup('assets.import.progress', { percent })}`}</p>
        </div>
      )}
      {!importing && room && <RoomAlert room={room} onRecheck={onRecheck} />}
    </FlowForm>
  );
}

/**
 * An ok answer gives a mild warning or nothing, and any other answer an error with a button to ask
 * again.
 */
function RoomAlert({ room, onRecheck }: { room: ImportSpaceCheck; onRecheck: () => void }) {
  if (room.state === 'ok') {
    // The import is allowed here, so this speaks only of a disk getting full. Both limits are
    // exclusive: free space equal to HOST_ATTENTION_BELOW shows nothing, and the stronger text
    // needs less than HOST_URGENT_BELOW.
    if (room.hostFreeBytes >= HOST_ATTENTION_BELOW) return null;
    const urgent = room.hostFreeBytes < HOST_URGENT_BELOW;
    return (
      <Alert severity="warning">
        {lookup(urgent ? 'assets.storage.host-urgent' : 'assets.storage.host-attention')}
      </Alert>
    );
  }
  // Offered just with the error, because that is the case in which the submit is blocked and a new
  // answer can open it.
  const recheck = (
    <Button size="sm" color="error" onClick={onRecheck}>
      {lookup('assets.storage.recheck')}
    </Button>
  );
  return (
    <Alert ref={reveal} severity="error" action={recheck}>
      {lookup(room.state === 'unknown' ? 'assets.storage.space-unknown' : 'assets.storage.disk-space')}
    </Alert>
  );
}

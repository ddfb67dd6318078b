import type { Request } from './requests';
import type { SpacePinResult, SpaceStatus } from './space';
import type { NameFailure } from './vault-names';
import type { PreviewKind, PreviewResult } from './vault-preview';

export type VaultStatus =
  | { kind: 'card'; card: SpaceStatus }
  | Extract<SpaceStatus, { kind: 'pin-required' }>
  | { kind: 'loading' }
  /** `empty`: no folder and no asset, not even one that is being deleted. */
  | { kind: 'ready'; empty: boolean }
  /** The vault's files are there and can't be read; nothing is made over them. */
  | { kind: 'read-failed' }
  /** Card, keys or service failed while it was opened. */
  | { kind: 'unknown' };

export const VAULT_STATUS_TOPIC = 'host.vault.status';
export const INITIAL_VAULT_STATUS: VaultStatus = Object.freeze({
  kind: 'card',
  card: Object.freeze({ kind: 'checking' }),
});

type Failed<Reason extends string> = { state: 'failed'; reason: Reason };

// What the vault holds. Times are ISO texts in UTC, sizes are bytes of plain content; null as a folder is the top level.

/** Where a picked file lies. */
export type FileOrigin = 'local-file' | 'encrypted-space';
export type ProvenanceKind = FileOrigin | 'conversation' | 'cloud';

export interface AssetWire {
  id: string;
  /** Without the extension. */
  name: string;
  /** In lower case, without its dot; may be empty. */
  extension: string;
  size: number;
  modifiedAt: string;
  importedAt: string;
  folderId: string | null;
  categoryId: string | null;
  tagIds: readonly string[];
  source: ProvenanceKind;
}

export interface FolderWire {
  id: string;
  name: string;
  parentId: string | null;
  modifiedAt: string;
  /** Folders and assets directly in it. */
  childCount: number;
}

export interface FolderCrumb {
  id: string;
  name: string;
}

export const HOME_FOLDER_LIMIT = 4;
export const HOME_RECENT_LIMIT = 5;

export interface VaultOverview {
  stats: { assetCount: number; folderCount: number; totalBytes: number; lastImportedAt: string | null };
  /** The top-level folders changed last. */
  folders: readonly FolderWire[];
  /** The assets changed last. */
  recent: readonly AssetWire[];
}

export interface VaultListing {
  folderId: string | null;
  /** From the top-level folder down to this one; empty at the top level. */
  path: readonly FolderCrumb[];
  folders: readonly FolderWire[];
  /** Newest first. */
  assets: readonly AssetWire[];
}

/** A row of the folder directory, which lists each folder before those in it. */
export interface FolderOption {
  id: string;
  name: string;
  /** 1 at the top level. */
  depth: number;
}

export interface LabelEntry {
  id: string;
  name: string;
  preset: boolean;
}

export interface VaultLabels {
  categories: readonly LabelEntry[];
  tags: readonly LabelEntry[];
}

export interface AssetDetail extends AssetWire {
  folderPath: readonly FolderCrumb[];
  /** Whether its encrypted file is on the disk. */
  content: 'present' | 'missing';
}

export type VaultReadResult<Payload, Reason extends string = never> =
  | ({ ok: true } & Payload)
  | { ok: false; reason: 'not-ready' | Reason };

/** A figure that can't be read is null. */
export type VaultStorage =
  | { state: 'not-ready' }
  | { state: 'ready'; assetBytes: number | null; hostFreeBytes: number | null; hostLabel: 'install' };

// Changes. "unknown": the change may have taken effect, and only a look tells.

export type AssetChange =
  | { kind: 'rename'; name: string }
  | { kind: 'category'; categoryId: string | null }
  | { kind: 'tags'; tagIds: readonly string[] };

export type VaultUpdateFailure =
  | 'not-ready'
  | NameFailure
  | 'name-conflict'
  | 'not-found'
  | 'label-not-found'
  | 'io-failed';

export type VaultUpdateResult =
  | { state: 'completed'; asset: AssetWire }
  | { state: 'unknown' }
  | Failed<VaultUpdateFailure>;

/** "busy": its content is being read, or a replacement of it waits to be checked. */
export type VaultDeleteFailure = 'not-ready' | 'busy' | 'not-found' | 'io-failed';
export type VaultDeleteResult = { state: 'completed' } | { state: 'unknown' } | Failed<VaultDeleteFailure>;

/** "pending": gone from every list; its files go with the next opening. */
export interface VaultDeleteCheck {
  state: 'deleted' | 'pending' | 'present' | 'not-ready';
}

export type VaultFolderFailure =
  | 'not-ready'
  | NameFailure
  | 'name-conflict'
  | 'parent-not-found'
  | 'not-found'
  | 'too-deep'
  | 'not-empty'
  | 'io-failed';

/** `folder` comes with creating and renaming. */
export type VaultFolderResult =
  | { state: 'completed'; folder?: FolderWire }
  | { state: 'unknown' }
  | Failed<VaultFolderFailure>;

// Files coming in. A token stands for a path, which stays in the main process, until it is released or the vault closes.

/** "source-uncertain": the encrypted drive is opening, so nobody can tell where the file lies. */
export type SourceFailure = 'source-unreadable' | 'too-large' | 'source-uncertain';

export interface PickedVaultSource {
  state: 'picked';
  token: string;
  fileName: string;
  baseName: string;
  extension: string;
  size: number;
  source: FileOrigin;
  /** The one it gets unless another is chosen. */
  categoryId: string | null;
}

export type VaultSourcePickFailure = 'not-ready' | 'space-not-open' | SourceFailure;
export type VaultSourcePick = PickedVaultSource | { state: 'cancelled' } | Failed<VaultSourcePickFailure>;

export interface VaultImportRequest {
  token: string;
  /** Without the extension. */
  name: string;
  folderId: string | null;
  /** null for none; left out, the one of its kind of file. */
  categoryId?: string | null;
  tagIds?: readonly string[];
}

/** After "network", "disk-full" and "io-failed" the job waits in the task center. */
export type IntakeFailure =
  | 'token-expired'
  | SourceFailure
  | 'source-changed'
  /** Too little is free on the vault's disk; "space-unknown": how much can't be read. */
  | 'disk-space'
  | 'space-unknown'
  | 'network'
  | 'disk-full'
  | 'io-failed';

export type VaultImportFailure = IntakeFailure | NameFailure | 'name-conflict' | 'folder-not-found';

export type VaultImportResult =
  | { state: 'completed'; asset: AssetWire }
  | Failed<VaultImportFailure>
  /** "vault.checkImport" settles it. */
  | { state: 'unknown'; opId: string }
  /** The card changed, or the job was paused or cancelled. Without `opId` nothing was begun. */
  | { state: 'interrupted'; opId?: string };

export interface VaultImportProgress {
  done: number;
  total: number;
}

export type VaultImportCheck =
  | { state: 'completed'; asset: AssetWire }
  | { state: 'incomplete' }
  | { state: 'not-ready' };

export type ImportSpaceCheck = { state: 'ok' | 'insufficient'; hostFreeBytes: number } | { state: 'unknown' };

/** "pending-check": an earlier replacement ended "unknown", and "vault.checkReplace" hasn't looked at it. */
export type VaultReplaceFailure = IntakeFailure | 'pending-check' | 'not-found' | 'format-mismatch';

export type VaultReplaceResult =
  | { state: 'completed'; asset: AssetWire }
  | { state: 'unknown' }
  | { state: 'interrupted' }
  | Failed<VaultReplaceFailure>;

export type VaultReplaceCheck =
  | { state: 'replaced' | 'unchanged'; asset: AssetWire }
  | { state: 'not-found' }
  | { state: 'not-ready' };

// Decrypted copies going out. `location` is the folder, to be shown.

export type VaultExportPickFailure =
  | 'not-ready'
  | 'not-found'
  | 'in-space'
  | 'uncertain'
  | 'unreadable'
  | 'target-exists';

export type VaultExportPick =
  | { state: 'picked'; token: string; fileName: string; location: string }
  | { state: 'cancelled' }
  | Failed<VaultExportPickFailure>;

export type VaultWorkPickFailure =
  | 'not-ready'
  | 'not-found'
  | 'space-not-open'
  | 'uncertain'
  | 'outside-space'
  | 'unreadable';

export type VaultWorkPick =
  | { state: 'picked'; token: string; location: string; baseName: string; extension: string }
  | { state: 'cancelled' }
  | Failed<VaultWorkPickFailure>;

/** "space-unavailable" and the name failures come from work copies only, "open-failed" from those that are opened. */
export type VaultCopyFailure =
  | 'not-ready'
  | 'token-expired'
  | 'target-exists'
  | 'not-found'
  | 'content-unavailable'
  | 'space-unavailable'
  | 'open-failed'
  | NameFailure
  | 'io-failed';

/** `fileName` comes with a work copy. */
export type VaultCopyResult =
  | { state: 'completed'; fileName?: string }
  | { state: 'unknown' }
  | Failed<VaultCopyFailure>;

/** What lies at the target, against the asset's content. */
export interface VaultCopyCheck {
  state: 'completed' | 'different' | 'absent' | 'not-ready';
}

export type VaultOpenFailure =
  | 'not-ready'
  | 'not-found'
  | 'blocked-type'
  | 'space-not-open'
  | 'uncertain'
  | 'copy-failed'
  | 'open-failed';

export type VaultOpenResult =
  | { state: 'opened'; fileName: string }
  | { state: 'unknown' }
  | Failed<VaultOpenFailure>;

export interface VaultEvents {
  'host.vault.status': VaultStatus;
}

type OfAsset = { assetId: string };
type OfToken = { token: string };

export interface VaultRequests {
  'vault.status': Request<undefined, VaultStatus>;
  /** Tries again to open a vault that failed to. */
  'vault.recheck': Request<undefined, VaultStatus>;
  'vault.verifyPin': Request<{ pin: string }, SpacePinResult>;

  'vault.overview': Request<undefined, VaultReadResult<{ overview: VaultOverview }>>;
  'vault.storage': Request<undefined, VaultStorage>;
  'vault.labels': Request<undefined, VaultReadResult<{ labels: VaultLabels }>>;
  'vault.folders': Request<undefined, VaultReadResult<{ folders: readonly FolderOption[] }>>;
  'vault.list': Request<
    { folderId: string | null },
    VaultReadResult<{ listing: VaultListing }, 'folder-not-found'>
  >;
  'vault.asset': Request<OfAsset, VaultReadResult<{ asset: AssetDetail }, 'not-found'>>;
  /** Without `kinds`, whichever the asset is. */
  'vault.preview': Request<OfAsset & { kinds?: readonly PreviewKind[] }, PreviewResult>;

  'vault.updateAsset': Request<OfAsset & { change: AssetChange }, VaultUpdateResult>;
  'vault.deleteAsset': Request<OfAsset, VaultDeleteResult>;
  'vault.checkDelete': Request<OfAsset, VaultDeleteCheck>;
  'vault.createFolder': Request<{ parentId: string | null; name: string }, VaultFolderResult>;
  'vault.renameFolder': Request<{ folderId: string; name: string }, VaultFolderResult>;
  'vault.deleteFolder': Request<{ folderId: string }, VaultFolderResult>;

  /** With `at` the dialog starts on the encrypted drive. The token serves an import or a replacement. */
  'vault.pickSource': Request<{ at?: 'space' } | undefined, VaultSourcePick>;
  'vault.releaseSource': Request<OfToken, void>;
  'vault.checkImportSpace': Request<OfToken, ImportSpaceCheck>;
  /** null while nothing runs for the token. */
  'vault.importProgress': Request<OfToken, VaultImportProgress | null>;
  'vault.importPicked': Request<VaultImportRequest, VaultImportResult>;
  'vault.checkImport': Request<{ opId: string }, VaultImportCheck>;
  'vault.replacePicked': Request<OfAsset & OfToken, VaultReplaceResult>;
  'vault.checkReplace': Request<OfAsset, VaultReplaceCheck>;

  'vault.pickExport': Request<OfAsset, VaultExportPick>;
  'vault.exportPicked': Request<OfToken, VaultCopyResult>;
  'vault.checkExport': Request<OfToken, VaultCopyCheck>;
  /** Whether the file was there to be shown. */
  'vault.revealExport': Request<OfToken, boolean>;
  'vault.releaseExport': Request<OfToken, void>;

  'vault.pickWorkTarget': Request<OfAsset, VaultWorkPick>;
  'vault.createWorkCopy': Request<OfToken & { name: string }, VaultCopyResult>;
  'vault.checkWorkCopy': Request<OfToken, VaultCopyCheck>;
  'vault.revealWorkCopy': Request<OfToken, boolean>;
  'vault.releaseWork': Request<OfToken, void>;
  'vault.openWithApp': Request<OfAsset, VaultOpenResult>;
}

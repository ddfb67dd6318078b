/** What lies in a vault's folder, and the records that describe it. Times are ISO texts, compared as texts. */
import { randomBytes } from 'node:crypto';
import { windowsPath } from '@corvel/windows-files';
import type { FileKind } from '#shared/asset-kind';
import type { ProvenanceKind } from '#shared/vault';
import type { GmKeyRef } from '../../gm/key-service';

export const VAULT_SCHEMA_VERSION = 5;
export const LIBRARY_FORMAT = 'cvl-vault';

/** An import's or replacement's id, which its caller fixes before the first attempt. It names the work file. */
export const OP_ID_RE = /^[\w-]{8,64}$/;

export type VaultLayout = ReturnType<typeof vaultLayout>;

export function vaultLayout(root: string) {
  const at = (name: string) => windowsPath.join(root, name);
  return {
    root,
    header: at('library.json'),
    meta: at('meta.enc'),
    journal: at('journal.enc'),
    /** How far the journal was found sound. */
    journalCheck: at('journal-check.enc'),
    /** There while the vault is being made. */
    creating: at('creating'),
    contentDir: at('content'),
    /** Nothing writes thumbnails; one that is there goes with its asset. */
    thumbDir: at('thumb'),
    /** Work files that can't be gone on with: emptied at every opening. */
    stagingDir: at('staging'),
    /** Work files that belong to jobs, and outlast restarts. */
    partialDir: at('partial'),
  };
}

export function shardOf(assetId: string): string {
  return assetId.slice(-2).toLowerCase();
}

/** Throws rather than build a path from an id that could lead elsewhere. */
export function shardPath(dir: string, assetId: string, ext: string): string {
  if (!/^[\w-]{1,64}$/.test(assetId)) throw new Error(`unsafe assetId: ${JSON.stringify(assetId)}`);
  return windowsPath.join(dir, shardOf(assetId), `${assetId}.${ext}`);
}

export function newId(prefix: 'lib' | 'f' | 'a' | 'c' | 't'): string {
  return `${prefix}-${randomBytes(10).toString('hex')}`;
}

/** A key as the files hold it, its wrap in base64url. */
export interface StoredKey {
  keyId: string;
  wrap: string;
}

export function keyOf({ keyId, wrap }: StoredKey): GmKeyRef {
  return { keyId, wrap: new Uint8Array(Buffer.from(wrap, 'base64url')) };
}

/** "library.json", the one file in the clear. */
export interface LibraryHeader {
  format: string;
  schemaVersion: number;
  libraryId: string;
  createdAt: string;
  libKey: StoredKey;
}

export interface FolderRecord {
  folderId: string;
  name: string;
  parentId: string | null;
  createdAt: string;
  updatedAt: string;
}

export type LabelKind = 'category' | 'tag';

export interface LabelRecord {
  id: string;
  name: string;
  createdAt: string;
}

export interface ContentDigest {
  size: number;
  /** Of the plain content alone, in small hexadecimal. */
  sm3: string;
}

export interface ContentRecord extends ContentDigest {
  /** 1 at import, one more with each replacement. Each version has a key of its own. */
  version: number;
  key: StoredKey;
  replacedAt?: string;
  replacedFrom?: ProvenanceKind;
}

export interface AssetRecord {
  assetId: string;
  name: string;
  fileExtension: string;
  fileKind: FileKind;
  folderId: string | null;
  categoryId: string | null;
  tagIds: readonly string[];
  provenance: { kind: ProvenanceKind; importedAt: string; ref?: string };
  content: ContentRecord;
  thumbnail: { state: 'none'; version: number };
  /** "deleting" from the moment its deletion is decided until its files are gone; nobody sees it any more. */
  lifecycle: 'active' | 'deleting';
  createdByOp: string;
  createdAt: string;
  updatedAt: string;
}

export interface VaultTables {
  folders: FolderRecord;
  assets: AssetRecord;
  categories: LabelRecord;
  tags: LabelRecord;
}

export type TableName = keyof VaultTables;

export interface SnapshotHead {
  schemaVersion: number;
  libraryId: string;
  /** Journal records that the snapshot takes account of. */
  journalSeq: number;
}

/** The plaintext of "meta.enc": the whole state of a vault. */
export type VaultMeta = SnapshotHead & { [T in TableName]: Record<string, VaultTables[T]> };

/** One record put or, with null, taken away. */
export type Change = { [T in TableName]: { table: T; id: string; record: VaultTables[T] | null } }[TableName];

export type JournalOp =
  | { op: 'folder.changed' | 'label.changed'; id: string }
  | { op: 'asset.meta-updated'; assetId: string }
  | {
      op: 'asset.created' | 'asset.content-updated' | 'asset.deleted';
      assetId: string;
      contentVersion: number;
    };

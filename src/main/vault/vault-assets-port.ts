import type { VaultImportCheck, VaultImportResult } from '#shared/vault';
import type { GmCipherContext } from '../gm/object-core';

export interface AssetForSend {
  /** With its extension. */
  name: string;
  size: number;
  /** Handed back when the content is read, so that a replacement in between is noticed. */
  version: number;
}

/** An asset's encrypted file while its key is on the card. `size` and `sm3` are what its plaintext must have. */
export interface AssetContentSource {
  ctx: GmCipherContext;
  path: string;
  size: number;
  sm3: string;
}

type SourceRefusal = { ok: false; reason: 'changed' | 'source-unreadable' };
export type AssetSourceResult<T> = { ok: true; value: T } | SourceRefusal;
export type AssetStreamResult = { ok: true } | SourceRefusal;

/** Takes plaintext in order. The bytes are cleared once it has settled. */
export type OnChunk = (chunk: Uint8Array) => Promise<void>;

/** Hands over the whole plaintext, waiting for each chunk; `ok` once it has proved sound. */
export type StreamReader = (onChunk: OnChunk) => Promise<{ ok: boolean }>;

/** For a job, which keeps others from the card only while new content is being encrypted. */
export interface TurnOptions {
  /** Has the card's part of the work wait for its turn. */
  inTurn?: <T>(work: () => Promise<T>) => Promise<T>;
  /** Asked while another program, such as a scanner, holds the finished file. */
  shouldStop?: () => boolean;
}

export interface StreamImportRequest {
  /** Fixed before the first attempt: 8 to 64 letters, digits, "_" or "-". One that has made its asset makes no second. */
  opId?: string;
  /** Without the extension, which is that of `fileName`. */
  name: string;
  folderId: string | null;
  fileName: string;
  size: number;
  /** "conversation" when left out. */
  source?: 'cloud' | 'conversation';
  /** A cloud node's id, or "conversation id:seq". */
  ref?: string;
}

export type ImportNameCheck = 'ok' | 'name-taken' | 'folder-missing' | 'not-ready';

/**
 * The vault as the cloud space and the conversations use it, from their own jobs: no plaintext reaches the disk. Nothing
 * here waits for the vault to open or takes the jobs' card chain. An asset that is being read can't be deleted or
 * replaced.
 */
export interface VaultAssetsPort {
  /** null without an open vault or such an asset. */
  assetForSend(assetId: string): AssetForSend | null;
  /** A failure of `work`, or of the card while it loads the key, is thrown. */
  withAssetSource<T>(
    assetId: string,
    version: number,
    work: (source: AssetContentSource) => Promise<T>,
  ): Promise<AssetSourceResult<T>>;
  /** The chunks come before the final check: after a refusal, throw them away. */
  streamAssetForSend(assetId: string, version: number, onChunk: OnChunk): Promise<AssetStreamResult>;

  importStreamed(
    request: StreamImportRequest,
    read: StreamReader,
    options?: TurnOptions,
  ): Promise<VaultImportResult>;
  /** A name that isn't allowed passes here; the import tells what is wrong with it. */
  checkImportName(target: { folderId: string | null; fileName: string; name: string }): ImportNameCheck;
  /** `extraBytes`: the caller's own temporary file, which exists at the same time. */
  spaceForSave(size: number, extraBytes: number): Promise<'ok' | 'insufficient' | 'unknown'>;
  checkImport(opId: string): Promise<VaultImportCheck>;
}

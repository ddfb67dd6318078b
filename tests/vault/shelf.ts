import { createHash, randomUUID } from 'node:crypto';
import { existsSync, mkdirSync, readdirSync, statSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { toNative, toWindows } from '@corvel/windows-files';
import type { GmKeyring } from '../../src/main/gm/key-service';
import { type ImportFileRequest, importFile } from '../../src/main/vault/library/imports';
import { openLibrary } from '../../src/main/vault/library/open-library';
import type { AssetRecord } from '../../src/main/vault/library/schema';
import type { VaultLibrary } from '../../src/main/vault/library/vault-library';
import type { Encryption } from '../crypto/encryption';

export const sm3Of = (bytes: Uint8Array | string) => createHash('sm3').update(bytes).digest('hex');
export const ioError = (code: string) => Object.assign(new Error(code), { code });

/** The files below a native folder, by their paths from it. */
export function filesIn(folder: string): string[] {
  const names = existsSync(folder) ? readdirSync(folder, { recursive: true, encoding: 'utf8' }) : [];
  return names.filter((name) => statSync(join(folder, name)).isFile()).sort();
}

/** Work that stands still where it calls `pass`, until the test lets it go on. */
export function barrier() {
  let [reach, open] = [() => {}, () => {}];
  const reached = new Promise<void>((resolve) => {
    reach = resolve;
  });
  const opened = new Promise<void>((resolve) => {
    open = resolve;
  });
  const pass = () => {
    reach();
    return opened;
  };
  return { reached, open, pass };
}

/** A folder of one test, with a vault in it and the files around that. */
export class Shelf {
  /** Native paths. */
  readonly folder: string;
  readonly root: string;
  readonly ring: GmKeyring;
  library!: VaultLibrary;

  constructor(encryption: Encryption) {
    this.folder = toNative(encryption.path(randomUUID()));
    this.root = join(this.folder, 'vault');
    this.ring = encryption.keyrings.create();
    mkdirSync(this.root, { recursive: true });
  }

  /** Closes it first, where it is open. */
  async open(): Promise<VaultLibrary> {
    await this.library?.close();
    this.library = await openLibrary(toWindows(this.root), this.ring);
    return this.library;
  }

  /** Native path of one of the vault's own files. */
  at(name: string): string {
    return join(this.root, name);
  }

  /** Windows path of a file beside the vault, written when there are bytes. */
  file(name: string, bytes?: Uint8Array | string): string {
    if (bytes !== undefined) writeFileSync(join(this.folder, name), bytes);
    return toWindows(join(this.folder, name));
  }

  request(
    name: string,
    bytes: Uint8Array | string,
    more: Partial<ImportFileRequest> = {},
  ): ImportFileRequest {
    const provenance = { kind: 'local-file' } as const;
    return { opId: randomUUID(), sourcePath: this.file(name, bytes), folderId: null, provenance, ...more };
  }

  async add(
    name: string,
    bytes: Uint8Array | string = name,
    more?: Partial<ImportFileRequest>,
  ): Promise<AssetRecord> {
    const result = await importFile(this.library, this.request(name, bytes, more));
    if (!result.ok) throw new Error(`not imported: ${result.reason}`);
    return result.asset;
  }

  /** Native path. */
  contentOf(asset: AssetRecord): string {
    return toNative(this.library.files.pathOf(asset));
  }

  workFiles(): string[] {
    return filesIn(this.root).filter((name) => /^(staging|partial)/.test(name));
  }
}

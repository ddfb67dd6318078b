import type {
  MetaSidecarFile,
  MetaSidecarStore,
  RegistryCopy,
  RegistryKind,
  RegistryReadResult,
  RegistryStore,
  WorkspaceFilePort,
} from '@corvel/client-workflows';
import {
  type SmallFiles,
  smallFiles,
  type WindowsFiles,
  windowsFiles,
  windowsPath,
} from '@corvel/windows-files';
import { errorCode } from '../user-files/file-errors';

/** All that the space does to files and drives. Nothing here waits: a record is on disk before the next step. */
export type WorkspaceFiles = SmallFiles &
  Pick<WindowsFiles, 'existsSync' | 'readdirSync' | 'mkdirSync' | 'renameSync' | 'statSync' | 'statfsSync'>;

export const workspaceFiles: WorkspaceFiles = { ...windowsFiles, ...smallFiles };

export const registryFileName = (kind: RegistryKind): string => `registry.${kind}.json`;

type Listing = Pick<WorkspaceFiles, 'readdirSync'>;

/** Windows doesn't tell capital letters from small ones, and a driver may write a name in its own way. */
export const isNamed = (wanted: string) => (name: string) => name.toUpperCase() === wanted.toUpperCase();

/** None for a folder that isn't there, as the one above it confirms. Fails when that can't be told. */
export function namesIn(folder: string, files: Listing): string[] {
  try {
    return files.readdirSync(folder);
  } catch (error) {
    const { dirname, basename } = windowsPath;
    const isGone =
      errorCode(error) === 'ENOENT' &&
      dirname(folder) !== folder &&
      !namesIn(dirname(folder), files).some(isNamed(basename(folder)));
    if (isGone) return [];
    throw error;
  }
}

/** Also when they can't be listed: what can't be seen for a moment isn't gone. */
export function hasName(folder: string, isWanted: (name: string) => boolean, files: Listing): boolean {
  try {
    return namesIn(folder, files).some(isWanted);
  } catch {
    return true;
  }
}

/** False only when it is certainly gone. */
export const fileExists = (path: string, files: Listing): boolean =>
  hasName(windowsPath.dirname(path), isNamed(windowsPath.basename(path)), files);

export function atomicWriteJson(path: string, value: unknown, files: Pick<SmallFiles, 'replace'>): void {
  files.replace(path, JSON.stringify(value, null, 2));
}

const isRecord = (value: unknown): value is Record<string, unknown> =>
  typeof value === 'object' && value !== null;

export function readRecord(
  path: string,
  files: Pick<SmallFiles, 'read'>,
): Record<string, unknown> | 'missing' | 'corrupt' {
  try {
    const bytes = files.read(path);
    if (bytes === null) return 'missing';
    const value: unknown = JSON.parse(bytes.toString());
    return isRecord(value) ? value : 'corrupt';
  } catch {
    return 'corrupt';
  }
}

/** Whether those who read the copy find what they take apart. */
function isUsableCopy({ kind, partitions }: Record<string, unknown>): boolean {
  const texts = kind === 'full' ? ['name', 'driveLetter', 'lpFileName'] : [];
  return (
    Array.isArray(partitions) &&
    partitions.every((entry) => isRecord(entry) && texts.every((field) => typeof entry[field] === 'string'))
  );
}

export class FsRegistryStore implements RegistryStore {
  constructor(
    private readonly folder: string,
    private readonly files: WorkspaceFiles,
  ) {}

  read(kind: RegistryKind): RegistryReadResult {
    const copy = readRecord(this.pathOf(kind), this.files);
    if (typeof copy === 'string') return { ok: false, reason: copy };
    return isUsableCopy(copy) ? { ok: true, copy: copy as RegistryCopy } : { ok: false, reason: 'corrupt' };
  }

  write(kind: RegistryKind, copy: RegistryCopy): void {
    atomicWriteJson(this.pathOf(kind), copy, this.files);
  }

  private pathOf(kind: RegistryKind): string {
    return windowsPath.join(this.folder, registryFileName(kind));
  }
}

/** A folder may have been moved: its registry always means the space file that lies beside it. */
export function rebasingRegistry(folder: string, files: WorkspaceFiles): RegistryStore {
  const store = new FsRegistryStore(folder, files);
  return {
    write: (kind, copy) => store.write(kind, copy),
    read(kind) {
      const read = store.read(kind);
      if (!read.ok || read.copy.kind !== 'full') return read;
      const partitions = read.copy.partitions.map((entry) => ({
        ...entry,
        lpFileName: windowsPath.join(folder, windowsPath.basename(entry.lpFileName)),
      }));
      return { ok: true, copy: { ...read.copy, partitions } };
    },
  };
}

export class FsMetaSidecarStore implements MetaSidecarStore {
  constructor(private readonly files: WorkspaceFiles) {}

  read(path: string): MetaSidecarFile | null {
    const file = readRecord(path, this.files);
    return typeof file === 'string' ? null : (file as unknown as MetaSidecarFile);
  }

  atomicWrite(path: string, file: MetaSidecarFile): void {
    atomicWriteJson(path, file, this.files);
  }

  delete(path: string): void {
    this.files.remove(path);
  }

  list(dir: string): { path: string; file: MetaSidecarFile }[] {
    return namesIn(dir, this.files).flatMap((name) => {
      const path = windowsPath.join(dir, name);
      const file = name.endsWith('.meta') ? this.read(path) : null;
      return file ? [{ path, file }] : [];
    });
  }
}

export const realWorkspaceFilePort = (files: WorkspaceFiles): WorkspaceFilePort => ({
  fileExists: (path) => fileExists(path, files),
  deleteFile: (path) => files.remove(path),
});

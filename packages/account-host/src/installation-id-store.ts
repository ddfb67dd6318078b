import { randomUUID } from 'node:crypto';
import { recordOf } from '@corvel/contract';
import { type SmallFiles, smallFiles } from '@corvel/windows-files';
import { canProtect, type ProtectedStorageCodec } from './protected-storage';

/** The protected copy of the installation's id. */
export interface InstallationIdKeychain {
  isAvailable(): boolean;
  read(): string | null;
  write(installationId: string): void;
}

/** The open copy, which also tells whether a new id is being put in place. */
interface Sentinel {
  schemaVersion: 1;
  installationId: string;
  storageEpoch: number;
  rotateState: 'stable' | 'rotating';
  previousInstallationId?: string;
  createdAt: number;
  updatedAt: number;
}

export interface InstallationIdResolution {
  installationId: string | null;
  outcome:
    | 'reused'
    | 'reconciled-from-sentinel'
    | 'finalized-stable'
    | 'restart-rotate'
    | 'rebuilt-from-keychain'
    | 'fresh'
    | 'fail-closed';
  diagnostic: string | null;
}

export interface InstallationIdStoreOptions {
  sentinelPath: string;
  keychain: InstallationIdKeychain;
  now?: () => number;
  newId?: () => string;
  files?: SmallFiles;
}

/**
 * The id of this installation, in two files. Whichever write is interrupted, the next start completes or undoes
 * it. A readable sentinel wins over the keychain; one that can't be read is never replaced, since it may belong
 * to a later version.
 */
export class InstallationIdStore {
  private readonly now: () => number;
  private readonly newId: () => string;
  private readonly files: SmallFiles;

  constructor(private readonly options: InstallationIdStoreOptions) {
    this.now = options.now ?? Date.now;
    this.newId = options.newId ?? randomUUID;
    this.files = options.files ?? smallFiles;
  }

  resolve(): InstallationIdResolution {
    if (!keychainAvailable(this.options.keychain)) return failClosed('keychain-unavailable-fail-closed');
    const sentinel = this.readSentinel();
    this.removeLeftover();
    const inKeychain = this.readKeychain();

    if (sentinel === 'corrupt') return failClosed('sentinel-corrupt-fail-closed');
    if (sentinel === 'missing') {
      if (!inKeychain) return resolved(this.rotate(), 'fresh');
      this.writeStable(inKeychain, null);
      return resolved(inKeychain, 'rebuilt-from-keychain', 'sentinel-rebuilt-from-keychain');
    }
    const { installationId, rotateState } = sentinel;
    const agree = inKeychain === installationId;
    if (!agree) this.options.keychain.write(installationId);
    if (rotateState === 'stable')
      return resolved(installationId, agree ? 'reused' : 'reconciled-from-sentinel');
    this.writeStable(installationId, sentinel);
    return resolved(installationId, agree ? 'finalized-stable' : 'restart-rotate');
  }

  /** Puts a new id in place and gives it. */
  rotate(installationId: string = this.newId()): string {
    const read = this.readSentinel();
    const previous = typeof read === 'object' ? read : null;
    const rotating: Sentinel = {
      schemaVersion: 1,
      installationId,
      storageEpoch: (previous?.storageEpoch ?? 0) + 1,
      rotateState: 'rotating',
      ...(previous && { previousInstallationId: previous.installationId }),
      createdAt: previous?.createdAt ?? this.now(),
      updatedAt: this.now(),
    };
    this.write(rotating);
    this.options.keychain.write(installationId);
    this.writeStable(installationId, rotating);
    return installationId;
  }

  private writeStable(installationId: string, previous: Sentinel | null): void {
    this.write({
      schemaVersion: 1,
      installationId,
      storageEpoch: previous?.storageEpoch ?? 1,
      rotateState: 'stable',
      createdAt: previous?.createdAt ?? this.now(),
      updatedAt: this.now(),
    });
  }

  private write(sentinel: Sentinel): void {
    this.files.replace(this.options.sentinelPath, JSON.stringify(sentinel));
  }

  private readSentinel(): Sentinel | 'missing' | 'corrupt' {
    try {
      const bytes = this.files.read(this.options.sentinelPath);
      if (!bytes) return 'missing';
      const value: unknown = JSON.parse(bytes.toString('utf8'));
      return isSentinel(value) ? value : 'corrupt';
    } catch {
      return 'corrupt';
    }
  }

  private readKeychain(): string | null {
    try {
      return this.options.keychain.read() || null;
    } catch {
      return null;
    }
  }

  private removeLeftover(): void {
    try {
      this.files.remove(`${this.options.sentinelPath}.tmp`);
    } catch {}
  }
}

export function installationIdKeychainFromCodec(
  codec: ProtectedStorageCodec,
  filePath: string,
  files: SmallFiles = smallFiles,
): InstallationIdKeychain {
  return {
    isAvailable: () => canProtect(codec),
    read: () => {
      const bytes = files.read(filePath);
      return bytes && codec.decrypt(bytes);
    },
    write: (installationId) => files.replace(filePath, codec.encrypt(installationId)),
  };
}

function keychainAvailable(keychain: InstallationIdKeychain): boolean {
  try {
    return keychain.isAvailable();
  } catch {
    return false;
  }
}

function resolved(
  installationId: string,
  outcome: InstallationIdResolution['outcome'],
  diagnostic: string | null = null,
): InstallationIdResolution {
  return { installationId, outcome, diagnostic };
}

function failClosed(diagnostic: string): InstallationIdResolution {
  return { installationId: null, outcome: 'fail-closed', diagnostic };
}

function isSentinel(value: unknown): value is Sentinel {
  const { schemaVersion, installationId, storageEpoch, rotateState, createdAt, updatedAt } = recordOf(value);
  return (
    schemaVersion === 1 &&
    typeof installationId === 'string' &&
    installationId !== '' &&
    [storageEpoch, createdAt, updatedAt].every((field) => typeof field === 'number') &&
    (rotateState === 'stable' || rotateState === 'rotating')
  );
}

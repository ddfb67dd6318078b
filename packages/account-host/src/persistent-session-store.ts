import { type SmallFiles, smallFiles } from '@corvel/windows-files';
import { canProtect, type ProtectedStorageCodec } from './protected-storage';
import { type AccountSession, isValidSession, type SessionStore } from './session';

export interface PersistentSessionStoreOptions {
  filePath: string;
  codec: ProtectedStorageCodec;
  files?: SmallFiles;
}

/** A session in one protected file; in memory alone where secrets can't be protected. */
export class PersistentSessionStore implements SessionStore {
  private session: AccountSession | null = null;
  private readonly writes: boolean;
  private readonly files: SmallFiles;

  constructor(private readonly options: PersistentSessionStoreOptions) {
    this.files = options.files ?? smallFiles;
    this.writes = canProtect(options.codec);
    quietly(() => this.files.remove(`${options.filePath}.tmp`));
    if (this.writes) quietly(() => this.read());
  }

  load(): AccountSession | null {
    return this.session;
  }

  persist(session: AccountSession): void {
    this.session = session;
    if (!this.writes) return;
    const { filePath, codec } = this.options;
    quietly(() => this.files.replace(filePath, codec.encrypt(JSON.stringify(session))));
  }

  clear(): void {
    this.session = null;
    if (this.writes) quietly(() => this.files.remove(this.options.filePath));
  }

  private read(): void {
    const bytes = this.files.read(this.options.filePath);
    if (!bytes) return;
    const stored: unknown = JSON.parse(this.options.codec.decrypt(bytes));
    if (isValidSession(stored)) this.session = stored;
  }
}

/** Staying signed in is a comfort: without its file the session still lasts as long as the program. */
function quietly(work: () => void): void {
  try {
    work();
  } catch {}
}

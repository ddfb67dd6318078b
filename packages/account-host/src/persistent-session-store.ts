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
  /** The file is still there, though its session is over. */
  private isFileLeft = false;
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
    const { filePath, codec } = this.options;
    const write = () => this.files.replace(filePath, codec.encrypt(JSON.stringify(session)));
    if (this.writes && quietly(write)) this.isFileLeft = false;
    // The next start must not be signed in as whoever was before.
    else this.removeFile();
  }

  /** The file goes also where this run can't read it: the next one may. */
  clear(): void {
    this.session = null;
    this.removeFile();
  }

  /** Before the program ends: tries once more to remove a file that could not be removed. */
  retryRemoval(): void {
    if (this.isFileLeft) this.removeFile();
  }

  private removeFile(): void {
    const { filePath } = this.options;
    this.isFileLeft = !quietly(() => this.files.remove(filePath));
    if (this.isFileLeft) quietly(() => this.files.empty(filePath));
  }

  private read(): void {
    const bytes = this.files.read(this.options.filePath);
    if (!bytes) return;
    const stored: unknown = JSON.parse(this.options.codec.decrypt(bytes));
    if (isValidSession(stored)) this.session = stored;
  }
}

/**
 * Tells whether it has worked. Staying signed in is a comfort: without its file the session still lasts as long as
 * the program.
 */
function quietly(work: () => void): boolean {
  try {
    work();
    return true;
  } catch {
    return false;
  }
}

import { canProtect, type ProtectedStorageCodec } from '@corvel/account-host';
import type {
  ActivationIntent,
  ActivationIntentStore,
  BindJournal,
  BindJournalStore,
} from '@corvel/client-workflows';
import { recordOf } from '@corvel/contract';
import { log } from '@corvel/log';
import { type SmallFiles, smallFiles, windowsPath } from '@corvel/windows-files';

type RecordFiles = Pick<SmallFiles, 'read' | 'replace' | 'remove'>;

export interface SealedFileOptions {
  filePath: string;
  codec: ProtectedStorageCodec;
  files?: RecordFiles;
}

/** How one kind of record stands in its file. */
interface StoredForm<Entry> {
  /** Beside `cardId`, the text without which an element is skipped. */
  idField: string;
  write(entry: Entry): object;
  read(element: Record<string, unknown>): Entry;
}

/**
 * One record for each card, in a protected file that exists while there is any. Never fails: without protected
 * storage, or with a disk in trouble, the records last as long as the program.
 */
class SealedCardRecords<Entry extends { cardId: string }> {
  protected readonly entries: Map<string, Entry>;
  private readonly files: RecordFiles;
  private readonly writes: boolean;

  constructor(
    private readonly options: SealedFileOptions,
    private readonly form: StoredForm<Entry>,
  ) {
    this.files = options.files ?? smallFiles;
    this.writes = canProtect(options.codec);
    this.entries = new Map(this.readFile().map((entry) => [entry.cardId, entry]));
  }

  get(cardId: string): Entry | null {
    const entry = this.entries.get(cardId);
    return entry ? { ...entry } : null;
  }

  put(entry: Entry): void {
    this.entries.set(entry.cardId, { ...entry });
    this.writeFile();
  }

  clear(cardId: string): void {
    this.entries.delete(cardId);
    this.writeFile();
  }

  private readFile(): Entry[] {
    if (!this.writes) return [];
    try {
      const bytes = this.files.read(this.options.filePath);
      const elements: unknown = bytes && JSON.parse(this.options.codec.decrypt(bytes));
      if (!Array.isArray(elements)) return [];
      return elements
        .map(recordOf)
        .filter(
          (element) => typeof element.cardId === 'string' && typeof element[this.form.idField] === 'string',
        )
        .map(this.form.read);
    } catch (error) {
      log.warn('[activation] records of unfinished card work are unreadable', error);
      return [];
    }
  }

  private writeFile(): void {
    if (!this.writes) return;
    const { filePath, codec } = this.options;
    try {
      const elements = [...this.entries.values()].map(this.form.write);
      if (elements.length === 0) this.files.remove(filePath);
      else this.files.replace(filePath, codec.encrypt(JSON.stringify(elements)));
    } catch (error) {
      log.warn('[activation] records of unfinished card work are kept in memory only', error);
    }
  }
}

export class PersistentBindJournalStore extends SealedCardRecords<BindJournal> implements BindJournalStore {
  constructor(options: SealedFileOptions) {
    super(options, {
      idField: 'txnId',
      write: ({ pcMacSealed, ...rest }) =>
        pcMacSealed ? { ...rest, pcMacSealedB64: Buffer.from(pcMacSealed).toString('base64') } : rest,
      read: ({ pcMacSealedB64, ...rest }) => {
        const mac = pcMacSealedB64 ? new Uint8Array(Buffer.from(pcMacSealedB64 as string, 'base64')) : null;
        return { ...rest, ...(mac && { pcMacSealed: mac }) } as BindJournal;
      },
    });
  }
}

/** The client may end between the card's import of its key and the confirmation that the server waits for. */
export class PersistentActivationIntentStore
  extends SealedCardRecords<ActivationIntent>
  implements ActivationIntentStore
{
  constructor(options: SealedFileOptions) {
    super(options, {
      idField: 'requestId',
      write: (intent) => intent,
      read: (element) => element as unknown as ActivationIntent,
    });
  }

  getByCardId(cardId: string): ActivationIntent | null {
    return this.get(cardId);
  }
}

/** Cards that a reset has left with the factory PIN, until somebody begins to give them another. */
export class PersistentPinResetStore extends SealedCardRecords<{ cardId: string; cardSn: string }> {
  constructor(options: SealedFileOptions) {
    super(options, {
      idField: 'cardSn',
      write: (entry) => entry,
      read: (element) => element as { cardId: string; cardSn: string },
    });
  }

  holds(cardSn: string): boolean {
    return [...this.entries.values()].some((entry) => entry.cardSn === cardSn);
  }
}

export interface CardRecordStores {
  journalStore: BindJournalStore;
  intentStore: ActivationIntentStore;
  pinResets: PersistentPinResetStore;
}

export function createCardRecordStores(userDataDir: string, codec: ProtectedStorageCodec): CardRecordStores {
  const file = (name: string) => ({ filePath: windowsPath.join(userDataDir, name), codec });
  return {
    journalStore: new PersistentBindJournalStore(file('f44-bind-journal.enc')),
    intentStore: new PersistentActivationIntentStore(file('f42-activation-intents.enc')),
    pinResets: new PersistentPinResetStore(file('f45-pin-resets.enc')),
  };
}

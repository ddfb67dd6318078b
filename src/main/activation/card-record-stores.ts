import { canProtect, type ProtectedStorageCodec } from '@corvel/account-host';
import type {
  ActivationIntent,
  ActivationIntentStore,
  BindJournal,
  BindJournalStore,
  ResetJournal,
  ResetJournalStore,
} from '@corvel/client-workflows';
import { recordOf } from '@corvel/contract';
import { log } from '@corvel/log';
import { type SmallFiles, smallFiles, windowsPath } from '@corvel/windows-files';

type RecordFiles = Pick<SmallFiles, 'read' | 'replace' | 'remove'>;

export interface SealedFileOptions {
  filePath: string;
  codec: ProtectedStorageCodec;
  files?: RecordFiles;
  /** After each change of the records. */
  onChange?: () => void;
}

/** How one kind of record stands in its file. */
interface StoredForm<Entry> {
  /** Beside `cardId`, the text without which a record is skipped. */
  idField: keyof Entry & string;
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

  getByCardId(cardId: string): Entry | null {
    return this.get(cardId);
  }

  put(entry: Entry): void {
    this.entries.set(entry.cardId, { ...entry });
    this.writeFile();
    this.options.onChange?.();
  }

  clear(cardId: string): void {
    this.entries.delete(cardId);
    this.writeFile();
    this.options.onChange?.();
  }

  private readFile(): Entry[] {
    if (!this.writes) return [];
    try {
      const bytes = this.files.read(this.options.filePath);
      const elements: unknown = bytes && JSON.parse(this.options.codec.decrypt(bytes));
      if (!Array.isArray(elements)) return [];
      return elements
        .map((element) => this.form.read(recordOf(element)))
        .filter((entry) => typeof entry.cardId === 'string' && typeof entry[this.form.idField] === 'string');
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
}

/** The one place that knows of which cards a new PIN is due: they may have the factory's since a reset. */
export class PersistentPinResetStore extends SealedCardRecords<ResetJournal> implements ResetJournalStore {
  constructor(options: SealedFileOptions) {
    super(options, {
      idField: 'cardSn',
      // Earlier versions offer the factory PIN to each card that they find as `cardSn`. One that hasn't answered its
      // reset may have another and a single try left, so they must not find it.
      write: ({ cardSn, ...journal }) =>
        journal.phase === 'native-call-in-flight'
          ? { ...journal, unansweredSn: cardSn }
          : { ...journal, cardSn },
      // They wrote the two ids alone, and that only after the service had been told.
      read: ({ unansweredSn, ...element }) =>
        ({
          phase: 'native-outcome-posted',
          cardSn: unansweredSn,
          ...element,
        }) as unknown as ResetJournal,
    });
  }

  /** The service's id of the card if a new PIN is due, else null. */
  cardIdOf(cardSn: string | null): string | null {
    return [...this.entries.values()].find((entry) => entry.cardSn === cardSn)?.cardId ?? null;
  }

  /** That account's cards that have their new PIN, though the service may not have heard of it. */
  untold(accountDeviceId: string | undefined): string[] {
    return [...this.entries.values()]
      .filter((entry) => entry.cardSn === '' && entry.accountDeviceId === accountDeviceId)
      .map(({ cardId }) => cardId);
  }
}

export interface CardRecordStores {
  journalStore: BindJournalStore;
  intentStore: ActivationIntentStore;
  pinResets: PersistentPinResetStore;
}

/** `onPinReset`: after each change of what `pinResets` says. */
export function createCardRecordStores(
  userDataDir: string,
  codec: ProtectedStorageCodec,
  onPinReset?: () => void,
): CardRecordStores {
  const file = (name: string) => ({ filePath: windowsPath.join(userDataDir, name), codec });
  return {
    journalStore: new PersistentBindJournalStore(file('f44-bind-journal.enc')),
    intentStore: new PersistentActivationIntentStore(file('f42-activation-intents.enc')),
    pinResets: new PersistentPinResetStore({ ...file('f45-pin-resets.enc'), onChange: onPinReset }),
  };
}

/*
 * Keeps two kinds of sealed files: one per owner and conversation for the messages, and one per
 * owner for the read marks. Each file is held by one KeptFile, which opens it on first use and
 * then answers from memory. Changes are functions from the old value to the new; those that wait
 * together are applied in order and written at once. Closing stops new work, and waits for what is
 * under way.
 */
import { createHash } from 'node:crypto';
import { isCount, recordOf } from '@corvel/contract';
import { windowsPath } from '@corvel/windows-files';
import { serialChain } from '../order/serial-chain';
import { type LocalMessage, type LocalMessages, merged } from './local-message';
import { DAMAGED, type SealedJson } from './sealed-json';

/**
 * Names of message files are hex digits, so none of them can begin with this.
 */
export const READ_MARKS_PREFIX = 'read-';

/** By conversation id, the highest number that was read. */
export type ReadMarks = ReadonlyMap<string, number>;

/** What the owners have seen of their conversations, and how far they have read. Closed, it refuses everything. */
export class MessageStore {
  /** By file name. */
  private readonly messages = new Map<string, KeptFile<LocalMessages>>();
  private readonly marks = new Map<string, KeptFile<ReadMarks>>();
  private isClosed = false;

  constructor(
    private readonly folder: string,
    private readonly json: SealedJson,
  ) {}

  async load(owner: string, conversationId: string): Promise<LocalMessages> {
    return this.messagesFile(owner, conversationId).read();
  }

  /** Gives the list once it is on disk. */
  async put(owner: string, conversationId: string, incoming: Iterable<LocalMessage>): Promise<LocalMessages> {
    // Copied at once, because the change runs later, when the caller's iterable may be used up or
    // altered.
    const records = [...incoming];
    return this.messagesFile(owner, conversationId).change((stored) => merged(stored, records));
  }

  async readMarksOf(owner: string): Promise<ReadMarks> {
    return this.marksFile(owner).read();
  }

  /** Gives the mark, which never falls. */
  async markRead(owner: string, conversationId: string, upToSeq: number): Promise<number> {
    // Giving back the stored map itself means "no change". A higher mark needs a new map: one
    // altered in place would compare as the same and never be written.
    const marks = await this.marksFile(owner).change((stored) =>
      upToSeq > (stored.get(conversationId) ?? 0) ? new Map(stored).set(conversationId, upToSeq) : stored,
    );
    return marks.get(conversationId) ?? 0;
  }

  /** Settles when no file is in use any more. */
  async close(): Promise<void> {
    const files = [...this.messages.values(), ...this.marks.values()];
    // Set before the wait, so that a change whose turn comes later fails on its read instead of
    // writing.
    this.isClosed = true;
    this.messages.clear();
    this.marks.clear();
    await Promise.all(files.map((file) => file.idle()));
  }

  private messagesFile(owner: string, conversationId: string): KeptFile<LocalMessages> {
    return this.fileOf(this.messages, `${fileKeyOf(owner, conversationId)}.enc`, {
      context: `cvl-conv-messages-v2|${owner}|${conversationId}`,
      decode: decodeMessages,
      encode: (items) => ({ v: 1, items }),
    });
  }

  private marksFile(owner: string): KeptFile<ReadMarks> {
    return this.fileOf(this.marks, `${READ_MARKS_PREFIX}${fileKeyOf(owner, '\0read')}.enc`, {
      context: `cvl-conv-read-v2|${owner}`,
      // An entry that isn't a count is dropped, which leaves its conversation with no mark.
      decode: (json) =>
        new Map(Object.entries(recordOf(json)).filter((mark): mark is [string, number] => isCount(mark[1]))),
      encode: (marks) => Object.fromEntries(marks),
    });
  }

  private fileOf<T>(files: Map<string, KeptFile<T>>, name: string, format: Format<T>): KeptFile<T> {
    const checkOpen = () => {
      if (this.isClosed) throw new Error('message store closed');
    };
    checkOpen();
    const file =
      files.get(name) ?? new KeptFile(this.json, windowsPath.join(this.folder, name), format, checkOpen);
    // Two objects for one file would each have their own queue and content, and overwrite each
    // other's changes.
    files.set(name, file);
    return file;
  }
}

interface Format<T> {
  context: string;
  /** Gets null for a file that isn't there. */
  decode(json: unknown): T;
  encode(value: T): object;
}

/** One file and what it holds: opened once for all who ask, and written once for all changes that wait. */
class KeptFile<T> {
  private content: Promise<T> | null = null;
  private readonly inTurn = serialChain();
  private waiting: { changes: ((value: T) => T)[]; written: Promise<T> } | null = null;

  constructor(
    private readonly json: SealedJson,
    private readonly path: string,
    private readonly format: Format<T>,
    private readonly checkOpen: () => void,
  ) {}

  async read(): Promise<T> {
    this.checkOpen();
    // The promise is kept rather than the value, so callers that come during the opening share it.
    // A failure clears it, and the next read tries again.
    this.content ??= this.open().catch((error) => {
      this.content = null;
      throw error;
    });
    const value = await this.content;
    this.checkOpen();
    return value;
  }

  /** A change that gives the same value back writes nothing. */
  change(change: (value: T) => T): Promise<T> {
    if (!this.waiting) {
      const changes: (typeof change)[] = [];
      const written = this.inTurn(() => {
        // From here on a new change opens a new batch; added to this one, it could come after the
        // changes were applied and be lost.
        this.waiting = null;
        return this.write(changes);
      });
      this.waiting = { changes, written };
    }
    this.waiting.changes.push(change);
    return this.waiting.written;
  }

  async idle(): Promise<void> {
    // An empty turn at the end of the queue settles after the writes before it. Failures are
    // ignored here, as they have gone to the callers.
    await Promise.allSettled([this.content, this.inTurn(async () => undefined)]);
  }

  /** The service has the messages still, so a damaged file is filled anew. */
  private async open(): Promise<T> {
    const json = await this.json.read(this.path, this.format.context);
    if (json !== DAMAGED) return this.format.decode(json);
    this.checkOpen();
    await this.json.moveAside(this.path);
    return this.format.decode(null);
  }

  private async write(changes: readonly ((value: T) => T)[]): Promise<T> {
    const before = await this.read();
    const after = changes.reduce<T>((value, change) => change(value), before);
    if (after === before) return before;
    await this.json.write(this.path, this.format.context, this.format.encode(after));
    // Replaced only after the write, so a failed one leaves memory as the disk is.
    this.content = Promise.resolve(after);
    return after;
  }
}

function fileKeyOf(owner: string, subject: string): string {
  // The zero character keeps the two parts apart: "ab" with "c" and "a" with "bc" would otherwise
  // give the same name.
  return createHash('sha256').update(`${owner}\0${subject}`).digest('hex').slice(0, 32);
}

function decodeMessages(json: unknown): LocalMessages {
  const { items } = recordOf(json);
  if (!Array.isArray(items)) return [];
  // An item without a number or an id is left out, and the rest of the list is kept.
  return items.filter((item) => typeof item?.seq === 'number' && typeof item.messageId === 'string');
}

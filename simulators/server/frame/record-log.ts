import { closeSync, constants, fdatasync, ftruncateSync, openSync, readSync, writeSync } from 'node:fs';
import { promisify } from 'node:util';
import { flushSync, isLost, unlessLost } from '@corvel/windows-files';

const BUFFER_BYTES = 2 ** 18;
const NEW_LINE = 10;
/** Begins a line that nobody reads unless all before it was on the disk. Logs of earlier versions have none. */
export const MARK = ' ';

const flushFile = promisify(fdatasync);

export interface Line {
  /** Where it begins in the log. */
  at: number;
  bytes: Buffer;
}

/** Where a text lies in the log, in bytes. */
export interface Place {
  at: number;
  length: number;
}

/**
 * A file of JSON values, one a line, that only grows. What a line says holds for good once `flushed` has resolved. A
 * power cut before that takes the last lines, never one from among the others.
 */
export class RecordLog {
  private readonly file: number;
  private isOpen = true;
  private length: number;
  private flushedLength: number;
  /** The lines behind `flushedLength`. */
  private unflushed: Buffer[] = [];
  private flushing: Promise<void> | null = null;
  /** A failed write can leave part of a line at the end. */
  private hasRest = false;
  /** After a failed flush the system may have dropped what it was to flush, and say nothing of it the next time. */
  private isDoubtful = false;

  /** `take` gets every line, the oldest first. */
  constructor(path: string, take: (value: unknown, line: Line) => void) {
    this.file = openSync(path, constants.O_RDWR | constants.O_CREAT);
    try {
      this.length = readLines(this.file, take);
      this.flushedLength = this.length;
      ftruncateSync(this.file, this.length);
      // The service can have been killed before it flushed them.
      flushSync(this.file);
    } catch (error) {
      closeSync(this.file);
      throw error;
    }
  }

  /** If it throws, nothing is added. */
  append(value: unknown): Line {
    this.cutRest();
    const mark = this.flushedLength === this.length ? MARK : '';
    const line = { at: this.length, bytes: Buffer.from(`${mark}${JSON.stringify(value)}\n`) };
    try {
      this.write(line);
    } catch (error) {
      this.hasRest = true;
      try {
        this.cutRest();
      } catch {
        // Then the next line does it, or the next start.
      }
      throw error;
    }
    this.length += line.bytes.length;
    this.unflushed.push(line.bytes);
    return line;
  }

  /** Once all that was appended until now is on the disk. One flush serves everyone who came before it began. */
  async flushed(): Promise<void> {
    const { length } = this;
    while (this.flushedLength < length) {
      this.flushing ??= this.flush().finally(() => {
        this.flushing = null;
      });
      await this.flushing;
    }
  }

  textAt({ at, length }: Place): string {
    if (!this.isOpen) throw new Error('the log is closed');
    let offset = at - this.flushedLength;
    for (const line of offset < 0 ? [] : this.unflushed) {
      if (offset < line.length) return line.toString('utf8', offset, offset + length);
      offset -= line.length;
    }
    const bytes = Buffer.alloc(length);
    readSync(this.file, bytes, 0, length, at);
    return bytes.toString();
  }

  close(): void {
    this.isOpen = false;
    const end = () => closeSync(this.file);
    if (this.flushing) this.flushing.then(end, end);
    else end();
  }

  private async flush(): Promise<void> {
    const [length, lines] = [this.length, this.unflushed.length];
    try {
      if (this.isDoubtful) this.write({ at: this.flushedLength, bytes: Buffer.concat(this.unflushed) });
      this.isDoubtful = true;
      await flushFile(this.file).catch(unlessLost);
    } catch (error) {
      // No code of the disk's: whether it holds what was written is open.
      throw isLost(error) ? new Error(`the log may not be on the disk: ${(error as Error).message}`) : error;
    }
    this.isDoubtful = false;
    this.flushedLength = length;
    this.unflushed.splice(0, lines);
  }

  private write({ at, bytes }: Line): void {
    for (let done = 0; done < bytes.length; ) {
      done += writeSync(this.file, bytes, done, bytes.length - done, at + done);
    }
  }

  private cutRest(): void {
    if (this.hasRest) ftruncateSync(this.file, this.length);
    this.hasRest = false;
  }
}

/** Gives the length of what counts. */
function readLines(file: number, take: (value: unknown, line: Line) => void): number {
  let length = 0;
  let hasMarks = false;
  let spoiledAt: number | null = null;
  for (const line of linesOf(file)) {
    const value = jsonOf(line);
    const isMarked = line.bytes[0] === MARK.charCodeAt(0);
    if (value !== undefined && spoiledAt === null) {
      take(value, line);
      length = line.at + line.bytes.length;
      hasMarks ||= isMarked;
      continue;
    }
    // What a power cut takes reads as zeros. A later line can have been spared, but none that vouches for this one, and
    // where none has a mark, it may be one that counts.
    const isDamage = value === undefined ? !line.bytes.includes(0) : isMarked || !hasMarks;
    spoiledAt ??= line.at;
    if (isDamage) throw new SyntaxError(`the log is damaged at byte ${spoiledAt}`);
  }
  return length;
}

function jsonOf({ bytes }: Line): unknown {
  try {
    return JSON.parse(bytes.toString());
  } catch {
    return undefined;
  }
}

/** Whole lines alone: a kill can leave part of a last one. Their bytes stay only until the next is asked for. */
function* linesOf(file: number): Generator<Line> {
  let buffer = Buffer.allocUnsafe(BUFFER_BYTES);
  let [at, filled] = [0, 0];
  for (;;) {
    const read = readSync(file, buffer, filled, buffer.length - filled, at + filled);
    if (read === 0) return;
    const bytes = buffer.subarray(0, filled + read);
    let begin = 0;
    for (let end = bytes.indexOf(NEW_LINE, filled); end >= 0; end = bytes.indexOf(NEW_LINE, begin)) {
      yield { at: at + begin, bytes: bytes.subarray(begin, end + 1) };
      begin = end + 1;
    }
    bytes.copyWithin(0, begin);
    at += begin;
    filled = bytes.length - begin;
    if (filled === buffer.length) buffer = Buffer.concat([buffer, buffer]);
  }
}

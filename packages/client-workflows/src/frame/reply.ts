import { isLine } from '@corvel/contract';

const LONGEST_TEXT = 8192;
const USUAL_COOLDOWN_SEC = 60;

/** A record in an answer of the server. A field that isn't what it should be fails like a refused request. */
export class Reply {
  readonly fields: Readonly<Record<string, unknown>>;

  constructor(
    value: unknown,
    readonly status: number,
    private readonly unreadable: (what: string) => Error,
  ) {
    if (!isRecord(value)) throw unreadable('record');
    this.fields = value;
  }

  text(name: string): string {
    const value = this.fields[name];
    if (!isLine(value, LONGEST_TEXT)) throw this.unreadable(name);
    return value;
  }

  optionalText(name: string): string | undefined {
    const value = this.fields[name];
    return isLine(value, LONGEST_TEXT) ? value : undefined;
  }

  number(name: string): number {
    const value = this.fields[name];
    if (typeof value !== 'number') throw this.unreadable(name);
    return value;
  }

  /** How long to wait before another SMS code may be asked for. */
  cooldownSec(): number {
    const { cooldownSec } = this.fields;
    return typeof cooldownSec === 'number' ? cooldownSec : USUAL_COOLDOWN_SEC;
  }

  record(name: string): Reply {
    return new Reply(this.fields[name], this.status, this.unreadable);
  }

  optionalRecord(name: string): Reply | undefined {
    return isRecord(this.fields[name]) ? this.record(name) : undefined;
  }

  list(name: string): Reply[] {
    const value = this.fields[name];
    if (!Array.isArray(value)) throw this.unreadable(name);
    return value.map((row) => new Reply(row, this.status, this.unreadable));
  }
}

export function isRecord(value: unknown): value is Record<string, unknown> {
  return typeof value === 'object' && value !== null && !Array.isArray(value);
}

/**
 * How values travel to and from the page: one JSON text, and before it each byte array as a message of its own,
 * so that bytes are neither converted nor copied.
 *
 * The page runs this function from its source text: it must use nothing from outside itself.
 */
export function valueCodec() {
  /** Marks a value that JSON has no form for: {"$": [kind, content]}. */
  const MARK = '$';

  interface Packed {
    json: unknown;
    bytes: Uint8Array[];
  }

  function pack(value: unknown): Packed {
    const bytes: Uint8Array[] = [];
    const mark = (kind: string, content?: unknown) => ({
      [MARK]: content === undefined ? [kind] : [kind, content],
    });

    const walk = (item: unknown): unknown => {
      switch (typeof item) {
        case 'string':
        case 'boolean':
          return item;
        case 'number':
          return Number.isFinite(item) ? item : mark('number', String(item));
        case 'bigint':
          return mark('bigint', String(item));
        case 'undefined':
          return mark('absent');
        case 'object':
          return item === null ? null : walkObject(item);
        default:
          throw new TypeError(`a ${typeof item} cannot be sent`);
      }
    };

    const walkObject = (item: object): unknown => {
      if (Array.isArray(item)) return Array.from(item, walk);
      const kind = Object.prototype.toString.call(item).slice(8, -1);
      switch (kind) {
        case 'Object': {
          const record: Record<string, unknown> = {};
          for (const [name, field] of Object.entries(item)) {
            // A field that is there without a value counts as absent.
            if (field === undefined) continue;
            const packed = walk(field);
            if (name === '__proto__')
              Object.defineProperty(record, name, { value: packed, enumerable: true });
            else record[name] = packed;
          }
          return MARK in record ? mark('record', record) : record;
        }
        case 'Uint8Array':
          bytes.push(item as Uint8Array);
          return mark('bytes', bytes.length - 1);
        case 'Date':
          // An invalid date has no number in JSON.
          return mark('date', walk((item as Date).getTime()));
        case 'Map':
          return mark(
            'map',
            Array.from(item as Map<unknown, unknown>, (entry) => entry.map(walk)),
          );
        case 'Set':
          return mark('set', Array.from(item as Set<unknown>, walk));
        default:
          throw new TypeError(`a ${kind} cannot be sent`);
      }
    };

    return { json: walk(value), bytes };
  }

  function unpack({ json, bytes }: Packed): unknown {
    const restore = (item: unknown): unknown => {
      if (typeof item !== 'object' || item === null) return item;
      if (!Array.isArray(item) && MARK in item) return restoreMarked(item[MARK] as [string, unknown]);
      return restoreFields(item as Record<string, unknown>);
    };

    const restoreFields = (record: Record<string, unknown>) => {
      for (const name of Object.keys(record)) {
        const field = record[name];
        if (typeof field === 'object' && field !== null) record[name] = restore(field);
      }
      return record;
    };

    const restoreMarked = ([kind, content]: [string, unknown]): unknown => {
      switch (kind) {
        case 'number':
          return Number(content);
        case 'bigint':
          return BigInt(content as string);
        case 'absent':
          return undefined;
        case 'record':
          return restoreFields(content as Record<string, unknown>);
        case 'bytes':
          return bytes[content as number];
        case 'date':
          return new Date(restore(content) as number);
        case 'map':
          return new Map(restore(content) as [unknown, unknown][]);
        case 'set':
          return new Set(restore(content) as unknown[]);
        default:
          throw new TypeError(`unknown kind of value: ${kind}`);
      }
    };

    return restore(json);
  }

  /** The parts of one message, to be sent one after another. */
  function write(head: MessageHead, value: unknown): (string | Uint8Array)[] {
    const { json, bytes } = pack(value);
    return [...bytes, JSON.stringify({ ...head, json })];
  }

  /** Puts the parts of messages together again, in the order in which they arrive. */
  function reader(deliver: (head: MessageHead, value: unknown) => void) {
    let bytes: Uint8Array[] = [];
    return (part: string | ArrayBuffer): void => {
      if (typeof part !== 'string') {
        bytes.push(new Uint8Array(part));
        return;
      }
      const { json, ...head } = JSON.parse(part) as MessageHead & { json: unknown };
      const whole = { json, bytes };
      bytes = [];
      deliver(head, unpack(whole));
    };
  }

  return { pack, unpack, write, reader };
}

/** What a message is about; `id` pairs an answer with its call. */
export type MessageHead =
  | { kind: 'call'; id: number; channel: string }
  | { kind: 'answer'; id: number; ok: boolean }
  | { kind: 'event'; channel: string }
  | { kind: 'window' };

export type ValueCodec = ReturnType<typeof valueCodec>;

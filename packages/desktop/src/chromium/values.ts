/**
 * How values travel to and from the page. A message goes out in parts, and its last part completes it:
 *
 *   bytes                                  one for each byte array, neither converted nor copied
 *   " {…}"                                 one for each large field: its JSON after a blank
 *   {"kind": "event", …, "json": …}        head and value
 *
 * In the value, {"$": [kind, content]} stands for what JSON has no form for; for "bytes" and "text" the content is
 * the number of the part.
 *
 * Large fields are long lists that are sent again and again, to be drawn while the user works. They cost little
 * because hardly anything of them is done twice:
 * - The bridge only hands them on (`handsOn`): it gets a stand-in, and the text stays as it is until somebody looks.
 * - An item that is frozen is written out once, and read once: as long as its text is the same, it is the same object.
 *
 * The page runs this function from its source text: it must use nothing from outside itself.
 */
export function valueCodec(handsOn = false) {
  /** The one field of a record that stands for another value. */
  const MARK = '$';

  interface Packed {
    json: unknown;
    bytes: Uint8Array[];
    /** Of the large fields. */
    texts?: string[];
  }

  /** Whether JSON says everything about a value: then it needs no marks and no copy. */
  function isPlain(item: unknown): boolean {
    if (typeof item === 'number') return Number.isFinite(item);
    if (typeof item !== 'object' || item === null) {
      return typeof item === 'string' || typeof item === 'boolean' || item === null;
    }
    if (frozenItems.has(item)) return true;
    if (unread.has(item)) return false;
    if (Array.isArray(item)) {
      for (let at = 0; at < item.length; at++) if (!isPlain(item[at])) return false;
      return true;
    }
    const prototype = Object.getPrototypeOf(item);
    if (prototype !== Object.prototype && prototype !== null) return false;
    for (const name in item) {
      const field = (item as Record<string, unknown>)[name];
      if (name === MARK || (field !== undefined && !isPlain(field))) return false;
    }
    return true;
  }

  function pack(value: unknown): Packed {
    if (isPlain(value)) return { json: value, bytes: [] };
    const bytes: Uint8Array[] = [];
    const texts: string[] = [];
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
      const text = unread.get(item);
      if (text !== undefined) return mark('text', texts.push(text) - 1);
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

    return { json: walk(value), bytes, texts };
  }

  function unpack({ json, bytes, texts = [] }: Packed): unknown {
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
        case 'text': {
          const text = texts[content as number] ?? 'null';
          return handsOn ? unreadField(text) : readField(text);
        }
        case 'items':
          return readItems(texts[content as number] ?? '[]');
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

  // Large fields

  /** Characters from which a field is large, and items from which a list in it is long. */
  const LARGE = 10_000;
  const LONG = 100;

  /** Fields that nobody here has looked into yet, with their texts. */
  const unread = new WeakMap<object, string>();

  /** Texts of list items that can't change any more. */
  const frozenItems = new WeakMap<object, string>();

  /** The list of such items that was read last, with their texts. */
  let latest: { texts: readonly string[]; items: readonly unknown[] } = { texts: [], items: [] };

  function withoutLargeFields(json: unknown, texts: string[]): unknown {
    if (typeof json !== 'object' || json === null || Array.isArray(json) || MARK in json) return json;
    const record: Record<string, unknown> = { ...json };
    for (const name of Object.keys(record)) {
      const field = record[name];
      if (typeof field !== 'object' || field === null || MARK in field) continue;
      // Put together once: copying texts of this size is what takes time.
      const pieces = [' '];
      writeField(field, pieces);
      const text = pieces.join('');
      if (text.length > LARGE) record[name] = { [MARK]: ['text', texts.push(text) - 1] };
    }
    return record;
  }

  /**
   * As JSON; of a long list's frozen items only those that were not sent before are written anew. Such a list stands
   * between tabs and its items in lines of their own, which JSON has no other use for: so the reader finds them.
   */
  function writeField(field: unknown, pieces: string[]): void {
    if (typeof field !== 'object' || field === null) {
      pieces.push(JSON.stringify(field));
    } else if (!Array.isArray(field)) {
      const fields = Object.entries(field).filter(([, value]) => value !== undefined);
      for (const [at, [name, value]] of fields.entries()) {
        pieces.push(at === 0 ? '{' : ',', JSON.stringify(name), ':');
        writeField(value, pieces);
      }
      pieces.push(fields.length === 0 ? '{}' : '}');
    } else if (field.length < LONG || !Object.isFrozen(field[0])) {
      pieces.push(JSON.stringify(field));
    } else {
      for (const [at, item] of field.entries()) pieces.push(at === 0 ? '\t[' : ',\n', jsonOfItem(item));
      pieces.push(']\t');
    }
  }

  function jsonOfItem(item: unknown): string {
    const known = frozenItems.get(item as object);
    if (known !== undefined) return known;
    // In plain characters: the browser takes in such a text several times as fast.
    const plain = JSON.stringify(item).replace(
      /[\u0080-\uffff]/g,
      (char) => `\\u${char.charCodeAt(0).toString(16).padStart(4, '0')}`,
    );
    // Decoded anew, it takes one byte a character; what is left of a text with others takes two.
    const json = new TextDecoder().decode(new TextEncoder().encode(plain));
    if (isFrozen(item)) frozenItems.set(item as object, json);
    return json;
  }

  /** Frozen through and through: it will always be what it is now. */
  function isFrozen(item: unknown): boolean {
    if (typeof item !== 'object' || item === null) return false;
    return (
      Object.isFrozen(item) &&
      Object.values(item).every((part) => typeof part !== 'object' || part === null || isFrozen(part))
    );
  }

  function readField(text: string): unknown {
    const texts: string[] = [];
    // Every second part is a list of frozen items (see `writeField`).
    const rest = text
      .split('\t')
      .map((part, at) => (at % 2 === 0 ? part : `{"${MARK}":["items",${texts.push(part) - 1}]}`))
      .join('');
    const json = JSON.parse(rest);
    return rest.includes(`"${MARK}"`) ? unpack({ json, bytes: [], texts }) : json;
  }

  /** An item that says the same as last time is the same object again, and therefore frozen. */
  function readItems(text: string): unknown[] {
    const texts = text.slice(1, -1).split(',\n');
    const items = texts.map((item, at) =>
      item === latest.texts[at] ? latest.items[at] : freeze(JSON.parse(item)),
    );
    latest = { texts, items };
    return [...items];
  }

  function freeze(item: unknown): unknown {
    if (typeof item === 'object' && item !== null) Object.values(Object.freeze(item)).forEach(freeze);
    return item;
  }

  /** Stands for the field, and becomes it as soon as somebody looks into it. */
  function unreadField(text: string): unknown {
    const field = text.trimStart().startsWith('[') ? [] : {};
    let isRead = false;
    const operations = new Proxy({} as ProxyHandler<object>, {
      get: (_none, operation: keyof typeof Reflect) => (target: object, name: unknown, more: unknown) => {
        // Whoever hands it on through a promise is asked whether it is one.
        if (!isRead && operation === 'get' && name === 'then' && !text.includes('"then"')) return undefined;
        if (!isRead) {
          isRead = true;
          Object.defineProperties(target, Object.getOwnPropertyDescriptors(readField(text) as object));
        }
        return (Reflect[operation] as (...args: unknown[]) => unknown)(target, name, more);
      },
    });
    const stand = new Proxy(field, operations);
    unread.set(stand, text);
    return stand;
  }

  // Messages

  /** The parts of one message, to be sent one after another. */
  function write(head: MessageHead, value: unknown): (string | Uint8Array)[] {
    const { json, bytes, texts = [] } = pack(value);
    const whole = bytes.length === 0 ? withoutLargeFields(json, texts) : json;
    // A field that is only handed on came from the page: unmarked, it would be read as a message of its own.
    const marked = texts.map((text) => (text.startsWith(' ') ? text : ` ${text}`));
    return [...bytes, ...marked, JSON.stringify({ ...head, json: whole })];
  }

  /**
   * Puts the parts of messages together again, in the order in which they arrive. One that can't be read goes to
   * `refuse`, with its head if that could be read, and does no harm to the next.
   */
  function reader(
    deliver: (head: MessageHead, value: unknown) => void,
    refuse: (head?: MessageHead) => void,
  ) {
    let bytes: Uint8Array[] = [];
    let texts: string[] = [];
    return (part: string | ArrayBuffer): void => {
      if (typeof part !== 'string') {
        bytes.push(new Uint8Array(part));
        return;
      }
      if (part.startsWith(' ')) {
        texts.push(part);
        return;
      }
      const parts = { bytes, texts };
      bytes = [];
      texts = [];
      let head: MessageHead | undefined;
      let value: unknown;
      try {
        const { json, ...rest } = JSON.parse(part) as MessageHead & { json: unknown };
        head = rest;
        value = unpack({ json, ...parts });
      } catch {
        refuse(head);
        return;
      }
      deliver(head, value);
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

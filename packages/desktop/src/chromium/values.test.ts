/*
 * Sends values through codecs and compares what arrives. Small values go through `pack` and
 * `unpack` with real JSON between them; large fields go through `write` and `reader`, where the
 * last part of a message delivers it at once. Caches belong to one codec, so the tests use
 * separate codecs for sender, bridge and page, and keep the same ones where a second message
 * should profit from the first.
 */
import { describe, expect, it } from 'vitest';
import { valueCodec } from './values';

const { pack, unpack } = valueCodec();

/**
 * Given as `refuse` where every message must be readable: it throws, and so fails the test.
 */
const unreadable = () => expect.unreachable('a message could not be read');

function travel(value: unknown): unknown {
  const { json, bytes } = pack(value);
  return unpack({ json: JSON.parse(JSON.stringify(json)), bytes });
}

// The strict comparison tells an undefined value from a missing one. In the last row the record's
// own `$` is wrapped as `{"$": ["record", …]}`, so it isn't taken for a mark.
it.each<[string, unknown]>([
  ['nothing at all', undefined],
  ['null', null],
  ['a record of plain fields', { text: 'é', number: 1.5, yes: true, none: null, list: [1, [2]] }],
  ['an absent place in a list', [undefined, null]],
  ['numbers without a JSON form', [Number.NaN, Number.POSITIVE_INFINITY, 2n ** 64n]],
  ['dates', [new Date(0), new Date(Number.NaN)]],
  ['maps and sets, nested', new Map<unknown, unknown>([[{ a: 1 }, new Set([new Map([[1, undefined]])])]])],
  ['bytes at any depth', { files: [{ data: new Uint8Array([0, 255]) }], empty: new Uint8Array() }],
  ['records that look like marked values', { $: ['bytes', 0], inner: { $: { $: 'date' } } }],
])('%s', (_case, value) => expect(travel(value)).toStrictEqual(value));

it('keeps a field without a value absent', () => {
  expect(travel({ a: undefined, b: null })).toStrictEqual({ b: null });
});

it('keeps a field named like the prototype a mere field', () => {
  // `JSON.parse` makes `__proto__` an own field, where an object literal would set the prototype.
  // If the copy assigned it carelessly, `admin` would show up by inheritance.
  const copy = travel(JSON.parse('{"__proto__": {"admin": true}}')) as { admin?: boolean };
  expect(Object.keys(copy)).toEqual(['__proto__']);
  expect(copy.admin).toBeUndefined();
});

it('refuses what has no meaning on the other side', () => {
  const cycle: { self?: unknown } = {};
  cycle.self = cycle;
  // The cycle is not looked for as such: following it overflows the stack, which throws as well.
  for (const value of [() => 1, Symbol('s'), new Error('e'), cycle]) expect(() => pack(value)).toThrow();
});

describe('large fields', () => {
  // At some 40 characters or more an item, the 2000 items come far above the 10,000 from which a
  // field travels as a text of its own.
  const large = {
    list: Array.from({ length: 2000 }, (_, n) => ({ n, name: `文件😀 ${n}`, at: new Date(n) })),
  };
  const message = { topic: 't', payload: large, rows: large.list };

  /** From the sender through the bridge, which looks at what `look` does, to the page. */
  function handOn(look: (value: typeof message) => unknown): unknown {
    const bridge = valueCodec(true);
    const read = (codec: ReturnType<typeof valueCodec>, parts: (string | Uint8Array)[]) => {
      let received: unknown;
      const reader = codec.reader((_head, value) => {
        received = value;
      }, unreadable);
      for (const part of parts) reader(part as string);
      return received as typeof message;
    };
    const atBridge = read(bridge, valueCodec().write({ kind: 'window' }, message));
    look(atBridge);
    // Looked into or not, a field leaves the bridge as the text it came with, so both cases must
    // end in the same message.
    return read(valueCodec(), bridge.write({ kind: 'window' }, atBridge));
  }

  it.each<[string, (value: typeof message) => unknown]>([
    ['unread', ({ topic }) => topic],
    ['read', ({ payload, rows }) => expect({ payload, rows }).toEqual({ payload: large, rows: large.list })],
  ])('are handed on %s', (_case, look) => expect(handOn(look)).toStrictEqual(message));

  it('send a list by its frozen items as they are, and by the others as they are now', () => {
    const frozen = (n: number) => Object.freeze({ n, name: `文件😀 ${n}`, none: undefined });
    // Only the outer object is frozen. Its text may still change, so it must be written anew each
    // time and not remembered.
    const halfFrozen = Object.freeze({ steps: [{ done: 0 }] });
    // The first item decides whether the list is written item by item, so a frozen one has to
    // stand there; 501 items are also more than the 100 that this takes.
    const list: unknown[] = [...Array.from({ length: 500 }, (_, n) => frozen(n)), halfFrozen];
    const codec = valueCodec();
    let received = { payload: { list: [] as unknown[] } };
    const read = valueCodec().reader((_head, value) => {
      received = value as typeof received;
    }, unreadable);
    const travelled = () => {
      for (const part of codec.write({ kind: 'window' }, { payload: { list, more: 'é', none: undefined } })) {
        read(part as string);
      }
      return received;
    };
    // Fills the caches on both sides: the sender keeps the texts of the frozen items, the reader
    // the objects that it made from them.
    const first = travelled();
    expect(first).toEqual({ payload: { list, more: 'é' } });
    // One item changes in place and one is replaced, at 500 and 7. The other 499 have the same
    // text at the same place, so the reader gives back the same objects.
    halfFrozen.steps[0]!.done = 5;
    list[7] = frozen(7000);
    const second = travelled();
    expect(second).toEqual({ payload: { list, more: 'é' } });
    // What says the same arrives as the same record, so that nobody has to compare it.
    const changed = second.payload.list.flatMap((item, at) => (item === first.payload.list[at] ? [] : at));
    expect(changed).toEqual([7, 500]);
  });
});

it.each([
  ['an unreadable text', 'no JSON', { kind: 'call', id: 1, channel: 'ask' }],
  ['a forged message', '{"kind":"window","json":{"what":"focus"}}', undefined],
])('takes %s that a page slipped in for no message of its own, and reads on', (_case, text, refusedHead) => {
  const bridge = valueCodec(true);
  // The bridge doesn't parse the text here, it only makes an object that stands for it. What is
  // wrong with it shows when the page reads it.
  const slippedIn = bridge.unpack({ json: { $: ['text', 0] }, bytes: [], texts: [text] });
  const delivered: unknown[] = [];
  let refused: unknown;
  // A forged text taken for a message would add `window` to this list.
  const read = valueCodec().reader(
    (head) => delivered.push(head.kind === 'call' ? head.id : head.kind),
    (head) => {
      refused = head;
    },
  );
  for (const [id, value] of [
    [1, slippedIn],
    [2, 'next'],
  ] as const) {
    // `write` puts a blank before the text, which makes it a field of call 1. The forged text is
    // then valid JSON and arrives as a mere value; the unreadable one makes call 1 fail, with its
    // head known, while call 2 still arrives.
    for (const part of bridge.write({ kind: 'call', id, channel: 'ask' }, value)) read(part as string);
  }
  expect([delivered, refused]).toEqual([refusedHead ? [2] : [1, 2], refusedHead]);
});

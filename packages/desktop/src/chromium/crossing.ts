import type { ValueCodec } from './values';

/*
 * The functions of this file run in the page's process, from their source text. Each of them uses nothing from
 * outside itself but its parameters and the browser's own objects.
 *
 * The bridge script has a context of its own. It shares the document with the page, but no object: the two meet
 * on a comment that belongs to no document and that only they know. Its text holds the question, then the
 * answer; events on it say whose turn it is.
 */

type AnyFunction = (...args: unknown[]) => unknown;

/** One value on its way across: copied, or a function that stays where it is. */
type Crossing = { value: unknown } | { function: number };
type Failure = { name: string; message: string };
type Outcome = { result: Crossing } | { failure: Failure };
type Question =
  | { ask: 'call'; function: number; args: Crossing[] }
  | { ask: 'settle'; promise: number; outcome: Outcome }
  | { ask: 'forget'; function: number }
  | { ask: 'expose'; name: string; api: ApiShape }
  | { ask: 'start' };

export interface ApiShape {
  [name: string]: { record: ApiShape } | { item: Crossing };
}

/** One side's end of the crossing; both contexts run this same code. */
export function crossingEnd(codec: ValueCodec, port: Comment, side: 'bridge' | 'page') {
  const other = side === 'bridge' ? 'page' : 'bridge';
  const given = new Map<number, AnyFunction>();
  const givenIds = new WeakMap<AnyFunction, number>();
  const taken = new Map<number, WeakRef<AnyFunction>>();
  const promises = new Map<number, { resolve: (value: unknown) => void; reject: (error: Error) => void }>();
  /** Socket messages by the bytes they brought. */
  const carriers = new WeakMap<ArrayBufferLike, Event>();
  let arrived: Uint8Array[] = [];
  let texts: string[] = [];
  let lastId = 0;

  // A function that nobody here holds any more can go on the other side too.
  const dropped = new FinalizationRegistry<number>((id) => {
    if (taken.get(id)?.deref() !== undefined) return;
    taken.delete(id);
    ask({ ask: 'forget', function: id });
  });

  function write(message: unknown): void {
    const { json, bytes, texts: fields = [] } = codec.pack(message);
    for (const text of fields) {
      port.data = text;
      port.dispatchEvent(new Event(`text-for-${other}`));
    }
    for (const part of bytes) {
      const isWhole = part.byteLength === part.buffer.byteLength;
      const carrier = isWhole ? carriers.get(part.buffer) : undefined;
      // Both contexts may look into the same socket message: its bytes cross without being copied.
      if (carrier) port.dispatchEvent(carrier);
      else
        port.dispatchEvent(new CustomEvent(`bytes-for-${other}`, { detail: isWhole ? part : part.slice() }));
    }
    port.data = JSON.stringify(json);
  }

  function read(): unknown {
    const message = codec.unpack({ json: JSON.parse(port.data), bytes: arrived, texts });
    arrived = [];
    texts = [];
    port.data = '';
    return message;
  }

  /** The other side answers before the event's dispatch returns. */
  function ask(question: Question): unknown {
    write(question);
    port.dispatchEvent(new Event(`for-${other}`));
    const answer = read() as Outcome | { promise: number };
    if ('failure' in answer) throw errorOf(answer.failure);
    if ('result' in answer) return take(answer.result);
    return new Promise((resolve, reject) => promises.set(answer.promise, { resolve, reject }));
  }

  port.addEventListener(`for-${side}`, () => {
    try {
      write(respond(read() as Question));
    } catch (error) {
      write({ failure: failureOf(error) });
    }
  });
  port.addEventListener(`text-for-${side}`, () => texts.push(port.data));
  port.addEventListener(`bytes-for-${side}`, (event) =>
    arrived.push((event as CustomEvent<Uint8Array>).detail),
  );
  if (side === 'page') {
    port.addEventListener('message', (event) => arrived.push(new Uint8Array((event as MessageEvent).data)));
  }

  function failureOf(error: unknown): Failure {
    return error instanceof Error
      ? { name: error.name, message: error.message }
      : { name: 'Error', message: String(error) };
  }

  function errorOf({ name, message }: Failure): Error {
    const error = new Error(message);
    if (name !== 'Error') error.name = name;
    return error;
  }

  function give(value: unknown): Crossing {
    if (typeof value !== 'function') return { value };
    const known = givenIds.get(value as AnyFunction);
    const id = known ?? ++lastId;
    givenIds.set(value as AnyFunction, id);
    given.set(id, value as AnyFunction);
    return { function: id };
  }

  /** The same function of the other side is the same function here, for as long as somebody holds it. */
  function take(item: Crossing): unknown {
    if (!('function' in item)) return item.value;
    const id = item.function;
    const known = taken.get(id)?.deref();
    if (known) return known;
    const stand: AnyFunction = (...args) => ask({ ask: 'call', function: id, args: args.map(give) });
    taken.set(id, new WeakRef(stand));
    dropped.register(stand, id);
    return stand;
  }

  function settle(promise: number, outcome: Outcome): void {
    try {
      ask({ ask: 'settle', promise, outcome });
    } catch (error) {
      ask({ ask: 'settle', promise, outcome: { failure: failureOf(error) } });
    }
  }

  function respond(question: Question): Outcome | { promise: number } {
    const done: Outcome = { result: { value: undefined } };
    switch (question.ask) {
      case 'call': {
        const target = given.get(question.function);
        if (!target) throw new Error('the function is gone');
        const result = target(...question.args.map(take));
        if (!(result instanceof Promise)) return { result: give(result) };
        const promise = ++lastId;
        result.then(
          (value) => settle(promise, { result: give(value) }),
          (error) => settle(promise, { failure: failureOf(error) }),
        );
        return { promise };
      }
      case 'settle': {
        const waiting = promises.get(question.promise);
        promises.delete(question.promise);
        if ('failure' in question.outcome) waiting?.reject(errorOf(question.outcome.failure));
        else waiting?.resolve(take(question.outcome.result));
        return done;
      }
      case 'forget':
        given.delete(question.function);
        return done;
      case 'expose':
        end.onExpose(question.name, question.api);
        return done;
      case 'start':
        end.onStart();
        return done;
    }
  }

  const end = {
    ask,
    give,
    take,
    /** Tells which socket message brought these bytes. */
    carry: (bytes: ArrayBuffer, message: MessageEvent): void => void carriers.set(bytes, message),
    onExpose: (_name: string, _api: ApiShape): void => undefined,
    onStart: (): void => undefined,
  };
  return end;
}

export type CrossingEnd = typeof crossingEnd;

/** In the page's own context, before any of its scripts: puts there what the bridge exposes. */
export function pageContext(makeEnd: CrossingEnd, codec: ValueCodec): void {
  let port: Comment | null = null;
  addEventListener(
    'corvel-port',
    (event) => {
      port = (event as MouseEvent).relatedTarget as Comment;
    },
    { once: true },
  );
  dispatchEvent(new Event('corvel-page'));
  if (port === null) return;

  const end = makeEnd(codec, port, 'page');
  const build = (shape: ApiShape): object => {
    const api: Record<string, unknown> = {};
    for (const [name, part] of Object.entries(shape)) {
      api[name] = 'record' in part ? build(part.record) : end.take(part.item);
    }
    return Object.freeze(api);
  };
  end.onExpose = (name, shape) => {
    Object.defineProperty(globalThis, name, { value: build(shape), enumerable: true });
  };
  end.ask({ ask: 'start' });
}

/** A value that can't be kept: it isn't plain data, or holds something that can't be frozen. */
export class CopyFailure extends Error {
  override readonly name = 'CopyFailure';

  constructor(
    readonly stage: 'clone' | 'freeze',
    cause: unknown,
  ) {
    super(cause instanceof Error ? cause.message : String(cause), { cause });
  }
}

/** Records and lists known to be frozen through and through: they are shared instead of copied again. */
const lasting = new WeakSet<object>();

/** Deeper than any record of ours, so it may run in a circle. */
const MAX_DEPTH = 64;
const TOO_DEEP = Symbol('too deep');

/**
 * A deep-frozen copy of plain data. Parts equal to those of `previous`, an earlier copy, are taken from there:
 * a long list that changed in one place costs one item, in memory and for those who compare by identity. The
 * copy itself is always a new record.
 */
export function frozenCopy<Value>(value: Value, previous?: unknown): Value {
  const { copy, others } = attempt('clone', () => copyWhole(value, previous));
  attempt('freeze', () => {
    for (const part of others) freezeDeep(part, new Set());
  });
  return copy as Value;
}

function attempt<Result>(stage: CopyFailure['stage'], step: () => Result): Result {
  try {
    return step();
  } catch (cause) {
    throw new CopyFailure(stage, cause);
  }
}

/** `others` are the parts that are neither records nor lists; they are still to be frozen. */
function copyWhole(value: unknown, previous: unknown): { copy: unknown; others: object[] } {
  const others: object[] = [];
  try {
    const copy = copyOf(value, previous, others, 0);
    const isShared = isContainer(copy) && (copy === previous || copy === value);
    return { copy: isShared ? freeze(shallowCopy(copy)) : copy, others };
  } catch (error) {
    if (error !== TOO_DEEP) throw error;
    // The engine's copy knows its way in circles.
    const copy = structuredClone(value);
    return { copy, others: [copy as object] };
  }
}

function copyOf(value: unknown, previous: unknown, others: object[], depth: number): unknown {
  if (typeof value !== 'object' || value === null) {
    // The engine's own copy refuses functions and symbols, in its own words.
    return typeof value === 'function' || typeof value === 'symbol' ? structuredClone(value) : value;
  }
  if (isLasting(value, depth)) return isContainer(previous) && isEqual(value, previous) ? previous : value;
  if (depth > MAX_DEPTH) throw TOO_DEEP;
  if (Array.isArray(value)) return copyOfList(value, previous, others, depth);
  if (isRecord(value)) return copyOfRecord(value, previous, others, depth);
  const copy = structuredClone(value);
  others.push(copy);
  return copy;
}

function copyOfRecord(
  value: Record<string, unknown>,
  previous: unknown,
  others: object[],
  depth: number,
): unknown {
  const earlier = isContainer(previous) ? previous : undefined;
  // Compared before anything is copied: most parts of a large state are what they were.
  if (earlier !== undefined && isEqual(value, earlier)) return earlier;
  const copy = { ...value };
  for (const key in copy) {
    const counterpart = earlier !== undefined && Object.hasOwn(earlier, key) ? earlier[key] : undefined;
    copy[key] = copyOf(copy[key], counterpart, others, depth + 1);
  }
  return freeze(copy);
}

/** For records, lists and what they hold; anything else is equal only to itself. */
function isEqual(a: unknown, b: unknown): boolean {
  if (Object.is(a, b)) return true;
  if (typeof a !== 'object' || typeof b !== 'object' || a === null || b === null) return false;
  if (Array.isArray(a) || Array.isArray(b)) {
    if (!Array.isArray(a) || !Array.isArray(b) || a.length !== b.length) return false;
    for (let at = 0; at < a.length; at++) if (!isEqual(a[at], b[at])) return false;
    return true;
  }
  if (!isRecord(a) || !isRecord(b)) return false;
  let surplus = 0;
  for (const key in a) {
    if (!Object.hasOwn(b, key) || !isEqual(a[key], b[key])) return false;
    surplus++;
  }
  for (const _ in b) surplus--;
  return surplus === 0;
}

function copyOfList(
  value: readonly unknown[],
  previous: unknown,
  others: object[],
  depth: number,
): readonly unknown[] {
  const earlier: readonly unknown[] = Array.isArray(previous) ? previous : [];
  let same = Array.isArray(previous) && earlier.length === value.length;
  let byId: Map<unknown, unknown> | undefined;
  const copy = value.map((item, at) => {
    let counterpart = earlier[at];
    const id = idOf(item);
    if (id !== undefined && id !== idOf(counterpart)) {
      // Others came or went before it.
      byId ??= new Map(earlier.map((other) => [idOf(other), other]));
      counterpart = byId.get(id);
    }
    const part = copyOf(item, counterpart, others, depth + 1);
    same &&= Object.is(part, earlier[at]);
    return part;
  });
  return same ? earlier : freeze(copy);
}

/** Also what others have frozen: most of a long list arrives as the same records as before. */
function isLasting(value: object, depth: number): boolean {
  if (lasting.has(value)) return true;
  if (!Object.isFrozen(value) || depth > MAX_DEPTH || !(Array.isArray(value) || isRecord(value)))
    return false;
  const isWhole = Object.values(value).every((part) =>
    typeof part === 'object' && part !== null
      ? isLasting(part, depth + 1)
      : typeof part !== 'function' && typeof part !== 'symbol',
  );
  if (isWhole) lasting.add(value);
  return isWhole;
}

function idOf(item: unknown): unknown {
  return typeof item === 'object' && item !== null ? (item as { id?: unknown }).id : undefined;
}

function freeze<Container extends object>(container: Container): Container {
  lasting.add(container);
  return Object.freeze(container);
}

function isContainer(value: unknown): value is Record<string, unknown> {
  return typeof value === 'object' && value !== null && lasting.has(value);
}

function shallowCopy(value: object): object {
  return Array.isArray(value) ? [...value] : { ...value };
}

function isRecord(value: object): value is Record<string, unknown> {
  const prototype = Object.getPrototypeOf(value);
  return prototype === null || prototype === Object.prototype;
}

function freezeDeep(value: object, visited: Set<object>): void {
  if (visited.has(value) || Object.isFrozen(value)) return;
  visited.add(value);
  Object.freeze(value);
  for (const part of Object.values(value)) {
    if (typeof part === 'object' && part !== null) freezeDeep(part, visited);
  }
}

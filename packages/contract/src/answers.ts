/** The most that an answer in JSON may hold, unless its request says otherwise. */
export const JSON_ANSWER_MAX_BYTES = 2 ** 20;

/**
 * The body of an answer. Fails, and ends the connection, as soon as it is longer than `maxBytes`.
 * `onPiece` is told each time something has arrived.
 */
export async function readAnswer(
  response: Pick<Response, 'body'>,
  maxBytes: number,
  onPiece?: () => void,
): Promise<Uint8Array> {
  const pieces: Uint8Array[] = [];
  let length = 0;
  for await (const piece of response.body ?? []) {
    length += piece.length;
    if (length > maxBytes) throw new RangeError(`the answer is longer than ${maxBytes} bytes`);
    pieces.push(piece);
    onPiece?.();
  }
  const whole = new Uint8Array(length);
  let at = 0;
  for (const piece of pieces) {
    whole.set(piece, at);
    at += piece.length;
  }
  return whole;
}

/** undefined when the body is empty or isn't JSON. */
export function jsonOfAnswer(body: Uint8Array): unknown {
  try {
    return JSON.parse(new TextDecoder().decode(body));
  } catch {
    return undefined;
  }
}

/** What came from outside, to look for fields in it; one without any when it is no record. */
export function recordOf(value: unknown): Record<string, unknown> {
  return typeof value === 'object' && value !== null ? (value as Record<string, unknown>) : {};
}

/** A token, ticket or id: visible ASCII characters only, so that it can stand in a header or a log line. */
export function isToken(value: unknown): value is string {
  return typeof value === 'string' && /^[!-~]{1,8192}$/.test(value);
}

/** The code of a refusal, such as "F50_RATE_LIMITED". */
export function isServerCode(value: unknown): value is string {
  return typeof value === 'string' && /^[\w.-]{1,80}$/.test(value);
}

/** A text of one line that can be shown, such as a name. */
export function isLine(value: unknown, maxLength = 1000): value is string {
  return typeof value === 'string' && value.length <= maxLength && !/[\p{Cc}\p{Zl}\p{Zp}]/u.test(value);
}

/** A number of things, bytes or seconds. */
export function isCount(value: unknown): value is number {
  return Number.isSafeInteger(value) && (value as number) >= 0;
}

/** A field of an answer, checked where it arrives. The error names the field, never what stood in it. */
export function answerField<T>(answer: unknown, name: string, fits: (value: unknown) => value is T): T {
  const value = (answer as Record<string, unknown> | null | undefined)?.[name];
  if (fits(value)) return value;
  throw new Error(`bad ${name}`);
}

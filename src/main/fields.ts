/** Readers of what a page has sent, which can be anything. */

/** A field of the parameters as sent; absent without parameters. */
export function fieldOf(params: unknown, name: string): unknown {
  if (typeof params !== 'object' || params === null) return undefined;
  return Object.hasOwn(params, name) ? (params as Record<string, unknown>)[name] : undefined;
}

/** The field when it is a text, else the empty text. */
export function strOf(params: unknown, name: string): string {
  const value = fieldOf(params, name);
  return typeof value === 'string' ? value : '';
}

export function textOrNull(params: unknown, name: string): string | null {
  const value = fieldOf(params, name);
  return typeof value === 'string' ? value : null;
}

export function tokenOf(params: unknown): string {
  return strOf(params, 'token');
}

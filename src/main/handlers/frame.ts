import type { CallContext } from '@corvel/shell-contract';
import type { RequestMethod, RequestResult } from '#shared/requests';

/**
 * What a family's file gives: one handler for each of its methods. A handler turns the page's untrusted
 * parameters into what its host expects, calls it, and hands back the answer. Refusals are results, not errors.
 */
export type Handlers<Family extends string> = {
  readonly [M in RequestMethod as M extends `${Family}.${string}` ? M : never]: Handler<M>;
};

/** Compiles only with a handler for every request. */
export type HandlerTable = { readonly [M in RequestMethod]: Handler<M> };

export type Handler<M extends RequestMethod> = (
  params: unknown,
  context: CallContext,
) => RequestResult<M> | Promise<RequestResult<M>>;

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

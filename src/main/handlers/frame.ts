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

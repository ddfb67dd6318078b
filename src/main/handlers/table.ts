import type { DescribedMethod, RequestMethod } from '#shared/requests';
import type { Handler } from './frame';

/**
 * Families whose requests may be described before all of them have a handler. Whoever serves a family's last
 * request takes out its two lines: the compiler asks for that.
 */
type NotServedYet =
  // Conversations
  'conversation';

type MethodOf<Family extends string> = Extract<RequestMethod, `${Family}.${string}`>;

type Owed = { readonly [M in Exclude<DescribedMethod, MethodOf<NotServedYet>>]: Handler<M> };

type FullyServed<Table> = {
  [F in NotServedYet]: Table extends Record<MethodOf<F>, unknown> ? F : never;
}[NotServedYet];

/** Compiles only with a handler for every described request. */
export function handlerTable<Table extends Owed>(
  table: Table &
    ([FullyServed<Table>] extends [never] ? unknown : { takeOutOfNotServedYet: FullyServed<Table> }),
): Table {
  return table;
}

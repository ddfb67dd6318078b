/*
 * Turns one raw value into one response: validation picks the route or a rejection, then the
 * method's handler runs and its result or failure is wrapped. The id is read separately from
 * validation, so even a malformed request is answered under its own id if that is a string.
 */
import { err, extractId, type IpcRequest, type IpcResponse, ok } from './envelope';
import { type CallContext, type MethodRoutes, REJECT_ERROR, validateRequest } from './routing';

/** Serves one method: the parameters come from a page and are untrusted. */
export type RequestHandler = (params: unknown, context: CallContext) => unknown;

export type HandlerTable = Readonly<Record<string, RequestHandler | undefined>>;

/** Checks a request, runs its handler and wraps the outcome. Never rejects. */
export async function dispatchRequest(
  raw: unknown,
  context: CallContext,
  routes: MethodRoutes,
  handlers: HandlerTable,
): Promise<IpcResponse> {
  const { result, route } = validateRequest(raw, context, routes);
  const id = extractId(raw);
  // Rejections without a route, for a bad envelope or unknown method, answer on `control`.
  const lane = route?.lane ?? 'control';
  if (result !== 'ok') return err(id, lane, REJECT_ERROR[result]);

  const { method, params } = raw as IpcRequest;
  // Own keys only; otherwise a method named `toString` would find an inherited function.
  const handler = Object.hasOwn(handlers, method) ? handlers[method] : undefined;
  if (!handler) {
    const message = `no handler registered for ${method}`;
    return err(id, lane, { code: 'E_NO_HANDLER', category: 'protocol', retriable: false, message });
  }
  try {
    // The `await` must stay inside the `try`, or a rejected promise would escape the `catch`.
    return ok(id, lane, await handler(params, context));
  } catch (failure) {
    const message = failure instanceof Error ? failure.message : String(failure);
    return err(id, lane, { code: 'E_HANDLER', category: 'unknown', retriable: false, message });
  }
}

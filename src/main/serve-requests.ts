import type { PageChannels } from '@corvel/desktop';
import {
  dispatchRequest,
  err,
  extractId,
  type HandlerTable,
  IPC,
  REJECT_ERROR,
} from '@corvel/shell-contract';
import { CLIENT_METHOD_ROUTES } from './method-routes';

/** Answers the pages' requests. Whatever isn't the client's own page gets nothing, not even a check. */
export function serveRequests(channels: PageChannels, handlers: HandlerTable): void {
  channels.handle(IPC.invoke, async (request, senderPageId, own) => {
    if (!own) return err(extractId(request), 'control', REJECT_ERROR['reject-caller']);
    return dispatchRequest(request, { caller: 'renderer', senderPageId }, CLIENT_METHOD_ROUTES, handlers);
  });
}

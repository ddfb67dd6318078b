import {
  type CardFlowSession,
  type HttpTransport,
  sessionHeaders,
  type TransportAnswer,
  type TransportRequest,
} from '@corvel/account-host';
import type { AuthErrorRouter, AuthRouteDecision, RouteContext } from './auth-error-router';

export type AuthedRequest = Omit<TransportRequest, 'headers'> & Partial<Pick<TransportRequest, 'headers'>>;

/** Sends a request for a signed-in account and has the router judge the answer. Fails only when none came. */
export async function callAuthed(
  via: { transport: HttpTransport; router: AuthErrorRouter; session: CardFlowSession },
  request: AuthedRequest,
  context: Omit<RouteContext, 'authToken'>,
): Promise<{ answer: TransportAnswer; decision: AuthRouteDecision }> {
  const { transport, router, session } = via;
  const answer = await transport({ ...request, headers: { ...request.headers, ...sessionHeaders(session) } });
  return { answer, decision: router.route(answer, { ...context, authToken: session.authToken }) };
}

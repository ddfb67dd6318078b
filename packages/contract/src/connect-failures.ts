/** Failures after which the request certainly never reached the server. The last is the HTTP client's own. */
export const CONNECT_FAILURE_CODES: ReadonlySet<string> = new Set([
  'ECONNREFUSED',
  'ENOTFOUND',
  'EAI_AGAIN',
  'ENETUNREACH',
  'EHOSTUNREACH',
  'UND_ERR_CONNECT_TIMEOUT',
]);

/** What is known after a request that brought no answer. */
export function classifyTransportError(error: unknown): 'network' | 'unknown' {
  return isConnectFailure(error) ? 'network' : 'unknown';
}

function isConnectFailure(error: unknown): boolean {
  const cause = error instanceof Error ? error.cause : undefined;
  // Each address of the server was tried in vain. Its code is only that of the first, often a time-out.
  if (cause instanceof AggregateError) return true;
  const code = typeof cause === 'object' && cause !== null && 'code' in cause ? cause.code : undefined;
  return typeof code === 'string' && CONNECT_FAILURE_CODES.has(code);
}

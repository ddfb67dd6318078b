import { approxEnvelopeBytes, type IpcError, isIpcRequest, type Lane } from './envelope';

export type Caller = 'renderer' | 'main';

/** How long a call may be expected to take. Declared with each method; nothing puts a limit on a call. */
export type TimeoutClass = 'fast' | 'normal' | 'long-running';

export interface MethodRoute {
  method: string;
  allowedCaller: readonly Caller[];
  lane: Lane;
  timeoutClass: TimeoutClass;
  /** "full" where parameters or results carry PINs, codes, phone numbers, names, paths or contents. */
  redactionPolicy?: 'full';
  /** Reserved for the card host; refused for pages. */
  nativeOnly?: boolean;
  /** A capability the caller must hold. */
  requiresCapability?: string;
  /** Limit for the JSON length of the whole request. */
  maxEnvelopeBytes?: number;
}

/** Method name to its route. */
export type MethodRoutes = Readonly<Record<string, MethodRoute>>;

export interface CallContext {
  caller: Caller;
  /** The page that sent the request. */
  senderPageId?: number;
  capabilities?: ReadonlySet<string>;
}

export type Rejection =
  | 'reject-not-envelope'
  | 'reject-unknown-method'
  | 'reject-caller'
  | 'reject-native-only'
  | 'reject-capability'
  | 'reject-oversize';

export type Validation = { result: 'ok'; route: MethodRoute } | { result: Rejection; route?: MethodRoute };

function protocolError(code: string, message: string): IpcError {
  return { code, category: 'protocol', retriable: false, message };
}

export const REJECT_ERROR: Readonly<Record<Rejection, IpcError>> = {
  'reject-not-envelope': protocolError('E_NOT_ENVELOPE', 'not a valid IPC envelope'),
  'reject-unknown-method': protocolError('E_UNKNOWN_METHOD', 'unknown method'),
  'reject-caller': protocolError('E_CALLER_DENIED', 'caller not allowed for method'),
  'reject-native-only': protocolError('E_NATIVE_ONLY', 'method is native-host only'),
  'reject-capability': protocolError('E_CAPABILITY', 'missing required capability'),
  'reject-oversize': protocolError('E_OVERSIZE', 'envelope exceeds size limit'),
};

export function validateRequest(raw: unknown, context: CallContext, routes: MethodRoutes): Validation {
  if (!isIpcRequest(raw)) return { result: 'reject-not-envelope' };
  const route = Object.hasOwn(routes, raw.method) ? routes[raw.method] : undefined;
  if (!route) return { result: 'reject-unknown-method' };
  // Before the caller check: a page is told that the method is the card host's, not merely closed to it.
  if (route.nativeOnly && context.caller === 'renderer') return { result: 'reject-native-only', route };
  if (!route.allowedCaller.includes(context.caller)) return { result: 'reject-caller', route };
  if (route.requiresCapability !== undefined && !context.capabilities?.has(route.requiresCapability)) {
    return { result: 'reject-capability', route };
  }
  if (route.maxEnvelopeBytes !== undefined && approxEnvelopeBytes(raw) > route.maxEnvelopeBytes) {
    return { result: 'reject-oversize', route };
  }
  return { result: 'ok', route };
}

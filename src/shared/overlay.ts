import type { Request } from './requests';

export const OVERLAY_CONTROL_TOPIC = 'overlay.control';
export const OVERLAY_DIAGNOSTICS_TOPIC = 'overlay.diagnostics';
export const OVERLAY_CONTINUATION_TOPIC = 'overlay.continuation';

export interface OverlayEvents {
  'overlay.control': unknown;
  'overlay.diagnostics': unknown;
  'overlay.continuation': unknown;
}

export interface OverlayRequests {
  'overlay.snapshot': Request<undefined, unknown>;
  'overlay.diagnosticsSnapshot': Request<undefined, unknown>;
  'overlay.continuationSnapshot': Request<undefined, unknown>;
}

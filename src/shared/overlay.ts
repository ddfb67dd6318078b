/*
 * Describes the overlay layers to the page: what to draw, how the layers rank, and a continuation.
 * Each of the three payloads has one type for two ways of travel, as a published event and as the
 * result of a snapshot request, so the same handler can take both. The two maps at the end feed
 * `Events` and `Requests`, from which the client's typed calls are derived.
 */
import type { Continuation } from '@corvel/interrupt-core';
import type {
  ContentRef,
  FailClosedShield,
  FocusOwner,
  InputPolicy,
  NormalizedResource,
  OsModalAdmission,
  PresentationPolicy,
  ResourceOrdinal,
  SafeExitAvailability,
  SafeExitCapability,
  SurfaceTemplateRef,
} from '@corvel/overlay-core';
import type { Request } from './requests';

/** One layer as the page gets it; it draws exactly this. */
export interface OverlaySurfaceWire {
  id: string;
  perResourceOrdinal: readonly ResourceOrdinal[];
  presentationPolicy: PresentationPolicy;
  barrierHolder: { incidentId: string; incidentRevision: number };
  surfaceTemplateRef: SurfaceTemplateRef;
  contentRef: ContentRef;
  focusOwner: FocusOwner;
  inputPolicy: InputPolicy;
  overlayDecisionRevision: number;
  controlRevision: number;
}

export interface OverlayProjection {
  channelGeneration: number;
  authorityEpoch: number;
  acceptedSeq: number;
  projectionSeq: number;
  controlRevision: number;
  /** Top layer first. */
  stack: readonly OverlaySurfaceWire[];
}

export interface OverlayControlPayload {
  projection: OverlayProjection;
  normalized: readonly NormalizedResource[];
  /**
   * `projection` is required even when this is set, so having a projection doesn't prove that
   * there was no error; look at this field as well.
   */
  projectionError?: string;
  safeExit: readonly { capability: SafeExitCapability; availability: SafeExitAvailability }[];
  shield: FailClosedShield;
  osModal: OsModalAdmission | null;
}

export interface OverlayRankEntry {
  overlayId: string;
  severity: string;
  consequenceRank: number;
  acceptedSeq: number;
  /** -1 when unknown. */
  ordinal: number;
}

export interface OverlayDiagnostics {
  controlRevision: number;
  rankTrace: readonly OverlayRankEntry[];
  dispositions: readonly { incidentId: string; disposition: string }[];
  focusOwnerIncidentId: string | null;
  /** Whether the focus belongs to the layer drawn on top. */
  focusConsistent: boolean;
}

export interface ContinuationProjection {
  continuation: Continuation;
  runtimeRecoverable: boolean;
  rawKind: string;
}

/**
 * Each constant keeps its literal type, so it can be passed to `subscribe` as a topic. The keys of
 * `OverlayEvents` repeat these strings and must change with them.
 */
export const OVERLAY_CONTROL_TOPIC = 'overlay.control';
export const OVERLAY_DIAGNOSTICS_TOPIC = 'overlay.diagnostics';
export const OVERLAY_CONTINUATION_TOPIC = 'overlay.continuation';

export interface OverlayEvents {
  'overlay.control': OverlayControlPayload;
  'overlay.diagnostics': OverlayDiagnostics;
  'overlay.continuation': ContinuationProjection;
}

export interface OverlayRequests {
  'overlay.snapshot': Request<undefined, OverlayControlPayload>;
  'overlay.diagnosticsSnapshot': Request<undefined, OverlayDiagnostics>;
  'overlay.continuationSnapshot': Request<undefined, ContinuationProjection>;
}

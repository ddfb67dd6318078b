/*
 * Keeps the list of overlay sources that are present and, on each `resolve`, works out their
 * stack, the focus owner and a diagnostic trace. Each source becomes an incident, and each
 * incident a grant: admission names the incident that owns the overlay resource, while the grants
 * give the ordinals by which the layers are sorted. The two results are computed apart and
 * compared in `focusConsistent`. `set` only changes the list and its counters, so a change shows
 * in the next `resolve`.
 */
import {
  atomicAdmit,
  deriveSeverity,
  type Incident,
  type Severity,
  severityPolicyGaps,
} from '@corvel/interrupt-core';
import {
  buildPresentationPolicy,
  FAIL_CLOSED_INPUT_POLICY,
  type FocusOwner,
  type InteractionPolicy,
  isRegisteredTemplate,
  normalizeInteractionPolicy,
  type OverlayGrant,
  ordinalOf,
  projectGrants,
  type SafeExitCapability,
  singleFocusOwner,
} from '@corvel/overlay-core';
import { OVERLAY_RESOURCE } from '#shared/modules';
import type { OverlayControlPayload, OverlayDiagnostics, OverlaySurfaceWire } from '#shared/overlay';
import {
  ALL_OVERLAY_SOURCES,
  allowedActions,
  CONSEQUENCE_RANK,
  OVERLAY_SEVERITY_POLICY,
  type OverlaySource,
  SOURCE_PRESENTATION,
} from './sources';

/**
 * One list feeds the interaction policies here and the exits and shield in `OverlayCoordination`.
 * It is frozen, so no user of the shared array can alter it for the others.
 */
export const MAIN_ISSUED_SAFE_EXIT: readonly SafeExitCapability[] = Object.freeze([
  'safe-navigation',
  'diagnostics',
  'graceful-exit',
]);

export interface ScopeRef {
  runtimeId: string;
  authorityEpoch: number;
  kind: 'app';
}

/** A layer as the main process knows it. What it lets through, and its scope, stay here. */
interface OverlayLayer extends OverlaySurfaceWire {
  interactionPolicy: InteractionPolicy;
  scopeRef: ScopeRef;
}

/**
 * `control` holds just the part that follows from the stack; `OverlayCoordination` adds exits,
 * shield and modal.
 */
export interface OverlayPass {
  control: Pick<OverlayControlPayload, 'projection' | 'normalized' | 'projectionError'>;
  diagnostics: OverlayDiagnostics;
}

/** Turns the overlays that are present into one ordered stack with one owner of the focus. */
export class OverlayOrchestrator {
  /**
   * In order of arrival and without duplicates, since `seqOf` reads positions from it.
   */
  private readonly active: OverlaySource[] = [];
  /**
   * Counts additions and never goes down, unlike `seqOf`. After adding `auth-required`, adding
   * `loading-shield` and removing `auth-required`, it is 2 while `seqOf('loading-shield')` is 1.
   */
  private arrivals = 0;
  private revision = 0;
  private passes = 0;

  constructor(
    private readonly runtimeId: string,
    private readonly authorityEpoch: number,
    private readonly channelGeneration: number,
  ) {
    const gaps = severityPolicyGaps(OVERLAY_SEVERITY_POLICY, ALL_OVERLAY_SOURCES);
    if (gaps.length > 0) {
      throw new Error(
        `[overlay] SeverityPolicy 未覆盖 variant: ${gaps.join(', ')}（INV-044-18 fail-closed · Carry-044-3）`,
      );
    }
  }

  /**
   * The revision rises with each call, even one that changes nothing. A source reported present
   * twice keeps its place; one removed and added again goes to the end.
   */
  set(source: OverlaySource, present: boolean): void {
    this.revision += 1;
    const at = this.active.indexOf(source);
    if (present && at < 0) {
      this.active.push(source);
      this.arrivals += 1;
    } else if (!present && at >= 0) {
      this.active.splice(at, 1);
    }
  }

  /**
   * Returns a copy, so a caller can't disturb the order of arrival.
   */
  activeSources(): readonly OverlaySource[] {
    return [...this.active];
  }

  /** Position in order of arrival among the sources present, from 1; 0 for an absent one. */
  seqOf(source: OverlaySource): number {
    return this.active.indexOf(source) + 1;
  }

  scopeRef(): ScopeRef {
    return { runtimeId: this.runtimeId, authorityEpoch: this.authorityEpoch, kind: 'app' };
  }

  resolve(): OverlayPass {
    const pass = ++this.passes;
    const present = this.active.map((source) => ({ source, incident: this.incidentFor(source) }));
    const admission = atomicAdmit(present.map(({ incident }) => incident));
    const focusOwnerIncidentId = admission.ownership.get(OVERLAY_RESOURCE) ?? null;

    const grants = present.map(({ incident }) => grantOf(incident));
    const projected = projectGrants(grants, this.authorityEpoch);
    // Gives -1 when the grants can't be projected. The rank trace keeps the -1, but the layers
    // below raise it to 0; they then all tie, and the stable sort leaves them in order of arrival.
    const ordinalIn = (overlayId: string) =>
      projected.ok ? ordinalOf(grants, overlayId, OVERLAY_RESOURCE) : -1;

    const layers = present
      .map(({ source, incident }) =>
        this.layerOf(source, incident, Math.max(0, ordinalIn(incident.incidentId)), pass),
      )
      .sort((a, b) => ordinalOfLayer(a) - ordinalOfLayer(b));
    const focusOwner = singleFocusOwner(layers);
    // The lowest ordinal comes first, so this is the top layer, or undefined when no source is
    // present.
    const top = layers[0];

    return {
      control: {
        projection: {
          channelGeneration: this.channelGeneration,
          authorityEpoch: this.authorityEpoch,
          acceptedSeq: this.arrivals,
          projectionSeq: pass,
          controlRevision: pass,
          stack: layers.map((layer) => toSurfaceWire(layer, focusOwner)),
        },
        normalized: normalizeInteractionPolicy({
          perResource: present.flatMap(({ source }) => this.interactionPolicyOf(source).perResource),
          safeExitCapabilities: MAIN_ISSUED_SAFE_EXIT,
        }).perResource,
        ...(projected.ok ? {} : { projectionError: `${projected.reason}@${projected.staleResource}` }),
      },
      diagnostics: {
        controlRevision: pass,
        rankTrace: grants.map(({ overlayId, severity, consequenceRank, acceptedSeq }) => ({
          overlayId,
          severity,
          consequenceRank,
          acceptedSeq,
          ordinal: ordinalIn(overlayId),
        })),
        dispositions: present.map(({ incident: { incidentId } }) => ({
          incidentId,
          disposition: admission.disposition.get(incidentId) ?? 'no-disposition',
        })),
        focusOwnerIncidentId,
        focusConsistent: focusOwnerIncidentId === (top?.id ?? null),
      },
    };
  }

  /**
   * The id, such as `overlay:auth-required`, is also the id of the grant and of the layer, which
   * lets `resolve` match all three. Every incident of one pass carries the same revision, because
   * the counter belongs to the orchestrator and not to a source.
   */
  private incidentFor(source: OverlaySource): Incident {
    return {
      incidentId: `overlay:${source}`,
      severity: deriveSeverity(OVERLAY_SEVERITY_POLICY, source),
      entityKind: 'overlay',
      operationClass: 'main-local-benign',
      requiredResources: [OVERLAY_RESOURCE],
      acceptedSeq: this.seqOf(source),
      authorityEpoch: this.authorityEpoch,
      revision: this.revision,
      // An overlay only shows something: it can be taken down and raised again at any time. So the strongest
      // always gets the focus, whatever the order of arrival.
      abortable: true,
      policyVersion: OVERLAY_SEVERITY_POLICY.policyVersion,
      consequenceRank: CONSEQUENCE_RANK[source],
    };
  }

  private interactionPolicyOf(source: OverlaySource): InteractionPolicy {
    return {
      perResource: [
        {
          resource: OVERLAY_RESOURCE,
          ...allowedActions(SOURCE_PRESENTATION[source]),
          scopeRef: this.scopeRef(),
        },
      ],
      safeExitCapabilities: MAIN_ISSUED_SAFE_EXIT,
    };
  }

  /**
   * An unregistered template throws and so ends the whole pass, not just this layer. The focus
   * owner is none here because it is known only after all layers are sorted; `toSurfaceWire` puts
   * in the real one.
   */
  private layerOf(source: OverlaySource, incident: Incident, ordinal: number, pass: number): OverlayLayer {
    const { overlayKind, template, contentRef } = SOURCE_PRESENTATION[source];
    if (!isRegisteredTemplate(template)) {
      throw new Error(`[overlay] 未注册 template: ${template.templateId}（INV-046-17）`);
    }
    return {
      id: incident.incidentId,
      perResourceOrdinal: [{ resource: OVERLAY_RESOURCE, ordinal }],
      interactionPolicy: this.interactionPolicyOf(source),
      presentationPolicy: buildPresentationPolicy(overlayKind, incident.severity, contentRef),
      barrierHolder: { incidentId: incident.incidentId, incidentRevision: incident.revision },
      surfaceTemplateRef: { templateId: template.templateId },
      contentRef,
      scopeRef: this.scopeRef(),
      focusOwner: { kind: 'none' },
      inputPolicy: FAIL_CLOSED_INPUT_POLICY,
      overlayDecisionRevision: pass,
      controlRevision: pass,
    };
  }
}

function grantOf(incident: Incident): OverlayGrant {
  return {
    overlayId: incident.incidentId,
    sponsorIncidentRevision: incident.revision,
    resource: OVERLAY_RESOURCE,
    severity: incident.severity as Severity,
    consequenceRank: incident.consequenceRank,
    authorityEpoch: incident.authorityEpoch,
    acceptedSeq: incident.acceptedSeq,
    policyVersion: incident.policyVersion,
  };
}

function ordinalOfLayer({ perResourceOrdinal }: OverlaySurfaceWire): number {
  return perResourceOrdinal[0]?.ordinal ?? 0;
}

/**
 * Removes the two fields that stay in the main process by naming them in the destructuring.
 * Another private field on `OverlayLayer` has to be named there too, or it goes out with `wire`.
 */
function toSurfaceWire(layer: OverlayLayer, focusOwner: FocusOwner): OverlaySurfaceWire {
  const { interactionPolicy: _stays, scopeRef: _staysToo, ...wire } = layer;
  return { ...wire, focusOwner };
}

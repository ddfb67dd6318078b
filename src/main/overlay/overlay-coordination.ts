/*
 * Combines the resolved overlay stack with the safe exits, the local shield and the system modal,
 * and publishes the result as one control payload. The setters for sources, modal and broker
 * health only change state kept here or in the orchestrator; the next pass reads it all together.
 * A pass stores its control payload and diagnostics in `last`, which the snapshot readers reuse.
 * The continuation takes a separate path: it is projected, stored and sent at once, without a
 * pass.
 */
import {
  admitOsModal,
  type BrokerHealth,
  localFailClosedShield,
  type OsModalAdmission,
  resolveSafeExit,
} from '@corvel/overlay-core';
import type { Events } from '#shared/events';
import { OVERLAY_RESOURCE } from '#shared/modules';
import {
  type ContinuationProjection,
  OVERLAY_CONTINUATION_TOPIC,
  OVERLAY_CONTROL_TOPIC,
  OVERLAY_DIAGNOSTICS_TOPIC,
  type OverlayControlPayload,
  type OverlayDiagnostics,
  type OverlayEvents,
} from '#shared/overlay';
import { projectContinuation } from '../interrupt/suspend';
import { MAIN_ISSUED_SAFE_EXIT, OverlayOrchestrator } from './overlay-orchestrator';
import type { OverlaySource } from './sources';

export interface OverlayCoordinationDeps {
  publish: <Topic extends keyof OverlayEvents>(
    topic: Topic,
    payload: Events[Topic],
    options?: { coalesceKey: string },
  ) => unknown;
  runtimeId: string;
  authorityEpoch: number;
  channelGeneration: number;
}

/** Tells the page which overlays to draw. Only `publish` and `setContinuation` send anything. */
export class OverlayCoordination {
  private readonly orchestrator: OverlayOrchestrator;
  private osModal: OsModalAdmission | null = null;
  private continuation = projectContinuation(undefined);
  /**
   * Starts as healthy, so a pass run before the first health report resolves the exits against a
   * working broker.
   */
  private health: BrokerHealth = { mainAlive: true, overlayBrokerHealthy: true, controlLaneSaturated: false };
  private last: { control: OverlayControlPayload; diagnostics: OverlayDiagnostics } | null = null;

  constructor(private readonly deps: OverlayCoordinationDeps) {
    this.orchestrator = new OverlayOrchestrator(deps.runtimeId, deps.authorityEpoch, deps.channelGeneration);
  }

  setSource(source: OverlaySource, present: boolean): void {
    this.orchestrator.set(source, present);
  }

  /**
   * The admission replaces the one held before. The caller gets it at once, the page with the next
   * pass.
   */
  requestOsModal(programmaticallyClosable: boolean, requiresFatalPreemption: boolean): OsModalAdmission {
    this.osModal = admitOsModal(
      `os-modal-${Date.now().toString(36)}`,
      OVERLAY_RESOURCE,
      { programmaticallyClosable, closeMethodRef: 'dev-controlled-source/close' },
      this.deps.authorityEpoch,
      requiresFatalPreemption,
    );
    return this.osModal;
  }

  setBrokerHealth(health: BrokerHealth): void {
    this.health = health;
  }

  setContinuation(raw: unknown): ContinuationProjection {
    this.continuation = projectContinuation(raw);
    this.deps.publish(OVERLAY_CONTINUATION_TOPIC, this.continuation);
    return this.continuation;
  }

  continuationSnapshot(): ContinuationProjection {
    return this.continuation;
  }

  /**
   * Before the first pass nothing is stored, so this call runs one and publishes it. Later calls
   * return the stored payload, even if sources or health have changed since.
   */
  snapshot(): OverlayControlPayload {
    return this.last?.control ?? this.publish();
  }

  diagnosticsSnapshot(): OverlayDiagnostics {
    return (this.last ?? this.runPass()).diagnostics;
  }

  publish(): OverlayControlPayload {
    return this.runPass().control;
  }

  /**
   * If `resolve` throws, nothing is sent and `last` keeps the earlier pass.
   */
  private runPass(): { control: OverlayControlPayload; diagnostics: OverlayDiagnostics } {
    const pass = this.orchestrator.resolve();
    const control: OverlayControlPayload = {
      ...pass.control,
      safeExit: MAIN_ISSUED_SAFE_EXIT.map((capability) => ({
        capability,
        availability: resolveSafeExit(capability, this.health),
      })),
      shield: localFailClosedShield({ mainIssuedCapabilities: MAIN_ISSUED_SAFE_EXIT }),
      osModal: this.osModal,
    };
    // Stored before sending, so a subscriber that asks for a snapshot while being notified gets
    // this pass and doesn't start another.
    this.last = { control, diagnostics: pass.diagnostics };
    // The control payload is never merged with another: no change of the layers may be lost.
    this.deps.publish(OVERLAY_CONTROL_TOPIC, control);
    this.deps.publish(OVERLAY_DIAGNOSTICS_TOPIC, pass.diagnostics, {
      coalesceKey: OVERLAY_DIAGNOSTICS_TOPIC,
    });
    return this.last;
  }
}

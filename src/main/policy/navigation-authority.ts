/*
 * Judges each governed module against its policy, publishes the verdicts as one projection and
 * answers the page's requests to enter a module. Both paths capture facts through the shared
 * builder, which numbers each capture, and pass them to `decide`. A projection turns the results
 * into rows through a port that leaves out what the page must not get. A request turns its result
 * into an answer, and publishes only if there is no projection yet or the revision doesn't match.
 * `published` links the two, as requests are checked against its revision.
 */
import {
  evaluateReachability,
  FALLBACK_BLOCK_REASON,
  type GateCapability,
  type NavigationOutcome,
  type ReachabilityDecision,
  type RuntimeDestination,
  requestNavigation,
} from '@corvel/policy-core';
import { GOVERNED_MODULE_IDS, type GovernedModuleId, UNGOVERNED_MODULE_IDS } from '#shared/modules';
import {
  type ModuleVerdict,
  type NavRequestResult,
  REACHABILITY_VERDICTS_TOPIC,
  type VerdictProjection,
} from '#shared/navigation';
import { hasDestination, isGoverned, toDestination } from './destination-adapter';
import type { PolicyInputs } from './facts';
import { createGateCapabilityPort } from './gate-capability';
import { createReasonKeyRegistry, POLICIES } from './policies';
import { type Capture, PolicySnapshotBuilder } from './snapshot-builder';

export interface NavigationAuthorityDeps {
  publish: (
    topic: typeof REACHABILITY_VERDICTS_TOPIC,
    payload: VerdictProjection,
    options: { coalesceKey: string },
  ) => unknown;
  inputs: () => PolicyInputs;
}

/** How a verdict reaches the page: without destinations and without the right to resolve a gate. */
export interface NavigationProjectionPort {
  publishActive(destination: RuntimeDestination, revision: number): void;
  publishGate(reason: string, capability: GateCapability): void;
  publishBlock(reason: string): void;
}

export interface VerdictMeta {
  policyId: string;
  policyVersion: string;
  memoKey: string;
  capabilityKind?: string;
}

const SUBJECT_SCOPE = Object.freeze({ cardSubject: 'dev-controlled-source' });

/** Decides, from the card's facts, which modules the page may enter. */
export class NavigationAuthority {
  private readonly builder = new PolicySnapshotBuilder(1);
  private readonly reasons = createReasonKeyRegistry();
  private readonly gates = createGateCapabilityPort();
  /**
   * Null until the first projection; its revision is the one a request must name.
   */
  private published: VerdictProjection | null = null;

  constructor(private readonly deps: NavigationAuthorityDeps) {}

  snapshotPayload(): VerdictProjection {
    return this.published ?? this.recomputeAndPublish();
  }

  recomputeAndPublish(): VerdictProjection {
    const startedAt = Date.now();
    const capture = this.builder.capture(this.deps.inputs());
    const verdicts: ModuleVerdict[] = [];
    // The governed modules share one capture, so their rows rest on the same facts and revision.
    for (const moduleId of GOVERNED_MODULE_IDS) this.appendVerdict(verdicts, moduleId, capture);
    for (const moduleId of UNGOVERNED_MODULE_IDS) verdicts.push({ moduleId, kind: 'ungoverned' });
    const projection: VerdictProjection = {
      snapshotRevision: capture.snapshot.reachabilitySnapshotRevision,
      verdicts,
      facts: Object.fromEntries(capture.facts),
      evalMs: Date.now() - startedAt,
    };
    // Replaced only once the verdicts are built: an unregistered reason throws earlier and leaves
    // the former projection in force. It is set before sending, so a subscriber's request is
    // compared with the revision it has just received.
    this.published = projection;
    this.deps.publish(REACHABILITY_VERDICTS_TOPIC, projection, { coalesceKey: REACHABILITY_VERDICTS_TOPIC });
    return projection;
  }

  /**
   * The caller's revision is compared with the one published last, since that is what the page holds; the
   * decision itself is taken on facts read now.
   */
  request(moduleId: string, expectedSnapshotRevision: number): NavRequestResult {
    if (!isGoverned(moduleId)) return this.answer(moduleId, true, 'ungoverned');
    if (!hasDestination(moduleId)) return this.answer(moduleId, false, 'unmapped');
    // Comes before the capture because it may have to publish first. With nothing captured yet it
    // takes revision 1 and the capture below takes 2; the other way round the page would get 2.
    const { snapshotRevision } = this.snapshotPayload();
    const capture = this.builder.capture(this.deps.inputs());
    // With 1 published, this request has already captured 2, so the new projection and the answer
    // both carry 3, and the caller can ask again with that number.
    if (expectedSnapshotRevision !== snapshotRevision) {
      this.recomputeAndPublish();
      return this.answer(moduleId, false, 'revision-mismatch');
    }
    const { decision, outcome } = this.decide(moduleId, capture);
    // The answer carries this capture's number, which wasn't published: after projection 1 it says
    // 2, while the next request must still name 1.
    if (outcome.ok && outcome.verdict.kind === 'reachable') return this.answer(moduleId, true, 'reachable');
    if (decision.kind === 'gated') return this.answer(moduleId, false, 'gated', decision.gateReason);
    return this.answer(moduleId, false, 'blocked', blockReasonOf(decision));
  }

  /**
   * The port appends to the caller's `rows`. `publishActive` ignores the destination and revision
   * it is given, and `publishGate` copies the policy id and version but not the nonce, which keeps
   * destination and nonce out of the projection.
   */
  projectionPort(rows: ModuleVerdict[], moduleId: string, meta: VerdictMeta): NavigationProjectionPort {
    const { policyId, policyVersion, memoKey, capabilityKind } = meta;
    return {
      publishActive: () => {
        rows.push({ moduleId, policyId, policyVersion, memoKey, kind: 'reachable' });
      },
      publishGate: (reason, capability) => {
        rows.push({
          moduleId,
          policyId: capability.policyId,
          policyVersion: capability.policyVersion,
          memoKey,
          kind: 'gated',
          reason,
          ...(capabilityKind === undefined ? {} : { capabilityKind }),
        });
      },
      publishBlock: (reason) => {
        rows.push({ moduleId, policyId, policyVersion, memoKey, kind: 'blocked', reason });
      },
    };
  }

  private appendVerdict(rows: ModuleVerdict[], moduleId: GovernedModuleId, capture: Capture): void {
    const policy = POLICIES[moduleId];
    const { decision, outcome } = this.decide(moduleId, capture);
    this.assertReasonRegistered(decision);
    const port = this.projectionPort(rows, moduleId, {
      policyId: policy.id,
      policyVersion: policy.version,
      memoKey: decision.memoKey,
      ...(decision.kind === 'gated' ? { capabilityKind: decision.capabilityKind } : {}),
    });
    // The outcome is asked first, so a refusal gives a blocked row even when the decision itself
    // isn't blocked.
    if (!outcome.ok) port.publishBlock(blockReasonOf(decision));
    else if (outcome.verdict.kind === 'gated') {
      port.publishGate(outcome.verdict.gateReason, outcome.verdict.capability);
    } else port.publishActive(outcome.verdict.destination, outcome.verdict.snapshotRevision);
  }

  /**
   * Passes on the revision of the very snapshot that was judged, so the page's revision plays no
   * part here. A gate capability is minted only for a gated decision, a new one for each call.
   */
  private decide(
    moduleId: GovernedModuleId,
    { snapshot, ctx }: Capture,
  ): { decision: ReachabilityDecision; outcome: NavigationOutcome } {
    const decision = evaluateReachability(POLICIES[moduleId], snapshot, ctx);
    const outcome = requestNavigation(
      {
        destination: toDestination(moduleId),
        expectedSnapshotRevision: snapshot.reachabilitySnapshotRevision,
      },
      decision,
      SUBJECT_SCOPE,
      snapshot.authorityEpoch,
      decision.kind === 'gated' ? this.gates.mint() : undefined,
    );
    return { decision, outcome };
  }

  private assertReasonRegistered(decision: ReachabilityDecision): void {
    if (decision.kind === 'blocked' && !this.reasons.isRegistered(decision.blockReason)) {
      throw new Error(`[policy] block reason 未登记：${decision.blockReason}（INV-045-5）`);
    }
    if (decision.kind === 'gated' && !this.reasons.isRegistered(decision.gateReason)) {
      throw new Error(`[policy] gate reason 未登记：${decision.gateReason}（INV-045-5）`);
    }
  }

  private answer(
    moduleId: string,
    ok: boolean,
    kind: NavRequestResult['kind'],
    reason?: string,
  ): NavRequestResult {
    // Read at the moment of answering; it is 0 before any capture.
    const snapshotRevision = this.builder.currentRevision();
    return { ok, moduleId, kind, ...(reason === undefined ? {} : { reason }), snapshotRevision };
  }
}

/**
 * A decision that isn't blocked has no block reason of its own, but needs one when the navigation
 * outcome refuses it, hence the fallback.
 */
function blockReasonOf(decision: ReachabilityDecision): string {
  return decision.kind === 'blocked' ? decision.blockReason : FALLBACK_BLOCK_REASON;
}

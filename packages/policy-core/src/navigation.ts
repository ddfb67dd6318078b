/*
 * Checks a navigation request against a decision already made, and permits or refuses it. The
 * revision is compared first, then the destination, then the kind of decision. A gated decision
 * passes only with a minted capability, which is then bound to the gate, destination, subject
 * scope and revision. Every refusal tells the caller to recompute.
 */
import { authorizationRefOf, type ReachabilityDecision } from './decision';
import { encodeDestination, type RuntimeDestination } from './destination';
import type { SubjectScope } from './predicate';

export interface MintedCapability {
  nonce: string;
  issuedMonotonic: number;
  ttl: number;
}

/** The right to resolve one gate. */
export interface GateCapability extends MintedCapability {
  authorityEpoch: number;
  /** The decision's memo key: it holds the policy's id and version. */
  policyId: string;
  policyVersion: string;
  destination: RuntimeDestination;
  gateRuleId: string;
  subjectScope: SubjectScope;
  snapshotRevision: number;
  resolutionCapabilityKind: string;
  requiredAuthorizationDecisionRef?: unknown;
}

export type NavigationOutcome =
  | {
      ok: true;
      verdict:
        | { kind: 'reachable'; destination: RuntimeDestination; snapshotRevision: number }
        | {
            kind: 'gated';
            destination: RuntimeDestination;
            snapshotRevision: number;
            gateReason: string;
            capability: GateCapability;
          };
    }
  | { ok: false; reason: 'revision-mismatch' | 'not-reachable'; recompute: true };

/** Turns a decision into a permitted navigation or a refusal. */
export function requestNavigation(
  request: { destination: RuntimeDestination; expectedSnapshotRevision: number },
  decision: ReachabilityDecision,
  subjectScope: SubjectScope,
  authorityEpoch: number,
  minted: MintedCapability | undefined,
): NavigationOutcome {
  const { destination, snapshotRevision } = decision;
  // Any difference refuses, whether the request is older or newer: expecting 7 against a decision
  // for 8 is a mismatch, even for the same destination.
  if (request.expectedSnapshotRevision !== snapshotRevision) {
    return { ok: false, reason: 'revision-mismatch', recompute: true };
  }
  // The two are separate objects, so their encoded texts are compared. A missing reference and an
  // empty one give the same text.
  const same = encodeDestination(request.destination) === encodeDestination(destination);
  if (same && decision.kind === 'reachable') {
    return { ok: true, verdict: { kind: 'reachable', destination, snapshotRevision } };
  }
  // Without a minted capability a gated decision ends in the refusal at the bottom.
  if (same && decision.kind === 'gated' && minted !== undefined) {
    const { gateRuleId, gateReason, capabilityKind, memoKey } = decision;
    const capability: GateCapability = {
      authorityEpoch,
      policyId: memoKey,
      policyVersion: '',
      destination,
      gateRuleId,
      subjectScope,
      snapshotRevision,
      nonce: minted.nonce,
      issuedMonotonic: minted.issuedMonotonic,
      ttl: minted.ttl,
      resolutionCapabilityKind: capabilityKind,
      ...authorizationRefOf(decision),
    };
    return { ok: true, verdict: { kind: 'gated', destination, snapshotRevision, gateReason, capability } };
  }
  // Covers a different destination, a blocked decision and a gate without a capability; the caller
  // can't tell these apart from the reason.
  return { ok: false, reason: 'not-reachable', recompute: true };
}

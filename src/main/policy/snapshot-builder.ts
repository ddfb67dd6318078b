/*
 * Projects the policy inputs into a map of facts and puts it under one new revision, both as an
 * accessor that reads facts by key or pattern and as a snapshot record. The revision counter
 * belongs to the builder and starts at zero, so the numbers of two builders can coincide; the
 * authority epoch, fixed at construction, stands beside them in the snapshot.
 */
import { type FactAccessor, keyMatchesPattern, type RuntimePolicySnapshot } from '@corvel/policy-core';
import type { SessionView } from '#shared/card';
import { type PolicyInputs, projectFacts } from './facts';

export interface CapturedSnapshot extends RuntimePolicySnapshot {
  intentRevision: number;
  workflowRevision: number;
  interruptRevision: number;
  authzPolicyVersion: number;
  authzDecisionRevision: number;
  riskPolicyVersion: number;
  sessionView: SessionView;
  runtimePolicyVersion: number;
}

export interface Capture {
  snapshot: CapturedSnapshot;
  ctx: FactAccessor;
  facts: ReadonlyMap<string, unknown>;
}

/** Each capture takes a revision of its own, whether it is published or not. */
export class PolicySnapshotBuilder {
  private revision = 0;

  constructor(readonly authorityEpoch: number) {}

  currentRevision(): number {
    return this.revision;
  }

  capture(inputs: PolicyInputs): Capture {
    // Counted before the projection, so a projection that throws still uses up its number. The
    // first capture gets 1, and boundFactCommitSeq, factCommitSeq and the id client-snap-1 all
    // carry it, which ties accessor and snapshot together.
    const revision = ++this.revision;
    const facts = projectFacts(inputs);
    const { effectiveValid, continuityKnown } = inputs.session;
    return {
      facts,
      ctx: {
        boundFactCommitSeq: revision,
        readFact: (key) => facts.get(key),
        // Scans all facts at each call; no match gives an empty map.
        readFactsByPattern: (pattern) =>
          new Map([...facts].filter(([key]) => keyMatchesPattern(key, pattern))),
      },
      snapshot: {
        reachabilitySnapshotRevision: revision,
        authorityEpoch: this.authorityEpoch,
        facts: {
          snapshotId: `client-snap-${revision}`,
          authorityEpoch: this.authorityEpoch,
          factCommitSeq: revision,
        },
        factCommitSeq: revision,
        // Nothing supplies intents, workflows, interrupts, authorisations or risks: they are neutral.
        intentViews: [],
        intentRevision: 0,
        workflowViews: [],
        workflowRevision: 0,
        interruptView: {},
        interruptRevision: 0,
        authorizationView: { decisions: new Map() },
        authzPolicyVersion: 0,
        authzDecisionRevision: 0,
        riskView: { level: 'none' },
        riskPolicyVersion: 0,
        sessionView: { effectiveValid, continuityKnown },
        runtimePolicyVersion: 1,
      },
    };
  }
}

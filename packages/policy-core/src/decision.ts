/*
 * Decides whether a policy's destination is reachable, gated or blocked for one snapshot.
 * evaluateReachability first turns all predicates into three-valued results, and reduceVerdict
 * then picks the outcome from those values alone. The verdict is finally joined with the details
 * of the matching rule and a memo key tied to the snapshot revision. A value that can't be decided
 * never leads to a reachable or gated result.
 */
import type { RuntimeDestination } from './destination';
import type { FactAccessor } from './facts';
import { type BlockReasonKey, FALLBACK_BLOCK_REASON, memoKeyOf, type ReachabilityPolicy } from './policy';
import { evaluatePredicate, type RuntimePolicySnapshot } from './predicate';
import type { TriState } from './tri-state';

interface DecisionBase {
  destination: RuntimeDestination;
  snapshotRevision: number;
  memoKey: string;
}

export interface GatedDecision extends DecisionBase {
  kind: 'gated';
  gateRuleId: string;
  gateReason: string;
  capabilityKind: string;
  requiredAuthorizationDecisionRef?: unknown;
}

export type ReachabilityDecision =
  | (DecisionBase & { kind: 'reachable' })
  | GatedDecision
  | (DecisionBase & { kind: 'blocked'; blockReason: BlockReasonKey });

export function evaluateReachability(
  policy: ReachabilityPolicy,
  snapshot: RuntimePolicySnapshot,
  ctx: FactAccessor,
): ReachabilityDecision {
  const env = { ctx, snapshot };
  const snapshotRevision = snapshot.reachabilitySnapshotRevision;
  const base = {
    destination: policy.destination,
    snapshotRevision,
    memoKey: memoKeyOf(policy, snapshotRevision),
  };
  const verdict = reduceVerdict({
    requiredValues: policy.requiredForReachable.map((node) => evaluatePredicate(node, env)),
    blockRules: policy.blockingConditions.map(({ condition, ...rule }) => ({
      ...rule,
      value: evaluatePredicate(condition, env),
    })),
    gateRules: policy.gatingConditions.map(({ condition, ...rule }) => ({
      ...rule,
      value: evaluatePredicate(condition, env),
    })),
  });
  if (verdict.kind === 'reachable') return { kind: 'reachable', ...base };
  // The verdict names only the rule's id, so the rule is looked up again for its reason and
  // capability kind. Without a match the result falls through to blocked.
  const gate =
    verdict.kind === 'gated'
      ? policy.gatingConditions.find(({ id }) => id === verdict.gateRuleId)
      : undefined;
  if (gate !== undefined) {
    return {
      kind: 'gated',
      ...base,
      gateRuleId: gate.id,
      gateReason: gate.reason,
      capabilityKind: gate.capabilityKind,
      ...authorizationRefOf(gate),
    };
  }
  const blockReason = verdict.kind === 'blocked' ? verdict.blockReason : undefined;
  // Unmet requirements and undecided gates carry no reason of their own and get the fallback.
  return { kind: 'blocked', ...base, blockReason: blockReason ?? FALLBACK_BLOCK_REASON };
}

/** The reference, only when the rule names one. */
export function authorizationRefOf(rule: { requiredAuthorizationDecisionRef?: unknown }): {
  requiredAuthorizationDecisionRef?: unknown;
} {
  const { requiredAuthorizationDecisionRef } = rule;
  // Leaves the key out instead of setting it to undefined, so spreading the result adds nothing.
  return requiredAuthorizationDecisionRef === undefined ? {} : { requiredAuthorizationDecisionRef };
}

interface ValuedRule<Reason> {
  id: string;
  value: TriState;
  reason: Reason;
  priority: number;
}

export type Verdict =
  | { kind: 'blocked'; blockReason?: BlockReasonKey }
  | { kind: 'gated'; gateRuleId?: string }
  | { kind: 'reachable' };

/**
 * The order of the tests is the precedence: a block with priority 1 still beats a gate with
 * priority 9, since priorities are compared only within one group.
 */
export function reduceVerdict(values: {
  requiredValues: readonly TriState[];
  blockRules: readonly ValuedRule<BlockReasonKey>[];
  gateRules: readonly ValuedRule<string>[];
}): Verdict {
  const { requiredValues, blockRules, gateRules } = values;
  // The length test matters: some() is false for an empty list, so a policy without requirements
  // would otherwise pass.
  if (requiredValues.length === 0 || requiredValues.some((value) => value !== 'true')) {
    return { kind: 'blocked' };
  }
  // A blocking condition that can't be decided counts as met.
  const block = pickHighest(blockRules.filter(({ value }) => value !== 'false'));
  if (block !== undefined) return { kind: 'blocked', blockReason: block.reason };
  // One undecided gate blocks, even when another gate with a higher priority is met.
  if (gateRules.some(({ value }) => value === 'unknown')) return { kind: 'blocked' };
  const gate = pickHighest(gateRules.filter(({ value }) => value === 'true'));
  return gate === undefined ? { kind: 'reachable' } : { kind: 'gated', gateRuleId: gate.id };
}

/**
 * The highest priority wins, and a tie goes to the id that sorts first, so the order of the rules
 * doesn't matter as long as ids differ. With b at 5, a at 5 and c at 3, the result is a. An empty
 * list gives undefined.
 */
function pickHighest<Rule extends { id: string; priority: number }>(
  rules: readonly Rule[],
): Rule | undefined {
  return rules.reduce<Rule | undefined>((best, rule) => {
    if (best === undefined || rule.priority > best.priority) return rule;
    return rule.priority === best.priority && rule.id < best.id ? rule : best;
  }, undefined);
}

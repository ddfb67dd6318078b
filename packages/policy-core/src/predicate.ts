/*
 * Evaluates a predicate tree against one snapshot and answers "true", "false" or "unknown". Leaves
 * read facts through the accessor or look into the views of the snapshot; branches evaluate their
 * children in the same environment and combine the answers by the tri-state rules. Fact leaves
 * first require that accessor and snapshot stand at the same commit, and that the keys they touch
 * are declared in their read keys. Missing information gives "unknown" instead of an exception, so
 * callers must treat that answer as not proved.
 */
import { SEVERITY_RANK, type Severity } from '@corvel/interrupt-core';
import { type FactAccessor, type FactPattern, factValueEqual, keyMatchesPattern } from './facts';
import { all, any, applyQuantifier, not, type Quantifier, type TriState, triState } from './tri-state';

/**
 * Only the order of the numbers matters. RiskLevel is derived from the keys, so a new level is
 * added here alone.
 */
export const RISK_RANK = Object.freeze({ none: 0, low: 1, elevated: 2, high: 3, critical: 4 });
export type RiskLevel = keyof typeof RISK_RANK;

export interface SubjectScope {
  userId?: string;
  cardSubject?: string;
}

export type PredicateNode =
  | { kind: 'fact-eq'; key: string; expected: unknown; readKeys: readonly FactPattern[] }
  | {
      kind: 'fact-pattern';
      pattern: FactPattern;
      quantifier: Quantifier;
      expected: unknown;
      /**
       * Must cover each key the pattern finds, not just some of them.
       */
      readKeys: readonly FactPattern[];
    }
  | {
      kind: 'intent-state';
      selector: { class?: string; instanceId?: string; quantifier: Quantifier };
      state: string;
    }
  | {
      kind: 'workflow-state';
      selector: { definitionId?: string; instanceId?: string; quantifier: Quantifier };
      state: string;
    }
  | {
      kind: 'authorization';
      decisionKey: { subjectScope: SubjectScope; operationContext: string; authzPolicyRevision: number };
    }
  | { kind: 'risk-at-most'; level: RiskLevel }
  | { kind: 'interrupt-clear'; threshold: Severity }
  | { kind: 'all'; children: readonly PredicateNode[] }
  | { kind: 'any'; children: readonly PredicateNode[] }
  | { kind: 'not'; child: PredicateNode };

/** What the engine reads of a snapshot. */
export interface RuntimePolicySnapshot {
  reachabilitySnapshotRevision: number;
  authorityEpoch: number;
  /**
   * Carries its own epoch and commit number so that facts taken at another moment than the rest
   * can be noticed.
   */
  facts: { snapshotId: string; authorityEpoch: number; factCommitSeq: number };
  factCommitSeq: number;
  intentViews: readonly { class: string; instanceId: string; state: string }[];
  workflowViews: readonly { definitionId: string; instanceId: string; state: string }[];
  /**
   * Absent when no interrupt is open, which clears any threshold.
   */
  interruptView: { highestUnclearedSeverity?: Severity };
  /**
   * Keyed by 'userId|cardSubject|operationContext|authzPolicyRevision', with an empty part for an
   * absent subject field.
   */
  authorizationView: { decisions: ReadonlyMap<string, boolean> };
  riskView: { level: RiskLevel };
}

export interface PredicateEnvironment {
  ctx: FactAccessor;
  snapshot: RuntimePolicySnapshot;
}

export function evaluatePredicate(node: PredicateNode, env: PredicateEnvironment): TriState {
  const { ctx, snapshot } = env;
  switch (node.kind) {
    case 'fact-eq': {
      // Both checks come before the read, so an accessor of another commit is never asked.
      if (!isBound(env) || !isCovered(node.key, node.readKeys)) return 'unknown';
      const value = ctx.readFact(node.key);
      // Only undefined means "no such fact"; null is a value and is compared.
      return value === undefined ? 'unknown' : triState(factValueEqual(value, node.expected));
    }
    case 'fact-pattern': {
      if (!isBound(env)) return 'unknown';
      const facts = ctx.readFactsByPattern(node.pattern);
      // One undeclared key spoils the whole answer. Merely leaving it out could make "all" true
      // over the facts that remain.
      if ([...facts.keys()].some((key) => !isCovered(key, node.readKeys))) return 'unknown';
      return applyQuantifier(node.quantifier, [...facts.values()], (value) =>
        factValueEqual(value, node.expected),
      );
    }
    case 'intent-state': {
      // The quantifier must be split off first: isSelected would look for it as a field of the
      // view and select nothing.
      const { quantifier, ...selector } = node.selector;
      const views = snapshot.intentViews.filter((view) => isSelected(view, selector));
      return applyQuantifier(quantifier, views, ({ state }) => state === node.state);
    }
    case 'workflow-state': {
      const { quantifier, ...selector } = node.selector;
      const views = snapshot.workflowViews.filter((view) => isSelected(view, selector));
      return applyQuantifier(quantifier, views, ({ state }) => state === node.state);
    }
    case 'authorization': {
      const { subjectScope, operationContext, authzPolicyRevision } = node.decisionKey;
      // A scope with only userId 'u', context 'read' and revision 3 gives 'u||read|3'. The empty
      // part keeps the positions fixed, so a user can't be taken for a card subject.
      const subject = `${subjectScope.userId ?? ''}|${subjectScope.cardSubject ?? ''}`;
      const decision = snapshot.authorizationView.decisions.get(
        `${subject}|${operationContext}|${authzPolicyRevision}`,
      );
      // No recorded decision is "unknown", while a recorded refusal is "false". The difference
      // shows under "not", which turns only the refusal into "true".
      return decision === undefined ? 'unknown' : triState(decision);
    }
    case 'risk-at-most':
      // The bound is included: low (1) passes at most low (1), elevated (2) does not.
      return triState(RISK_RANK[snapshot.riskView.level] <= RISK_RANK[node.level]);
    case 'interrupt-clear': {
      const uncleared = snapshot.interruptView.highestUnclearedSeverity;
      // Strictly below: an open interrupt of the threshold's own severity is not clear.
      return triState(uncleared === undefined || SEVERITY_RANK[uncleared] < SEVERITY_RANK[node.threshold]);
    }
    case 'all':
      // Evaluates all children without stopping early; the answer doesn't depend on their order.
      return all(node.children.map((child) => evaluatePredicate(child, env)));
    case 'any':
      return any(node.children.map((child) => evaluatePredicate(child, env)));
    case 'not':
      return not(evaluatePredicate(node.child, env));
    default:
      // Reached by data with a kind the type doesn't know.
      return 'unknown';
  }
}

/** Whether the accessor reads the facts of this very snapshot. */
function isBound({ ctx, snapshot }: PredicateEnvironment): boolean {
  return (
    snapshot.facts.factCommitSeq === snapshot.factCommitSeq &&
    snapshot.facts.authorityEpoch === snapshot.authorityEpoch &&
    ctx.boundFactCommitSeq === snapshot.factCommitSeq
  );
}

function isCovered(key: string, readKeys: readonly FactPattern[]): boolean {
  // An empty list covers nothing, so a node without read keys can't read a fact.
  return readKeys.some((pattern) => keyMatchesPattern(key, pattern));
}

function isSelected(view: object, selector: object): boolean {
  // A field that is left out or undefined doesn't narrow the choice, so an empty selector takes
  // every view. Selector fields must have the same names as those of the view.
  return Object.entries(selector).every(
    ([field, wanted]) => wanted === undefined || (view as Record<string, unknown>)[field] === wanted,
  );
}

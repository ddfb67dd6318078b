/*
 * Checks predicate evaluation, fact comparison, verdict reduction, policy definition and
 * navigation, mostly through tables of cases. One snapshot and one accessor, both standing at fact
 * commit 7, serve the predicate tests as well as the gated policy at the end. That last group runs
 * the whole path: a definition becomes a policy, the policy a decision, and the decision an answer
 * to a navigation request. Three ready-made predicates with known answers stand in wherever a test
 * needs only a truth value.
 */
import { describe, expect, it } from 'vitest';
import { evaluateReachability, reduceVerdict } from './decision';
import type { FactAccessor } from './facts';
import { factValueEqual, keyMatchesPattern } from './facts';
import { requestNavigation } from './navigation';
import { type BlockReasonKey, blockReasonKey, defineReachabilityPolicy, stableStringify } from './policy';
import { evaluatePredicate, type PredicateNode, type RuntimePolicySnapshot } from './predicate';
import type { TriState } from './tri-state';

/**
 * The two card facts differ in value on purpose of the quantifier cases: of 'ready' and false,
 * exactly one equals false, so "exactly-one" holds and "all" does not.
 */
const FACTS = new Map<string, unknown>([
  ['card:state', 'ready'],
  ['card:locked', false],
  ['space:open', true],
]);
/**
 * The commit number 7 and the epoch 1 are repeated inside facts and must agree with the outer
 * ones, or every fact predicate answers "unknown". In the authorisation key 'u||read|3' the gap
 * between the first two bars is the card subject that the tested scope leaves out.
 */
const SNAPSHOT: RuntimePolicySnapshot = {
  reachabilitySnapshotRevision: 7,
  authorityEpoch: 1,
  facts: { snapshotId: 's', authorityEpoch: 1, factCommitSeq: 7 },
  factCommitSeq: 7,
  intentViews: [
    { class: 'send', instanceId: '1', state: 'open' },
    { class: 'send', instanceId: '2', state: 'open' },
  ],
  workflowViews: [],
  interruptView: { highestUnclearedSeverity: 'operational' },
  authorizationView: { decisions: new Map([['u||read|3', false]]) },
  riskView: { level: 'low' },
};
const CTX: FactAccessor = {
  boundFactCommitSeq: 7,
  // A key that isn't in the map gives undefined, which the evaluator reads as "unknown", not as
  // "false".
  readFact: (key) => FACTS.get(key),
  readFactsByPattern: (pattern) => new Map([...FACTS].filter(([key]) => keyMatchesPattern(key, pattern))),
};
const CARD = { kind: 'segments', segments: ['card', '*'] } as const;
/**
 * Used as read keys that cover all the facts here; the cases rely on a lone '*' matching two-part
 * keys such as 'card:state'.
 */
const ANY_KEY = [{ kind: 'segments', segments: ['*'] }] as const;

/**
 * Read keys default to a pattern that covers the key, so a case fails on coverage only if it
 * passes narrower ones itself.
 */
function factEq(
  key: string,
  expected: unknown,
  readKeys: Extract<PredicateNode, { kind: 'fact-eq' }>['readKeys'] = ANY_KEY,
) {
  return { kind: 'fact-eq', key, expected, readKeys } as const;
}
const TRUE = factEq('space:open', true);
const FALSE = factEq('space:open', false);
/**
 * No such fact exists, so the read gives undefined and the answer is "unknown" whatever is
 * expected.
 */
const UNKNOWN = factEq('nobody:knows', true);

describe('evaluatePredicate', () => {
  // Some rows mark borders. Two open "send" intents under "exactly-one" give "unknown", not
  // "false", while choosing instance '2' leaves one and gives "true". "All" over the empty
  // workflow list is "unknown", not vacuously true. Risk may equal its bound, but an interrupt
  // equal to its threshold is no longer clear. The last row needs a cast because the type doesn't
  // admit the kind, though stored data might hold it.
  it.each<[string, PredicateNode, TriState]>([
    ['a fact', factEq('card:state', 'ready'), 'true'],
    ['another value', factEq('card:state', 'fault'), 'false'],
    [
      'a fact outside its own read keys',
      factEq('card:state', 'ready', [{ kind: 'exact', key: 'x' }]),
      'unknown',
    ],
    [
      'a pattern, all',
      { kind: 'fact-pattern', pattern: CARD, quantifier: 'all', expected: false, readKeys: [CARD] },
      'false',
    ],
    [
      'a pattern, one',
      { kind: 'fact-pattern', pattern: CARD, quantifier: 'exactly-one', expected: false, readKeys: [CARD] },
      'true',
    ],
    [
      'a pattern that reads further than it may',
      { kind: 'fact-pattern', pattern: CARD, quantifier: 'exists', expected: false, readKeys: [] },
      'unknown',
    ],
    [
      'two where one was asked for',
      { kind: 'intent-state', selector: { class: 'send', quantifier: 'exactly-one' }, state: 'open' },
      'unknown',
    ],
    [
      'one chosen by its id',
      { kind: 'intent-state', selector: { instanceId: '2', quantifier: 'exactly-one' }, state: 'open' },
      'true',
    ],
    ['all of nothing', { kind: 'workflow-state', selector: { quantifier: 'all' }, state: 'done' }, 'unknown'],
    [
      'a refused authorisation',
      {
        kind: 'authorization',
        decisionKey: { subjectScope: { userId: 'u' }, operationContext: 'read', authzPolicyRevision: 3 },
      },
      'false',
    ],
    ['a risk within bounds', { kind: 'risk-at-most', level: 'low' }, 'true'],
    ['an interrupt at the threshold', { kind: 'interrupt-clear', threshold: 'operational' }, 'false'],
    ['an interrupt below it', { kind: 'interrupt-clear', threshold: 'security' }, 'true'],
    ['all, one false', { kind: 'all', children: [UNKNOWN, FALSE] }, 'false'],
    ['all, one unknown', { kind: 'all', children: [TRUE, UNKNOWN] }, 'unknown'],
    ['any, one true', { kind: 'any', children: [UNKNOWN, TRUE] }, 'true'],
    ['any, one unknown', { kind: 'any', children: [FALSE, UNKNOWN] }, 'unknown'],
    ['not unknown', { kind: 'not', child: UNKNOWN }, 'unknown'],
    ['a kind from the future', { kind: 'later' } as unknown as PredicateNode, 'unknown'],
  ])('%s', (_case, node, expected) =>
    expect(evaluatePredicate(node, { ctx: CTX, snapshot: SNAPSHOT })).toBe(expected),
  );

  it('trusts no accessor of another commit', () => {
    // Only the accessor moves, to commit 6 against the snapshot's 7. The same predicate is "true"
    // with the unchanged accessor, so the binding check alone makes the difference.
    const ctx = { ...CTX, boundFactCommitSeq: 6 };
    expect(evaluatePredicate(TRUE, { ctx, snapshot: SNAPSHOT })).toBe('unknown');
  });
});

// The third row has one field on each side and undefined behind both, so comparing counts and
// values isn't enough: the names must match too. NaN differs from itself, as with ===, and an
// empty array is not an empty object.
it.each([
  [[1, { a: null }], [1, { a: null }], true],
  [[], {}, false],
  [{ a: undefined }, { b: undefined }, false],
  [Number.NaN, Number.NaN, false],
  [0, false, false],
])('%j equals %j: %s', (a, b, equal) => expect(factValueEqual(a, b)).toBe(equal));

describe('reduceVerdict', () => {
  // Priority defaults to 1, so rules built without one tie and the id has to decide.
  const block = (id: string, value: TriState, priority = 1) => ({
    id,
    value,
    priority,
    reason: `reachability.block.${id}` as BlockReasonKey,
  });
  const gate = (id: string, value: TriState) => ({ id, value, priority: 1, reason: id });
  // Requirements come first, then blocks, then gates, and "unknown" counts against entry at each
  // stage. Among blocks that are true or unknown the highest priority gives the reason: 'z' with 2
  // beats 'a' with 1, while 'y' with 3 is false and drops out. Ties go to the smaller id by
  // character code, so 'B' (66) comes before 'a' (97). An unknown gate blocks even beside a gate
  // that is true, because a capability for one would not settle the other.
  it.each([
    ['nothing required', [], [], [], { kind: 'blocked' }],
    ['a requirement unknown', ['unknown'], [], [], { kind: 'blocked' }],
    [
      'an unknown block counts',
      ['true'],
      [block('a', 'unknown')],
      [gate('g', 'true')],
      { kind: 'blocked', blockReason: 'reachability.block.a' },
    ],
    [
      'equal blocks: the smaller id, capitals first',
      ['true'],
      [block('b', 'true'), block('a', 'true'), block('B', 'true')],
      [],
      { kind: 'blocked', blockReason: 'reachability.block.B' },
    ],
    [
      'the higher priority',
      ['true'],
      [block('a', 'true'), block('z', 'true', 2), block('y', 'false', 3)],
      [],
      { kind: 'blocked', blockReason: 'reachability.block.z' },
    ],
    ['an unknown gate blocks', ['true'], [], [gate('g', 'true'), gate('h', 'unknown')], { kind: 'blocked' }],
    ['a gate', ['true'], [block('a', 'false')], [gate('g', 'true')], { kind: 'gated', gateRuleId: 'g' }],
    ['free', ['true'], [block('a', 'false')], [gate('g', 'false')], { kind: 'reachable' }],
  ] as const)('%s', (_case, requiredValues, blockRules, gateRules, expected) =>
    expect(reduceVerdict({ requiredValues, blockRules, gateRules })).toEqual(expected),
  );
});

describe('defineReachabilityPolicy', () => {
  const base = { id: 'p', destination: { kind: 'settings', section: 'about' } } as const;
  // Each row breaks one rule and leaves the others intact, so that the expected code can come from
  // that rule only. The messages include the path to the offending node, which pins how indexes
  // and child fields are written.
  it.each([
    ['missing-id', { ...base, id: '', requiredForReachable: [TRUE] }, 'policy 缺 id'],
    ['empty-required', { ...base, requiredForReachable: [] }, 'requiredForReachable 为空'],
    [
      'function-field',
      { ...base, requiredForReachable: [{ kind: 'not', child: factEq('a', () => 1) }] },
      '@ requiredForReachable[0].child.expected',
    ],
    [
      'invalid-predicate',
      {
        ...base,
        requiredForReachable: [TRUE],
        blockingConditions: [
          {
            id: 'b',
            priority: 1,
            reason: 'reachability.block.b',
            condition: { kind: 'all', children: [{}] },
          },
        ],
      },
      '未知 PredicateNode kind @ blockingConditions[0].condition.children[0]',
    ],
  ])('refuses with %s', (code, definition, message) => {
    // The cast lets malformed definitions past the compiler. Wrapping the call in a function is
    // needed because toThrow has to make the call itself, here once for the code and once for the
    // message.
    const define = () => defineReachabilityPolicy(definition as never);
    expect(define).toThrow(expect.objectContaining({ name: 'ReachabilityPolicyError', code }));
    expect(define).toThrow(message);
  });

  it('freezes what it was given and keeps a version of its own', () => {
    // Kept in a variable so that the test can look at the caller's own object afterwards: freezing
    // happens in place, not on a copy.
    const required = factEq('space:open', { deep: [] });
    const policy = defineReachabilityPolicy({ ...base, requiredForReachable: [required], version: 'v9' });
    expect(policy.version).toBe('v9');
    expect(Object.isFrozen((required.expected as { deep: [] }).deep)).toBe(true);
    // An empty version counts as none, so the content hash takes its place: an 'h' and eight hex
    // digits.
    expect(defineReachabilityPolicy({ ...base, requiredForReachable: [TRUE], version: '' }).version).toMatch(
      /^h[0-9a-f]{8}$/,
    );
  });
});

it('writes equal content as equal text', () => {
  // Fields come out sorted, and the undefined one is written as null where JSON.stringify would
  // drop it.
  expect(stableStringify({ b: 1, a: [true, null], c: undefined })).toBe('{"a":[true,null],"b":1,"c":null}');
});

it('takes only block reasons as block reasons', () => {
  expect(() => blockReasonKey('other.reason')).toThrow(
    'BlockReasonKey 必须以 reachability.block. 开头：other.reason',
  );
});

describe('a gated policy', () => {
  // The requirement and the gate both hold and nothing blocks, so the verdict is "gated" by rule
  // 'g'.
  const policy = defineReachabilityPolicy({
    id: 'gated',
    version: '1',
    destination: { kind: 'workspace' },
    requiredForReachable: [TRUE],
    gatingConditions: [{ id: 'g', condition: TRUE, reason: 'gate.pin', priority: 1, capabilityKind: 'pin' }],
  });
  const decision = evaluateReachability(policy, SNAPSHOT, CTX);
  const minted = { nonce: 'n', issuedMonotonic: 1, ttl: 5 };
  // The revision defaults to the snapshot's 7, so a request is out of date only when a test says
  // so.
  const to = (path: string, expectedSnapshotRevision = 7) => ({
    destination: { kind: 'workspace', pathRef: { path } } as const,
    expectedSnapshotRevision,
  });

  it('hands out a capability for exactly this decision', () => {
    // The policyId has the layout of memoKeyOf: encoder version, policy id, policy version,
    // encoded destination and revision, joined by '::'. An empty path in the request counts as the
    // plain workspace that was decided on.
    expect(requestNavigation(to(''), decision, { userId: 'u' }, 1, minted)).toEqual({
      ok: true,
      verdict: {
        kind: 'gated',
        destination: { kind: 'workspace' },
        snapshotRevision: 7,
        gateReason: 'gate.pin',
        capability: {
          authorityEpoch: 1,
          policyId: 'v1::gated::1::workspace|path=::rev=7',
          policyVersion: '',
          destination: { kind: 'workspace' },
          gateRuleId: 'g',
          subjectScope: { userId: 'u' },
          snapshotRevision: 7,
          resolutionCapabilityKind: 'pin',
          ...minted,
        },
      },
    });
  });

  // The last request is wrong twice, in path and in revision. Expecting "revision-mismatch" fixes
  // the order of the checks: a stale decision is reported before its destination is compared.
  it.each([
    ['without a capability', to(''), undefined, 'not-reachable'],
    ['to another place', to('sub'), minted, 'not-reachable'],
    ['with an old revision, before looking at the place', to('sub', 6), minted, 'revision-mismatch'],
  ])('refuses %s', (_case, request, capability, reason) =>
    expect(requestNavigation(request, decision, {}, 1, capability)).toEqual({
      ok: false,
      reason,
      recompute: true,
    }),
  );
});

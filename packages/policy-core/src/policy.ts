/*
 * Turns a policy written as plain data into a checked, versioned and deeply frozen object.
 * Definition runs in a fixed order: the id and the requirements are checked, each predicate tree
 * is walked, the version is taken or computed from the content, and the result is frozen. The
 * first failure throws, so no half-checked policy is returned. The version then goes into the key
 * that names a decision, which is why content and version must not drift apart.
 */
import { encodeDestination, type RuntimeDestination } from './destination';
import type { PredicateNode } from './predicate';

export const BLOCK_REASON_PREFIX = 'reachability.block.';
/**
 * Built from the constant, so the compile-time type and the runtime check in blockReasonKey share
 * one prefix.
 */
export type BlockReasonKey = `${typeof BLOCK_REASON_PREFIX}${string}`;
export const FALLBACK_BLOCK_REASON: BlockReasonKey = 'reachability.block.fallback';

export interface BlockingRule {
  id: string;
  condition: PredicateNode;
  reason: BlockReasonKey;
  /**
   * The higher number wins; equal ones are settled by the smaller id.
   */
  priority: number;
}

export interface GatingRule {
  id: string;
  condition: PredicateNode;
  reason: string;
  priority: number;
  capabilityKind: string;
  requiredAuthorizationDecisionRef?: unknown;
}

export interface ReachabilityPolicy {
  id: string;
  /** Changes with the content. */
  version: string;
  destination: RuntimeDestination;
  requiredForReachable: readonly PredicateNode[];
  blockingConditions: readonly BlockingRule[];
  gatingConditions: readonly GatingRule[];
}

/**
 * Only the version and the two condition lists become optional. The intersection keeps id,
 * destination and requirements mandatory although Partial lists them too.
 */
export type PolicyDefinition = Omit<
  ReachabilityPolicy,
  'version' | 'blockingConditions' | 'gatingConditions'
> &
  Partial<ReachabilityPolicy>;

export class ReachabilityPolicyError extends Error {
  override readonly name = 'ReachabilityPolicyError';

  constructor(
    message: string,
    readonly code: 'missing-id' | 'empty-required' | 'invalid-predicate' | 'function-field',
  ) {
    super(message);
  }
}

/**
 * Checks before it casts, for strings the compiler can't judge. The bare prefix passes, and a
 * refusal is a plain Error, not a ReachabilityPolicyError.
 */
export function blockReasonKey(key: string): BlockReasonKey {
  if (!key.startsWith(BLOCK_REASON_PREFIX)) {
    throw new Error(`BlockReasonKey 必须以 reachability.block. 开头：${key}`);
  }
  return key as BlockReasonKey;
}

/** Checks a policy, gives it its version and freezes it. */
export function defineReachabilityPolicy(definition: PolicyDefinition): ReachabilityPolicy {
  const { id, destination, requiredForReachable } = definition;
  if (!id) throw new ReachabilityPolicyError('policy 缺 id', 'missing-id');
  // all() of an empty list is "true", so a policy without requirements would prove nothing and yet
  // look proved.
  if (!Array.isArray(requiredForReachable) || requiredForReachable.length === 0) {
    throw new ReachabilityPolicyError(
      'requiredForReachable 为空（真空真值不得产 reachable · INV-045-15）',
      'empty-required',
    );
  }
  // Filling in the empty list before hashing gives a left-out list and an empty one the same
  // version.
  const blockingConditions = definition.blockingConditions ?? [];
  const gatingConditions = definition.gatingConditions ?? [];
  requiredForReachable.forEach((node, i) => {
    validatePredicate(node, `requiredForReachable[${i}]`);
  });
  blockingConditions.forEach((rule, i) => {
    validatePredicate(rule.condition, `blockingConditions[${i}].condition`);
  });
  gatingConditions.forEach((rule, i) => {
    validatePredicate(rule.condition, `gatingConditions[${i}].condition`);
  });
  // Picks the known fields only, so anything else on the definition is dropped. The lists and
  // nodes are still the caller's own objects, not copies.
  const content = { id, destination, requiredForReachable, blockingConditions, gatingConditions };
  // With || rather than ??, an empty version is replaced by the hash as well. Freezing reaches the
  // caller's nodes, so they can't be changed after this call.
  return deepFreeze({ ...content, version: definition.version || computePolicyVersion(content) });
}

export function validatePredicate(node: PredicateNode, path: string): void {
  // Runs over the whole subtree before the kind is looked at, so a function deep inside is
  // reported as "function-field" even below an unknown kind.
  assertNoFunctions(node, path);
  // The optional chaining sends a null or undefined node to the default case, which names its
  // path, instead of failing on the property read.
  switch (node?.kind) {
    case 'all':
    case 'any':
      node.children.forEach((child, i) => {
        validatePredicate(child, `${path}.children[${i}]`);
      });
      return;
    case 'not':
      validatePredicate(node.child, `${path}.child`);
      return;
    // Leaves have no children to walk. A new kind must be added here and in evaluatePredicate:
    // without the first, defining a policy throws; without the second, it evaluates to "unknown".
    case 'fact-eq':
    case 'fact-pattern':
    case 'intent-state':
    case 'workflow-state':
    case 'authorization':
    case 'risk-at-most':
    case 'interrupt-clear':
      return;
    default:
      throw new ReachabilityPolicyError(`未知 PredicateNode kind @ ${path}`, 'invalid-predicate');
  }
}

/** A policy is data, never code. */
export function assertNoFunctions(node: unknown, path: string): void {
  if (typeof node === 'function') {
    throw new ReachabilityPolicyError(`policy 含函数字段（谓词必须为数据 AST）@ ${path}`, 'function-field');
  }
  if (typeof node !== 'object' || node === null) return;
  // Array elements appear here as '.0', not '[0]': a function in the first child is reported at
  // 'requiredForReachable[0].children.0.expected'. The data has to be a tree, since a cycle would
  // never end.
  for (const [field, value] of Object.entries(node)) assertNoFunctions(value, `${path}.${field}`);
}

/** The same text for the same content, whatever the order of its fields. Absent fields count as null. */
export function stableStringify(value: unknown): string {
  if (Array.isArray(value)) return `[${value.map(stableStringify).join(',')}]`;
  // JSON.stringify gives undefined, not text, for undefined, hence the fallback to 'null'.
  if (typeof value !== 'object' || value === null) return JSON.stringify(value) ?? 'null';
  const record = value as Record<string, unknown>;
  const fields = Object.keys(record)
    .sort()
    .map((key) => `${JSON.stringify(key)}:${stableStringify(record[key])}`);
  return `{${fields.join(',')}}`;
}

/** 32-bit FNV-1a over the content's UTF-16 code units. */
export function computePolicyVersion(policy: Omit<ReachabilityPolicy, 'version'>): string {
  // Naming the fields keeps a version out of the hash even if a full policy is passed in.
  const { id, destination, requiredForReachable, blockingConditions, gatingConditions } = policy;
  const text = stableStringify({
    id,
    destination,
    requiredForReachable,
    blockingConditions,
    gatingConditions,
  });
  let hash = 2166136261;
  // Math.imul keeps the low 32 bits exact; an ordinary product could exceed 2^53 and lose them.
  for (let i = 0; i < text.length; i++) hash = Math.imul(hash ^ text.charCodeAt(i), 16777619);
  // The hash may be negative as a signed number; >>> 0 makes it unsigned, so -1 becomes
  // 'hffffffff'. Padding keeps the width, so 1 becomes 'h00000001'.
  return `h${(hash >>> 0).toString(16).padStart(8, '0')}`;
}

/** Names one decision; nothing is cached under it. */
export function memoKeyOf(policy: ReachabilityPolicy, revision: number): string {
  const destination = encodeDestination(policy.destination);
  return [MEMO_KEY_ENCODER_VERSION, policy.id, policy.version, destination, `rev=${revision}`].join('::');
}

/**
 * Change it when the layout of the key changes, so that old and new keys can't be equal.
 */
export const MEMO_KEY_ENCODER_VERSION = 'v1';

function deepFreeze<Value>(value: Value): Value {
  if (typeof value === 'object' && value !== null) {
    // Works in place and returns the same reference, which is why shared nodes end up frozen for
    // all their holders.
    Object.freeze(value);
    for (const part of Object.values(value)) deepFreeze(part);
  }
  return value;
}

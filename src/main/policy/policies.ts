/*
 * Decides when the workspace, vault and settings modules may be entered, from two facts: the
 * snapshot must be ready, and a blocked preflight stops entry. One factory builds the three
 * policies, so they differ only in id and destination. createNavigation has their table checked
 * against the governed module ids before it builds its authority, and the reason registry answers
 * for the block reason used here and the fallback.
 */
import {
  type BlockingRule,
  type BlockReasonKey,
  blockReasonKey,
  defineReachabilityPolicy,
  FALLBACK_BLOCK_REASON,
  type PredicateNode,
  type ReachabilityPolicy,
  type RuntimeDestination,
} from '@corvel/policy-core';
import { GOVERNED_MODULE_IDS, type GovernedModuleId } from '#shared/modules';
import { FACT_PREFLIGHT_BLOCKED, FACT_SNAPSHOT_READY, type FactKey } from './facts';

function factEq(key: FactKey, expected: unknown): PredicateNode {
  // The key compared and the key declared as read come from one argument, so the two can't drift
  // apart.
  return { kind: 'fact-eq', key, expected, readKeys: [{ kind: 'exact', key }] };
}

const SNAPSHOT_READY = factEq(FACT_SNAPSHOT_READY, true);
const PREFLIGHT_BLOCKED = factEq(FACT_PREFLIGHT_BLOCKED, true);

export const BLOCK_PREFLIGHT = blockReasonKey('reachability.block.preflight-blocked');
/**
 * A further block reason must be added here too, or isRegistered answers false for it.
 */
export const ALL_REASON_KEYS: readonly BlockReasonKey[] = Object.freeze([BLOCK_PREFLIGHT]);

function untilPreflightBlocks(id: string, destination: RuntimeDestination): ReachabilityPolicy {
  const preflight: BlockingRule = {
    id: 'preflight',
    condition: PREFLIGHT_BLOCKED,
    reason: BLOCK_PREFLIGHT,
    priority: 100,
  };
  return defineReachabilityPolicy({
    id,
    destination,
    requiredForReachable: [SNAPSHOT_READY],
    blockingConditions: [preflight],
  });
}

export const WORKSPACE_POLICY = untilPreflightBlocks('client.workspace', { kind: 'workspace' });
export const VAULT_POLICY = untilPreflightBlocks('client.vault', { kind: 'my-assets' });
export const SETTINGS_POLICY = untilPreflightBlocks('client.settings', { kind: 'settings' });

export const POLICIES: Readonly<Record<GovernedModuleId, ReachabilityPolicy>> = Object.freeze({
  workspace: WORKSPACE_POLICY,
  vault: VAULT_POLICY,
  settings: SETTINGS_POLICY,
});

/** Every governed module has a policy, and no other has one. */
export function validatePolicyCoverage(declared: readonly string[], governed: readonly string[]): void {
  // Gaps are reported before extras, and only one kind at a time: declared a and c against
  // governed a and b throws for b and doesn't mention c.
  const missing = governed.filter((id) => !declared.includes(id));
  if (missing.length > 0) {
    throw new Error(
      `[policy] 受治理模块缺 ReachabilityPolicy: ${missing.join(', ')}（shared/modules 声明受治理，但 policies 未定义）`,
    );
  }
  const extra = declared.filter((id) => !governed.includes(id));
  if (extra.length > 0) {
    throw new Error(
      `[policy] policies 定义了非受治理模块的 policy: ${extra.join(', ')}（须同步 shared/modules）`,
    );
  }
}

export function assertPoliciesComplete(): void {
  validatePolicyCoverage(Object.keys(POLICIES), GOVERNED_MODULE_IDS);
}

/** A decision may give only reasons that somebody can explain. */
export function createReasonKeyRegistry(): { isRegistered: (key: string) => boolean } {
  const registered = new Set<string>([...ALL_REASON_KEYS, FALLBACK_BLOCK_REASON]);
  return { isRegistered: (key) => registered.has(key) };
}

/*
 * Shows the policy verdict of each module and the facts behind it as two tables. One atom supplies
 * the revision, the evaluation time, the verdicts and the facts, so both tables come from the same
 * value. Verdicts are flattened to strings first, with dashes for what a verdict lacks.
 */
import { useAtomValue, useRuntime } from '@corvel/page-runtime/react';
import type { ModuleVerdict } from '#shared/navigation';
import { PanelTable } from './panel-table';

/** Which modules may be entered, and on what facts. */
export function PolicySection() {
  const { snapshotRevision, evalMs, verdicts, facts } = useAtomValue(
    useRuntime().atoms.get('policy.verdicts'),
  );
  // Fact values go through JSON.stringify, which keeps types apart on screen: the string "1" shows
  // with quotes, the number 1 without.
  return (
    <>
      <h3>策略与可达性</h3>
      <p>
        snapshotRevision=<span data-testid="policy-revision">{snapshotRevision}</span> · 求值耗时=
        <span data-testid="policy-evalms">{evalMs}</span>ms
      </p>
      <PanelTable
        testId="panel-policy"
        columns={['module', 'verdict', 'reason', 'policyId@version', 'memoKey']}
        rows={verdicts.map((verdict) => ({
          key: verdict.moduleId,
          cells: verdictCells(verdict),
          marks: { 'data-testid': `verdict-${verdict.moduleId}`, 'data-kind': verdict.kind },
        }))}
      />
      <p className="cvl-dev-panel__note">
        ungoverned 表示模块不受 policy 治理，如实显示，绝不冒充 reachable。
      </p>
      <PanelTable
        testId="panel-facts"
        columns={['fact key', 'value']}
        rows={Object.entries(facts).map(([key, value]) => ({ key, cells: [key, JSON.stringify(value)] }))}
      />
    </>
  );
}

/**
 * Returns five cells in the order of the columns of panel-policy; a change to one needs the same
 * change to the other.
 */
function verdictCells(verdict: ModuleVerdict): string[] {
  const { moduleId, kind } = verdict;
  // Must come before the slices below, which need a policy version and a memo key.
  if (verdict.kind === 'ungoverned') return [moduleId, kind, '-', '-@-', '-'];
  // The default covers a missing reason only. Version and key use || after the slice, so empty
  // ones become dashes too; a version of 12 characters shows its first 10.
  const { reason = '-', capabilityKind, policyId, policyVersion, memoKey } = verdict;
  return [
    moduleId,
    kind,
    capabilityKind ? `${reason} (${capabilityKind})` : reason,
    `${policyId || '-'}@${policyVersion.slice(0, 10) || '-'}`,
    memoKey.slice(0, 24) || '-',
  ];
}

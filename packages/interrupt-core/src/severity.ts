export const SEVERITY_RANK = Object.freeze({ fatal: 400, security: 300, operational: 200, info: 100 });

export type Severity = keyof typeof SEVERITY_RANK;

export interface SeverityPolicy {
  policyVersion: number;
  table: Readonly<Record<string, Severity>>;
}

/** An incident never states its own severity; one that the policy doesn't know stops the caller. */
export function deriveSeverity(policy: SeverityPolicy, variant: string): Severity {
  if (!Object.hasOwn(policy.table, variant)) {
    throw new Error(
      `[interrupt-core] SeverityPolicy(v${policy.policyVersion}) 未覆盖 DomainFact variant=${variant}（fail-closed · INV-044-18 · Carry-044-3）`,
    );
  }
  return policy.table[variant]!;
}

export function severityPolicyGaps(policy: SeverityPolicy, variants: readonly string[]): string[] {
  return variants.filter((variant) => !Object.hasOwn(policy.table, variant));
}

export interface Ranked {
  severity: Severity;
  consequenceRank: number;
  acceptedSeq: number;
}

/** Positive when `a` is the stronger: by severity, then consequence, then earlier acceptance. */
export function compareRank(a: Ranked, b: Ranked): number {
  return (
    Math.sign(SEVERITY_RANK[a.severity] - SEVERITY_RANK[b.severity]) ||
    Math.sign(a.consequenceRank - b.consequenceRank) ||
    Math.sign(b.acceptedSeq - a.acceptedSeq)
  );
}

import type { RecoveryFindings } from '#shared/recovery';
import type { VaultStatus } from '#shared/vault';
import { PHONE_LABEL } from '../../activation/setup-answers';
import { openDataRecovery } from '../../kit';
import { OnboardShell } from '../../onboard';
import { DataRecoveryRequestView } from '../../recovery/data-recovery-request';
import { Findings, type VerificationResult } from '../../recovery/recovery-verify-page';
import { type DataRecoveryStep, useApplication } from '../../recovery/use-application';
import type { Answers } from '../../runtime/bridge-stand-in';
import type { Scene, Section } from '../section';
import { nothing } from '../walk';

/**
 * Spread into the submit answer as well as the 'created' result, so the case number is the same
 * wherever it appears.
 */
const CASE = { caseId: 'RC-20261226-0042', createdAt: '2026-12-26T09:05:00Z' };
const FOUND: RecoveryFindings = {
  areas: { space: 'none', vault: 'ok', conversation: 'ok', cloud: 'ok' },
  materials: 'ready',
};
/**
 * Serves both as the bridge's verify answer and as a result passed to Findings; "as const" keeps
 * 'completed' a literal type, which a union told apart by state needs.
 */
const COMPLETED = {
  state: 'completed',
  record: { caseId: CASE.caseId, completedAt: CASE.createdAt },
  ...FOUND,
} as const;

const ANSWERS: Answers = {
  'account.state': () => ({ authState: 'mock', maskedPhone: PHONE_LABEL }),
  'recovery.sendSms': () => ({ ok: true }),
  'recovery.submit': () => ({ state: 'created', ...CASE }),
  'recovery.verify': () => COMPLETED,
  'space.verifyPin': () => ({ ok: true }),
};

/**
 * The entry answer has no default and must be passed; further answers are spread last and can
 * replace even that one.
 */
const entered = (entry: NonNullable<Answers['recovery.entry']>, answers: Answers = {}): Scene => ({
  answers: { ...ANSWERS, 'recovery.entry': entry, ...answers },
  prepare: openDataRecovery,
});

/**
 * The entry answer stays the same, so the vault status alone decides what the verify page asks
 * for.
 */
const verifying = (vault: VaultStatus) =>
  entered(() => ({ state: 'verify', access: 'blocked' }), { 'vault.status': () => vault });

/**
 * The real hook supplies the application's members, but the step is overwritten on every render,
 * so the view stays at the given one even if the hook's own state moves on.
 */
function Applying({ at }: { at: DataRecoveryStep }) {
  const application = { ...useApplication(cvlClient.recovery), at, problemType: 'lost' as const };
  return (
    <OnboardShell>
      <DataRecoveryRequestView application={application} maskedPhone={PHONE_LABEL} onExit={nothing} />
    </OnboardShell>
  );
}

const applying = (at: DataRecoveryStep): Scene => ({ Screen: () => <Applying at={at} /> });

/**
 * A null result stands for a check that has not finished; 'verify-running' passes it with running
 * set, and 'verify-awaits-keys' sets awaitsMaterials too.
 */
const found = (result: VerificationResult | null, running = false, awaitsMaterials = false): Scene => ({
  Screen: () => (
    <OnboardShell>
      <Findings
        result={result}
        running={running}
        awaitsMaterials={awaitsMaterials}
        onVerify={nothing}
        onExit={nothing}
        onEnterOverview={nothing}
      />
    </OnboardShell>
  ),
});

/**
 * 'loading' answers with a promise that never settles, because its executor calls neither
 * callback. 'verify-incomplete' changes two areas and keeps vault and conversation at 'ok'.
 */
export const section: Section = {
  title: 'Data recovery',
  scenes: {
    loading: entered(() => new Promise(nothing)),
    apply: entered(() => ({ state: 'apply' })),
    review: applying({ step: 'review' }),
    expired: applying({ step: 'review', note: 'expired' }),
    created: applying({ step: 'result', result: { kind: 'created', ...CASE } }),
    open: applying({ step: 'result', result: { kind: 'open' } }),
    unknown: applying({ step: 'result', result: { kind: 'unknown' } }),
    unanswered: entered(() => ({ state: 'unknown' })),
    'verify-no-card': verifying({ kind: 'card', card: { kind: 'no-card' } }),
    'verify-pin': verifying({ kind: 'pin-required' }),
    'verify-new-pin': verifying({ kind: 'pin-required', newPinDue: true }),
    'verify-running': found(null, true),
    'verify-awaits-keys': found(null, true, true),
    'verify-incomplete': found({
      state: 'incomplete',
      areas: { ...FOUND.areas, space: 'incomplete', cloud: 'unknown' },
      materials: 'pending',
    }),
    'verify-completed': found(COMPLETED),
  },
};

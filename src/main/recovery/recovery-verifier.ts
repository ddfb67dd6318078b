/*
 * Finds out whether a replacement card reaches the user's data and, if so, reports it so that the
 * service can complete the case. A run loads the current case, brings the keys as far as the
 * service will take them, checks the areas one after another, and reports only when nothing falls
 * short. The serial is fixed at the start and compared again on the way, so a card swapped between
 * two areas ends the run. The findings stay in memory, which lets a later run recognise a report
 * whose answer was lost.
 */
import { log } from '@corvel/log';
import {
  type AreaCheck,
  RECOVERY_AREAS,
  type RecoveryArea,
  type RecoveryEntryResult,
  type RecoveryFindings,
  type RecoveryVerifyResult,
} from '#shared/recovery';
import type { CardAccess } from '#shared/space';
import { singleFlight } from '../order/single-flight';
import type { DataRecoveryClient, RecoveryCase } from './data-recovery-client';

/** From the activation of the replacement card until the case is completed. */
export const VERIFY_STATES: readonly string[] = ['device-activated', 'rewrapping', 'failed', 'verified'];

export interface RecoveryVerifierDeps {
  client: Pick<DataRecoveryClient, 'currentCase' | 'continueRewrap' | 'reportVerification'>;
  /**
   * Asked again at each step instead of once per run, since the card can go or lock in between.
   */
  access(): CardAccess;
  /**
   * A check has to fail by rejecting, which becomes 'unknown'; a synchronous throw would bypass
   * that handler and end the run.
   */
  checks: Record<RecoveryArea, (cardSn: string) => Promise<AreaCheck>>;
}

const NOT_READY = { state: 'not-ready' } as const;

/** Checks that a replacement card reaches all the user's data, and only then has the service complete the case. */
export class RecoveryVerifier {
  /**
   * Findings of the last run that got through all areas. The serial beside them keeps another card
   * from inheriting them.
   */
  private lastCheck: { cardSn: string; findings: RecoveryFindings } | null = null;

  constructor(private readonly deps: RecoveryVerifierDeps) {}

  async entry(): Promise<RecoveryEntryResult> {
    const current = await this.deps.client.currentCase();
    if (!current.ok) return { state: 'unknown' };
    if (current.value === null || !awaitsVerification(current.value)) return { state: 'apply' };
    const access = this.deps.access().kind;
    return { state: 'verify', access, ...(!materialsReady(current.value) && { materials: 'pending' }) };
  }

  /**
   * Calls made during a run share it, so one report goes out and `lastCheck` has one writer at a
   * time.
   */
  readonly verify = singleFlight(() => this.run());

  private async run(): Promise<RecoveryVerifyResult> {
    const { client } = this.deps;
    const cardSn = this.verifiedSerial();
    if (cardSn === null) return NOT_READY;
    const earlier = this.lastCheck?.cardSn === cardSn ? this.lastCheck.findings : null;
    const current = await client.currentCase();
    // With earlier findings a report may already have gone out, so the outcome is open; without
    // them there is nothing to show.
    if (!current.ok) return earlier ? { state: 'unknown', ...earlier } : NOT_READY;
    // The report had arrived, and only its answer was lost.
    if (earlier && current.value?.state === 'completed') return completed(current.value, earlier);
    // A completed case also ends here when no findings for this card are remembered, as after a
    // restart.
    if (current.value === null || !awaitsVerification(current.value)) return NOT_READY;

    // Keys come before the areas, and the case returned here replaces the loaded one: its revision
    // may have moved on, say from 4 to 5, and the report has to carry the newer.
    const recoveryCase = await this.withMaterials(current.value, cardSn);
    const areas = await this.checkAreas(cardSn);
    if (areas === null) return NOT_READY;
    const findings: RecoveryFindings = {
      areas,
      materials: materialsReady(recoveryCase) ? 'ready' : 'pending',
    };
    // Stored before the report is sent, so that the findings are at hand if its answer gets lost.
    this.lastCheck = { cardSn, findings };
    const shortfall = shortfallOf(findings);
    return shortfall ? { state: shortfall, ...findings } : this.report(recoveryCase, findings);
  }

  /** The service makes many keys ready in several goes: it is asked again for as long as that brings it further. */
  private async withMaterials(open: RecoveryCase, cardSn: string): Promise<RecoveryCase> {
    let reached = open;
    while (!materialsReady(reached) && this.verifiedSerial() === cardSn) {
      const continued = await this.deps.client.continueRewrap(open.caseId);
      if (!continued.ok) break;
      const before = reached.rewrap?.done ?? 0;
      reached = continued.value;
      // The loop goes on only while the count grows, so a service that is stuck can't hold it
      // forever. The last answer is kept even without progress, as it may carry a newer revision.
      if ((reached.rewrap?.done ?? 0) <= before) break;
    }
    return reached;
  }

  /** Null when the card went, or its PIN is due again, before the last area had its turn. */
  private async checkAreas(cardSn: string): Promise<RecoveryFindings['areas'] | null> {
    const areas: Partial<RecoveryFindings['areas']> = {};
    for (const area of RECOVERY_AREAS) {
      // Compared before each area, because the previous check may have taken long enough for the
      // card to change.
      if (this.verifiedSerial() !== cardSn) return null;
      areas[area] = await this.deps.checks[area](cardSn).catch((error) => {
        log.warn(`[recovery] "${area}" could not be checked`, error);
        return 'unknown' as const;
      });
    }
    return areas as RecoveryFindings['areas'];
  }

  private async report(
    { caseId, stateRev }: RecoveryCase,
    findings: RecoveryFindings,
  ): Promise<RecoveryVerifyResult> {
    if (stateRev === undefined) return { state: 'unknown', ...findings };
    const answer = await this.deps.client.reportVerification(caseId, stateRev, true);
    if (answer.ok && answer.value.state === 'completed') return completed(answer.value, findings);
    // These two reasons leave open whether the report arrived, so they give 'unknown', as does an
    // accepted report that left the case uncompleted. Other reasons are a plain refusal.
    const refused = !answer.ok && answer.reason !== 'unknown' && answer.reason !== 'network';
    return { state: refused ? 'incomplete' : 'unknown', ...findings };
  }

  private verifiedSerial(): string | null {
    const access = this.deps.access();
    return access.kind === 'verified' ? access.serial : null;
  }
}

function awaitsVerification(recoveryCase: RecoveryCase | null): boolean {
  return recoveryCase !== null && VERIFY_STATES.includes(recoveryCase.state);
}

function materialsReady({ state, rewrap }: RecoveryCase): boolean {
  // A verified case needs no counts. Otherwise a single failed key blocks: 2 of 2 done with 1
  // failed is not ready, while 0 of 0 is.
  return state === 'verified' || (rewrap !== undefined && rewrap.failed === 0 && rewrap.done >= rewrap.total);
}

/** Null when nothing is missing. */
function shortfallOf({ areas, materials }: RecoveryFindings): 'incomplete' | 'unknown' | null {
  // The order of the tests ranks the results: pending keys, then an unreadable area, then an
  // incomplete one. 'none' passes just as 'ok' does.
  const checks = Object.values(areas);
  if (materials === 'pending') return 'incomplete';
  if (checks.includes('unknown')) return 'unknown';
  return checks.includes('incomplete') ? 'incomplete' : null;
}

function completed({ caseId, updatedAt }: RecoveryCase, findings: RecoveryFindings): RecoveryVerifyResult {
  return { state: 'completed', record: { caseId, completedAt: updatedAt ?? null }, ...findings };
}

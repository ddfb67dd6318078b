import type { ModuleId } from './modules';
import type { Request } from './requests';

/** Whether a module may be entered, as the main process judged it. */
export type ModuleVerdict =
  | { moduleId: string; kind: 'ungoverned' }
  | {
      moduleId: string;
      policyId: string;
      policyVersion: string;
      memoKey: string;
      kind: 'reachable' | 'gated' | 'blocked';
      /** Key of the reason for a gate or a block. */
      reason?: string;
      /** What kind of remedy opens a gate. */
      capabilityKind?: string;
    };

export interface VerdictProjection {
  /** Sent back with "nav.request": it tells whether the page decided on current verdicts. */
  snapshotRevision: number;
  verdicts: readonly ModuleVerdict[];
  facts: Readonly<Record<string, unknown>>;
  evalMs: number;
}

export type NavVerdictKind =
  | 'ungoverned'
  | 'unmapped'
  | 'revision-mismatch'
  | 'reachable'
  | 'gated'
  | 'blocked';

export interface NavRequestResult {
  ok: boolean;
  moduleId: string;
  kind: NavVerdictKind;
  reason?: string;
  snapshotRevision: number;
}

export const REACHABILITY_VERDICTS_TOPIC = 'reachability.verdicts';

export interface NavigationEvents {
  'reachability.verdicts': VerdictProjection;
}

export interface NavigationRequests {
  'nav.request': Request<{ moduleId: ModuleId; expectedSnapshotRevision: number }, NavRequestResult>;
  'reachability.snapshot': Request<undefined, VerdictProjection>;
}

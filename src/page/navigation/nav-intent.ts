import { log } from '@corvel/log';
import type { StateAtom } from '@corvel/page-runtime';
import { useRuntime } from '@corvel/page-runtime/react';
import { useCallback } from 'react';
import type { CvlClient } from '#shared/cvl-client';
import type { ModuleId } from '#shared/modules';
import type { NavVerdictKind } from '#shared/navigation';
import { isPageRegistered } from './module-pages';

export type NavIntent =
  | { kind: 'navigate'; to: ModuleId }
  | { kind: 'openWith'; to: ModuleId; target: { pageId: string } };

export interface NavIntentContext {
  bridge: Pick<CvlClient, 'nav'>;
  navAtom: StateAtom<ModuleId>;
  /** Of the verdicts that the caller decided on. */
  expectedSnapshotRevision: number;
}

export type NavIntentResult =
  | { accepted: true; verdict: NavVerdictKind }
  | { accepted: false; verdict: NavVerdictKind | 'page-not-registered'; reason?: string };

/** The one way to another module: the main process decides, the page follows. */
export async function dispatchNavIntent(
  intent: NavIntent,
  { bridge, navAtom, expectedSnapshotRevision }: NavIntentContext,
): Promise<NavIntentResult> {
  const { to } = intent;
  if (intent.kind === 'openWith' && !isPageRegistered(to, intent.target.pageId)) {
    const reason = `page "${intent.target.pageId}" must first be registered among the pages of "${to}"`;
    log.error(`[client/intent] openWith fail-fast: ${reason}`);
    return { accepted: false, verdict: 'page-not-registered', reason };
  }
  const { ok, kind: verdict, reason } = await bridge.nav.request(to, expectedSnapshotRevision);
  if (!ok) return { accepted: false, verdict, ...(reason !== undefined && { reason }) };
  navAtom.set(to);
  return { accepted: true, verdict };
}

/** Enters a module at its root, on the verdicts that the page holds at that moment. A failed call is ignored. */
export function useNavigate(): (to: ModuleId) => Promise<NavIntentResult | undefined> {
  const { atoms } = useRuntime();
  return useCallback(
    (to) =>
      dispatchNavIntent(
        { kind: 'navigate', to },
        {
          bridge: cvlClient,
          navAtom: atoms.get('nav.section'),
          expectedSnapshotRevision: atoms.get('policy.verdicts').get().snapshotRevision,
        },
      ).catch(() => undefined),
    [atoms],
  );
}

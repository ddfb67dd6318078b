import { useAtomSelector, useRuntime } from '@corvel/page-runtime/react';
import { useState } from 'react';
import type { RecoveryCardAccess, RecoveryVerifyResult } from '#shared/recovery';
import { useAnswer } from '../lib/use-answer';
import type { RecoveryApi } from './use-application';

export interface RecoveryVerifyState {
  access: RecoveryCardAccess;
  /** The card is being looked for. */
  looking: boolean;
  running: boolean;
  /** Of the last verification. */
  result: Exclude<RecoveryVerifyResult, { state: 'not-ready' }> | null;
}

export function useVerification(api: RecoveryApi, access: RecoveryCardAccess) {
  const [state, setState] = useState<RecoveryVerifyState>({
    access,
    looking: false,
    running: false,
    result: null,
  });
  const change = (changes: Partial<RecoveryVerifyState>) =>
    setState((current) => ({ ...current, ...changes }));

  // Straight after its activation the card is still being checked; nobody is left asked for a card that is there.
  const cardStatus = useAtomSelector(useRuntime().atoms.get('space.status'), ({ kind }) => kind);
  const seen = useAnswer(state.access === 'blocked' ? cardStatus : null, () => api.entry());
  if (seen !== 'failed' && seen?.state === 'verify' && seen.access !== 'blocked')
    change({ access: seen.access });

  async function lookAgain() {
    change({ looking: true });
    const entry = await api.entry().catch(() => null);
    change({ looking: false, ...(entry?.state === 'verify' && { access: entry.access }) });
  }

  async function verify() {
    change({ running: true });
    const result = await api.verify().catch(() => ({ state: 'not-ready' }) as const);
    change({ running: false, result: result.state === 'not-ready' ? null : result });
    // The card may have gone, or its PIN be due again.
    if (result.state === 'not-ready') await lookAgain();
  }

  return { state, lookAgain, verify, pinVerified: () => change({ access: 'verified' }) };
}

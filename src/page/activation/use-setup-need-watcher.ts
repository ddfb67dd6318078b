import { useAtomSelector, useRuntime } from '@corvel/page-runtime/react';
import { useEffect } from 'react';
import type { SpaceStatus } from '#shared/space';
import {
  autoOpenActivationWizard,
  resetActivationSignals,
  type SetupNeed,
  setSetupNeed,
  useActivationWizardGeneration,
  useActivationWizardOpen,
} from '../kit';
import { useWayToDataCheck } from './use-way-to-data-check';

/** "no-card", "checking": the card says nothing yet, and the service is asked whether the account has one. */
function needOf(status: SpaceStatus): SetupNeed | null | 'no-card' | 'checking' {
  if (status.kind === 'no-card' || status.kind === 'checking') return status.kind;
  if (status.kind !== 'needs-setup') return null;
  return status.reason === 'activation' ? 'activation' : 'computer';
}

/** Tells the screens what setup still misses, and opens the wizard the first time that anything does. */
export function useSetupNeedWatcher(): void {
  const { atoms } = useRuntime();
  const signedIn = useAtomSelector(
    atoms.get('account.state'),
    ({ authState }) => authState === 'Authenticated',
  );
  const need = useAtomSelector(atoms.get('space.status'), needOf);
  const dismissals = useActivationWizardGeneration();

  // biome-ignore lint/correctness/useExhaustiveDependencies: whoever leaves the wizard may have changed what is missing
  useEffect(() => {
    if (!signedIn) return resetActivationSignals();
    if (need !== 'no-card' && need !== 'checking') return apply(need);
    let latest = true;
    void cvlClient.settings
      .accountCard()
      .catch(() => null)
      .then((card) => latest && apply(card?.kind === 'none' ? 'activation' : null));
    return () => {
      latest = false;
    };
  }, [signedIn, need, dismissals]);

  const wizardOpen = useActivationWizardOpen();
  useWayToDataCheck(signedIn, need === null && !wizardOpen);
}

function apply(need: SetupNeed | null): void {
  setSetupNeed(need);
  autoOpenActivationWizard();
}

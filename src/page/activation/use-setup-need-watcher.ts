import { useAtomSelector, useRuntime } from '@corvel/page-runtime/react';
import { useEffect, useRef, useState } from 'react';
import type { SpaceStatus } from '#shared/space';
import {
  autoOpenActivationWizard,
  openDataRecovery,
  resetActivationSignals,
  type SetupNeed,
  setSetupNeed,
  useActivationWizardGeneration,
  useActivationWizardOpen,
} from '../kit';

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
  const driveOpen = useAtomSelector(atoms.get('space.status'), ({ kind }) => kind === 'open');
  useWayToDataCheck(signedIn, need === null && !wizardOpen, driveOpen);
}

/**
 * The check of its data is what lets a replacement card read the earlier one's vault and conversations. Whoever didn't
 * get that far is led to it, once after a sign-in. Where only its end is missing, without which the service takes no
 * further application, that waits for the drive: one that the card can't open would fail the check each time.
 */
function useWayToDataCheck(signedIn: boolean, isSetUp: boolean, driveOpen: boolean): void {
  const looked = useRef(false);
  const [lacksEnd, setLacksEnd] = useState(false);
  useEffect(() => {
    if (!signedIn) {
      looked.current = false;
      setLacksEnd(false);
    }
    if (!signedIn || !isSetUp || looked.current) return;
    looked.current = true;
    cvlClient.recovery.entry().then(
      (entry) => {
        if (entry.state !== 'verify') return;
        if (entry.materials === 'pending') openDataRecovery();
        else setLacksEnd(true);
      },
      () => undefined,
    );
  }, [signedIn, isSetUp]);
  useEffect(() => {
    if (!lacksEnd || !driveOpen) return;
    setLacksEnd(false);
    openDataRecovery();
  }, [lacksEnd, driveOpen]);
}

function apply(need: SetupNeed | null): void {
  setSetupNeed(need);
  autoOpenActivationWizard();
}

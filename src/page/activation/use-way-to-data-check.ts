import { useAtomSelector, useRuntime } from '@corvel/page-runtime/react';
import { useEffect, useState } from 'react';
import type { RecoveryEntryResult } from '#shared/recovery';
import { openDataRecovery, useActivationWizardGeneration } from '../kit';

/** After a service that gave no answer. Each pause is twice as long as the one before. */
const FIRST_PAUSE_MS = 5000;
const LONGEST_PAUSE_MS = 5 * 60_000;

/** What the check still has to do. */
type Missing = 'materials' | 'end' | null;

/**
 * The check of its data is what lets a replacement card read the earlier one's vault and conversations. Whoever didn't
 * get that far is led to it, once after a sign-in and once after each setup. Where only its end is missing, without
 * which the service takes no further application, that waits for the drive: one that the card can't open would fail
 * the check each time.
 */
export function useWayToDataCheck(signedIn: boolean, isSetUp: boolean): void {
  const card = useAtomSelector(useRuntime().atoms.get('space.status'), ({ kind }) => kind);
  const setups = useActivationWizardGeneration();
  const [found, setFound] = useState<{ after: number; missing: Missing } | null>(null);
  if (!signedIn && found !== null) setFound(null);

  const isDue = signedIn && isSetUp && found?.after !== setups;
  // biome-ignore lint/correctness/useExhaustiveDependencies: a change of the card is a reason to expect another answer
  useEffect(() => {
    if (!isDue) return;
    return untilAnswered((entry) => setFound({ after: setups, missing: missingOf(entry) }));
  }, [isDue, setups, card]);

  const isWanted = found?.missing === 'materials' || (found?.missing === 'end' && card === 'open');
  useEffect(() => {
    if (!isWanted) return;
    // Whoever leaves it before its end, to have a forgotten PIN reset, say, comes back to it with the drive.
    setFound((current) => current && { ...current, missing: current.missing === 'materials' ? 'end' : null });
    void openDataCheck(({ state }) => state === 'verify');
  }, [isWanted]);
}

/** For whoever has left the check, and asks in vain for data that only it can open. */
export const returnToDataCheck = () => openDataCheck((entry) => missingOf(entry) === 'materials');

async function openDataCheck(isWanted: (entry: RecoveryEntryResult) => boolean): Promise<void> {
  const entry = await cvlClient.recovery.entry().catch(() => null);
  if (entry && isWanted(entry)) openDataRecovery();
}

function missingOf(entry: RecoveryEntryResult): Missing {
  if (entry.state !== 'verify') return null;
  return entry.materials === 'pending' ? 'materials' : 'end';
}

/** Gives the way to stop asking. */
function untilAnswered(onAnswer: (entry: RecoveryEntryResult) => void): () => void {
  let timer: ReturnType<typeof setTimeout> | undefined;
  let wanted = true;
  const ask = async (pauseMs: number) => {
    const entry = await cvlClient.recovery.entry().catch(() => null);
    if (!wanted) return;
    if (entry !== null && entry.state !== 'unknown') return onAnswer(entry);
    timer = setTimeout(ask, pauseMs, Math.min(2 * pauseMs, LONGEST_PAUSE_MS));
  };
  void ask(FIRST_PAUSE_MS);
  return () => {
    wanted = false;
    clearTimeout(timer);
  };
}

import { useAtomSelector, useRuntime } from '@corvel/page-runtime/react';
import { useEffect, useState } from 'react';
import type { RecoveryEntryResult } from '#shared/recovery';
import { openDataRecovery, useActivationWizardGeneration, useDataRecoveryOpen } from '../kit';

/** After a service that gave no answer. Each pause is twice as long as the one before. */
const FIRST_PAUSE_MS = 5000;
const LONGEST_PAUSE_MS = 5 * 60_000;

/**
 * The check of its data is what lets a replacement card read the earlier one's vault and conversations. Whoever didn't
 * get to its end is led to it after a sign-in and after each setup, and once more with the drive. Where only that end
 * is missing, without which the service takes no further application, it waits for the drive: one that the card can't
 * open would fail the check each time.
 */
export function useWayToDataCheck(signedIn: boolean, isSetUp: boolean): void {
  const card = useAtomSelector(useRuntime().atoms.get('space.status'), ({ kind }) => kind);
  const isOpen = card === 'open';
  // Each setup is an occasion, and so is the first drive that opens after it.
  const occasion = 2 * useActivationWizardGeneration() + (isOpen ? 1 : 0);
  const [lastUsed, setLastUsed] = useState(-1);
  if (!signedIn && lastUsed !== -1) setLastUsed(-1);
  // Whoever is there already must not be led back on leaving.
  if (useDataRecoveryOpen() && signedIn && occasion > lastUsed) setLastUsed(occasion);

  const isDue = signedIn && isSetUp && occasion > lastUsed;
  // biome-ignore lint/correctness/useExhaustiveDependencies: a change of the card is a reason to expect another answer
  useEffect(() => {
    if (!isDue) return;
    return untilAnswered((entry) => {
      setLastUsed(occasion);
      if (lacksMaterials(entry) || (entry.state === 'verify' && isOpen)) openDataRecovery();
    });
  }, [isDue, occasion, isOpen, card]);
}

/** For whoever has left the check, and asks in vain for data that only it can open. */
export async function returnToDataCheck(): Promise<void> {
  const entry = await cvlClient.recovery.entry().catch(() => null);
  if (entry && lacksMaterials(entry)) openDataRecovery();
}

const lacksMaterials = (entry: RecoveryEntryResult) =>
  entry.state === 'verify' && entry.materials === 'pending';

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

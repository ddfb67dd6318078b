import { useAtomSelector, useAtomValue, useRuntime } from '@corvel/page-runtime/react';
import type { SpaceStatus } from '#shared/space';
import type { VaultStatus } from '#shared/vault';
import { sameData } from '../lib/same-data';

/** These tell of the drive alone, not whether the card has had its PIN. */
const OF_THE_DRIVE: readonly SpaceStatus['kind'][] = ['opening', 'open-failed', 'open-unknown', 'old-file'];

/** A reset may have left the card with the factory PIN: each other that is tried brings the lock nearer. */
export const isNewPinDue = (card: SpaceStatus): boolean =>
  card.kind === 'pin-required' && card.newPinDue === true;

/** How the card stands, whatever has become of its drive. What keeps the vault shut is the card's own business. */
export function cardStatusOf(space: SpaceStatus, vault: VaultStatus): SpaceStatus {
  // That comes first, whatever else this computer or the drive misses.
  if (vault.kind === 'pin-required' && vault.newPinDue) return vault;
  if (!OF_THE_DRIVE.includes(space.kind)) return space;
  if (vault.kind === 'card') return vault.card;
  return vault.kind === 'pin-required' ? vault : space;
}

export const useNewPinDue = (): boolean => isNewPinDue(useCardStatus());

export function useCardStatus(): SpaceStatus {
  const { atoms } = useRuntime();
  const vault = useAtomValue(atoms.get('vault.status'));
  return useAtomSelector(atoms.get('space.status'), (space) => cardStatusOf(space, vault), looksTheSame);
}

/** An open drive that fills is no news here. */
const looksTheSame = (a: SpaceStatus, b: SpaceStatus): boolean =>
  (a.kind === 'open' && b.kind === 'open') || sameData(a, b);

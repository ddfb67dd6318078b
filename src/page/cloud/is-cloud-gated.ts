import type { VaultStatus } from '#shared/vault';

/** The vault's status also tells whether the card allows access; the vault itself isn't needed. */
export function isCloudGated({ kind }: VaultStatus): boolean {
  return kind === 'card' || kind === 'pin-required';
}

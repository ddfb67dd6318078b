import type { VaultLibrary } from './library/vault-library';
import type { OpenVault } from './vault-host';

/** Entries that last only as long as the vault in which they were made stays open. */
export class PerOpening<Entry> {
  private readonly entries = new WeakMap<VaultLibrary, Map<string, Entry>>();

  constructor(private readonly vault: Pick<OpenVault, 'library'>) {}

  get(key: string): Entry | undefined {
    return this.current()?.get(key);
  }

  set(key: string, entry: Entry): void {
    this.current()?.set(key, entry);
  }

  delete(key: string): void {
    this.current()?.delete(key);
  }

  private current(): Map<string, Entry> | undefined {
    const library = this.vault.library();
    if (!library) return undefined;
    if (!this.entries.has(library)) this.entries.set(library, new Map());
    return this.entries.get(library);
  }
}

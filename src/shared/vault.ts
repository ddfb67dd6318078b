import type { Request } from './requests';
import type { SpaceStatus } from './space';

export type VaultStatus =
  | { kind: 'card'; card: SpaceStatus }
  | { kind: 'pin-required'; afterSleep?: true }
  | { kind: 'loading' }
  | { kind: 'ready'; empty: boolean }
  | { kind: 'read-failed' }
  | { kind: 'unknown' };

export const VAULT_STATUS_TOPIC = 'host.vault.status';
export const INITIAL_VAULT_STATUS: VaultStatus = Object.freeze({
  kind: 'card',
  card: Object.freeze({ kind: 'checking' }),
});

export interface VaultEvents {
  'host.vault.status': VaultStatus;
}

export interface VaultRequests {
  'vault.status': Request<undefined, VaultStatus>;
  'vault.recheck': Request<undefined, unknown>;
  'vault.overview': Request<undefined, unknown>;
  'vault.storage': Request<undefined, unknown>;
  'vault.labels': Request<undefined, unknown>;
  'vault.folders': Request<undefined, unknown>;
  'vault.verifyPin': Request<unknown, unknown>;
  'vault.checkImportSpace': Request<unknown, unknown>;
  'vault.list': Request<unknown, unknown>;
  'vault.preview': Request<unknown, unknown>;
  'vault.deleteAsset': Request<unknown, unknown>;
  'vault.checkDelete': Request<unknown, unknown>;
  'vault.pickExport': Request<unknown, unknown>;
  'vault.exportPicked': Request<unknown, unknown>;
  'vault.checkExport': Request<unknown, unknown>;
  'vault.revealExport': Request<unknown, unknown>;
  'vault.releaseExport': Request<unknown, unknown>;
  'vault.replacePicked': Request<unknown, unknown>;
  'vault.checkReplace': Request<unknown, unknown>;
  'vault.pickWorkTarget': Request<unknown, unknown>;
  'vault.createWorkCopy': Request<unknown, unknown>;
  'vault.checkWorkCopy': Request<unknown, unknown>;
  'vault.revealWorkCopy': Request<unknown, unknown>;
  'vault.openWithApp': Request<unknown, unknown>;
  'vault.releaseWork': Request<unknown, unknown>;
  'vault.updateAsset': Request<unknown, unknown>;
  'vault.asset': Request<unknown, unknown>;
  'vault.pickSource': Request<unknown, unknown>;
  'vault.importPicked': Request<unknown, unknown>;
  'vault.releaseSource': Request<unknown, unknown>;
  'vault.importProgress': Request<unknown, unknown>;
  'vault.checkImport': Request<unknown, unknown>;
  'vault.createFolder': Request<unknown, unknown>;
  'vault.renameFolder': Request<unknown, unknown>;
  'vault.deleteFolder': Request<unknown, unknown>;
}

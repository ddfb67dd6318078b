/*
 * Puts together the account side of the client and hands it out as an `AccountPort`. With the real
 * backend, the installation id and the session store are made first, both over files in the user's
 * data folder and sealed by the same codec, and `AccountHost` gets them along with the HTTP
 * transport. Without it, a mock answers instead.
 */
import { randomUUID } from 'node:crypto';
import {
  createHttpTransport,
  InstallationIdStore,
  installationIdKeychainFromCodec,
  PersistentSessionStore,
  type ProtectedStorageCodec,
} from '@corvel/account-host';
import { log } from '@corvel/log';
import { windowsPath } from '@corvel/windows-files';
import type { AccountStateView } from '#shared/account';
import type { ClientContext } from '../context';
import { errorCode } from '../user-files/file-errors';
import { AccountHost } from './account-host';
import type { AccountPort } from './account-port';
import { MockAccountHost } from './mock-account-host';
import { RememberSessionStore } from './remember-session-store';

/** Once the desktop is ready. `publish` gets every change of the state, never the first one. */
export function createAccountHost(
  { desktop, env }: Pick<ClientContext, 'desktop' | 'env'>,
  publish: (view: AccountStateView) => void,
): AccountPort {
  // Comes before any path or store is made, so a run with the mock leaves the data folder alone.
  if (!env.realBackend) return new MockAccountHost();
  const { userDataDir, hostName } = desktop.app;
  const protectedStorageCodec: ProtectedStorageCodec = desktop.secrets;
  const installationId = resolveInstallationId(userDataDir, protectedStorageCodec);
  const filePath = windowsPath.join(userDataDir, 'f40-session.enc');
  const disk = new PersistentSessionStore({ filePath, codec: protectedStorageCodec });
  desktop.app.onBeforeQuit(() => disk.retryRemoval());
  const store = new RememberSessionStore(disk);
  const restored = store.remembering() ? 'remembered session restored' : 'no remembered session';
  log.info(`[client] server ${env.serverUrl} · ${restored}`);
  return new AccountHost({
    transport: createHttpTransport({ baseUrl: env.serverUrl }),
    installationId,
    deviceLabel: hostName,
    store,
    publish,
  });
}

/**
 * Gives the lasting id if the store has one. A thrown error and a result without an id both end in
 * one warning and a random id.
 */
function resolveInstallationId(userDataDir: string, codec: ProtectedStorageCodec): string {
  const sentinelPath = windowsPath.join(userDataDir, 'f40-installation-id.sentinel.json');
  const keychain = installationIdKeychainFromCodec(
    codec,
    windowsPath.join(userDataDir, 'f40-installation-id.enc'),
  );
  let problem: string | null;
  try {
    const { installationId, diagnostic } = new InstallationIdStore({ sentinelPath, keychain }).resolve();
    if (installationId) return installationId;
    problem = diagnostic;
  } catch (error) {
    // An error without a code of its own is logged as "write-failed".
    problem = errorCode(error) ?? 'write-failed';
  }
  log.warn(`[client] installation id for this run only: ${problem}`);
  // This id isn't saved, so the next start tries the store again and may be another device to the
  // service.
  return randomUUID();
}

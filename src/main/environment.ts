import { resolve } from 'node:path';
import { NON_SENSITIVE_POLL_MS, PRESENCE_QUERY_TIMEOUT_MS, SENSITIVE_POLL_MS } from '@corvel/card-host';
import type { DesktopApp } from '@corvel/desktop';
import { toWindows } from '@corvel/windows-files';
import type { PresenceKnobs } from './card/real-card-source';

export type Variables = Record<string, string | undefined>;

/** The service on this computer, for development. */
export const DEFAULT_SERVER_URL = 'http://127.0.0.1:8443';

/** What the client's variables say. */
export interface Environment {
  /** Account, activation, update and push over the server; without it a mock account. */
  realBackend: boolean;
  /** The card through the card host process; without it the controllable development source. */
  nativeHost: boolean;
  serverUrl: string;
  /** Where the card host finds the driver library, when not by itself. */
  driverLibrary: string | undefined;
  /** Root of every card's data: space, vault, conversation, tasks. */
  installDir: string;
  presence: PresenceKnobs;
  devPanel: boolean;
  devServerUrl: string | undefined;
}

/** Another name in a development build gives another data folder and another single-instance lock. */
export function applicationName(app: Pick<DesktopApp, 'installed'>, env: Variables): string {
  const instance = env.CVL_INSTANCE ?? '';
  return !app.installed && /^[A-Za-z0-9]{1,8}$/.test(instance) ? `CvlClient-${instance}` : 'CvlClient';
}

/** Read once the application has its name, since the data folder follows it. */
export function readEnvironment(
  env: Variables,
  app: Pick<DesktopApp, 'installed' | 'programDir' | 'userDataDir'>,
): Environment {
  return {
    realBackend: env.CVL_REAL_BACKEND === '1',
    nativeHost: env.CVL_NATIVE_HOST === '1',
    serverUrl: env.CVL_SERVER_URL || DEFAULT_SERVER_URL,
    driverLibrary: pathOf(env.CVL_QORUSER_DLL),
    installDir: pathOf(env.CVL_WORKSPACE_INSTALL_DIR) ?? (app.installed ? app.programDir : app.userDataDir),
    presence: {
      tiers: {
        sensitiveMs: periodOf(env.CVL_PRESENCE_SENSITIVE_MS, SENSITIVE_POLL_MS),
        nonSensitiveMs: periodOf(env.CVL_PRESENCE_NONSENSITIVE_MS, NON_SENSITIVE_POLL_MS),
      },
      queryTimeoutMs: periodOf(env.CVL_PRESENCE_QUERY_TIMEOUT_MS, PRESENCE_QUERY_TIMEOUT_MS),
      steadyStateSkipQuery: env.CVL_STEADY_SKIP_QUERY === '1',
      fastPresenceHeartbeat: env.CVL_FAST_PRESENCE !== '0',
      eventDrivenPresence: env.CVL_EVENT_PRESENCE === '1',
      debug: env.CVL_DEBUG_PRESENCE === '1',
    },
    devPanel: env.CVL_DEVPANEL === '1',
    devServerUrl: devServerOf(env.CVL_DEV_SERVER_URL, app.installed),
  };
}

/** Outside Windows a variable may also hold one of this machine's own paths. */
export function pathOf(value: string | undefined): string | undefined {
  if (!value) return undefined;
  return /^[A-Za-z]:[\\/]/.test(value) ? value : toWindows(resolve(value));
}

/** Its page gets the bridge, so an installed build takes none from another computer. */
function devServerOf(url: string | undefined, installed: boolean): string | undefined {
  if (!url || !installed) return url || undefined;
  const address = URL.parse(url);
  const isHere = ['localhost', '127.0.0.1', '[::1]'].includes(address?.hostname ?? '');
  return isHere && /^https?:$/.test(address?.protocol ?? '') ? url : undefined;
}

function periodOf(value: string | undefined, otherwise: number): number {
  const period = Number(value);
  return Number.isFinite(period) && period > 0 ? period : otherwise;
}

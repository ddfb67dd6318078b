import type { DesktopApp } from '@corvel/desktop';
import { log } from '@corvel/log';
import { type WindowsFiles, windowsPath } from '@corvel/windows-files';
import { pathOf, type Variables } from './environment';

/** The official server endpoint. */
export const RELEASE_SERVER_URL = 'https://api.corvel.example/api';

/** Untrusted: somebody may have edited the file by hand. */
interface ReleaseConfig {
  realBackend?: unknown;
  nativeHost?: unknown;
  serverUrl?: unknown;
}

/** Fills what the environment leaves open in an installed build. A development build reads no release file. */
export async function applyReleaseConfig(
  app: Pick<DesktopApp, 'installed' | 'programDir' | 'resourcesDir'>,
  files: Pick<WindowsFiles, 'exists' | 'readText'>,
  env: Variables,
  tell: (line: string) => void = log.info,
): Promise<void> {
  if (!app.installed) return;
  const installDir = pathOf(env.CVL_WORKSPACE_INSTALL_DIR) ?? app.programDir;
  const file = windowsPath.join(installDir, 'config.json');
  const found = await files.exists(file);
  const config = found ? await readConfig(file, files, tell) : null;
  const filled = releaseEnv(config, installDir, app.resourcesDir, env);
  Object.assign(env, filled);
  const names = Object.keys(filled).join(', ') || 'nothing';
  tell(
    `[release-config] config.json ${found ? 'read' : 'missing'} · filled ${names} · server ${env.CVL_SERVER_URL}`,
  );
}

async function readConfig(
  file: string,
  files: Pick<WindowsFiles, 'readText'>,
  tell: (line: string) => void,
): Promise<ReleaseConfig | null> {
  try {
    const text = await files.readText(file);
    // Editors on Windows like to put a byte order mark in front.
    const value: unknown = JSON.parse(text.replace(/^\uFEFF/, ''));
    return typeof value === 'object' ? value : null;
  } catch {
    tell('[release-config] config.json 无法解析，按缺省值运行');
    return null;
  }
}

/** The defaults of an installed build, for the variables that are unset or empty. */
export function releaseEnv(
  config: ReleaseConfig | null,
  installDir: string,
  resourcesDir: string,
  env: Variables,
): Record<string, string> {
  const serverUrl = typeof config?.serverUrl === 'string' ? config.serverUrl.trim() : '';
  const defaults = {
    CVL_REAL_BACKEND: config?.realBackend === false ? '0' : '1',
    CVL_NATIVE_HOST: config?.nativeHost === false ? '0' : '1',
    CVL_SERVER_URL: upgradeOfficialUrl(serverUrl || RELEASE_SERVER_URL).replace(/\/+$/, ''),
    CVL_QORUSER_DLL: windowsPath.join(resourcesDir, 'native', 'QorUser.dll'),
    CVL_WORKSPACE_INSTALL_DIR: installDir,
  };
  return Object.fromEntries(Object.entries(defaults).filter(([name]) => !env[name]));
}

/** Early releases were set up with the official endpoint over plain HTTP. */
export function upgradeOfficialUrl(url: string): string {
  const plain = `http://${new URL(RELEASE_SERVER_URL).host}/api`;
  return url.replace(/\/$/, '').toLowerCase() === plain ? RELEASE_SERVER_URL : url;
}

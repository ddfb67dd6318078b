import { log } from '@corvel/log';
import type { AccountPort } from '../account/account-port';
import type { MountedSpace } from '../lifecycle/quit-guard';
import type { Handlers } from './frame';

interface SettingsHosts {
  account: () => AccountPort;
  space: MountedSpace;
}

export function settingsHandlers({ account, space }: SettingsHosts): Partial<Handlers<'settings'>> {
  return {
    'settings.logout': async () => {
      if (space.drive() !== null) {
        await space.close().catch((error) => log.error('[settings] 退出登录前关闭加密空间失败', error));
        if (space.drive() !== null) return { ok: false, reason: 'space-close-failed' };
      }
      return account().logout();
    },
  };
}

import type { DesktopShell } from '@corvel/desktop';
import { isSiteLinkKey, siteUrl } from '#shared/site-links';
import { fieldOf, type Handlers } from './frame';

interface AppHosts {
  version: string;
  shell: Pick<DesktopShell, 'openExternal'>;
}

export function appHandlers({ version, shell }: AppHosts): Omit<Handlers<'app'>, 'app.exportSupportInfo'> {
  return {
    'app.getVersion': () => version,
    'app.ping': () => 'pong',
    'app.openSiteLink': async (params) => {
      const key = fieldOf(params, 'key');
      if (!isSiteLinkKey(key)) return false;
      await shell.openExternal(siteUrl(key)).catch(() => undefined);
      return true;
    },
  };
}

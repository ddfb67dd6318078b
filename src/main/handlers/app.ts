/*
 * Answers the page's general requests from the desktop services: version, system text, a liveness
 * check, site links and the support export. The page names a site link by key and never by
 * address.
 */
import type { Desktop } from '@corvel/desktop';
import { isSiteLinkKey, siteUrl } from '#shared/site-links';
import { fieldOf } from '../fields';
import { exportSupportInfo } from '../support/support-export';
import { systemText } from '../support/system-text';
import type { Handlers } from './frame';

type AppHosts = Pick<Desktop, 'app' | 'shell' | 'dialogs' | 'windows'>;

export function appHandlers({ app, shell, dialogs, windows }: AppHosts): Handlers<'app'> {
  return {
    'app.getVersion': () => app.version,
    'app.getSystem': systemText,
    'app.ping': () => 'pong',
    'app.openSiteLink': async (params) => {
      const key = fieldOf(params, 'key');
      if (!isSiteLinkKey(key)) return false;
      // A failed opening is answered with false, just like an unknown key, so the page sees no
      // rejection.
      return shell.openExternal(siteUrl(key)).catch(() => false);
    },
    'app.exportSupportInfo': (params) => exportSupportInfo(dialogs, params, windows.focused()),
  };
}

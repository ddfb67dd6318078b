import { lookup } from '@corvel/i18n';
import { useCallback } from 'react';
import { type SiteLinkKey, siteUrl } from '#shared/site-links';
import { useSnackbar } from '../../kit';

/** Long enough to copy an address. */
const DURATION_MS = 15_000;

/** Opens a page of the official site in the browser, or says where it is. */
export function useSiteLink(): (key: SiteLinkKey) => void {
  const { show } = useSnackbar();
  return useCallback(
    async (key) => {
      if (await cvlClient.app.openSiteLink(key).catch(() => false)) return;
      const message = lookup('settings.info.site.failed', { address: siteUrl(key) });
      show({ severity: 'error', message, duration: DURATION_MS });
    },
    [show],
  );
}

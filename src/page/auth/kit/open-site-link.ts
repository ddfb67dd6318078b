import type { SiteLinkKey } from '#shared/site-links';

/** Opens a page of the official site in the browser; whether that worked shows there. */
export function openSiteLinkQuietly(key: SiteLinkKey): void {
  try {
    cvlClient.app.openSiteLink(key).catch(() => undefined);
  } catch {
    // Without a bridge there is nowhere to open it.
  }
}

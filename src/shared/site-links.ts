/** Origin of the official web site. */
export const SITE_ORIGIN = 'https://www.corvel.example';

/** The site's pages that the client may open. */
export const SITE_LINKS = {
  help: '/support',
  terms: '/legal/terms',
  privacy: '/legal/privacy',
  faq: '/support#faq',
  contact: '/support#contact',
} as const;

export type SiteLinkKey = keyof typeof SITE_LINKS;

export function isSiteLinkKey(value: unknown): value is SiteLinkKey {
  return typeof value === 'string' && Object.hasOwn(SITE_LINKS, value);
}

export function siteUrl(key: SiteLinkKey): string {
  return SITE_ORIGIN + SITE_LINKS[key];
}

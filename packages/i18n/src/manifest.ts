import { ENTRIES } from './dictionary';

export const MANIFEST = {
  dictionaryVersion: '1.0.0',
  freeze: true,
  locale: 'zh-CN',
  /** These five words name the same things everywhere: no text calls them otherwise. */
  topLevelTermsLocked: ['top.workspace', 'top.vault', 'top.delivery', 'top.contact-book', 'top.contact'],
  entryCount: Object.keys(ENTRIES).length,
} as const;

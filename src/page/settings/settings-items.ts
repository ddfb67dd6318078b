/*
 * Holds the tree of groups and items that the settings list draws, and derives everything else
 * from it: the union of item ids, the place of each item, and the check that turns a loose string
 * into an id. An item is therefore added in the tree alone, and then needs a case in SettingsPage
 * to have content.
 */
import type { TextKey } from '@corvel/i18n';

interface Entry {
  key: string;
  labelKey: TextKey;
}

/**
 * Item keys must be unique across groups, since SETTINGS_PLACES is keyed by them alone and a later
 * duplicate would replace the earlier one. The order is the one on screen, and a group's first
 * item is where its breadcrumb leads. `as const` keeps the keys literal, while `satisfies` checks
 * the shape without widening them.
 */
export const SETTINGS_GROUPS = [
  {
    key: 'account',
    labelKey: 'settings.v12.group.account',
    items: [
      { key: 'account-info', labelKey: 'settings.v12.item.account-info' },
      { key: 'profile', labelKey: 'settings.v12.item.profile' },
      { key: 'credentials', labelKey: 'settings.v12.item.credentials' },
      { key: 'privacy', labelKey: 'settings.v12.item.privacy' },
    ],
  },
  {
    key: 'hardware',
    labelKey: 'settings.v12.group.card-pc',
    items: [
      { key: 'card', labelKey: 'settings.v12.item.card' },
      { key: 'pin', labelKey: 'settings.v12.item.pin' },
      { key: 'computers', labelKey: 'settings.v12.item.computers' },
      { key: 'space-capacity', labelKey: 'settings.v12.item.space-capacity' },
      { key: 'loss', labelKey: 'settings.v12.item.loss' },
    ],
  },
  {
    key: 'software',
    labelKey: 'settings.v12.group.software',
    items: [{ key: 'update', labelKey: 'settings.v12.item.update' }],
  },
  {
    key: 'support',
    labelKey: 'settings.v12.group.support',
    items: [
      { key: 'check', labelKey: 'settings.v12.item.check' },
      { key: 'support-info', labelKey: 'settings.v12.item.support-info' },
      { key: 'faq', labelKey: 'settings.v12.item.faq' },
      { key: 'contact', labelKey: 'settings.v12.item.contact' },
    ],
  },
  {
    key: 'about',
    labelKey: 'settings.v12.group.about',
    items: [
      { key: 'about', labelKey: 'settings.v12.item.about' },
      { key: 'legal', labelKey: 'settings.v12.item.legal' },
      { key: 'third-party', labelKey: 'settings.v12.item.third-party' },
    ],
  },
] as const satisfies readonly (Entry & { items: readonly Entry[] })[];

type SettingsGroup = (typeof SETTINGS_GROUPS)[number];
export type SettingsItemId = SettingsGroup['items'][number]['key'];

/** Each item with the group that holds it. */
export const SETTINGS_PLACES = Object.fromEntries(
  SETTINGS_GROUPS.flatMap((group) => group.items.map(({ key, labelKey }) => [key, { labelKey, group }])),
) as Readonly<Record<SettingsItemId, { labelKey: TextKey; group: SettingsGroup }>>;

/**
 * Typed as plain strings so that unchecked input can be tested. A Set knows own members alone,
 * whereas `in` on SETTINGS_PLACES would also find inherited names such as 'constructor'.
 */
export const SETTINGS_ITEM_IDS: ReadonlySet<string> = new Set(Object.keys(SETTINGS_PLACES));

/** The value itself where it names an item. */
export function isSettingsItemId(value: string | null): SettingsItemId | null {
  return value !== null && SETTINGS_ITEM_IDS.has(value) ? (value as SettingsItemId) : null;
}

/*
 * Defines the report of check results for support and tests at run time that a value has exactly
 * that form. The union types, the label keys and `checkSupportInfo` all rest on the two constant
 * lists, so the check accepts a new entry at once, but the code compiles only when its label has a
 * key too.
 */
import type { TextKey } from '@corvel/i18n';

export const CHECK_CATEGORIES = ['software', 'account', 'card', 'space', 'vault', 'conversation'] as const;
export type CheckCategory = (typeof CHECK_CATEGORIES)[number];

export const CHECK_RESULTS = ['ok', 'action', 'restricted', 'incomplete', 'unknown', 'not-run'] as const;
export type CheckResult = (typeof CHECK_RESULTS)[number];

export const CAT_KEY: Readonly<Record<CheckCategory, TextKey>> = {
  software: 'settings.info.check.cat.software',
  account: 'settings.info.check.cat.account',
  card: 'settings.info.check.cat.card',
  space: 'settings.info.check.cat.space',
  vault: 'settings.info.check.cat.vault',
  conversation: 'settings.info.check.cat.conversation',
};

export const RES_KEY: Readonly<Record<CheckResult, TextKey>> = {
  ok: 'settings.info.check.res.ok',
  action: 'settings.info.check.res.action',
  restricted: 'settings.info.check.res.restricted',
  incomplete: 'settings.info.check.res.incomplete',
  unknown: 'settings.info.check.res.unknown',
  'not-run': 'settings.info.check.res.not-run',
};

/** All that may leave the client for its maker's support. */
export interface SupportInfo {
  /** Three numbers, such as "1.2.0". */
  appVersion: string;
  /** Such as "Windows 10.0". */
  os: string;
  /** UTC, in ISO form. */
  generatedAt: string;
  checks: Partial<Record<CheckCategory, CheckResult>>;
}

export interface SupportExportResult {
  state: 'saved' | 'cancelled' | 'exists' | 'failed' | 'privacy-failed';
}

/**
 * Anchored at both ends, so nothing can be appended: "1.2.0" passes, "1.2" and "1.2.0-beta" don't.
 */
const TEXT_FIELDS = {
  appVersion: /^\d{1,4}\.\d{1,4}\.\d{1,6}$/,
  os: /^(Windows|macOS|Linux) [\d.]{1,20}$/,
  generatedAt: /^\d{4}-\d\d-\d\dT\d\d:\d\d:\d\d(\.\d{1,3})?Z$/,
};

/** No field has room for free text, so nothing about the user can travel in one. */
export function checkSupportInfo(value: unknown): value is SupportInfo {
  // Must come first, since destructuring null or undefined would throw.
  if (!isPlainRecord(value)) return false;
  const { checks, ...texts } = value;
  const forms = Object.entries(TEXT_FIELDS);
  // Equal counts and every known name present leave no room for an extra field: a fourth text
  // fails the whole value. `checks` may be empty, but a category whose result is undefined fails.
  return (
    Object.keys(texts).length === forms.length &&
    forms.every(([name, form]) => typeof texts[name] === 'string' && form.test(texts[name])) &&
    isPlainRecord(checks) &&
    Object.entries(checks).every(
      ([category, result]) =>
        CHECK_CATEGORIES.some((known) => known === category) &&
        CHECK_RESULTS.some((known) => known === result),
    )
  );
}

/**
 * `typeof` gives "object" for null and arrays too; here they give "[object Null]" and "[object
 * Array]" and are refused.
 */
function isPlainRecord(value: unknown): value is Record<string, unknown> {
  return Object.prototype.toString.call(value) === '[object Object]';
}

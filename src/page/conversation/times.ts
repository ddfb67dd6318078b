/** Times in this computer's zone. Each is empty for a text that is no time. */

import { lookup } from '@corvel/i18n';
import { clockTimeOf, twoDigits } from '../lib/format-date';

/**
 * The length of a day without a clock change.
 */
const DAY_MS = 86_400_000;

/**
 * Midnight in local time, so two moments on the same calendar day give the same number.
 */
export const startOfDay = (at: Date): number =>
  new Date(at.getFullYear(), at.getMonth(), at.getDate()).getTime();

const monthAndDay = (at: Date) => `${twoDigits(at.getMonth() + 1)}-${twoDigits(at.getDate())}`;
const fullDate = (at: Date) => `${at.getFullYear()}-${monthAndDay(at)}`;
const shortDate = (at: Date, now: Date) =>
  at.getFullYear() === now.getFullYear() ? monthAndDay(at) : fullDate(at);
/** Rounded, for the days on which the clocks change. */
const daysAgo = (at: Date, now: Date) => Math.round((startOfDay(now) - startOfDay(at)) / DAY_MS);

/**
 * Null goes in as NaN because new Date(null) is the valid start of 1970. Null and an unreadable
 * text so both end as an empty string.
 */
function formatted(iso: string | null, format: (at: Date) => string): string {
  const at = new Date(iso ?? Number.NaN);
  return Number.isNaN(at.getTime()) ? '' : format(at);
}

export const formatIsoDate = (iso: string | null): string => formatted(iso, fullDate);

export const formatListTime = (iso: string | null, now: Date): string =>
  formatted(iso, (at) => (daysAgo(at, now) === 0 ? clockTimeOf(at) : shortDate(at, now)));

/**
 * Counts calendar days, not spans of 24 hours: 23:50 seen at 00:10 is yesterday. A time on a later
 * day gives a negative count and is written with its date.
 */
export function formatMessageTime(iso: string, now: Date): string {
  return formatted(iso, (at) => {
    const days = daysAgo(at, now);
    if (days === 0) return clockTimeOf(at);
    return days === 1
      ? lookup('conv.time.yesterday', { time: clockTimeOf(at) })
      : `${shortDate(at, now)} ${clockTimeOf(at)}`;
  });
}

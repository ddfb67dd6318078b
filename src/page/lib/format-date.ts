import { lookup } from '@corvel/i18n';

export const twoDigits = (value: number): string => String(value).padStart(2, '0');
export const clockTimeOf = (at: Date): string => `${twoDigits(at.getHours())}:${twoDigits(at.getMinutes())}`;

/** In this computer's time zone. Both are empty for a text that is no time. */
export function formatAssetDate(iso: string): { date: string; time: string } {
  const at = new Date(iso);
  if (Number.isNaN(at.getTime())) return { date: '', time: '' };
  return {
    date: lookup('assets.list.date', { y: at.getFullYear(), m: at.getMonth() + 1, d: at.getDate() }),
    time: clockTimeOf(at),
  };
}

/** To the minute, for a record that may be quoted; null for a time that can't be read. */
export function formatRecordTime(time: string | number | null, dateSeparator: '-' | '/'): string | null {
  const at = new Date(time ?? Number.NaN);
  if (Number.isNaN(at.getTime())) return null;
  const day = [at.getFullYear(), twoDigits(at.getMonth() + 1), twoDigits(at.getDate())].join(dateSeparator);
  return `${day} ${clockTimeOf(at)}`;
}

/** "2026/03/08 09:05", from milliseconds since 1970 or an ISO text. */
export const formatLocalTime = (time: number | string): string => formatRecordTime(time, '/') ?? '';

export function formatAssetDateTime(iso: string): string {
  const { date, time } = formatAssetDate(iso);
  return `${date} ${time}`.trim();
}

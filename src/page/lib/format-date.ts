import { lookup } from '@corvel/i18n';

const twoDigits = (value: number): string => String(value).padStart(2, '0');

/** In this computer's time zone. Both are empty for a text that is no time. */
export function formatAssetDate(iso: string): { date: string; time: string } {
  const at = new Date(iso);
  if (Number.isNaN(at.getTime())) return { date: '', time: '' };
  return {
    date: lookup('assets.list.date', { y: at.getFullYear(), m: at.getMonth() + 1, d: at.getDate() }),
    time: `${twoDigits(at.getHours())}:${twoDigits(at.getMinutes())}`,
  };
}

export function formatAssetDateTime(iso: string): string {
  const { date, time } = formatAssetDate(iso);
  return `${date} ${time}`.trim();
}

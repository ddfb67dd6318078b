/*
 * Turns a support record into labelled lines of text and saves them where the dialog says. The
 * value is checked first, then the user is asked, then the file is created; a failed write comes
 * back as a state and isn't thrown.
 */
import type { DesktopDialogs, DesktopWindow } from '@corvel/desktop';
import { lookup, type TextKey } from '@corvel/i18n';
import {
  CAT_KEY,
  CHECK_CATEGORIES,
  checkSupportInfo,
  RES_KEY,
  type SupportExportResult,
  type SupportInfo,
} from '#shared/support';
import { creating } from '../gm/files';
import { errorCode } from '../user-files/file-errors';

export function formatSupportInfo({ appVersion, os, generatedAt, checks }: SupportInfo): string {
  const line = (label: TextKey, value: string) => `${lookup(label)}：${value}\r\n`;
  // The order is that of CHECK_CATEGORIES, not of the record, and a category without a result adds
  // no line.
  const results = CHECK_CATEGORIES.map((category) => {
    const result = checks[category];
    return result ? line(CAT_KEY[category], lookup(RES_KEY[result])) : '';
  });
  return [
    line('settings.info.support.field.version', appVersion),
    line('settings.info.support.field.os', os),
    line('settings.info.support.field.time', generatedAt),
    '\r\n',
    ...results,
  ].join('');
}

/** Saves what the page sent where the user says, if it holds nothing else than it may, and never over a file. */
export async function exportSupportInfo(
  dialogs: Pick<DesktopDialogs, 'saveFile'>,
  value: unknown,
  owner?: DesktopWindow,
): Promise<SupportExportResult> {
  if (!checkSupportInfo(value)) return { state: 'privacy-failed' };
  // From 2026-03-04T05:06:07.089Z the first 16 characters end at the minute, which gives
  // 20260304-0506, without the colons that Windows forbids in file names.
  const stamp = value.generatedAt.slice(0, 16).replace(/[-:]/g, '').replace('T', '-');
  const path = await dialogs.saveFile(
    { defaultPath: `Corvel支持信息-${stamp}.txt`, filters: [{ name: 'Text', extensions: ['txt'] }] },
    owner,
  );
  if (!path) return { state: 'cancelled' };
  try {
    await creating(path, (file) => file.writeFile(formatSupportInfo(value)));
    return { state: 'saved' };
  } catch (error) {
    // EEXIST is told apart so that the user can be asked for another name.
    return { state: errorCode(error) === 'EEXIST' ? 'exists' : 'failed' };
  }
}

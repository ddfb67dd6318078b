/*
 * Exports a support record into a real temporary folder, where only the save dialog is a mock that
 * answers with a prepared name. The first case writes a file and then tries to write over it, the
 * next covers choices that yield no file, and the last feeds in records that must be turned away
 * before anyone is asked. The folder is shared and goes when the tests have ended.
 */
import { mkdtempSync, readFileSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { toWindows } from '@corvel/windows-files';
import { afterAll, expect, it, vi } from 'vitest';
import { exportSupportInfo } from './support-export';

const folder = mkdtempSync(join(tmpdir(), 'corvel-support-'));
afterAll(() => rmSync(folder, { recursive: true }));

const INFO = {
  appVersion: '1.2.0',
  os: 'Windows 10.0',
  generatedAt: '2026-03-04T05:06:07.089Z',
  checks: { vault: 'not-run', software: 'ok' },
};

/**
 * A null name passes through unchanged and plays a user who closes the dialog.
 */
const choosing = (name: string | null) => ({
  saveFile: vi.fn(async () => name && toWindows(join(folder, name))),
});

it('writes the record as a new text file, and never over one', async () => {
  const dialogs = choosing('info.txt');
  expect(await exportSupportInfo(dialogs, INFO)).toEqual({ state: 'saved' });
  expect(dialogs.saveFile).toHaveBeenCalledWith(
    { defaultPath: 'Corvel支持信息-20260304-0506.txt', filters: [{ name: 'Text', extensions: ['txt'] }] },
    undefined,
  );
  // Same name again, but another system and no checks, so the read below would show it if the
  // first text had been replaced.
  expect(await exportSupportInfo(dialogs, { ...INFO, os: 'Windows 0', checks: {} })).toEqual({
    state: 'exists',
  });
  // Software comes before vault although INFO names vault first. The last empty string follows the
  // closing line break.
  expect(readFileSync(join(folder, 'info.txt'), 'utf8').split('\r\n')).toEqual([
    '软件版本：1.2.0',
    '系统类型：Windows 10.0',
    '生成时间：2026-03-04T05:06:07.089Z',
    '',
    '软件环境：已确认可用',
    '个人资产：未执行：需要验证条件',
    '',
  ]);
});

// The second name lies in a folder that doesn't exist, so the write fails with another code than
// EEXIST.
it.each([
  [null, 'cancelled'],
  ['no such folder/info.txt', 'failed'],
])('answers the choice %s with "%s"', async (name, state) => {
  expect(await exportSupportInfo(choosing(name), INFO)).toEqual({ state });
});

it.each<[string, unknown]>([
  ['nothing', undefined],
  ['a list', [INFO]],
  ['another field', { ...INFO, user: '' }],
  ['a field in place of another', { ...INFO, os: undefined, phone: '13800000001' }],
  ['no checks', { ...INFO, checks: undefined }],
  ['a pre-release', { ...INFO, appVersion: '1.2.0-beta.1' }],
  ['a phone number in the version', { ...INFO, appVersion: '1.2.13800000001' }],
  ['a version inside a list', { ...INFO, appVersion: ['1.2.0'] }],
  ['a computer’s name', { ...INFO, os: 'Windows 10 DESKTOP-LI' }],
  ['a second line', { ...INFO, os: 'Windows 10.0\n13800000001' }],
  ['a local time', { ...INFO, generatedAt: '2026-03-04T13:06:07+08:00' }],
  ['checks as a list', { ...INFO, checks: [] }],
  ['checks as a map object', { ...INFO, checks: new Map([['card', 'ok']]) }],
  ['an unknown category', { ...INFO, checks: { constructor: 'ok' } }],
  ['a result in words', { ...INFO, checks: { card: 'C:\\Users\\li' } }],
])('refuses a record with %s, without a dialog', async (_case, value) => {
  const dialogs = choosing('refused.txt');
  expect(await exportSupportInfo(dialogs, value)).toEqual({ state: 'privacy-failed' });
  expect(dialogs.saveFile).not.toHaveBeenCalled();
});

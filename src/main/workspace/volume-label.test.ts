/*
 * Checks the outcome of `applySpaceVolumeLabel` together with the exact command lines it runs,
 * with a fake runner in place of the system's tools.
 */
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { mapDrive } from '@corvel/windows-files';
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { applySpaceVolumeLabel } from './volume-label';

const LABEL = 'C:\\Windows\\System32\\label.exe M: 加密空间';
const REGISTRY =
  'C:\\Windows\\System32\\reg.exe add HKCU\\Software\\Microsoft\\Windows\\CurrentVersion\\Explorer\\MountPoints2\\M /v _LabelFromReg /t REG_SZ /d 加密空间 /f';

let drives: string;
beforeEach(() => {
  drives = mkdtempSync(join(tmpdir(), 'drives-'));
  vi.stubEnv('CVL_DRIVES', drives);
  vi.stubEnv('SystemRoot', 'C:\\Windows');
  mapDrive('S', drives);
});
afterEach(() => {
  vi.unstubAllEnvs();
  rmSync(drives, { recursive: true });
});

it.each([
  ['m:\\', 'win32', [true], 'label', [LABEL]],
  ['M', 'win32', [false, true], 'explorer', [LABEL, REGISTRY]],
  ['M', 'win32', [], 'failed', [LABEL, REGISTRY]],
  ['10:', 'win32', [true], 'skipped', []],
  ['M:', 'linux', [true], 'skipped', []],
  // A letter of the simulated card's, which the system doesn't know.
  ['S:', 'win32', [true], 'skipped', []],
] as const)('%s on %s, the tools answering %j: %s', async (drive, platform, answers, outcome, commands) => {
  const ran: string[] = [];
  // `push` returns the new length, so the first call reads answer 0 and the second answer 1. A
  // call beyond the list rejects, which must count as a tool that failed.
  const run = async (program: string, args: string[]) =>
    answers[ran.push([program, ...args].join(' ')) - 1] ?? Promise.reject(new Error('no such program'));
  // The skipped rows all hold an answer of true, so their empty command list shows that no tool
  // was even tried.
  expect([await applySpaceVolumeLabel(drive, { platform, run }), ran]).toEqual([outcome, commands]);
});

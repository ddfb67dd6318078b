import { execFile } from 'node:child_process';
import { mappedEntry, windowsTool } from '@corvel/windows-files';
import { stripColon } from './layout';

export const SPACE_VOLUME_LABEL = '加密空间';

const TOOL_LIMIT_MS = 10_000;
const MOUNT_POINTS = 'HKCU\\Software\\Microsoft\\Windows\\CurrentVersion\\Explorer\\MountPoints2';

/** "explorer": the volume took no label, but this user's file manager shows the name. */
export type VolumeLabelOutcome = 'label' | 'explorer' | 'failed' | 'skipped';

export interface VolumeLabelOptions {
  platform?: NodeJS.Platform;
  /** Whether the program ended with status 0. */
  run?: (program: string, args: string[]) => Promise<boolean>;
  log?: (line: string) => void;
}

const runTool = (program: string, args: string[]) =>
  new Promise<boolean>((done) => {
    // With its input open, a tool that asks a question would wait out the limit.
    execFile(program, args, { windowsHide: true, timeout: TOOL_LIMIT_MS }, (error) =>
      done(!error),
    ).stdin?.end();
  });

/** Gives the drive its name in the file manager. Never fails: the space works without it. */
export async function applySpaceVolumeLabel(
  drive: string,
  { platform = process.platform, run = runTool, log }: VolumeLabelOptions = {},
): Promise<VolumeLabelOutcome> {
  const letter = stripColon(drive);
  if (platform !== 'win32' || !/^[A-Z]$/.test(letter)) return 'skipped';
  // The system doesn't know a letter of the simulated card's, and would give the name to its next drive there.
  if (mappedEntry(letter)) return 'skipped';
  const ran = (tool: 'label.exe' | 'reg.exe', ...args: string[]) =>
    run(windowsTool(tool, { platform, env: process.env }), args).catch(() => false);

  if (await ran('label.exe', `${letter}:`, SPACE_VOLUME_LABEL)) {
    log?.(`[volume-label] ${letter}: 卷标已设为「加密空间」`);
    return 'label';
  }
  const value = ['/v', '_LabelFromReg', '/t', 'REG_SZ', '/d', SPACE_VOLUME_LABEL, '/f'];
  if (await ran('reg.exe', 'add', `${MOUNT_POINTS}\\${letter}`, ...value)) {
    log?.(`[volume-label] ${letter}: 卷标写入失败 → 已设当前用户的资源管理器显示名「加密空间」`);
    return 'explorer';
  }
  log?.(`[volume-label] ${letter}: 显示名称设置失败（不影响加密空间使用）`);
  return 'failed';
}

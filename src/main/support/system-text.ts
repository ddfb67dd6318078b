import { platform, release } from 'node:os';

/** This computer's system as support is told it, such as "Windows 10.0": its version says no more than two numbers. */
export function systemText(): string {
  const names: Partial<Record<NodeJS.Platform, string>> = { win32: 'Windows', darwin: 'macOS' };
  return `${names[platform()] ?? 'Linux'} ${/^\d+\.\d+/.exec(release())?.[0] ?? '0'}`;
}

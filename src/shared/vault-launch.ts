import { fileNameOf } from './vault-names';

/** The folder at the root of the encrypted drive that takes the copies opened with an application. */
export const TEMP_OPEN_DIR = 'Corvel临时打开';

const HIGH_RISK_EXTENSIONS = new Set([
  ...['exe', 'msi', 'msix', 'appx', 'com', 'scr', 'pif', 'application', 'gadget', 'jar'],
  ...['bat', 'cmd', 'ps1', 'psm1', 'vbs', 'vbe', 'js', 'jse', 'wsf', 'wsh', 'hta'],
  ...['lnk', 'url', 'reg', 'cpl', 'msc', 'inf', 'dll', 'sys'],
]);

/**
 * Whether opening the asset could run it. Windows goes by the whole file name, and drops dots and blanks at its end:
 * an asset without extension that is called "run.bat" or ".cmd" runs too.
 */
export function isHighRisk({ name, extension }: { name: string; extension: string }): boolean {
  const parts = fileNameOf(name, extension)
    .split('.')
    .map((part) => part.trimEnd());
  const last = parts.findLastIndex((part) => part !== '');
  return last > 0 && HIGH_RISK_EXTENSIONS.has(parts[last]!.toLowerCase());
}

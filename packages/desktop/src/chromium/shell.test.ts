/*
 * Uses the exit codes of `true` and `false` as the opener's result; in the last row `true` would
 * succeed, so the refusal must come from the address.
 */
import { expect, it } from 'vitest';
import { createShell } from './shell';

it.skipIf(process.platform === 'win32').each([
  ['true', 'https://corvel.example/', true],
  ['false', 'https://corvel.example/', false],
  ['no-such-program', 'https://corvel.example/', false],
  ['true', 'file:///etc/passwd', false],
])('tells whether "%s" has opened %s', async (program, address, opened) => {
  const shell = createShell({ CVL_OPEN_PROGRAM: program }, async () => undefined);
  expect(await shell.openExternal(address)).toBe(opened);
});

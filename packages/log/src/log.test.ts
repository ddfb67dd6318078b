/*
 * Checks what reaches `console.error` when a fault is logged: its kind, code and source line may
 * appear, paths and foreign text may not. Each case logs through a silenced spy that is restored
 * afterwards.
 */
import { readFile } from 'node:fs/promises';
import { afterEach, expect, it, vi } from 'vitest';
import { log } from './index';

afterEach(() => void vi.restoreAllMocks());

function logged(line: string, fault?: unknown): unknown[] {
  const output = vi.spyOn(console, 'error').mockReturnValue();
  log.error(line, fault);
  return output.mock.calls.flat();
}

it('tells what failed, why and where, but not whose file it was', async () => {
  const cause = await readFile('/home/li/secret.pdf').catch((error: unknown) => error);
  // The message imitates a stack frame. Unless it is cut from the stack before places are sought,
  // `secret.js:1` would be printed as one.
  const fault = Object.assign(new Error('no\n    at /home/li/secret.js:1:1', { cause }), { reason: 'io' });
  const [line, ...more] = logged('[vault] import failed', fault);
  expect(line).toMatch(/^\[vault\] import failed · Error io \(log\.test\.ts:\d+.*\) from Error ENOENT/);
  expect(line).not.toMatch(/secret|\//);
  expect(more).toEqual([]);
});

it.each<[string, unknown]>([
  ['a thrown text', 'C:\\secret.pdf'],
  ['a thrown record', { path: 'C:\\secret.pdf' }],
  ['a code that is a sentence', Object.assign(new Error(), { code: 'no such file: secret.pdf' })],
])('prints nothing of %s', (_case, fault) => {
  expect(logged('[vault] failed', fault).join()).not.toContain('secret');
});

it('keeps foreign text from beginning a line or steering the terminal', () => {
  // A whole run such as `\r\n` becomes one space; ESC and U+2028 stand apart and give one each.
  expect(logged('[api] 500 a\r\n[card] b\u001b[2J\u2028c')).toEqual(['[api] 500 a [card] b [2J c']);
});

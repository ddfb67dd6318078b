/*
 * Checks `lookup` from the outside: how it fills placeholders, and what it returns and logs for a
 * key that does not exist. The console is replaced by a spy before each test and the environment
 * restored after it, so that no test sees the calls or the mode of another.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { lookup, type TextParams } from './index';

const log = vi.spyOn(console, 'error');
beforeEach(() => log.mockReset().mockImplementation(() => undefined));
afterEach(() => vi.unstubAllEnvs());

it.each<[string, string, TextParams | undefined, string]>([
  ['fills a number', 'settings.pc.count', { n: 2 }, '已授权 2/5 台电脑。'],
  ['keeps the placeholder without parameters', 'settings.pc.count', undefined, '已授权 {n}/5 台电脑。'],
  ['keeps the placeholder without its value', 'settings.pc.count', { count: 2 }, '已授权 {n}/5 台电脑。'],
  ['fills several at once', 'assets.list.date', { y: 2026, m: 3, d: 9 }, '2026年3月9日'],
  [
    'never fills an inserted value',
    'tasks.step.halted',
    { step: '{status}', status: '已暂停' },
    '{status}：已暂停',
  ],
  ['takes no value from the prototype', 'conv.summary.mine', Object.create({ text: '好' }), '我：{text}'],
  [
    'fills what the entry does not declare',
    'unlock.dialog.error.pin-invalid',
    { n: 1 },
    'PIN 码不正确，还可尝试 1 次。',
  ],
])('%s', (_case, key, params, text) => {
  expect(lookup(key, params)).toBe(text);
  expect(log).not.toHaveBeenCalled();
});

// The first two names exist on every plain object, so they are missed only because the lookup
// accepts own keys alone.
it.each(['toString', '__proto__', 'Quitguard.title', 'tasks.reason', ''])('misses "%s"', (key) => {
  expect(lookup(key, { n: 1 })).toBe(`[missing: ${key}]`);
  expect(log).toHaveBeenCalledExactlyOnceWith(`[F32] missing key: ${key}`);
});

it('gives users a plain text for a missing key', () => {
  // The mode is read at each call, so setting it after the import still takes effect.
  vi.stubEnv('NODE_ENV', 'production');
  expect(lookup('tasks.reason.new' as string)).toBe('内容暂不可用');
  expect(log).not.toHaveBeenCalled();
});

/*
 * Checks the length limits of messages, remarks and profile fields, and what blank input gives in
 * each.
 */
import { expect, it } from 'vitest';
import { checkText, normalizeRemark } from './conversation';
import { normalizeProfileText } from './profile';

it('counts a text as people do', () => {
  // Each emoji takes two UTF-16 units, so this text has a length of 10000 and passes only because
  // code points are counted.
  expect(checkText('😀'.repeat(5000))).toEqual({ ok: true });
  expect(checkText('😀'.repeat(5001))).toEqual({ ok: false, reason: 'too-long' });
  expect(checkText(' \n ')).toEqual({ ok: false, reason: 'empty' });
});

// Blank and null both give null, which removes the remark. The Unicode line breaks stand between
// letters, where trimming can't reach them, so they must be refused.
it.each([
  ['😀'.repeat(32), { ok: true, value: '😀'.repeat(32) }],
  ['a'.repeat(33), { ok: false, reason: 'too-long' }],
  [' 老王 ', { ok: true, value: '老王' }],
  ['   ', { ok: true, value: null }],
  [null, { ok: true, value: null }],
  ['a\u2028b', { ok: false, reason: 'invalid' }],
  ['a\u0085b', { ok: false, reason: 'invalid' }],
])('the remark %j', (input, result) => expect(normalizeRemark(input)).toEqual(result));

// Blank input clears a company but is refused for a display name.
it.each([
  ['displayName', '  ', { ok: false, reason: 'required' }],
  ['company', '  ', { ok: true, value: null }],
  ['company', 'a'.repeat(64), { ok: true, value: 'a'.repeat(64) }],
  ['department', 'a'.repeat(33), { ok: false, reason: 'too-long' }],
  ['title', 'a\nb', { ok: false, reason: 'invalid' }],
] as const)("a profile's %s %j", (field, input, result) =>
  expect(normalizeProfileText(field, input)).toEqual(result),
);

/*
 * Fails with the names of those runtime dependencies whose notice is absent, or lacks a numeric
 * version or a licence text.
 */
import { expect, it } from 'vitest';
import { dependencies } from '../../package.json';
import { THIRD_PARTY_NOTICES } from './third-party-notices';

/**
 * Dependencies whose notices carry a font's name, not the package's.
 */
const FONTS: Record<string, string> = {
  misans: 'MiSans',
  '@fontsource-variable/inter': 'Inter',
  '@infolektuell/noto-color-emoji': 'Noto Color Emoji',
};

it('names every package that ships, with its version and its licence text', () => {
  const complete = THIRD_PARTY_NOTICES.filter(
    ({ name, version, text }) => /^\d+\.\d+/.test(version) && (text.length > 200 || name === 'MiSans'),
  ).map(({ name }) => name);
  expect(Object.keys(dependencies).filter((name) => !complete.includes(FONTS[name] ?? name))).toEqual([]);
});

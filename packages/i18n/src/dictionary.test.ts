/*
 * Checks the dictionary as data: the category of its locked terms, the declared placeholders
 * against those in the texts, and the form of each text. Most checks filter `rows` down to the
 * offenders, so a failure shows the entries concerned.
 */
import { expect, it } from 'vitest';
import { SITE_ORIGIN } from '../../../src/shared/site-links';
import { type DictionaryEntry, ENTRIES } from './dictionary';
import { MANIFEST } from './manifest';

const rows: [string, DictionaryEntry][] = Object.entries(ENTRIES);

it('locks terms that it holds', () => {
  const categories = MANIFEST.topLevelTermsLocked.map((key) => ENTRIES[key].category);
  expect(new Set(categories)).toEqual(new Set(['top-level-term']));
});

it('declares the placeholders that the texts hold, but for four old rows', () => {
  const held = ({ text }: DictionaryEntry) => [...text.matchAll(/\{([^{}]*)\}/g)].map((match) => match[1]);
  // The joined names are compared, so order and repetition count too; an entry without `params`
  // must hold no placeholder.
  const different = rows.filter(([, entry]) => held(entry).join() !== (entry.params ?? []).join());
  expect(different.map(([key]) => key).sort()).toEqual([
    'change-pin.dialog.error.old-incorrect',
    'f09a.conflict.body-multi',
    'onboard.dialog.error.pin-invalid',
    'unlock.dialog.error.pin-invalid',
  ]);
});

it('has a clean text in every row: no stray blank, no lone brace, no Latin punctuation after Chinese', () => {
  const stray = /^$|^\s|\s$|\s{2}|[{}]|[\u4e00-\u9fff][,;!?]/;
  // A well-formed placeholder becomes "#", so that any brace left over is a stray one. Removing it
  // altogether would turn "a {n} b" into a false double blank.
  const bare = (text: string) => text.replace(/\{[A-Za-z][A-Za-z0-9]*\}/g, '#');
  expect(rows.filter(([, { text }]) => stray.test(bare(text)))).toEqual([]);
});

it('names the address of the official site as the client opens it', () => {
  expect(ENTRIES['settings.info.site.desc'].text).toContain(`（${new URL(SITE_ORIGIN).host}）`);
});

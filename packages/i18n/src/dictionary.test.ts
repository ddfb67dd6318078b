import { expect, it } from 'vitest';
import { SITE_ORIGIN } from '../../../src/shared/site-links';
import { type DictionaryEntry, ENTRIES } from './dictionary';
import { MANIFEST } from './manifest';

const rows: [string, DictionaryEntry][] = Object.entries(ENTRIES);

it('holds every entry, in the agreed number of each category', () => {
  const counts: Record<string, number> = {};
  for (const [, { category }] of rows) counts[category] = (counts[category] ?? 0) + 1;
  expect(counts).toEqual({
    state: 1110,
    cta: 463,
    error: 434,
    navigation: 318,
    'field-label': 263,
    wait: 72,
    'empty-state': 55,
    risk: 41,
    meta: 40,
    'top-level-term': 6,
    'bootstrap-fallback': 2,
    'runtime-fallback': 1,
  });
  expect(MANIFEST.entryCount).toBe(2805);
});

it('declares the placeholders that the texts hold, but for four old rows', () => {
  const held = ({ text }: DictionaryEntry) => [...text.matchAll(/\{([^{}]*)\}/g)].map((match) => match[1]);
  const names = new Set(rows.flatMap(([, entry]) => held(entry)));
  const different = rows.filter(([, entry]) => held(entry).join() !== (entry.params ?? []).join());

  expect(rows.filter(([, entry]) => held(entry).length > 0)).toHaveLength(148);
  expect(rows.filter(([, entry]) => entry.params)).toHaveLength(145);
  expect(names.size).toBe(48);
  expect(different.map(([key]) => key).sort()).toEqual([
    'change-pin.dialog.error.old-incorrect',
    'f09a.conflict.body-multi',
    'onboard.dialog.error.pin-invalid',
    'unlock.dialog.error.pin-invalid',
  ]);
});

it('has a clean text in every row: no stray blank, no lone brace, no Latin punctuation after Chinese', () => {
  const stray = /^$|^\s|\s$|\s{2}|[{}]|[\u4e00-\u9fff][,;!?]/;
  const bare = (text: string) => text.replace(/\{[A-Za-z][A-Za-z0-9]*\}/g, '#');
  expect(rows.filter(([, { text }]) => stray.test(bare(text)))).toEqual([]);
});

it('names the address of the official site as the client opens it', () => {
  expect(ENTRIES['settings.info.site.desc'].text).toContain(`（${new URL(SITE_ORIGIN).host}）`);
});

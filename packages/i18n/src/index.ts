import { log } from '@corvel/log';
import { type DictionaryEntry, ENTRIES } from './dictionary';

export { type DictionaryEntry, ENTRIES, type TextCategory } from './dictionary';

export type TextKey = keyof typeof ENTRIES;
export type TextParams = Readonly<Record<string, string | number>>;

export const RUNTIME_FALLBACK_KEY = 'meta.runtime-fallback.generic';
export const HARDCODED_FALLBACK = '内容暂不可用';

const PLACEHOLDER = /\{([A-Za-z][A-Za-z0-9]*)\}/g;

/**
 * The text of a key, its placeholders filled. A key written out in the code has to exist; one that arrives as a
 * string, such as the reason of a job, may turn out to be missing and then gives a text that says so.
 */
export function lookup<K extends string>(
  key: K & (string extends K ? unknown : TextKey),
  params?: TextParams,
): string {
  const entry = entryOf(key);
  if (entry) return interpolate(entry.text, params);
  if (!isDev()) return safeRuntimeFallback();
  log.error(`[F32] missing key: ${key}`);
  return `[missing: ${key}]`;
}

function entryOf(key: string): DictionaryEntry | undefined {
  return Object.hasOwn(ENTRIES, key) ? ENTRIES[key as TextKey] : undefined;
}

/** One pass: what a value holds is never taken for a placeholder. */
export function interpolate(text: string, params?: TextParams): string {
  if (!params) return text;
  return text.replace(PLACEHOLDER, (placeholder, name: string) =>
    Object.hasOwn(params, name) ? String(params[name]) : placeholder,
  );
}

/** The build puts its mode in here. */
export function isDev(): boolean {
  return process.env.NODE_ENV !== 'production';
}

export function safeRuntimeFallback(): string {
  return entryOf(RUNTIME_FALLBACK_KEY)?.text ?? HARDCODED_FALLBACK;
}

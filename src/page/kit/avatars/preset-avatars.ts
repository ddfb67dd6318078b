/** Every picture of the folder by its path. */
const pictures = import.meta.glob<string>('./pictures/*.webp', {
  eager: true,
  query: '?url',
  import: 'default',
});

const numbers = (count: number) => Array.from({ length: count }, (_, index) => index + 1);
const ids = [
  ...['f', 'g', 'h', 'i'].flatMap((series) =>
    ['m', 'f'].flatMap((kind) => numbers(4).map((number) => `${series}${number}-${kind}`)),
  ),
  ...numbers(8).map((number) => `e${number}`),
];

/** The pictures offered as ready-made avatars, as addresses that the page can show and fetch. */
export const PRESET_AVATARS: readonly string[] = Object.freeze(
  ids.map((id) => {
    const url = pictures[`./pictures/${id}.webp`];
    if (url === undefined) throw new Error(`缺少系统头像 ${id}.webp`);
    return url;
  }),
);

/** Always the same picture for the same text. */
export function pickPresetAvatar(text: string): string {
  let hash = 0;
  for (let index = 0; index < text.length; index++) hash = (Math.imul(hash, 31) + text.charCodeAt(index)) | 0;
  return PRESET_AVATARS[Math.abs(hash) % PRESET_AVATARS.length]!;
}

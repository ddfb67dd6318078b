/** The picture of a profile, which comes as the base64 text of a WebP file, as an image source. */
export const avatarDataUrl = (data: string): string => `data:image/webp;base64,${data}`;

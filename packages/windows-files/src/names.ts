/**
 * A name that others chose, as the name of one file: it can lead to no other folder, drive, stream or device, and
 * can't show its ending as another.
 */
export function bareFileName(name: string): string {
  const plain = name.replace(/[<>:"/\\|?*\p{Cc}\p{Bidi_Control}]/gu, '_').replace(/[. ]+$/, '');
  return plain === '' || /^(con|conin\$|conout\$|prn|aux|nul|(com|lpt)[\d¹²³]) *(\.|$)/i.test(plain)
    ? `_${plain}`
    : plain;
}

/** The longest name of a file under Windows. */
const NAME_MAX_UNITS = 255;
const KEPT_END = 32;

/** A name that is too long loses its middle, so that its ending stays. */
export function shortFileName(name: string): string {
  return name.length > NAME_MAX_UNITS
    ? name.slice(0, NAME_MAX_UNITS - KEPT_END) + name.slice(-KEPT_END)
    : name;
}

/**
 * A name that others chose, as the name of one file: it can lead to no other folder, drive, stream or device, and
 * can't show its ending as another.
 */
export function bareFileName(name: string): string {
  // Cut first: trimming takes seconds over a name made of thousands of dots.
  const plain = shortFileName(name)
    .replace(/[<>:"/\\|?*\p{Cc}\p{Cs}\p{Bidi_Control}]/gu, '_')
    .replace(/[. ]+$/, '');
  return plain === '' || /^(con|conin\$|conout\$|prn|aux|nul|(com|lpt)[\d¹²³]) *(\.|$)/i.test(plain)
    ? `_${plain}`
    : plain;
}

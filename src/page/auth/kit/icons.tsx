/*
 * Supplies the glyphs for the password eye and the checkbox. The eyes are strokes drawn through
 * the shared `StrokeIcon`, the boxes are plain svg elements. The caller's props are spread last,
 * so they win over the defaults set here.
 */
import { AddPersonIcon, type GlyphProps, type SizedGlyphProps, StrokeIcon } from '../../kit';

export const EyeOpenIcon = (props: SizedGlyphProps) => (
  <StrokeIcon strokeWidth={1.75} {...props}>
    <path d="M2.5 12c1.7-3.6 5-6 9.5-6s7.8 2.4 9.5 6c-1.7 3.6-5 6-9.5 6s-7.8-2.4-9.5-6Z" />
    <circle cx="12" cy="12" r="3" />
  </StrokeIcon>
);

export const EyeClosedIcon = (props: SizedGlyphProps) => (
  <StrokeIcon strokeWidth={1.75} {...props}>
    <path d="M2.5 8.5c1.7 3.6 5 6 9.5 6s7.8-2.4 9.5-6M5 11.7l-2 2.8M19 11.7l2 2.8M9.2 14.2l-.9 3.3M14.8 14.2l.9 3.3" />
  </StrokeIcon>
);

/**
 * The square runs from 4 to 20, and half of the 1.8 stroke lies outside it, so the outline reaches
 * from 3.1 to 20.9. The checked glyph fills the same extent, which keeps the box from changing
 * size when toggled.
 */
export const CheckboxIcon = (props: GlyphProps) => (
  <svg viewBox="0 0 24 24" aria-hidden="true" focusable="false" {...props}>
    <rect x="4" y="4" width="16" height="16" rx="4" fill="none" stroke="currentColor" strokeWidth="1.8" />
  </svg>
);

/**
 * The even-odd rule turns the inner tick into a hole, so the background shows through it.
 */
export const CheckboxCheckedIcon = (props: GlyphProps) => (
  <svg viewBox="0 0 24 24" aria-hidden="true" focusable="false" {...props}>
    <path
      fill="currentColor"
      fillRule="evenodd"
      d="M8 3.1h8A4.9 4.9 0 0 1 20.9 8v8a4.9 4.9 0 0 1-4.9 4.9H8A4.9 4.9 0 0 1 3.1 16V8A4.9 4.9 0 0 1 8 3.1Zm8.8 6.5a.9.9 0 0 0-1.3-1.2l-4.7 5-2.3-2.3a.9.9 0 1 0-1.27 1.27l2.95 2.95a.9.9 0 0 0 1.3-.02l5.32-5.7Z"
    />
  </svg>
);

export const RegisterSuccessIcon = AddPersonIcon;

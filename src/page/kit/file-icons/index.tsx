/*
 * Draws the picture for a file kind as inline SVG. FileKindIcon chooses the branch: the folder and
 * the plain file have components of their own, while the other kinds look up a tint and a mark in
 * FACES. DocumentIconShape lays that mark on a sheet with a folded corner, which the plain file
 * uses too, without a mark. All of them end in Picture, whose SVG root takes the caller's props.
 */
import { type ReactNode, type SVGProps, useId } from 'react';
import type { FileIconKind } from './file-icon-kind';

export { FILE_ICON_KINDS, type FileIconKind, fileIconKind } from './file-icon-kind';

/** Decoration only: the file's name stands beside it. Whatever is passed lands on the SVG root. */
type PictureProps = SVGProps<SVGSVGElement>;

/**
 * The spread comes last, so a viewBox, a size or an aria attribute that is passed in replaces the
 * default above it. The children of the SVG arrive through the same props.
 */
function Picture(props: PictureProps) {
  return (
    <svg
      xmlns="http://www.w3.org/2000/svg"
      viewBox="0 0 40 40"
      fill="none"
      aria-hidden="true"
      focusable="false"
      {...props}
    />
  );
}

/** What a document shows besides its sheet: the tint, and the mark in white unless it brings its own colour. */
interface Face {
  /**
   * Fills the sheet. The folded corner is translucent white over it, so the corner follows the
   * tint without a colour of its own.
   */
  tint: string;
  /**
   * Drawn in the sheet's own coordinates, 40 by 40, and painted after the fold.
   */
  mark?: ReactNode;
  /** Keeps a mark that touches the edge inside the picture. */
  clipped?: boolean;
}

/**
 * Marks spread this first, so that an attribute written after it wins: ai and psd replace the
 * white stroke that way. The const assertion keeps the literal types that the SVG attributes ask
 * for.
 */
const lines = { stroke: '#fff', strokeLinecap: 'round', strokeLinejoin: 'round' } as const;

/**
 * The Record type makes this table complete: a kind added to the union doesn't compile until it
 * has a face here or is excluded like the folder and the plain file.
 */
const FACES: Record<Exclude<FileIconKind, 'folder' | 'file'>, Face> = {
  word: {
    tint: '#4586F9',
    mark: <path {...lines} strokeWidth="2" d="M14 19h12M14 23.5h12M14 28h12M14 32.5h5.5" />,
  },
  excel: {
    tint: '#00A76F',
    mark: (
      <path
        {...lines}
        strokeWidth="1.8"
        d="M16 18.9h8a2.2 2.2 0 0 1 2.2 2.2v8a2.2 2.2 0 0 1-2.2 2.2h-8a2.2 2.2 0 0 1-2.2-2.2v-8a2.2 2.2 0 0 1 2.2-2.2ZM13.8 23.1h12.4M13.8 27.2h12.4M18.6 23.1v8.2"
      />
    ),
  },
  ppt: {
    tint: '#F56B36',
    mark: (
      <g fill="#fff">
        <path opacity=".48" d="M18.5 19a6.75 6.75 0 1 0 6.75 6.75H19.5a1 1 0 0 1-1-1V19Z" />
        <path d="M20.75 18.2c0-.5.42-.9.92-.83a6.75 6.75 0 0 1 5.76 5.76c.07.5-.33.92-.83.92h-4.85a1 1 0 0 1-1-1V18.2Z" />
      </g>
    ),
  },
  pdf: {
    tint: '#E94848',
    mark: (
      <path
        {...lines}
        strokeWidth="1.7"
        d="M20 18.4C18.8 18.4 17.6 19.5 17.2 21.2C16.8 23 17.1 25.3 18.2 27.2C19.4 29.1 21.2 30.6 22.9 31.1C24.6 31.6 26.1 31.1 26.8 30.1C27.4 29.1 27 27.5 25.7 26.2C24.4 25 22.2 24.2 20 24.2C17.8 24.2 15.6 25 14.3 26.2C13 27.5 12.6 29.1 13.2 30.1C13.9 31.1 15.4 31.6 17.1 31.1C18.8 30.6 20.6 29.1 21.8 27.2C22.9 25.3 23.2 23 22.8 21.2C22.4 19.5 21.2 18.4 20 18.4Z"
      />
    ),
  },
  img: {
    tint: '#22C55E',
    clipped: true,
    mark: (
      <>
        <rect {...lines} strokeWidth="1.8" x="12.9" y="18.9" width="14.2" height="12.4" rx="2.8" />
        <path
          fill="#fff"
          d="M13.6 28.6l3-3.3a1.3 1.3 0 0 1 1.9 0l2.2 2.3 1-1a1.3 1.3 0 0 1 1.8 0l2.9 2.8v.1a2 2 0 0 1-2 1.6h-8.8a2 2 0 0 1-2-2v-.5Z"
        />
        <circle fill="#fff" cx="23" cy="22.9" r="1.4" />
      </>
    ),
  },
  audio: {
    tint: '#8E33FF',
    clipped: true,
    mark: (
      <g fill="#fff">
        <path d="M16.2 21.1c0-.95.65-1.78 1.57-2l6.5-1.6A1.6 1.6 0 0 1 26.25 19v9.6h-1.8v-6.4l-6.45 1.6v6.3h-1.8v-9Z" />
        <ellipse cx="15.5" cy="30.1" rx="2.5" ry="2.2" />
        <ellipse cx="23.75" cy="28.6" rx="2.5" ry="2.2" />
      </g>
    ),
  },
  video: {
    tint: '#FF5630',
    mark: (
      <g fill="#fff">
        <path
          fillRule="evenodd"
          d="M14.5 19.5h6a3 3 0 0 1 3 3v5a3 3 0 0 1-3 3h-6a3 3 0 0 1-3-3v-5a3 3 0 0 1 3-3Zm1.5 3.2v4.6c0 .4.43.64.77.43l3.7-2.3a.5.5 0 0 0 0-.86l-3.7-2.3a.5.5 0 0 0-.77.43Z"
        />
        <path
          opacity=".4"
          d="m24.75 23.6 2.3-1.7a.9.9 0 0 1 1.45.72v4.76a.9.9 0 0 1-1.45.72l-2.3-1.7v-2.8Z"
        />
      </g>
    ),
  },
  zip: {
    tint: '#FFCD66',
    clipped: true,
    mark: (
      <g fill="#fff">
        <path
          opacity=".48"
          d="M17 0h3v3h-3zM20 3h3v3h-3zM17 6h3v3h-3zM20 9h3v3h-3zM17 12h3v3h-3zM20 15h3v3h-3z"
        />
        <path
          fillRule="evenodd"
          d="M18.3 19.5h3.4c.7 0 1.27.53 1.33 1.22l.64 7.6a3.68 3.68 0 1 1-7.34 0l.64-7.6c.06-.69.63-1.22 1.33-1.22Zm.7 7.25a1 1 0 0 0-1 1v1a1 1 0 0 0 1 1h2a1 1 0 0 0 1-1v-1a1 1 0 0 0-1-1h-2Z"
        />
      </g>
    ),
  },
  ai: {
    tint: '#3B1F03',
    clipped: true,
    mark: (
      <path
        {...lines}
        stroke="#FF860D"
        strokeWidth="2.1"
        d="m12.5 31 4.3-12h.6l4.3 12M14 27.4h6.2M26 19v12"
      />
    ),
  },
  psd: {
    tint: '#002542',
    clipped: true,
    mark: (
      <path
        {...lines}
        stroke="#31A8FF"
        strokeWidth="2.1"
        d="M13 31V19h3.3a3.75 3.75 0 0 1 0 7.5H13M27.4 24.1c-.7-.6-1.6-.9-2.6-.9-1.3 0-2.3.6-2.3 1.7 0 2.6 5.1 1.3 5.1 4.1 0 1.3-1.1 2-2.6 2-1.1 0-2.1-.4-2.8-1"
      />
    ),
  },
};

/** The folded corner's shadow: only outside the corner, and under it. */
function FileIconShadowFilter({ id }: { id: string }) {
  // The corner's fill has an alpha of only .24, so the first matrix multiplies it by 127, which
  // clamps to a solid shape. That shape is moved down by 2 and blurred, and "out" removes what
  // lies beneath the corner, where the shadow would show through the translucent white. The second
  // matrix leaves black at .04. The region is in user units and has room below the corner, which
  // ends near y 12, for the offset and the blur.
  return (
    <filter id={id} x="20" y="-4" width="22" height="24" filterUnits="userSpaceOnUse">
      <feColorMatrix in="SourceAlpha" values="0 0 0 0 0  0 0 0 0 0  0 0 0 0 0  0 0 0 127 0" result="shape" />
      <feOffset dy="2" />
      <feGaussianBlur stdDeviation="1" />
      <feComposite in2="shape" operator="out" />
      <feColorMatrix values="0 0 0 0 0  0 0 0 0 0  0 0 0 0 0  0 0 0 .04 0" result="shadow" />
      <feMerge>
        <feMergeNode in="shadow" />
        <feMergeNode in="SourceGraphic" />
      </feMerge>
    </filter>
  );
}

/**
 * Returns only the contents of an SVG, so it has to stand inside a Picture. useId stays the same
 * over the renders of one instance; the replacement drops characters such as colons, so that the
 * id can stand in url(#...) without escaping.
 */
function DocumentIconShape({ tint, mark, clipped }: Face) {
  // Each picture refers to definitions of its own: removing one from the page must not undress another.
  const id = useId().replace(/[^\w-]/g, '');
  // SVG paints in document order: the sheet, then the fold with its shadow, then the mark on top.
  const sheet = (
    <>
      <path
        fill={tint}
        d="M8.5 0h15.8c1.06 0 2.08.42 2.83 1.17l8.7 8.7A4 4 0 0 1 37 12.7v21.8a5.5 5.5 0 0 1-5.5 5.5h-23A5.5 5.5 0 0 1 3 34.5v-29A5.5 5.5 0 0 1 8.5 0Z"
      />
      <g filter={`url(#fold-${id})`}>
        <path
          fill="#fff"
          fillOpacity=".24"
          shapeRendering="crispEdges"
          d="M25.2.1a4 4 0 0 1 1.93 1.07l8.7 8.7a4 4 0 0 1 1.07 1.93h-7.7a4 4 0 0 1-4-4V.1Z"
        />
      </g>
      {mark}
    </>
  );
  // The clip path is defined only when the sheet is wrapped in the group that refers to it. It
  // covers 0 to 40 both ways, so the zip's teeth, which begin at y 0, can't bleed over the top
  // edge.
  return (
    <>
      <defs>
        <FileIconShadowFilter id={`fold-${id}`} />
        {clipped && (
          <clipPath id={`clip-${id}`}>
            <path d="M0 0h40v40H0z" />
          </clipPath>
        )}
      </defs>
      {clipped ? <g clipPath={`url(#clip-${id})`}>{sheet}</g> : sheet}
    </>
  );
}

/**
 * The darker back is painted first. The front and the tab share one yellow and cover it, except
 * for the strip above y 10 to the right of the tab.
 */
const FolderIcon = (props: PictureProps) => (
  <Picture {...props}>
    <path fill="#F9B552" d="M10 5.5h25a5 5 0 0 1 5 5V24H10V5.5Z" />
    <path fill="#FFCF5C" d="M5 10h30a5 5 0 0 1 5 5v18a5 5 0 0 1-5 5H5a5 5 0 0 1-5-5V15a5 5 0 0 1 5-5Z" />
    <path
      fill="#FFCF5C"
      d="M5 2h8.2c1.5 0 2.9.67 3.85 1.83L21.5 9.5c1.7 2.1.2 5.5-2.5 5.5H0V7a5 5 0 0 1 5-5Z"
    />
  </Picture>
);

/**
 * The box is one unit taller than the sheet and the sheet is moved down by one, so it spans y 1 to
 * 41 with a free unit above it.
 */
const GenericFileIcon = (props: PictureProps) => (
  <Picture viewBox="0 0 40 41" {...props}>
    <g transform="translate(0 1)">
      <DocumentIconShape tint="#C4CDD5" />
    </g>
  </Picture>
);

/**
 * kind is taken out of the props here, or it would land on the SVG root as an unknown attribute.
 */
export function FileKindIcon({ kind, ...rest }: PictureProps & { kind: FileIconKind }) {
  if (kind === 'folder') return <FolderIcon {...rest} />;
  // These two returns also narrow kind to the keys of FACES, without which the lookup below
  // wouldn't compile.
  if (kind === 'file') return <GenericFileIcon {...rest} />;
  const face = FACES[kind];
  // By the types a face is always found. A kind from outside them for which the lookup gives
  // undefined draws nothing instead of failing.
  return face ? (
    <Picture {...rest}>
      <DocumentIconShape {...face} />
    </Picture>
  ) : null;
}

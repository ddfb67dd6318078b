/*
 * Draws the page's glyphs as inline SVG, in a 24-unit box unless a glyph brings its own, and in
 * the current text colour. An icon hands its props to a frame, which may be stroked, filled,
 * two-tone or a single path, and the frame hands them on to Glyph, which puts them on the SVG
 * root. Two-tone icons with path data from the outlines module turn it into faded and full paths
 * through layers. Frames with a size set width and height; the others leave both to the holder.
 */
import type { ReactNode, SVGProps } from 'react';
import { type Outline, outlines } from './outlines';

/** Whatever a glyph doesn't use itself lands on its SVG root, over the glyph's own attributes. */
export type GlyphProps = SVGProps<SVGSVGElement>;
/** Glyphs with a size of their own; the others take the size of the slot that holds them. */
export type SizedGlyphProps = GlyphProps & { size?: number };

/** Decoration only: whoever holds a glyph carries the name for assistive technology. */
function Glyph(props: GlyphProps) {
  // The spread stands last, so what a frame sets replaces these defaults. The download and upload
  // icons bring their 512-unit viewBox this way.
  return (
    <svg
      xmlns="http://www.w3.org/2000/svg"
      viewBox="0 0 24 24"
      aria-hidden="true"
      focusable="false"
      {...props}
    />
  );
}

/**
 * fill has to be none, since SVG otherwise fills even an open path with black.
 */
const strokes = {
  fill: 'none',
  stroke: 'currentColor',
  strokeWidth: 1.5,
  strokeLinecap: 'round',
  strokeLinejoin: 'round',
} as const;

/** Keeps the whole box as the extent of a drawing that doesn't fill it. */
const extent = <path d="M0 0h24v24H0z" stroke="none" fill="none" />;

// Frames

export function StrokeIcon({ size = 20, children, ...rest }: SizedGlyphProps) {
  // Order decides here: the width of 2 overrides the 1.5 from strokes, and the caller's props
  // override both, as well as size. The stroke scales with the box, so at size 20 it is 2 × 20 /
  // 24, about 1.7 pixels wide.
  return (
    <Glyph {...strokes} strokeWidth={2} width={size} height={size} {...rest}>
      {extent}
      {children}
    </Glyph>
  );
}

export function FilledIcon({ size = 20, children, ...rest }: SizedGlyphProps) {
  // The fill on the root is inherited by the children. extent sets its own fill to none, or the
  // box would be painted solid.
  return (
    <Glyph fill="currentColor" width={size} height={size} {...rest}>
      {extent}
      {children}
    </Glyph>
  );
}

export function DuotoneIcon({ children, ...rest }: GlyphProps) {
  // The fill sits on an inner group, so a fill passed by the caller stops at the root and doesn't
  // reach the paths; the colour is changed through CSS color.
  return (
    <Glyph {...rest}>
      <g fill="currentColor">{children}</g>
    </Glyph>
  );
}

/**
 * d is taken out so that it reaches the path and not the root. Under the even-odd rule a subpath
 * inside another becomes a hole, whichever way it was drawn.
 */
export function FilledPathIcon({ d, ...rest }: GlyphProps & { d: string }) {
  return (
    <Glyph {...rest}>
      <path fill="currentColor" fillRule="evenodd" clipRule="evenodd" d={d} />
    </Glyph>
  );
}

/**
 * width and height go before the rest, so a caller who passes them directly overrides size.
 */
function SizedDuotone({ size = 22, children, ...rest }: SizedGlyphProps) {
  return (
    <DuotoneIcon width={size} height={size} {...rest}>
      {children}
    </DuotoneIcon>
  );
}

/**
 * Sets no width or height. The stroke is 1.5 units of the box and grows with whatever size the
 * holder gives it.
 */
function LineIcon({ children, ...rest }: GlyphProps) {
  return (
    <Glyph {...strokes} {...rest}>
      {children}
    </Glyph>
  );
}

/** Each faded path carries its own opacity, so that two of them laid over each other give a third tone. */
function layers({ faded, full }: Outline, opacity = '.5'): ReactNode {
  // Full paths come after the faded ones and so lie on top. At the default opacity two overlapping
  // faded paths give 1 - .5 × .5 = .75; at '0.4' they give .64. The path data serves as the key,
  // so a path must not occur twice within one list.
  return (
    <>
      {faded.map((d) => (
        <path key={d} d={d} opacity={opacity} />
      ))}
      {full.map((d) => (
        <path key={d} d={d} fillRule="evenodd" clipRule="evenodd" />
      ))}
    </>
  );
}

// Window controls

export const MinimizeIcon = (props: SizedGlyphProps) => (
  <StrokeIcon {...props}>
    <path d="M4 12h16" />
  </StrokeIcon>
);

export const MaximizeIcon = (props: SizedGlyphProps) => (
  <StrokeIcon {...props}>
    <rect x="4" y="4" width="16" height="16" rx="3" />
  </StrokeIcon>
);

/**
 * The window behind is only its top and left edges. Strokes have no fill to hide anything, so a
 * whole second rectangle would show through the front one.
 */
export const RestoreIcon = (props: SizedGlyphProps) => (
  <StrokeIcon {...props}>
    <rect x="8" y="8" width="13" height="13" rx="2.5" />
    <path d="M16 3.5H6A2.5 2.5 0 0 0 3.5 6v10" />
  </StrokeIcon>
);

/**
 * The cross is a filled outline, so unlike the other window controls it doesn't respond to
 * strokeWidth.
 */
export const CloseIcon = (props: SizedGlyphProps) => (
  <FilledIcon {...props}>
    <path d="M4.7 4.7a1.15 1.15 0 0 1 1.63 0L12 10.37l5.67-5.67a1.15 1.15 0 0 1 1.63 1.63L13.63 12l5.67 5.67a1.15 1.15 0 0 1-1.63 1.63L12 13.63l-5.67 5.67a1.15 1.15 0 0 1-1.63-1.63L10.37 12 4.7 6.33a1.15 1.15 0 0 1 0-1.63Z" />
  </FilledIcon>
);

// Status bar

export const BellIcon = ({ size = 20, ...rest }: SizedGlyphProps) => (
  <SizedDuotone size={size} {...rest}>
    {layers(outlines.bell, '0.4')}
  </SizedDuotone>
);

/**
 * The default of 20 is set here and passed on, because SizedDuotone would otherwise use 22.
 */
export const PlugIcon = ({ size = 20, ...rest }: SizedGlyphProps) => (
  <SizedDuotone size={size} {...rest}>
    {layers(outlines.cardStick)}
  </SizedDuotone>
);

// Modules

export const OverviewModuleIcon = (props: SizedGlyphProps) => (
  <SizedDuotone {...props}>
    <path
      opacity="0.4"
      d="M8 2.5h8c2.83 0 4.24 0 5.12.88S22 5.67 22 8.5v3c0 2.83 0 4.24-.88 5.12s-2.29.88-5.12.88H8c-2.83 0-4.24 0-5.12-.88S2 14.33 2 11.5v-3c0-2.83 0-4.24.88-5.12S5.17 2.5 8 2.5Z"
    />
    <path d="M6 7.4c0-.78.85-1.26 1.51-.85l4.15 2.6a1 1 0 0 1 0 1.7l-4.15 2.6A1 1 0 0 1 6 12.6V7.4Z" />
    <path d="M15 7h2.75a.75.75 0 0 1 0 1.5H15A.75.75 0 0 1 15 7Zm0 4.5h2.75a.75.75 0 0 1 0 1.5H15a.75.75 0 0 1 0-1.5Z" />
    <path d="M11.25 17.5h1.5V20H16a.75.75 0 0 1 0 1.5H8A.75.75 0 0 1 8 20h3.25v-2.5Z" />
  </SizedDuotone>
);

/**
 * The faded bubble stops short of the front one, at y 8 against 9.5 and at x 9 against 10, which
 * leaves a gap between them.
 */
export const MessagingModuleIcon = (props: SizedGlyphProps) => (
  <SizedDuotone {...props}>
    <path
      opacity="0.4"
      d="M7 2h6c2.36 0 3.54 0 4.27.73C18 3.46 18 4.64 18 7v1h-3c-2.8 0-4.2 0-5.1.9S9 11.2 9 14v.9l-2.6 2.3c-.65.57-1.65.11-1.65-.75V15C3.6 14.8 3.1 14.6 2.73 14.27 2 13.54 2 12.36 2 10V7c0-2.36 0-3.54.73-4.27C3.46 2 4.64 2 7 2Z"
    />
    <path d="M6 5h8a.75.75 0 0 1 0 1.5H6A.75.75 0 0 1 6 5Zm0 3.5h1.75a.75.75 0 0 1 0 1.5H6a.75.75 0 0 1 0-1.5Z" />
    <path d="M14.5 9.5h3c2.12 0 3.18 0 3.84.66.66.66.66 1.72.66 3.84v.5c0 2.12 0 3.18-.66 3.84-.33.33-.77.5-1.34.58v1.93c0 .86-1.01 1.31-1.65.74L15.34 19h-.84c-2.12 0-3.18 0-3.84-.66-.66-.66-.66-1.72-.66-3.84V14c0-2.12 0-3.18.66-3.84.66-.66 1.72-.66 3.84-.66Z" />
  </SizedDuotone>
);

/**
 * The shield's full paths are passed as faded ones, which makes it a pale ground for the padlock.
 * The padlock is painted after it, and the even-odd rule opens its shackle.
 */
export const WorkspaceModuleIcon = (props: SizedGlyphProps) => (
  <SizedDuotone {...props}>
    {layers({ faded: outlines.shield.full, full: [] }, '0.4')}
    <path
      fillRule="evenodd"
      d="M9 10.1V9.5a3 3 0 0 1 6 0v.6c1.16.23 1.5.92 1.5 2.4v1.25c0 1.77-.48 2.5-2.25 2.5h-4.5c-1.77 0-2.25-.73-2.25-2.5V12.5c0-1.48.34-2.17 1.5-2.4Zm1.5-.1h3v-.5a1.5 1.5 0 0 0-3 0v.5Z"
    />
  </SizedDuotone>
);

export const TasksModuleIcon = (props: SizedGlyphProps) => (
  <SizedDuotone {...props}>{layers(outlines.clipboardClock)}</SizedDuotone>
);

/**
 * Cloud and padlock are both in the full tone, so only the bite in the cloud's outline keeps them
 * apart.
 */
export const CloudModuleIcon = (props: SizedGlyphProps) => (
  <SizedDuotone {...props}>
    <path d="M12.48 3c2.94 0 5.36 2.19 5.68 5.01A5.66 5.66 0 0 1 21.7 11.35a.55.55 0 0 1-.86.62A4.5 4.5 0 0 0 13.75 13.63A3.9 3.9 0 0 0 11.75 17v2H6.29A4.26 4.26 0 0 1 2 14.76a4.26 4.26 0 0 1 5.12-4.15A5.66 5.66 0 0 1 12.48 3Z" />
    <path
      fillRule="evenodd"
      d="M15.25 15.06V14.5a2.75 2.75 0 0 1 5.5 0v.56c.93.2 1.25.8 1.25 2.19V19.5c0 1.8-.45 2.25-2.25 2.25h-3.5c-1.8 0-2.25-.45-2.25-2.25v-2.25c0-1.39.32-1.99 1.25-2.19Zm1.5-.06h2.5v-.5a1.25 1.25 0 0 0-2.5 0v.5Z"
    />
  </SizedDuotone>
);

/**
 * Relies on the order of the faded list: the body first, the handle second. If that order changed,
 * the wrong part would be drawn pale below.
 */
const [briefcaseBody, briefcaseHandle] = outlines.briefcase.faded;

/**
 * The handle moves to the full layer, which leaves the body as the only faded part.
 */
export const VaultModuleIcon = (props: SizedGlyphProps) => (
  <SizedDuotone {...props}>
    {layers({ faded: [briefcaseBody], full: [briefcaseHandle, ...outlines.briefcase.full] }, '0.4')}
  </SizedDuotone>
);

/**
 * extent lies inside the frame's filled group here, and its own fill of none keeps it invisible.
 */
export const SettingsModuleIcon = (props: SizedGlyphProps) => (
  <SizedDuotone {...props}>
    {extent}
    {layers(outlines.gear)}
  </SizedDuotone>
);

// Severities

export const InfoIcon = (props: GlyphProps) => (
  <FilledPathIcon d={outlines.circleExclamation.full[0]} {...props} />
);
/**
 * Like the other severities, this draws only the first full path of its outline, so the sign has a
 * single tone.
 */
export const SuccessIcon = (props: GlyphProps) => (
  <FilledPathIcon d={outlines.circleCheck.full[0]} {...props} />
);
export const WarningIcon = (props: GlyphProps) => (
  <FilledPathIcon d={outlines.triangleExclamation.full[0]} {...props} />
);
export const ErrorIcon = (props: GlyphProps) => (
  <FilledPathIcon d={outlines.hexagonExclamation.full[0]} {...props} />
);
/**
 * The same component under a second name: a change to one changes both.
 */
export const CheckCircleIcon = SuccessIcon;

// Things

export const PlugDuotoneIcon = (props: GlyphProps) => (
  <DuotoneIcon {...props}>{layers(outlines.cardStick)}</DuotoneIcon>
);
export const PinPadIcon = (props: GlyphProps) => (
  <DuotoneIcon {...props}>{layers(outlines.padlockDots)}</DuotoneIcon>
);
export const ComputerIcon = (props: GlyphProps) => (
  <DuotoneIcon {...props}>{layers(outlines.laptop)}</DuotoneIcon>
);
export const ShieldIcon = (props: GlyphProps) => (
  <DuotoneIcon {...props}>{layers(outlines.shieldCheck)}</DuotoneIcon>
);
export const DatabaseIcon = (props: GlyphProps) => (
  <DuotoneIcon {...props}>{layers(outlines.database)}</DuotoneIcon>
);
export const DriveIcon = (props: GlyphProps) => (
  <DuotoneIcon {...props}>{layers(outlines.drive)}</DuotoneIcon>
);
export const PersonIcon = (props: GlyphProps) => (
  <DuotoneIcon {...props}>{layers(outlines.person)}</DuotoneIcon>
);
export const ContactsIcon = (props: GlyphProps) => (
  <DuotoneIcon {...props}>{layers(outlines.people)}</DuotoneIcon>
);
export const AddPersonIcon = (props: GlyphProps) => (
  <DuotoneIcon {...props}>{layers(outlines.personCheck)}</DuotoneIcon>
);

// Actions on files and folders

export const DetailsIcon = (props: GlyphProps) => (
  <DuotoneIcon {...props}>{layers(outlines.textLines)}</DuotoneIcon>
);
export const EditIcon = (props: GlyphProps) => (
  <DuotoneIcon {...props}>{layers(outlines.pencil)}</DuotoneIcon>
);
export const MoveToFolderIcon = (props: GlyphProps) => (
  <DuotoneIcon {...props}>{layers(outlines.folderArrow)}</DuotoneIcon>
);
export const NewFolderIcon = (props: GlyphProps) => (
  <DuotoneIcon {...props}>{layers(outlines.folderPlus)}</DuotoneIcon>
);
export const TrashIcon = (props: GlyphProps) => (
  <DuotoneIcon {...props}>{layers(outlines.wasteBin)}</DuotoneIcon>
);

/** In a 512-unit box. Under the even-odd rule an arrow is cut out where it crosses the cloud, solid below it. */
const cloud = 'M348 352a120 120 0 0 0 39-234A122 122 0 0 0 266 11a121 121 0 0 0-114 162A91 91 0 1 0 134 352Z';
/**
 * The shaft is 36 units wide and runs from y 197 down past the cloud's base at 352. At y 300 it
 * lies inside both shapes, which counts as two and leaves a hole; at y 400 it lies inside the
 * arrow alone and is solid, as is the whole head.
 */
const arrowDown =
  'M238 215a18 18 0 0 1 36 0v227l48-48a18 18 0 0 1 25.46 25.46l-78.73 78.73a18 18 0 0 1-25.46 0l-78.73-78.73a18 18 0 0 1 25.46-25.46l48 48Z';
/**
 * Here the head lies inside the cloud and is cut out with the upper shaft, and only the shaft's
 * end below y 352 is solid.
 */
const arrowUp =
  'M238 485a18 18 0 0 0 36 0V214l48 48a18 18 0 0 0 25.46-25.46l-78.73-78.73a18 18 0 0 0-25.46 0l-78.73 78.73a18 18 0 0 0 25.46 25.46l48-48Z';

/**
 * Each string begins with its own absolute M and ends with Z, so joining them gives separate
 * subpaths of one path. They have to share that path, because the even-odd rule doesn't work
 * across two elements.
 */
export const DownloadIcon = (props: GlyphProps) => (
  <FilledPathIcon viewBox="0 0 512 512" d={cloud + arrowDown} {...props} />
);
export const UploadIcon = (props: GlyphProps) => (
  <FilledPathIcon viewBox="0 0 512 512" d={cloud + arrowUp} {...props} />
);

// Lists and choices

export const SearchIcon = (props: GlyphProps) => (
  <LineIcon {...props}>
    <circle cx="11.25" cy="11.25" r="8" />
    <path d="m17.1 17.1 3.65 3.65" />
  </LineIcon>
);
export const CheckIcon = (props: GlyphProps) => (
  <FilledPathIcon
    d="M20.78 5.97a.9.9 0 0 1 0 1.27L10.14 17.88a.9.9 0 0 1-1.28 0l-5.14-5.14A.9.9 0 0 1 5 11.47l4.5 4.5L19.5 5.97a.9.9 0 0 1 1.28 0Z"
    {...props}
  />
);
export const PlusIcon = (props: GlyphProps) => (
  <FilledPathIcon
    d="M12 4.1c.5 0 .9.4.9.9v6.1H19a.9.9 0 0 1 0 1.8h-6.1V19a.9.9 0 0 1-1.8 0v-6.1H5a.9.9 0 0 1 0-1.8h6.1V5c0-.5.4-.9.9-.9Z"
    {...props}
  />
);

/**
 * A circle of radius 1.75 around the given point, made of two half arcs, since an SVG arc that
 * ends where it starts draws nothing. For (12, 5.5) it starts at x 10.25, goes to 13.75 and
 * returns.
 */
const dot = (x: number, y: number) => `M${x - 1.75} ${y}a1.75 1.75 0 1 0 3.5 0 1.75 1.75 0 0 0-3.5 0Z`;
/**
 * Spaced 6.5 apart and centred on 12, the middle of the box. The same numbers serve as rows.
 */
const columns = [5.5, 12, 18.5];

/**
 * Nine dots, one for each pair of column and row. They are 3.5 wide with 3 between them, so none
 * overlap and the even-odd rule cuts nothing out.
 */
export const GridViewIcon = (props: GlyphProps) => (
  <FilledPathIcon d={columns.flatMap((x) => columns.map((y) => dot(x, y))).join('')} {...props} />
);
/**
 * The middle column of that grid alone, with the same dots.
 */
export const MoreVerticalIcon = (props: GlyphProps) => (
  <DuotoneIcon {...props}>
    <path d={columns.map((y) => dot(12, y)).join('')} />
  </DuotoneIcon>
);
export const ListViewIcon = (props: GlyphProps) => (
  <LineIcon {...props}>
    <path d="M4 6h16M4 12h12M4 18h8" />
  </LineIcon>
);

// Directions

export const ArrowLeftIcon = (props: GlyphProps) => (
  <FilledPathIcon
    d="M10.53 5.47a.75.75 0 0 1 0 1.06l-4.72 4.72H20a.75.75 0 0 1 0 1.5H5.81l4.72 4.72a.75.75 0 1 1-1.06 1.06l-6-6a.75.75 0 0 1 0-1.06l6-6a.75.75 0 0 1 1.06 0Z"
    {...props}
  />
);
/**
 * "m0 0" starts a new subpath at the tip, and the pairs that follow a move are drawn as lines: one
 * side of the head, a move back to the tip, then the other side.
 */
export const ArrowUpIcon = (props: GlyphProps) => (
  <LineIcon {...props}>
    <path d="M12 20V4m0 0 6 6m-6-6-6 6" />
  </LineIcon>
);
export const ArrowDownIcon = (props: GlyphProps) => (
  <LineIcon {...props}>
    <path d="M12 4v16m0 0 6-6m-6 6-6-6" />
  </LineIcon>
);
export const ChevronRightIcon = (props: GlyphProps) => (
  <LineIcon {...props}>
    <path d="m9 5 6 7-6 7" />
  </LineIcon>
);
export const ChevronDownIcon = (props: GlyphProps) => (
  <LineIcon {...props}>
    <path d="m19 9-7 6-7-6" />
  </LineIcon>
);
export const DisclosureChevronIcon = ChevronRightIcon;
/**
 * The large piece ends before x 15.5 and the faded one begins at 17, so the tones don't mix.
 */
export const FlowArrowIcon = (props: GlyphProps) => (
  <DuotoneIcon {...props}>
    <path d="M5 6.2c0-1.3 1.5-2.03 2.53-1.23l7.35 5.8a1.56 1.56 0 0 1 0 2.46l-7.35 5.8C6.5 19.83 5 19.1 5 17.8V6.2Z" />
    <path opacity=".5" d="M17 9.2v5.6l3.4-2.2a.72.72 0 0 0 0-1.2L17 9.2Z" />
  </DuotoneIcon>
);

// Conversation

export const InfoPaneShowIcon = (props: GlyphProps) => (
  <DuotoneIcon {...props}>{layers(outlines.paneOpen)}</DuotoneIcon>
);
export const InfoPaneHideIcon = (props: GlyphProps) => (
  <DuotoneIcon {...props}>{layers(outlines.paneClose)}</DuotoneIcon>
);
export const AttachFileIcon = (props: GlyphProps) => (
  <DuotoneIcon {...props}>{layers(outlines.pagePadlock)}</DuotoneIcon>
);
export const EmojiIcon = (props: GlyphProps) => (
  <DuotoneIcon {...props}>{layers(outlines.smile)}</DuotoneIcon>
);
export const SendIcon = (props: GlyphProps) => (
  <DuotoneIcon {...props}>{layers(outlines.paperPlane)}</DuotoneIcon>
);

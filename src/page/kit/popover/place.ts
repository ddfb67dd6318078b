export interface Size {
  width: number;
  height: number;
}

export interface PopoverPlace {
  left: number;
  top: number;
  /** The corner out of which the panel grows, in its own px. */
  originX: number;
  originY: number;
  minWidth?: number;
  /** The room there is, for a panel that is taller. */
  maxHeight?: number;
}

const MARGIN = 16;
const GAP = 4;

/** Under the anchor, as wide as it at least; above it when there is room only there. */
export function placeBelow(panel: Size, anchor: DOMRect, view: Size): PopoverPlace {
  const width = Math.max(panel.width, anchor.width);
  const left = Math.min(Math.max(MARGIN, anchor.left), Math.max(MARGIN, view.width - MARGIN - width));
  const below = anchor.bottom + GAP;
  const above = anchor.top - GAP - panel.height;
  const room = view.height - MARGIN - below;
  const fits = panel.height <= room;
  const flips = !fits && above >= MARGIN;
  return {
    left,
    top: flips ? above : below,
    originX: 0,
    originY: flips ? panel.height : 0,
    minWidth: anchor.width,
    maxHeight: fits || flips ? undefined : room,
  };
}

/** To the left of the anchor, their top edges in line. */
export function placeLeft(panel: Size, anchor: DOMRect, view: Size): PopoverPlace {
  return {
    left: Math.max(MARGIN, anchor.left - panel.width),
    top: Math.min(Math.max(MARGIN, anchor.top), Math.max(MARGIN, view.height - MARGIN - panel.height)),
    originX: panel.width,
    originY: 0,
  };
}

/** What the page tells when the window is taken by its title bar or an edge. Positions are on the screen. */
export type GripNews =
  | {
      what: 'grab';
      /** Compass letters of the edges that follow the pointer; empty: the whole window does. */
      edges: string;
      x: number;
      y: number;
      /** Where in the window the pointer is: as a share of the width, and in pixels from the top. */
      across: number;
      down: number;
    }
  | { what: 'drag'; x: number; y: number };

export interface Bounds {
  left: number;
  top: number;
  width: number;
  height: number;
}

/** The work area of the window's screen, and how many of the screen's own pixels make one of the page. */
export interface Room {
  width: number;
  height: number;
  scale: number;
}

export interface SmallestSize {
  minWidth: number;
  minHeight: number;
}

export interface GripWindow {
  smallest(): SmallestSize;
  /** The bounds of the window in its normal state, which it takes on for that. */
  normalBounds(): Promise<{ bounds: Bounds; wasMaximized: boolean }>;
  move(bounds: Bounds): Promise<unknown>;
}

/** Moves and sizes a window that has no frame of the system's for it. */
export class WindowGrip {
  private start: Promise<{ bounds: Bounds; x: number; y: number; edges: string }> | null = null;
  private target: { x: number; y: number } | null = null;
  private moving = false;

  constructor(private readonly window: GripWindow) {}

  take(news: GripNews): void {
    if (news.what === 'grab') {
      this.start = this.grab(news);
      this.start.catch(() => undefined);
    } else {
      this.target = news;
      void this.follow();
    }
  }

  private async grab({ edges, x, y, across, down }: GripNews & { what: 'grab' }) {
    const { bounds, wasMaximized } = await this.window.normalBounds();
    // Torn off the screen's edge, the smaller window stays under the pointer.
    if (wasMaximized) Object.assign(bounds, { left: x - bounds.width * across, top: y - down });
    return { bounds, x, y, edges };
  }

  /** One step at a time, always to the newest position. */
  private async follow(): Promise<void> {
    if (this.moving) return;
    this.moving = true;
    try {
      while (this.target && this.start) {
        const { bounds, x, y, edges } = await this.start;
        const target = this.target;
        this.target = null;
        if (target)
          await this.window.move(
            draggedBounds(bounds, edges, target.x - x, target.y - y, this.window.smallest()),
          );
      }
    } catch {
      // The window closed meanwhile.
    } finally {
      this.moving = false;
    }
  }
}

export function draggedBounds(
  { left, top, width, height }: Bounds,
  edges: string,
  dx: number,
  dy: number,
  { minWidth, minHeight }: SmallestSize,
): Bounds {
  if (edges === '') return whole({ left: left + dx, top: top + dy, width, height });
  const grow = (size: number, delta: number, min: number) => Math.max(min, size + delta);
  const newWidth = grow(width, edges.includes('e') ? dx : edges.includes('w') ? -dx : 0, minWidth);
  const newHeight = grow(height, edges.includes('s') ? dy : edges.includes('n') ? -dy : 0, minHeight);
  return whole({
    left: edges.includes('w') ? left + width - newWidth : left,
    top: edges.includes('n') ? top + height - newHeight : top,
    width: newWidth,
    height: newHeight,
  });
}

function whole(bounds: Bounds): Bounds {
  return {
    left: Math.round(bounds.left),
    top: Math.round(bounds.top),
    width: Math.round(bounds.width),
    height: Math.round(bounds.height),
  };
}

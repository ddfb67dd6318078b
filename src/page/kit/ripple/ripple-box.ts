/** A ripple's circle in px, relative to the control it runs over. */
export interface RippleBox {
  size: number;
  left: number;
  top: number;
}

/** The circle that covers a control of this size from the pressed point, or from its middle without one. */
export function rippleBox(width: number, height: number, at: { x: number; y: number } | null): RippleBox {
  if (at === null) {
    const size = width === height ? width : Math.hypot(width, height);
    return { size, left: (width - size) / 2, top: (height - size) / 2 };
  }
  const reachX = 2 * Math.max(Math.abs(width - at.x), at.x) + 2;
  const reachY = 2 * Math.max(Math.abs(height - at.y), at.y) + 2;
  const size = Math.hypot(reachX, reachY);
  return { size, left: at.x - size / 2, top: at.y - size / 2 };
}

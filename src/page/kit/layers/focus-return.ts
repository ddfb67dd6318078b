/**
 * Where the focus goes when something that floats over the page closes.
 *
 * A menu entry opens a dialog, the dialog opens the next one: by the time the last closes, the element that had the
 * focus before it is long gone. So every layer remembers its origin, and the way back is followed through closed
 * layers to the first element that is still there: the button with which it all began.
 */
const layers = new WeakMap<Element, { origin: Element | null; open: boolean }>();

export function openLayer(layer: Element, origin: Element | null): void {
  layers.set(layer, { origin, open: true });
}

export function closeLayer(layer: Element): void {
  const known = layers.get(layer);
  if (known) known.open = false;
}

/** Gives the focus, without scrolling, to what had it before the layer opened. */
export function returnFocus(layer: Element): void {
  let target = layers.get(layer)?.origin ?? null;
  const left = new Set<Element>();
  for (;;) {
    const around = layerOf(target, (open) => !open);
    if (around === null) break;
    // Two layers that name each other lead nowhere.
    if (left.has(around)) return;
    left.add(around);
    target = layers.get(around)?.origin ?? null;
  }
  if (target instanceof HTMLElement && target.isConnected) target.focus({ preventScroll: true });
}

export function isInLayer(element: Element): boolean {
  return layerOf(element, () => true) !== null;
}

/** The innermost open layer that holds the element. */
export function openLayerAround(element: Element): HTMLElement | null {
  return layerOf(element, (open) => open) as HTMLElement | null;
}

function layerOf(element: Element | null, matches: (open: boolean) => boolean): Element | null {
  for (let at = element; at !== null; at = at.parentElement) {
    const known = layers.get(at);
    if (known && matches(known.open)) return at;
  }
  return null;
}

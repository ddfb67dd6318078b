/**
 * A PDF may name a Chinese font without holding it, and the system may not have it either. Signs that the font in its
 * place lacks are then drawn in the page's own.
 */

const PAGE_FONT = 'MiSans';

/** What the PDF renderer gets its canvases from. */
export interface CanvasFactory {
  create(width: number, height: number): { context: CanvasRenderingContext2D };
  /** Of the canvas that is shown. */
  getNoAlphaContext(canvas: HTMLCanvasElement): CanvasRenderingContext2D;
}

/** From now on the factory's canvases have the page's font behind any other. */
export function fillInMissingSigns(factory: CanvasFactory): void {
  const { create, getNoAlphaContext } = factory;
  factory.create = (width, height) => {
    const entry = create.call(factory, width, height);
    addPageFont(entry.context);
    return entry;
  };
  factory.getNoAlphaContext = (canvas) => addPageFont(getNoAlphaContext.call(factory, canvas));
}

function addPageFont(context: CanvasRenderingContext2D): CanvasRenderingContext2D {
  const font = Object.getOwnPropertyDescriptor(CanvasRenderingContext2D.prototype, 'font');
  Object.defineProperty(context, 'font', {
    configurable: true,
    get: () => font?.get?.call(context),
    // The renderer copies fonts from one context to another, over and over.
    set: (value: string) =>
      font?.set?.call(context, value.endsWith(PAGE_FONT) ? value : `${value}, ${PAGE_FONT}`),
  });
  return context;
}

/**
 * Of the page's font only those files are loaded whose signs are needed, and a canvas doesn't wait for them: what needed
 * new ones is drawn again once they are there.
 */
export async function drawWithAllSigns(draw: () => Promise<void>): Promise<void> {
  for (;;) {
    const missing = [...document.fonts].filter(
      ({ family, status }) => family === PAGE_FONT && (status === 'unloaded' || status === 'loading'),
    );
    await draw();
    const needed = missing.filter(({ status }) => status !== 'unloaded');
    if (needed.length === 0) return;
    await Promise.allSettled(needed.map(({ loaded }) => loaded));
  }
}

import { type CanvasFactory, drawWithAllSigns, fillInMissingSigns } from './missing-signs';

/** In pixels. A much higher canvas stays blank without an error, so a very long page is drawn more coarsely. */
const MAX_CANVAS_HEIGHT = 32_767;

export interface PdfDocumentHandle {
  pageCount: number;
  /** Pages count from 1. A drawing that a newer one, or `destroy`, overtakes ends without an error. */
  renderPage: (page: number, canvas: HTMLCanvasElement, cssWidth: number) => Promise<void>;
  destroy: () => void;
}

/** Of what `loadPdfDocument` failed with. */
export const needsPassword = (error: unknown): boolean =>
  error instanceof Error && error.name === 'PasswordException';

export async function loadPdfDocument(bytes: Uint8Array): Promise<PdfDocumentHandle> {
  const { openPdf } = await import('./pdf-renderer');
  const opening = openPdf(bytes.slice());
  const release = () => void opening.destroy().catch(() => undefined);
  const pdf = await opening.promise.catch((error: unknown) => {
    release();
    throw error;
  });
  fillInMissingSigns(pdf.canvasFactory as CanvasFactory);

  let drawing: { cancel: () => void } | null = null;
  let turn = 0;
  function overtake(): number {
    drawing?.cancel();
    drawing = null;
    return ++turn;
  }

  return {
    pageCount: pdf.numPages,
    async renderPage(number, canvas, cssWidth) {
      const mine = overtake();
      try {
        const page = await pdf.getPage(number);
        if (mine !== turn) return;
        const { width, height } = page.getViewport({ scale: 1 });
        const cssScale = Math.max(1, cssWidth) / width;
        const ratio = Math.min(window.devicePixelRatio || 1, MAX_CANVAS_HEIGHT / (height * cssScale));
        const viewport = page.getViewport({ scale: cssScale * ratio });
        canvas.width = Math.max(1, Math.round(viewport.width));
        canvas.height = Math.max(1, Math.round(viewport.height));
        canvas.style.width = `${Math.round(viewport.width / ratio)}px`;
        canvas.style.height = `${Math.round(viewport.height / ratio)}px`;
        if (canvas.getContext('2d') === null) throw new Error('canvas-unavailable');
        await drawWithAllSigns(async () => {
          if (mine !== turn) return;
          const task = page.render({ canvas, viewport });
          drawing = task;
          await task.promise.finally(() => {
            if (mine === turn) drawing = null;
          });
        });
        // Its decoded pictures: a long scan would keep those of every page seen.
        page.cleanup();
      } catch (error) {
        if (mine === turn) throw error;
      }
    },
    destroy() {
      overtake();
      release();
    },
  };
}

/*
 * Shows a PDF on a single canvas with buttons for turning pages. One effect opens the document for
 * the given bytes and releases it when they change or the viewer goes; a second draws whenever the
 * document or the page number changes. Failures of both reach `onError`, sorted into those that
 * need a password and all others.
 */
import { lookup } from '@corvel/i18n';
import { useEffect, useEffectEvent, useRef, useState } from 'react';
import { ChevronRightIcon, CircularProgress, IconButton } from '../kit';
import { loadPdfDocument, needsPassword, type PdfDocumentHandle } from './load-pdf-document';

const MAX_PAGE_WIDTH = 900;
const FALLBACK_PAGE_WIDTH = 640;

/** "unsupported": it is sound, and needs a password. */
export type DrawFailure = 'unsupported' | 'broken';

/** One page at a time. `onError`: the document can't be opened, or a page can't be drawn. */
export function PdfViewer({ bytes, onError }: { bytes: Uint8Array; onError: (reason: DrawFailure) => void }) {
  const [pdf, setPdf] = useState<PdfDocumentHandle | null>(null);
  const [page, setPage] = useState(1);
  const area = useRef<HTMLDivElement>(null);
  const canvas = useRef<HTMLCanvasElement>(null);
  // Calls the newest `onError` without being a dependency. Otherwise a caller's inline function
  // would reopen the document on each render.
  const fail = useEffectEvent(onError);

  useEffect(() => {
    // Taken now, because React has emptied the ref by the time the cleanup runs on unmounting.
    const surface = canvas.current;
    let shown = true;
    let opened: PdfDocumentHandle | null = null;
    loadPdfDocument(bytes).then(
      (handle) => {
        // The viewer has moved on while the document was loading. The cleanup ran before there was
        // a handle, so it has to be released here.
        if (!shown) return handle.destroy();
        opened = handle;
        setPdf(handle);
      },
      (error: unknown) => shown && fail(needsPassword(error) ? 'unsupported' : 'broken'),
    );
    // `shown` goes first, so that a late result is dropped. Destroying the handle stops a running
    // drawing before the canvas is emptied; a width of 0 also gives up its pixels. The page
    // returns to 1 because the next document may have fewer.
    return () => {
      shown = false;
      opened?.destroy();
      if (surface) surface.width = 0;
      setPdf(null);
      setPage(1);
    };
  }, [bytes]);

  useEffect(() => {
    if (pdf === null || canvas.current === null) return;
    // The width of the area up to the limit: 1200 gives 900, and 500 stays 500.
    const width = Math.min(area.current?.clientWidth ?? FALLBACK_PAGE_WIDTH, MAX_PAGE_WIDTH);
    if (area.current) area.current.scrollTop = 0;
    // Needs no cleanup: a newer call overtakes this one, and an overtaken drawing ends without an
    // error. What arrives here is a real failure.
    pdf.renderPage(page, canvas.current, width).catch(() => fail('broken'));
  }, [pdf, page]);

  // Counts as 1 until the document is open, which keeps the pager hidden.
  const total = pdf?.pageCount ?? 1;

  // The buttons are disabled at both ends, so `next` stays within 1 and `total`. Going from 4 to 5
  // of 5 disables the button just pressed, so the focus moves to the page first.
  function turnTo(next: number) {
    // There the pressed button is switched off, and would drop the focus.
    if (next === 1 || next === total) area.current?.focus({ preventScroll: true });
    setPage(next);
  }

  return (
    <div className="cvl-pdf">
      {total > 1 && (
        <nav className="cvl-pdf__pager" aria-label={lookup('assets.preview.pager')}>
          <IconButton
            label={lookup('assets.preview.prev')}
            disabled={page === 1}
            onClick={() => turnTo(page - 1)}
          >
            <ChevronRightIcon className="cvl-pdf__back" width={20} height={20} />
          </IconButton>
          <span className="cvl-numbers" aria-live="polite">{`${page} / ${total}`}</span>
          <IconButton
            label={lookup('assets.preview.next')}
            disabled={page === total}
            onClick={() => turnTo(page + 1)}
          >
            <ChevronRightIcon width={20} height={20} />
          </IconButton>
        </nav>
      )}
      {/* biome-ignore lint/a11y/noNoninteractiveTabindex: the keyboard scrolls it */}
      <div ref={area} className="cvl-pdf__page" tabIndex={0} aria-busy={pdf === null}>
        {pdf === null && <CircularProgress size={32} />}
        <canvas
          ref={canvas}
          role="img"
          aria-label={lookup('assets.preview.pdf-page', { page, total })}
          data-testid="asset-preview-pdf"
        />
      </div>
    </div>
  );
}

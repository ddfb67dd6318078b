/** The PDF renderer, set up for this page. Large: import it only when a document is to be shown. */

import { GlobalWorkerOptions, getDocument, VerbosityLevel } from 'pdfjs-dist/legacy/build/pdf.mjs';
import workerUrl from 'pdfjs-dist/legacy/build/pdf.worker.min.mjs?url';

GlobalWorkerOptions.workerSrc = workerUrl;

// Invoices and bank papers name Chinese fonts without holding them, and scans use picture formats that the browser
// doesn't know. The build puts these files among the page's; each is read when a document needs it.
const DATA_FILES = import.meta.glob<string>(
  '../../../node_modules/pdfjs-dist/{cmaps/*.bcmap,standard_fonts/*.pfb,wasm/jbig2.wasm,wasm/openjpeg.wasm}',
  { eager: true, query: '?url&no-inline', import: 'default' },
);
const DATA_URLS = new Map(Object.entries(DATA_FILES).map(([path, url]) => [path.split('/').at(-1), url]));

class PageDataFiles {
  async fetch({ filename }: { filename: string }): Promise<Uint8Array> {
    const url = DATA_URLS.get(filename);
    const response = url === undefined ? null : await fetch(url);
    if (!response?.ok) throw new Error('pdf-data-unavailable');
    return new Uint8Array(await response.arrayBuffer());
  }
}

/** Takes the bytes over. Nothing in the document runs: its scripts need a sandbox, which the page doesn't hold. */
export function openPdf(bytes: Uint8Array) {
  return getDocument({
    data: bytes,
    enableXfa: false,
    // Its warnings quote the document.
    verbosity: VerbosityLevel.ERRORS,
    useWorkerFetch: false,
    BinaryDataFactory: PageDataFiles,
  });
}

/*
 * Shows a file's preview as a picture, a PDF or text, or else a wait or an explanation in its
 * place. The caller supplies the preview's state; the one thing kept here is that bytes came but
 * their viewer couldn't draw them. Both kinds of failure merge into one `refusal`. The checks run
 * in order: missing content wins over everything, and what no branch takes ends at the file's icon
 * with a text.
 */
import { lookup, type TextKey } from '@corvel/i18n';
import { type ReactNode, useMemo, useState } from 'react';
import { Alert, CircularProgress, LongText } from '../kit';
import './asset-preview.css';
import { type DrawFailure, PdfViewer } from './pdf-viewer';
import { Picture } from './picture';
import { FileIcon } from './row-parts';
import type { AssetPreviewState } from './use-asset-preview';

export interface AssetPreviewProps {
  asset: { id: string; extension: string; content: 'present' | 'missing' };
  preview: AssetPreviewState;
  tooLargeKey?: TextKey;
  tooComplexKey?: TextKey;
}

export function AssetPreview({
  asset,
  preview,
  tooLargeKey = 'assets.detail.too-large',
  tooComplexKey = 'assets.detail.too-complex',
}: AssetPreviewProps) {
  // The asset whose bytes came, and couldn't be drawn.
  const [undrawn, setUndrawn] = useState<{ id: string; reason: DrawFailure } | null>(null);
  // Setting state while rendering makes React render again before it goes on to the children, so
  // one asset's failure never shows under the next. Once the state is null the condition is false,
  // which ends the repetition.
  if (undrawn !== null && undrawn.id !== asset.id) setUndrawn(null);
  const markUndrawn = (reason: DrawFailure) => setUndrawn({ id: asset.id, reason });
  // The preview's own failure comes first, then a failed drawing. Undefined if neither happened.
  const refusal = preview.kind === 'failed' ? preview.reason : undrawn?.reason;

  if (asset.content === 'missing' || refusal === 'unreadable') {
    return (
      <Area state="unknown">
        <Alert severity="warning" title={lookup('assets.detail.unknown.title')}>
          {lookup('assets.detail.unknown.desc')}
        </Alert>
      </Area>
    );
  }
  if (preview.kind === 'loading') {
    return (
      <Area state="preparing">
        <CircularProgress size={32} />
        <p role="status">{lookup('assets.detail.preparing')}</p>
      </Area>
    );
  }
  // After a failed drawing this is skipped. The reason "broken" has no entry in `explained`, so
  // such a picture ends in the state "failed" with the general text.
  if (preview.kind === 'image' && !undrawn) {
    return (
      <Area state="image">
        <Picture of={preview.picture} onError={() => markUndrawn('broken')} />
      </Area>
    );
  }
  if (preview.kind === 'pdf' && !undrawn) {
    return (
      <Area state="pdf">
        <PdfViewer bytes={preview.bytes} onError={markUndrawn} />
      </Area>
    );
  }
  if (preview.kind === 'text') {
    return (
      <Area state="text">
        <TextPreview text={preview.text} />
      </Area>
    );
  }

  const explained: Partial<Record<NonNullable<typeof refusal>, TextKey>> = {
    'too-large': tooLargeKey,
    'too-complex': tooComplexKey,
    unsupported: 'assets.detail.unsupported',
  };
  // No refusal at all means a kind that no branch above took, and it is explained as unsupported.
  const text = explained[refusal ?? 'unsupported'];
  return (
    <Area state={text ? 'unsupported' : 'failed'}>
      <FileIcon extension={asset.extension} size={88} />
      <p>{lookup(text ?? 'assets.detail.preview-failed')}</p>
    </Area>
  );
}

function Area({ state, children }: { state: string; children: ReactNode }) {
  return (
    <div className="cvl-asset-preview" data-state={state} data-testid="asset-preview-area">
      {children}
    </div>
  );
}

/** Some thousand characters, to the end of a line if that is near: one endless line would take the browser minutes. */
const TEXT_PIECE = /[\s\S]{1,8000}[^\n]{0,4000}\n?/gu;

/** In pieces, of which the browser sets only those near the view: two megabytes at once would take it seconds. */
function TextPreview({ text }: { text: string }) {
  // The pieces follow one another without a gap: 20,000 characters with no line break give one of
  // 12,000 and one of 8,000. The pattern's `u` flag keeps surrogate pairs whole. Each piece's
  // start is unique and serves as its key.
  const pieces = useMemo(() => [...text.matchAll(TEXT_PIECE)], [text]);
  return (
    <section
      className="cvl-asset-preview__text cvl-verbatim"
      role="document"
      // biome-ignore lint/a11y/noNoninteractiveTabindex: the keyboard scrolls it
      tabIndex={0}
      aria-label={lookup('assets.preview.text')}
    >
      {pieces.map((piece) => (
        <div key={piece.index}>
          <LongText>{piece[0]}</LongText>
        </div>
      ))}
    </section>
  );
}

import { useEffect, useState } from 'react';
import {
  PREVIEW_FORMATS,
  type PreviewFailure,
  type PreviewKind,
  type PreviewResult,
} from '#shared/vault-preview';
import { decodePreviewText } from './decode-preview-text';
import { isTooLargeToDraw } from './drawable-picture';

export type AssetPreviewState =
  | { kind: 'none' }
  | { kind: 'loading' }
  | { kind: 'image'; url: string }
  | { kind: 'pdf'; bytes: Uint8Array }
  | { kind: 'text'; text: string }
  | { kind: 'failed'; reason: PreviewFailure };

/** Another function is another fetch: keep it the same from render to render. */
export type PreviewLoader = (id: string) => Promise<PreviewResult>;

export const NO_PREVIEW: AssetPreviewState = { kind: 'none' };
const LOADING: AssetPreviewState = { kind: 'loading' };

export function previewKindOf(extension: string): PreviewKind | null {
  return PREVIEW_FORMATS.get(extension.toLowerCase())?.kind ?? null;
}

/** A file's content in memory, for as long as that file is shown. Never the content of the one before. */
export function useAssetPreview(
  row: { id: string; extension: string } | null,
  load: PreviewLoader | undefined,
  kinds: readonly PreviewKind[],
): AssetPreviewState {
  const kind = row && previewKindOf(row.extension);
  const id = row && load && kind && kinds.includes(kind) ? row.id : null;
  const [held, setHeld] = useState<{ id: string; state: AssetPreviewState } | null>(null);

  useEffect(() => {
    if (id === null || !load) return;
    let stale = false;
    let url = '';
    void load(id)
      .then(stateOf)
      .catch((): AssetPreviewState => ({ kind: 'failed', reason: 'unreadable' }))
      .then((state) => {
        if (state.kind === 'image') url = state.url;
        if (stale) URL.revokeObjectURL(url);
        else setHeld({ id, state });
      });
    return () => {
      stale = true;
      URL.revokeObjectURL(url);
      setHeld(null);
    };
  }, [id, load]);

  if (id === null) return NO_PREVIEW;
  return held?.id === id ? held.state : LOADING;
}

async function stateOf(result: PreviewResult): Promise<AssetPreviewState> {
  if (!result.ok) return { kind: 'failed', reason: result.reason };
  const { kind, mime } = result;
  const bytes = result.bytes as Uint8Array<ArrayBuffer>;
  if (kind === 'pdf') return { kind, bytes };
  if (kind === 'text') return { kind, text: decodePreviewText(bytes) };
  if (await isTooLargeToDraw(bytes)) return { kind: 'failed', reason: 'too-large' };
  return { kind, url: URL.createObjectURL(new Blob([bytes], { type: mime })) };
}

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
    let url: string | null = null;
    void load(id)
      .then(checkSize)
      .catch((): PreviewResult => ({ ok: false, reason: 'unreadable' }))
      .then((result) => {
        if (stale) return;
        const state = stateOf(result);
        if (state.kind === 'image') url = state.url;
        setHeld({ id, state });
      });
    return () => {
      stale = true;
      if (url !== null) URL.revokeObjectURL(url);
      setHeld(null);
    };
  }, [id, load]);

  if (id === null) return NO_PREVIEW;
  return held?.id === id ? held.state : LOADING;
}

async function checkSize(result: PreviewResult): Promise<PreviewResult> {
  const isTooLarge =
    result.ok && result.kind === 'image' && (await isTooLargeToDraw(result.bytes as Uint8Array<ArrayBuffer>));
  return isTooLarge ? { ok: false, reason: 'too-large' } : result;
}

function stateOf(result: PreviewResult): AssetPreviewState {
  if (!result.ok) return { kind: 'failed', reason: result.reason };
  const { kind, bytes, mime } = result;
  if (kind === 'pdf') return { kind, bytes };
  if (kind === 'text') return { kind, text: decodePreviewText(bytes) };
  return { kind, url: URL.createObjectURL(new Blob([bytes as Uint8Array<ArrayBuffer>], { type: mime })) };
}

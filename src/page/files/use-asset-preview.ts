/*
 * Loads the content of one file, turns it into something that can be drawn, and frees it when that
 * file is left. The hook reduces its arguments to an id or null; the effect for that id runs load,
 * stateOf and setHeld in turn. One AbortController for each run tells the later steps whether the
 * file is still wanted.
 */
import { useEffect, useState } from 'react';
import {
  PREVIEW_FORMATS,
  type PreviewFailure,
  type PreviewKind,
  type PreviewResult,
} from '#shared/vault-preview';
import { decodePreviewText } from './decode-preview-text';
import { drawPicture } from './draw-picture';

export type AssetPreviewState =
  | { kind: 'none' }
  | { kind: 'loading' }
  /** Drawn already, or where the browser finds one that moves. */
  | { kind: 'image'; picture: ImageBitmap | string }
  | { kind: 'pdf'; bytes: Uint8Array }
  | { kind: 'text'; text: string }
  /** "too-complex": a picture that would take too long, or too much memory. */
  | { kind: 'failed'; reason: PreviewFailure | 'too-complex' };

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
  // Null covers every reason not to load: no row, no loader, an unknown extension, or a kind that
  // isn't asked for.
  const id = row && load && kind && kinds.includes(kind) ? row.id : null;
  // The id is kept beside the state, so a render for the next file can reject the old result
  // before the effect's cleanup has run.
  const [held, setHeld] = useState<{ id: string; state: AssetPreviewState } | null>(null);

  useEffect(() => {
    if (id === null || !load) return;
    const leaving = new AbortController();
    const { signal } = leaving;
    void load(id)
      .then((result) => stateOf(result, signal))
      .catch((): AssetPreviewState => ({ kind: 'failed', reason: 'unreadable' }))
      .then((state) => {
        // An answer that comes too late is released unseen; one in time is released by the abort
        // in the cleanup.
        if (signal.aborted) release(state);
        else {
          signal.addEventListener('abort', () => release(state));
          setHeld({ id, state });
        }
      });
    return () => {
      leaving.abort();
      setHeld(null);
    };
  }, [id, load]);

  if (id === null) return NO_PREVIEW;
  return held?.id === id ? held.state : LOADING;
}

function release(state: AssetPreviewState): void {
  if (state.kind !== 'image') return;
  if (typeof state.picture === 'string') URL.revokeObjectURL(state.picture);
  else state.picture.close();
}

async function stateOf(result: PreviewResult, signal: AbortSignal): Promise<AssetPreviewState> {
  // The error ends in the hook's catch as a 'failed' state, which release passes over.
  signal.throwIfAborted();
  if (!result.ok) return { kind: 'failed', reason: result.reason };
  const { kind, mime } = result;
  const bytes = result.bytes as Uint8Array<ArrayBuffer>;
  if (kind === 'pdf') return { kind, bytes };
  if (kind === 'text') return { kind, text: decodePreviewText(bytes) };
  // Besides a bitmap this can give 'file': the browser then gets the bytes themselves through an
  // object URL.
  const picture = await drawPicture(bytes, signal);
  if (picture === 'too-complex') return { kind: 'failed', reason: picture };
  return {
    kind,
    picture: picture === 'file' ? URL.createObjectURL(new Blob([bytes], { type: mime })) : picture,
  };
}

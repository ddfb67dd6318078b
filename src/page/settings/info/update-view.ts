/*
 * Reduces the update state to the views the panel can draw, each with just the fields it needs, so
 * that the panel knows nothing of phases or error codes.
 */
import type { UpdateState } from '#shared/update';

export type UpdateFailureKind = 'check-failed' | 'untrusted' | 'failed';

export type UpdateView =
  | { kind: 'idle' | 'latest'; checkedAt: number | undefined }
  | { kind: 'checking' }
  | { kind: 'available'; version: string; notes: string | undefined }
  /** No percent when the offer names no size. */
  | { kind: 'downloading'; percent: number | undefined }
  | { kind: 'downloaded'; version: string }
  | { kind: UpdateFailureKind };

export function updateView(state: UpdateState): UpdateView {
  const { latestVersion: version = '', lastCheckedAt: checkedAt, downloadedBytes, totalBytes } = state;
  switch (state.phase) {
    case 'idle':
      return { kind: 'idle', checkedAt };
    case 'checking':
      return { kind: 'checking' };
    case 'up-to-date':
      return { kind: 'latest', checkedAt };
    case 'available':
      return { kind: 'available', version, notes: state.releaseNotes || undefined };
    case 'downloading': {
      // 512 of 2048 bytes gives 25. Rounding down keeps 100 for a finished download, and the cap
      // holds if more bytes arrive than announced. A total of 0 makes this NaN or 100, which the
      // next line discards.
      const percent = Math.min(100, Math.floor((downloadedBytes * 100) / totalBytes));
      return { kind: 'downloading', percent: totalBytes > 0 ? percent : undefined };
    }
    case 'ready':
    case 'installing':
      return { kind: 'downloaded', version };
    case 'error':
      // A failed check is told apart first, whatever its error code; the checksum matters only for
      // the later steps.
      if (state.failedDuring === 'check') return { kind: 'check-failed' };
      return { kind: state.errorCode === 'UPDATE_CHECKSUM_MISMATCH' ? 'untrusted' : 'failed' };
  }
}

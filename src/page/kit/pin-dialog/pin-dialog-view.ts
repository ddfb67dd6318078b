import type { SpacePinResult } from '#shared/space';

/** What the dialog shows: the field, a locked PIN, or an outcome that has to be looked up before another try. */
export type PinDialogView =
  | {
      kind: 'input';
      error?: 'required' | 'format' | 'wrong';
      submitting?: boolean;
      /** Tries left after a wrong PIN. */
      remaining?: number;
    }
  | { kind: 'locked' }
  | {
      kind: 'unknown';
      canRecheck?: boolean;
      /** The look is under way. */
      checking?: boolean;
    };

/** What follows from a verification; null closes the dialog. */
export function pinResultToView(result: SpacePinResult): PinDialogView | null {
  if (result.ok) return null;
  switch (result.reason) {
    case 'wrong':
      return result.remaining === undefined
        ? { kind: 'input', error: 'wrong' }
        : { kind: 'input', error: 'wrong', remaining: result.remaining };
    case 'locked':
      return { kind: 'locked' };
    case 'unknown':
      return { kind: 'unknown', canRecheck: true };
    case 'invalid':
      return { kind: 'input', error: 'format' };
    case 'card-changed':
    case 'not-needed':
      return null;
  }
}

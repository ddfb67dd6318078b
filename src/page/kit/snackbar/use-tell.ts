import { lookup, type TextKey } from '@corvel/i18n';
import { useCallback } from 'react';
import type { Severity } from './severity';
import { useSnackbar } from './snackbar';

export type Tell = (severity: Severity, text: TextKey) => void;

/** Says in a line what became of something, also when the screen that began it has gone. */
export function useTell(): Tell {
  const { show } = useSnackbar();
  return useCallback((severity, text) => void show({ severity, message: lookup(text) }), [show]);
}

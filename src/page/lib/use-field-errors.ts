import type { TextKey } from '@corvel/i18n';
import { useState } from 'react';

export type FieldErrors<Field extends string> = Partial<Record<Field, TextKey | undefined>>;

export interface FieldErrorControl<Field extends string> {
  errors: FieldErrors<Field>;
  /** Replaces all errors, takes the focus to the first field of the order that has one, and tells whether any has. */
  show: (errors: FieldErrors<Field>, order: readonly Field[]) => boolean;
  clear: (field: Field) => void;
}

/** At most one message for each field of a form. `inputIds` names the elements that can take the focus. */
export function useFieldErrors<Field extends string>(
  inputIds: Partial<Record<Field, string>>,
): FieldErrorControl<Field> {
  const [errors, setErrors] = useState<FieldErrors<Field>>({});
  return {
    errors,
    show(next, order) {
      setErrors(next);
      const wrong = order.filter((field) => next[field] !== undefined);
      const first = wrong.find((field) => inputIds[field] !== undefined);
      if (first) document.getElementById(inputIds[first]!)?.focus();
      return wrong.length > 0;
    },
    clear: (field) => setErrors((current) => ({ ...current, [field]: undefined })),
  };
}

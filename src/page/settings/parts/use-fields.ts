import type { TextKey } from '@corvel/i18n';
import { useId, useState } from 'react';
import { type FieldErrors, useFieldErrors } from '../../lib/use-field-errors';

export interface FieldProps {
  id: string;
  value: string;
  error: TextKey | undefined;
  onChange: (value: string) => void;
}

export interface Fields<Name extends string> {
  values: Record<Name, string>;
  field: (name: Name) => FieldProps;
  /** Shows the errors, takes the focus to the first, and tells whether there is none. */
  accepts: (errors: FieldErrors<Name>) => boolean;
  empty: () => void;
}

/** The texts of a form, in the order of its fields. Typing takes a field's error away. */
export function useFields<Name extends string>(names: readonly Name[]): Fields<Name> {
  const prefix = useId();
  const each = (value: (name: Name) => string) =>
    Object.fromEntries(names.map((name) => [name, value(name)])) as Record<Name, string>;
  const ids = each((name) => `${prefix}-${name}`);
  const [values, setValues] = useState(each(() => ''));
  const { errors, show, clear } = useFieldErrors(ids);
  return {
    values,
    field: (name) => ({
      id: ids[name],
      value: values[name],
      error: errors[name],
      onChange(value) {
        setValues((current) => ({ ...current, [name]: value }));
        clear(name);
      },
    }),
    accepts: (found) => !show(found, names),
    empty() {
      setValues(each(() => ''));
      show({}, names);
    },
  };
}

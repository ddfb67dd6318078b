/*
 * A password field for the card's PIN that passes on digits only, at most eight of them, and shows
 * its error as a looked-up text.
 */
import { lookup, type TextKey } from '@corvel/i18n';
import { OutlineInput } from '../../kit';
import type { FieldProps } from '../parts/use-fields';

const PIN_LENGTH = 8;

/**
 * Drops the other characters before cutting, so they don't use up the length: '12a3-456789' with 8
 * gives '12345678'.
 */
export const keepDigits = (text: string, most: number): string => text.replace(/\D/g, '').slice(0, most);

export interface CardPinInputProps extends FieldProps {
  labelKey: TextKey;
  disabled?: boolean;
  testId: string;
}

export function CardPinInput({ labelKey, error, onChange, testId, ...rest }: CardPinInputProps) {
  return (
    <OutlineInput
      {...rest}
      label={lookup(labelKey)}
      type="password"
      inputMode="numeric"
      maxLength={PIN_LENGTH}
      autoComplete="off"
      error={error !== undefined}
      helperText={error && lookup(error)}
      onChange={(event) => onChange(keepDigits(event.target.value, PIN_LENGTH))}
      data-testid={testId}
    />
  );
}

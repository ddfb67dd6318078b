import { lookup, type TextKey } from '@corvel/i18n';
import { OutlineInput } from '../kit';
import { EMPTY_LABEL } from '../onboard';
import './recovery.css';

/** There to be read: the Tab key passes it by. */
export function ShownField({
  label,
  value,
  testId,
}: {
  label: TextKey;
  value: string | null;
  testId?: string | undefined;
}) {
  return (
    <OutlineInput
      className="cvl-shown-field"
      readOnly
      tabIndex={-1}
      label={lookup(label)}
      value={value ?? EMPTY_LABEL}
      data-testid={testId}
    />
  );
}

import {
  type ChangeEvent,
  type ComponentProps,
  type CompositionEvent,
  type KeyboardEvent,
  type MouseEvent,
  type ReactNode,
  useId,
} from 'react';
import { classNames } from '../../lib/class-names';
import { isComposing } from '../../lib/composition';
import './outline-input.css';
import { hasWideDigits, makeDigitsPlain } from './plain-digits';

export interface OutlineInputProps extends Omit<ComponentProps<'input'>, 'size'> {
  label: string;
  size?: 'md' | 'sm';
  leftIcon?: ReactNode;
  rightIcon?: ReactNode;
  /** A line under the field: a hint or, with `error`, what is wrong. */
  helperText?: ReactNode;
  error?: boolean;
  containerTestId?: string;
  /** For fields whose purpose shows otherwise; assistive technology still reads the label. */
  labelHidden?: boolean;
}

/** In a field for a phone number, or with the input mode "numeric", full-width digits become plain ones. */
export function OutlineInput({
  label,
  size = 'md',
  leftIcon,
  rightIcon,
  helperText,
  error = false,
  id,
  disabled = false,
  className,
  containerTestId,
  labelHidden = false,
  'aria-describedby': describedBy,
  onKeyDown,
  onChange,
  onCompositionEnd,
  ...rest
}: OutlineInputProps) {
  const ownId = useId();
  const inputId = id ?? ownId;
  const helperId = `${inputId}-helper`;
  const helped = helperText !== undefined && helperText !== null && helperText !== false;
  const takesDigits = rest.type === 'tel' || rest.inputMode === 'numeric';

  /** The whole frame belongs to the field: a press beside the input goes to the input. */
  function focusInput(event: MouseEvent<HTMLDivElement>) {
    if (disabled || event.target instanceof HTMLInputElement) return;
    event.preventDefault();
    event.currentTarget.querySelector('input')?.focus();
  }

  function keyDown(event: KeyboardEvent<HTMLInputElement>) {
    // Without this, the Enter that picks a word could also send the form.
    if (event.key === 'Enter' && isComposing(event)) event.preventDefault();
    onKeyDown?.(event);
  }

  /** A text that an input method is still composing must stay as it is. */
  function change(event: ChangeEvent<HTMLInputElement>) {
    const composing = (event.nativeEvent as InputEvent).isComposing;
    if (takesDigits && !composing && hasWideDigits(event.target.value)) makeDigitsPlain(event.target);
    else onChange?.(event);
  }

  function endComposition(event: CompositionEvent<HTMLInputElement>) {
    if (takesDigits) makeDigitsPlain(event.currentTarget);
    onCompositionEnd?.(event);
  }

  return (
    <div
      className={classNames('cvl-input-outline', className)}
      data-size={size}
      data-disabled={disabled}
      data-error={error}
      data-label-hidden={labelHidden}
      data-testid={containerTestId}
    >
      <label className="cvl-input-outline__label" htmlFor={inputId}>
        {label}
      </label>
      {/* biome-ignore lint/a11y/noStaticElementInteractions: only widens the area that focuses the input */}
      <div
        className="cvl-input-outline__field"
        data-adorned-start={Boolean(leftIcon)}
        data-adorned-end={Boolean(rightIcon)}
        onMouseDown={focusInput}
      >
        {leftIcon && <Adornment side="left">{leftIcon}</Adornment>}
        <input
          {...rest}
          id={inputId}
          disabled={disabled}
          className="cvl-input-outline__input"
          aria-invalid={error || undefined}
          aria-describedby={classNames(helped && helperId, describedBy) || undefined}
          onKeyDown={keyDown}
          onChange={change}
          onCompositionEnd={endComposition}
        />
        {rightIcon && <Adornment side="right">{rightIcon}</Adornment>}
        <fieldset className="cvl-input-outline__outline" aria-hidden="true">
          <legend className="cvl-input-outline__legend">
            {!labelHidden && <span className="cvl-input-outline__legend-text">{label}</span>}
          </legend>
        </fieldset>
      </div>
      {helped && (
        <p className="cvl-input-outline__helper" id={helperId} data-testid="input-helper">
          {helperText}
        </p>
      )}
    </div>
  );
}

function Adornment({ side, children }: { side: 'left' | 'right'; children: ReactNode }) {
  return (
    <div className={`cvl-input-outline__adornment cvl-input-outline__adornment--${side}`}>
      {/* Gives the icon's box the height and baseline of a line of text. */}
      <span className="notranslate" translate="no" aria-hidden="true">
        {'\u200B'}
      </span>
      {children}
    </div>
  );
}

/*
 * Draws a checkbox whose real input sits inside a box that ripples when pressed. The value comes
 * from `checked` if the caller gives one and from local state otherwise, and both the glyph and
 * the input follow that one value. Pointer and Space presses start the ripple, while the change
 * itself arrives through the input's own `onChange`.
 */
import { type ComponentProps, type KeyboardEvent, type ReactNode, useEffect, useState } from 'react';
import { useKeptFocus, useRipple } from '../../kit';
import { classNames } from '../../lib/class-names';
import './checkbox.css';
import { CheckboxCheckedIcon, CheckboxIcon } from './icons';

export interface CheckboxProps extends Omit<ComponentProps<'input'>, 'size' | 'type' | 'className'> {
  label?: ReactNode;
  size?: 'md' | 'sm';
  rootClassName?: string;
}

/** Box and label are one area to press. With `checked` the caller keeps the value, else the box itself. */
export function Checkbox({
  label,
  size = 'md',
  checked,
  defaultChecked = false,
  disabled = false,
  onChange,
  onKeyDown,
  onKeyUp,
  rootClassName,
  ref,
  ...rest
}: CheckboxProps) {
  const [own, setOwn] = useState(defaultChecked);
  // `??` falls through on null or undefined only, so a `checked` of false still wins over the
  // local state.
  const on = checked ?? own;
  const kept = useKeptFocus(disabled, ref);
  const ripple = useRipple({ center: true, testId: 'checkbox-ripple' });
  const { stop } = ripple;
  // The box can become disabled in the middle of a press, when the key-up that would end the
  // ripple may no longer reach the input.
  useEffect(() => {
    if (disabled) stop();
  }, [disabled, stop]);

  function keyDown(event: KeyboardEvent<HTMLInputElement>) {
    // A held Space sends repeated key-downs; just the first one starts a ripple.
    if (event.key === ' ' && !event.repeat && !disabled) {
      // The input's parent is the box span, the same element that handles the pointer.
      ripple.startFromKeyboard(event.currentTarget.parentElement ?? event.currentTarget);
    }
    onKeyDown?.(event);
  }

  return (
    <label
      className={classNames('cvl-checkbox', rootClassName)}
      data-size={size}
      data-checked={on}
      data-disabled={disabled}
    >
      <span
        className="cvl-checkbox__box"
        onPointerDown={(event) => {
          if (event.button === 0 && !disabled) ripple.startFromPointer(event);
        }}
        onPointerUp={stop}
        onPointerLeave={stop}
        onPointerCancel={stop}
      >
        {ripple.node}
        <input
          {...rest}
          ref={kept}
          type="checkbox"
          className="cvl-checkbox__input"
          checked={on}
          disabled={disabled}
          onChange={(event) => {
            // This runs for a controlled box too, where it has no visible effect as long as
            // `checked` is given.
            setOwn(event.target.checked);
            onChange?.(event);
          }}
          onKeyDown={keyDown}
          onKeyUp={(event) => {
            if (event.key === ' ') stop();
            onKeyUp?.(event);
          }}
        />
        {on ? (
          <CheckboxCheckedIcon data-testid="checkbox-icon-checked" />
        ) : (
          <CheckboxIcon data-testid="checkbox-icon" />
        )}
      </span>
      {label && <span className="cvl-checkbox__label">{label}</span>}
    </label>
  );
}

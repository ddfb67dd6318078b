/*
 * Wraps the outlined input with a switch between hidden and readable text. The eye button and the
 * keyboard shortcut flip the same local flag, which sets the input type, the icon and the button's
 * label together. The value itself stays with the caller.
 */
import { type KeyboardEvent, useId, useState } from 'react';
import { IconButton, OutlineInput, type OutlineInputProps } from '../../kit';
import { classNames } from '../../lib/class-names';
import { EyeClosedIcon, EyeOpenIcon } from './icons';

export interface PasswordFieldProps extends Omit<OutlineInputProps, 'type' | 'rightIcon'> {
  showLabel: string;
  hideLabel: string;
  /** Tells assistive technology about the shortcut. */
  shortcutHint: string;
}

/** Hidden at first. The eye stands outside the tab order, so that Tab leads on to the next field; Alt+F8 does the same. */
export function PasswordField({
  showLabel,
  hideLabel,
  shortcutHint,
  disabled = false,
  'aria-describedby': describedBy,
  onKeyDown,
  ...rest
}: PasswordFieldProps) {
  // Each field has its own flag, so showing a password leaves a confirmation field beside it
  // hidden.
  const [visible, setVisible] = useState(false);
  // A generated id lets several fields on one form each point to their own hint. It is added to
  // the caller's `aria-describedby`, not put in its place.
  const hint = useId();

  function keyDown(event: KeyboardEvent<HTMLInputElement>) {
    if (event.altKey && event.key === 'F8' && !disabled) {
      // Keeps the browser from acting on the key as well. The caller's handler still runs
      // afterwards, for this key like the others.
      event.preventDefault();
      setVisible(!visible);
    }
    onKeyDown?.(event);
  }

  // The icon shows the present state and the label names what a press will do: an open eye goes
  // with `hideLabel`.
  return (
    <>
      <OutlineInput
        {...rest}
        type={visible ? 'text' : 'password'}
        disabled={disabled}
        aria-keyshortcuts="Alt+F8"
        aria-describedby={classNames(describedBy, hint)}
        onKeyDown={keyDown}
        rightIcon={
          <IconButton
            label={visible ? hideLabel : showLabel}
            tabIndex={-1}
            disabled={disabled}
            data-visible={visible}
            data-testid="password-toggle"
            onClick={() => setVisible(!visible)}
          >
            {visible ? <EyeOpenIcon /> : <EyeClosedIcon />}
          </IconButton>
        }
      />
      <span className="cvl-visually-hidden" id={hint} data-testid="password-shortcut-hint">
        {shortcutHint}
      </span>
    </>
  );
}

/*
 * Draws the labelled button with its optional icons, ripple and loading state. Loading and
 * disabled are merged into one state that goes to the element, the ripple and the focus hook
 * alike, so the three agree on whether a press counts. Looks are passed on as data attributes.
 */
import type { ComponentProps, ReactNode } from 'react';
import { classNames } from '../../lib/class-names';
import { CircularProgress } from '../progress/circular-progress';
import { usePressRipple } from '../ripple/use-ripple';
import './button.css';
import { useKeptFocus } from './use-kept-focus';

export type ButtonColor =
  | 'primary'
  | 'secondary'
  | 'info'
  | 'success'
  | 'warning'
  | 'error'
  | 'black'
  | 'white';

export interface ButtonProps extends Omit<ComponentProps<'button'>, 'color'> {
  /** One filled button names the next step; the others around it are text, outline or soft. */
  variant?: 'text' | 'filled' | 'outline' | 'soft';
  color?: ButtonColor;
  /**
   * The spinner is 16 at every size.
   */
  size?: 'sm' | 'md' | 'lg' | 'xl';
  leftIcon?: ReactNode;
  rightIcon?: ReactNode;
  fullWidth?: boolean;
  /** Shows a spinner in the left icon's place and takes no press until it ends. */
  loading?: boolean;
}

export function Button({
  variant = 'text',
  color = 'primary',
  size = 'md',
  leftIcon,
  rightIcon,
  fullWidth = false,
  loading = false,
  disabled = false,
  type = 'button',
  className,
  children,
  ref,
  ...rest
}: ButtonProps) {
  const inert = disabled || loading;
  // The hook is given the caller's props because its own are spread after them and win wherever
  // both have the same one.
  const { node, press } = usePressRipple({ testId: 'button-ripple', disabled: inert }, rest);
  // The hook needs the element for itself, so it takes the caller's ref and returns the one to
  // attach. It hands the focus to a surrounding drawer while the button is inert and takes it back
  // afterwards.
  const kept = useKeptFocus(inert, ref);
  // While loading, the spinner replaces the left icon, or appears where there was none.
  const left = loading ? <CircularProgress size={16} /> : leftIcon;
  return (
    <button
      {...rest}
      {...press}
      ref={kept}
      type={type}
      disabled={inert}
      aria-busy={loading || undefined}
      className={classNames('cvl-button', className)}
      data-variant={variant}
      data-color={color}
      data-size={size}
      data-full-width={fullWidth}
      data-loading={loading}
    >
      {node}
      {left && (
        <span
          className="cvl-button__icon cvl-button__icon--left"
          aria-hidden="true"
          data-testid="button-left-icon"
        >
          {left}
        </span>
      )}
      <span className="cvl-button__label">{children}</span>
      {rightIcon && (
        <span
          className="cvl-button__icon cvl-button__icon--right"
          aria-hidden="true"
          data-testid="button-right-icon"
        >
          {rightIcon}
        </span>
      )}
    </button>
  );
}

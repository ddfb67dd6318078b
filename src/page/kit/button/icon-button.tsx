import type { ComponentProps, ReactNode } from 'react';
import { classNames } from '../../lib/class-names';
import { usePressRipple } from '../ripple/use-ripple';
import './icon-button.css';
import { useKeptFocus } from './use-kept-focus';

export interface IconButtonProps extends Omit<ComponentProps<'button'>, 'aria-label' | 'title'> {
  /** What the button does: its name for assistive technology and its tooltip. */
  label: string;
  tone?: 'default' | 'danger';
  /** A state to point at, on the icon's lower right corner. */
  dot?: 'success' | 'warning' | 'error' | 'info';
  /** A short text beside the icon. */
  text?: ReactNode;
}

/** A round button of one glyph. `--cvl-icon-button-size` on it or above it sets its size, 28px by default. */
export function IconButton({
  label,
  tone = 'default',
  dot,
  text,
  disabled = false,
  type = 'button',
  className,
  children,
  ref,
  ...rest
}: IconButtonProps) {
  const { node, press } = usePressRipple({ center: true, testId: 'icon-button-ripple', disabled }, rest);
  const kept = useKeptFocus(disabled, ref);
  return (
    <button
      {...rest}
      {...press}
      ref={kept}
      type={type}
      disabled={disabled}
      aria-label={label}
      title={label}
      className={classNames('cvl-icon-button', Boolean(text) && 'cvl-icon-button--with-text', className)}
      data-tone={tone}
    >
      {node}
      <span className="cvl-icon-button__icon">
        {children}
        {dot && <span className="cvl-icon-button__dot" data-dot={dot} data-testid="icon-button-dot" />}
      </span>
      {text && <span className="cvl-icon-button__text">{text}</span>}
    </button>
  );
}

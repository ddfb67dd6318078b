/*
 * Draws a message with a glyph for its severity, an optional title, and either an action or a
 * close button at the end. Whether it is closed is its own state: the parent is told but can't
 * reopen it through props. Once closed it draws nothing until it is mounted anew.
 */
import { type ComponentProps, type ReactNode, useState } from 'react';
import { classNames } from '../../lib/class-names';
import { IconButton } from '../button/icon-button';
import { CloseIcon } from '../icons';
import { SEVERITY_ICONS, type Severity } from '../snackbar/severity';
import './alert.css';

/**
 * The div's own `title` is a plain string for a tooltip. It is left out so that the name can stand
 * for a drawn heading.
 */
export interface AlertProps extends Omit<ComponentProps<'div'>, 'title'> {
  severity?: Severity;
  variant?: 'standard' | 'outline' | 'filled';
  title?: ReactNode;
  /** Another glyph than the severity's, or false for none. */
  icon?: ReactNode;
  /** Buttons at the right end. */
  action?: ReactNode;
  /** Without an `action`, gives the alert a close button of this name. */
  closeLabel?: string;
  /** The alert has closed itself; only a new one shows again. */
  onClose?: () => void;
}

export function Alert({
  severity = 'info',
  variant = 'standard',
  title,
  children,
  icon,
  action,
  closeLabel,
  onClose,
  role = 'alert',
  className,
  ...rest
}: AlertProps) {
  // Lasts as long as the mounted instance. To show an alert again, give it another `key` or mount
  // a new one.
  const [closed, setClosed] = useState(false);
  // Must stay below the hook, as React needs the same hooks called at every drawing.
  if (closed) return null;

  const Glyph = SEVERITY_ICONS[severity];
  // Only `false` removes the glyph; null and undefined both fall back to the severity's.
  const glyph = icon === false ? null : (icon ?? <Glyph />);
  const closeButton = closeLabel && (
    <IconButton
      className="cvl-alert__close"
      label={closeLabel}
      data-testid="alert-close"
      onClick={() => {
        // The button disappears together with the alert, so `onClose` is told once per instance.
        setClosed(true);
        onClose?.();
      }}
    >
      <CloseIcon size={20} />
    </IconButton>
  );
  // An `action` of null or undefined lets the close button through. `false` is neither, so it
  // leaves the end empty even with a `closeLabel`.
  const end = action ?? closeButton;

  // `rest` comes first, so a caller can't overwrite the severity and variant attributes through
  // it.
  return (
    <div
      {...rest}
      role={role}
      className={classNames('cvl-alert', className)}
      data-severity={severity}
      data-variant={variant}
    >
      {glyph && (
        <div className="cvl-alert__icon" data-testid="alert-icon">
          {glyph}
        </div>
      )}
      <div className="cvl-alert__message">
        {title && (
          <div className="cvl-alert__title" data-testid="alert-title">
            {title}
          </div>
        )}
        {children}
      </div>
      {end && (
        <div className="cvl-alert__action" data-testid="alert-action">
          {end}
        </div>
      )}
    </div>
  );
}

/*
 * One entry of a popover menu: a button that joins the caller's props with the press ripple. It is
 * out of the Tab order because the panel around it finds entries by their role and moves the focus
 * among them itself.
 */
import type { ComponentProps, ReactNode } from 'react';
import { classNames } from '../../lib/class-names';
import { usePressRipple } from '../ripple/use-ripple';

export interface PopoverMenuItemProps extends ComponentProps<'button'> {
  /** `danger` for what destroys something. */
  tone?: 'default' | 'danger';
  icon?: ReactNode;
}

export function PopoverMenuItem({
  tone = 'default',
  icon,
  children,
  className,
  disabled = false,
  type = 'button',
  ...rest
}: PopoverMenuItemProps) {
  // The caller's handlers go in as `rest` and are called from `press`, which must be spread after
  // `rest` or they would replace the ripple's.
  const { node, press } = usePressRipple({ testId: 'popover-item-ripple', disabled }, rest);
  return (
    <button
      {...rest}
      {...press}
      type={type}
      role="menuitem"
      tabIndex={-1}
      disabled={disabled}
      className={classNames('cvl-popover__item', className)}
      data-tone={tone}
    >
      {node}
      {icon && <span className="cvl-popover__item-icon">{icon}</span>}
      <span className="cvl-popover__item-text">{children}</span>
    </button>
  );
}

/*
 * Draws a button with a press ripple; the hook is handed the caller's props too, since what it
 * returns is spread later and replaces props of the same name.
 */
import type { ComponentProps } from 'react';
import { usePressRipple } from '../kit';
import './nav-item-button.css';

/** One entry of the navigation rail. */
export function NavItemButton({ disabled = false, children, ...rest }: ComponentProps<'button'>) {
  const { node, press } = usePressRipple({ testId: 'nav-item-ripple', disabled }, rest);
  return (
    <button {...rest} {...press} type="button" disabled={disabled} className="cvl-nav-item">
      {node}
      {children}
    </button>
  );
}

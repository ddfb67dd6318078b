/*
 * Draws a small count, word, dot or status mark after whatever it wraps. The props are first
 * reduced to whether the mark is hidden and what text it shows, and the markup follows from these
 * two. The mark itself is kept from assistive technology, so the label is the only thing that
 * speaks for it, and it goes away together with the mark.
 */
import type { ComponentProps } from 'react';
import { classNames } from '../../lib/class-names';
import './badge.css';

export interface BadgeProps extends Omit<ComponentProps<'span'>, 'content' | 'color'> {
  variant?: 'standard' | 'dot' | 'status';
  /**
   * Unused by the status variant, which is marked with its status instead.
   */
  color?: 'gray' | 'primary' | 'secondary' | 'info' | 'success' | 'warning' | 'error';
  /** The count or word of a standard badge. */
  content?: number | string;
  /** A count above it is shown as this number and a plus sign. */
  max?: number;
  showZero?: boolean;
  status?: 'online' | 'always' | 'busy' | 'offline' | 'invisible';
  invisible?: boolean;
  /** What the badge says, for assistive technology. */
  label?: string;
}

export function Badge({
  children,
  variant = 'standard',
  color = 'gray',
  content,
  max = 99,
  showZero = false,
  status = 'online',
  invisible = false,
  label,
  className,
  ...rest
}: BadgeProps) {
  const empty = content === undefined || content === '' || (content === 0 && !showZero);
  const hidden =
    invisible || (variant === 'standard' && empty) || (variant === 'status' && status === 'invisible');
  // With a maximum of 99, 99 stays as it is and 100 becomes "99+". A word passes unchanged.
  const shown = typeof content === 'number' && content > max ? `${max}+` : content;
  const look = variant === 'status' ? { 'data-status': status } : { 'data-color': color };
  return (
    <span {...rest} className={classNames('cvl-badge-root', className)}>
      {children}
      <span
        className="cvl-badge"
        aria-hidden="true"
        data-variant={variant}
        data-invisible={hidden || undefined}
        {...look}
      >
        {variant === 'standard' && shown}
      </span>
      {label && !hidden && <span className="cvl-badge__sr-only cvl-visually-hidden">{label}</span>}
    </span>
  );
}

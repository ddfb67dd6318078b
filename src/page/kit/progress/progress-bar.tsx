/*
 * Draws a bar filled to a percentage and gives the same number to assistive technology, as a
 * progress bar or as a meter.
 */
import type { ComponentProps } from 'react';
import { classNames } from '../../lib/class-names';
import type { StatusTone } from '../status-card';
import './progress-bar.css';

export interface ProgressBarProps extends ComponentProps<'div'> {
  /** 0 to 100. */
  percent: number;
  /** Read out, not drawn. */
  label: string;
  tone?: StatusTone;
  /** How full something is, rather than how far something has come. */
  meter?: boolean;
}

export function ProgressBar({
  percent,
  label,
  tone = 'primary',
  meter = false,
  className,
  ...rest
}: ProgressBarProps) {
  // Spread after the caller's props, so these values win over any passed in there.
  const range = { 'aria-label': label, 'aria-valuemin': 0, 'aria-valuemax': 100, 'aria-valuenow': percent };
  // The fill is shifted left by what is still missing: 30 percent gives -70%, 100 gives 0%.
  return (
    <div
      {...rest}
      {...range}
      role={meter ? 'meter' : 'progressbar'}
      className={classNames('cvl-progress-bar', className)}
      data-tone={tone}
    >
      <div className="cvl-progress-bar__fill" style={{ translate: `${percent - 100}%` }} />
    </div>
  );
}

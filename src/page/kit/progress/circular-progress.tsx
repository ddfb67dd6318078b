import { classNames } from '../../lib/class-names';
import './circular-progress.css';

export interface CircularProgressProps {
  /** Width and height in px. */
  size?: number;
  /** Of the line, in units of a 44-unit box. */
  thickness?: number;
  /** Names the wait for assistive technology; without it the spinner is decoration beside a text. */
  label?: string;
  className?: string;
}

export function CircularProgress({ size = 20, thickness = 3.6, label, className }: CircularProgressProps) {
  const name = label ? { role: 'progressbar', 'aria-label': label } : { 'aria-hidden': true };
  return (
    <span
      className={classNames('cvl-circular-progress', className)}
      style={{ width: size, height: size }}
      data-testid="circular-progress"
      {...name}
    >
      <svg viewBox="22 22 44 44" aria-hidden="true">
        <circle
          className="cvl-circular-progress__circle"
          cx={44}
          cy={44}
          r={(44 - thickness) / 2}
          fill="none"
          strokeWidth={thickness}
        />
      </svg>
    </span>
  );
}

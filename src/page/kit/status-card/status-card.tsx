import { type ReactNode, useId } from 'react';
import { classNames } from '../../lib/class-names';
import { Button } from '../button/button';
import { CircularProgress } from '../progress/circular-progress';
import './status-card.css';

export type StatusTone = 'primary' | 'success' | 'neutral' | 'warning' | 'error';

export interface StatusCardProps {
  title: string;
  description?: string;
  /** Colours figure and mark, nothing else. */
  tone?: StatusTone;
  /** A glyph of 56 px. */
  icon?: ReactNode;
  /** A glyph before the title, in the tone's colour. While `busy` the spinner has its place. */
  mark?: ReactNode;
  busy?: boolean;
  /** The one next step. */
  action?: { label: string; onClick: () => void; loading?: boolean };
  /** Written out for tests and styles. */
  state?: string;
  className?: string;
  /** Stands after the action: a way back, a progress bar, a list of what is confirmed. */
  children?: ReactNode;
}

/** How something stands that a screen depends on, and the one thing to do about it. Changes are read out. */
export function StatusCard({
  title,
  description = '',
  tone = 'primary',
  icon,
  mark,
  busy = false,
  action,
  state,
  className,
  children,
}: StatusCardProps) {
  const heading = useId();
  return (
    <section
      className={classNames('cvl-status-card', className)}
      aria-labelledby={heading}
      data-state={state}
      data-testid="status-card"
    >
      <div className="cvl-status-card__figure" data-tone={tone} aria-hidden="true">
        {icon}
      </div>
      <div className="cvl-status-card__body" aria-live="polite">
        <h2 className="cvl-status-card__title" id={heading}>
          {busy && (
            <span className="cvl-status-card__busy" data-testid="status-card-busy">
              <CircularProgress size={24} />
            </span>
          )}
          {!busy && mark && (
            <span className="cvl-status-card__mark" data-tone={tone} aria-hidden="true">
              {mark}
            </span>
          )}
          {title}
        </h2>
        <p className="cvl-status-card__description">{description}</p>
        {action && (
          <Button
            variant="filled"
            className="cvl-status-card__action"
            loading={action.loading}
            onClick={action.onClick}
          >
            {action.label}
          </Button>
        )}
        {children}
      </div>
    </section>
  );
}

/*
 * Draws one choice as a button with an icon, a title and a line of text. Whether `onClick` is
 * given decides its state: without it the button is disabled and has no chevron, while title and
 * description stay readable. The caller therefore switches a card off by leaving the handler out.
 */
import type { ReactNode } from 'react';
import { ChevronRightIcon } from '../icons';
import './source-chooser.css';

export interface SourceCardProps {
  icon: ReactNode;
  title: string;
  /** Without an `onClick`, says why the source can't be used now. */
  desc: string;
  onClick?: () => void;
  testId: string;
}

/** One place a file can come from. */
export function SourceCard({ icon, title, desc, onClick, testId }: SourceCardProps) {
  return (
    <button
      type="button"
      className="cvl-source-card"
      disabled={!onClick}
      onClick={onClick}
      data-testid={testId}
    >
      <span className="cvl-source-card__icon" aria-hidden="true">
        {icon}
      </span>
      <span className="cvl-source-card__text">
        <span className="cvl-source-card__title">{title}</span>
        <span className="cvl-source-card__desc">{desc}</span>
      </span>
      {onClick && <ChevronRightIcon className="cvl-source-card__chevron" width={24} height={24} />}
    </button>
  );
}

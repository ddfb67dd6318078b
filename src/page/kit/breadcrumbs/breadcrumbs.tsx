/*
 * Draws a trail of places as an ordered list inside a navigation landmark. The position in the
 * list alone decides which place is current: the last one. Each place is then drawn as marked
 * text, bare text or a button, and a separator hidden from assistive technology stands before each
 * but the first.
 */
import { Fragment, type ReactNode } from 'react';
import { classNames } from '../../lib/class-names';
import { ChevronRightIcon } from '../icons';
import './breadcrumbs.css';

export interface BreadcrumbItem {
  /**
   * Must be unique within the trail, since React tells the places apart by it.
   */
  key: string;
  label: ReactNode;
  /**
   * Names the current place or a button, where it is the tooltip too.
   */
  ariaLabel?: string;
  /**
   * Without it an earlier place is plain text. On the last item it is ignored, because being
   * current is checked first.
   */
  onClick?: () => void;
}

export interface BreadcrumbsProps {
  /** From the outermost place to the current one, which is never a button. */
  items: readonly BreadcrumbItem[];
  className?: string;
  'aria-label'?: string;
}

export function Breadcrumbs({ items, className, 'aria-label': label }: BreadcrumbsProps) {
  return (
    <nav className={classNames('cvl-breadcrumbs', className)} aria-label={label}>
      <ol className="cvl-breadcrumbs__list">
        {items.map((item, index) => {
          const current = index === items.length - 1;
          return (
            <Fragment key={item.key}>
              {index > 0 && (
                <li className="cvl-breadcrumbs__separator" aria-hidden="true">
                  <ChevronRightIcon className="cvl-breadcrumbs__separator-icon" />
                </li>
              )}
              <li className="cvl-breadcrumbs__item" data-current={current}>
                <Place item={item} current={current} />
              </li>
            </Fragment>
          );
        })}
      </ol>
    </nav>
  );
}

function Place({ item: { label, ariaLabel, onClick }, current }: { item: BreadcrumbItem; current: boolean }) {
  if (current) {
    return (
      // biome-ignore lint/a11y/useAriaPropsSupportedByRole: the longer name of an abbreviated place
      <span aria-current="page" aria-label={ariaLabel}>
        {label}
      </span>
    );
  }
  if (!onClick) return label;
  return (
    <button
      type="button"
      className="cvl-breadcrumbs__link"
      aria-label={ariaLabel}
      title={ariaLabel}
      onClick={onClick}
    >
      {label}
    </button>
  );
}

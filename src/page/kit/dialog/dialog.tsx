import {
  type ComponentProps,
  type ReactNode,
  type RefObject,
  useEffectEvent,
  useId,
  useLayoutEffect,
  useRef,
} from 'react';
import { createPortal } from 'react-dom';
import { classNames } from '../../lib/class-names';
import { isComposing } from '../../lib/composition';
import { closeLayer, openLayer, returnFocus } from '../layers/focus-return';
import { focusableIn, tabStopsIn } from '../layers/focusable';
import { useOpening } from '../layers/use-opening';
import { useLastContent, usePresence } from '../layers/use-presence';
import './dialog.css';

export interface DialogProps {
  open: boolean;
  /** The id of the title's heading. */
  labelledBy?: string;
  /** The id of the text that says what the dialog is about. */
  describedBy?: string;
  /** Without it, Escape does nothing. */
  onEscape?: () => void;
  /** What takes the focus on opening, instead of the first element that can. */
  initialFocusRef?: RefObject<HTMLElement | null>;
  className?: string;
  children: ReactNode;
  'data-testid'?: string;
}

const EXIT_MS = 225;

/** The open dialogs, the foremost last: only that one hears the keys. */
const openDialogs: HTMLElement[] = [];

/** The one frame for everything modal. It closes only when its screen sets `open` to false. */
export function Dialog({
  open,
  labelledBy,
  describedBy,
  onEscape,
  initialFocusRef,
  className,
  children,
  'data-testid': testId,
}: DialogProps) {
  const presence = usePresence(open, EXIT_MS);
  const paperRef = useRef<HTMLDivElement>(null);

  // Read while drawing: afterwards a field of the dialog may already have taken the focus by itself.
  const originRef = useRef<Element | null>(null);
  const wasOpen = useRef(false);
  if (wasOpen.current !== open) {
    wasOpen.current = open;
    if (open) originRef.current = document.activeElement;
  }

  const content = useLastContent(presence, children);

  const onKeyDown = useEffectEvent((event: KeyboardEvent) => {
    const paper = paperRef.current;
    if (paper === null || openDialogs.at(-1) !== paper || isComposing(event)) return;
    if (event.key === 'Escape' && onEscape) {
      event.preventDefault();
      onEscape();
    }
    if (event.key === 'Tab') keepFocusInside(paper, event);
  });

  useOpening(open, () => {
    const paper = paperRef.current as HTMLElement;
    openLayer(paper, originRef.current);
    openDialogs.push(paper);
    const first = initialFocusRef?.current ?? focusableIn(paper)[0] ?? paper;
    first.focus({ preventScroll: true });
    // On the document and not while capturing: a menu opened from the dialog hears its keys first and keeps them.
    const listener = (event: KeyboardEvent) => onKeyDown(event);
    document.addEventListener('keydown', listener);
    return () => {
      document.removeEventListener('keydown', listener);
      openDialogs.splice(openDialogs.indexOf(paper), 1);
      closeLayer(paper);
      // A dialog that took this one's place, or stands over it, has the focus already.
      if (!openDialogs.at(-1)?.contains(document.activeElement)) returnFocus(paper);
    };
  });

  // What had the focus can vanish with the dialog's next step; then it starts again at the top of the new one.
  useLayoutEffect(() => {
    const paper = paperRef.current;
    if (!open || paper === null || openDialogs.at(-1) !== paper) return;
    if (document.activeElement === document.body)
      (focusableIn(paper)[0] ?? paper).focus({ preventScroll: true });
  });

  if (presence === 'gone') return null;
  return createPortal(
    <div className="cvl-dialog" data-state={presence} role="presentation" data-testid={testId}>
      {/* A press beside the dialog does nothing; above all it doesn't take the focus out of a half-filled field. */}
      <div
        className="cvl-dialog__backdrop"
        aria-hidden="true"
        data-testid="dialog-backdrop"
        onMouseDown={(event) => event.preventDefault()}
      />
      <div className="cvl-dialog__container" role="presentation">
        <div
          ref={paperRef}
          className={classNames('cvl-dialog__paper', className)}
          role="dialog"
          aria-modal="true"
          aria-labelledby={labelledBy}
          aria-describedby={describedBy}
          tabIndex={-1}
          inert={presence === 'exiting'}
        >
          {content}
        </div>
      </div>
    </div>,
    document.body,
  );
}

function keepFocusInside(paper: HTMLElement, event: KeyboardEvent) {
  const stops = tabStopsIn(paper);
  const first = stops[0];
  const last = stops.at(-1);
  const focused = document.activeElement;
  if (first === undefined || last === undefined) {
    event.preventDefault();
    paper.focus({ preventScroll: true });
    return;
  }
  const outside = !paper.contains(focused);
  const atEdge = event.shiftKey ? focused === first || focused === paper : focused === last;
  if (!outside && !atEdge) return;
  event.preventDefault();
  (event.shiftKey ? last : first).focus();
}

export interface DialogTitleProps {
  children: ReactNode;
  subtitle?: ReactNode;
  icon?: ReactNode;
  iconTone?: 'primary' | 'warning' | 'error';
  /** For the dialog's `labelledBy`. */
  id?: string;
  /** For the dialog's `describedBy`. */
  subtitleId?: string;
}

export function DialogTitle({
  children,
  subtitle,
  icon,
  iconTone = 'primary',
  id,
  subtitleId,
}: DialogTitleProps) {
  const ownId = useId();
  return (
    <div className="cvl-dialog__title" data-has-icon={icon ? true : undefined}>
      {icon && (
        <span className="cvl-dialog__title-icon" data-tone={iconTone} aria-hidden="true">
          {icon}
        </span>
      )}
      <div className="cvl-dialog__title-text">
        <h2 className="cvl-dialog__title-main" id={id ?? ownId}>
          {children}
        </h2>
        {subtitle && (
          <p className="cvl-dialog__title-sub" id={subtitleId}>
            {subtitle}
          </p>
        )}
      </div>
    </div>
  );
}

export function DialogContent({ className, ...rest }: ComponentProps<'div'>) {
  return <div {...rest} className={classNames('cvl-dialog__content', className)} />;
}

export interface DialogActionsProps extends ComponentProps<'div'> {
  /** `stretch` gives every button an equal share of the row. */
  layout?: 'end' | 'stretch';
}

export function DialogActions({ layout = 'end', className, ...rest }: DialogActionsProps) {
  return <div {...rest} className={classNames('cvl-dialog__actions', className)} data-layout={layout} />;
}

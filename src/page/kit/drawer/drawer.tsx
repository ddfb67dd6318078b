import { type FocusEvent, type KeyboardEvent, type ReactNode, useEffectEvent, useId, useRef } from 'react';
import { classNames } from '../../lib/class-names';
import { isComposing } from '../../lib/composition';
import { IconButton } from '../button/icon-button';
import { CloseIcon } from '../icons';
import { closeLayer, isInLayer, openLayer, returnFocus } from '../layers/focus-return';
import { useOpening } from '../layers/use-opening';
import { usePresence } from '../layers/use-presence';
import './drawer.css';

export interface DrawerProps {
  open: boolean;
  title: string;
  closeLabel: string;
  /** The close button or Escape was pressed; the caller then sets `open` to false. */
  onClose: () => void;
  children: ReactNode;
  id?: string;
  /** False for a drawer that follows a selection in a list: there the focus stays, so that the arrows go on. */
  takesFocus?: boolean;
  'data-testid'?: string;
}

const EXIT_MS = 250;

/** In the order in which they opened. */
const openDrawers: HTMLElement[] = [];

/** The panel at the right edge of the work area, over the page. */
export function Drawer({
  open,
  title,
  closeLabel,
  onClose,
  children,
  id,
  takesFocus = true,
  'data-testid': testId,
}: DrawerProps) {
  const presence = usePresence(open, EXIT_MS);
  const panelRef = useRef<HTMLElement>(null);
  const titleId = useId();

  /** Tab leaves a drawer, and Escape must still close it: the newest one, unless something else takes the key. */
  const closeFromOutside = useEffectEvent((event: globalThis.KeyboardEvent) => {
    if (event.key !== 'Escape' || event.defaultPrevented || isComposing(event)) return;
    if (openDrawers.at(-1) !== panelRef.current || document.querySelector('[aria-modal="true"]:not([inert])'))
      return;
    event.preventDefault();
    onClose();
  });

  useOpening(open, () => {
    const panel = panelRef.current as HTMLElement;
    openLayer(panel, document.activeElement);
    if (takesFocus) panel.focus({ preventScroll: true });
    openDrawers.push(panel);
    // On the window, which hears a key after every menu and dialog.
    const listener = (event: globalThis.KeyboardEvent) => closeFromOutside(event);
    window.addEventListener('keydown', listener);
    return () => {
      window.removeEventListener('keydown', listener);
      openDrawers.splice(openDrawers.indexOf(panel), 1);
      closeLayer(panel);
      if (panel.contains(document.activeElement)) returnFocus(panel);
    };
  });

  /** Whoever comes back into an open drawer from another place of the page is sent back there. */
  function rememberOrigin(event: FocusEvent<HTMLElement>) {
    const from = event.relatedTarget;
    if (open && from && !isInLayer(from)) openLayer(event.currentTarget, from);
  }

  function keyDown(event: KeyboardEvent<HTMLElement>) {
    // A dialog opened from here is drawn elsewhere, but its keys pass by here as well.
    const inside = event.currentTarget.contains(event.target as Node);
    if (!inside || event.key !== 'Escape' || isComposing(event)) return;
    event.stopPropagation();
    onClose();
  }

  return (
    <aside
      ref={panelRef}
      id={id}
      className={classNames('cvl-drawer', presence === 'exiting' && 'cvl-drawer--exiting')}
      data-open={open}
      data-testid={testId}
      aria-labelledby={titleId}
      tabIndex={-1}
      hidden={presence === 'gone'}
      inert={!open}
      onFocus={rememberOrigin}
      onKeyDown={keyDown}
    >
      <header className="cvl-drawer__header">
        <h2 className="cvl-drawer__title" id={titleId}>
          {title}
        </h2>
        <IconButton className="cvl-drawer__close" label={closeLabel} onClick={onClose}>
          <CloseIcon size={18} />
        </IconButton>
      </header>
      <div className="cvl-drawer__body">{children}</div>
    </aside>
  );
}

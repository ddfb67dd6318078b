import {
  type KeyboardEvent,
  type ReactNode,
  useCallback,
  useEffect,
  useEffectEvent,
  useLayoutEffect,
  useRef,
  useState,
} from 'react';
import { createPortal } from 'react-dom';
import { classNames } from '../../lib/class-names';
import { isComposing } from '../../lib/composition';
import { closeLayer, openLayer, returnFocus } from '../layers/focus-return';
import { focusableIn } from '../layers/focusable';
import { listKeyTarget } from '../layers/list-keys';
import { useOpening } from '../layers/use-opening';
import { useLastContent, usePresence } from '../layers/use-presence';
import { type PopoverPlace, placeBelow, placeLeft } from './place';
import './popover.css';

export interface PopoverProps {
  open: boolean;
  /** What the panel belongs to. A press on it is the anchor's own business and closes nothing. */
  anchorEl: HTMLElement | null;
  onClose: () => void;
  children: ReactNode;
  /** `menu` for a list of `PopoverMenuItem`s or buttons with that role, `dialog` for anything else. */
  role?: 'menu' | 'dialog';
  id?: string;
  className?: string;
  placement?: 'left' | 'bottom-start';
  'aria-label'?: string;
}

const EXIT_MS = 150;

/** The one floating panel: menus, pickers, the list of a select field. */
export function Popover({
  open,
  anchorEl,
  onClose,
  children,
  role = 'menu',
  id,
  className,
  placement = 'left',
  'aria-label': label,
}: PopoverProps) {
  const presence = usePresence(open, EXIT_MS);
  const content = useLastContent(presence, children);
  const panelRef = useRef<HTMLDivElement>(null);
  const [shown, setShown] = useState(false);
  const [place, setPlace] = useState<PopoverPlace | null>(null);
  if (!open && shown) setShown(false);
  if (presence === 'gone' && place) setPlace(null);

  const settle = useCallback(() => {
    const panel = panelRef.current;
    if (panel === null || anchorEl === null) return;
    // Its whole size, though the box as drawn may still grow, or be cut to the room below the anchor.
    const { style, scrollTop } = panel;
    const { maxHeight } = style;
    style.maxHeight = '';
    const size = { width: panel.offsetWidth, height: panel.offsetHeight };
    style.maxHeight = maxHeight;
    panel.scrollTop = scrollTop;
    const view = { width: window.innerWidth, height: window.innerHeight };
    const compute = placement === 'left' ? placeLeft : placeBelow;
    setPlace(compute(size, anchorEl.getBoundingClientRect(), view));
  }, [anchorEl, placement]);

  useLayoutEffect(() => {
    if (!open) return;
    settle();
    window.addEventListener('resize', settle);
    window.addEventListener('scroll', settle, true);
    // A list that arrives or is filtered while the panel is open changes its height.
    const sizes = typeof ResizeObserver === 'undefined' ? null : new ResizeObserver(settle);
    if (panelRef.current) sizes?.observe(panelRef.current);
    return () => {
      window.removeEventListener('resize', settle);
      window.removeEventListener('scroll', settle, true);
      sizes?.disconnect();
    };
  }, [open, settle]);

  const closeFromOutside = useEffectEvent((event: PointerEvent) => {
    const target = event.target as Node;
    if (!panelRef.current?.contains(target) && !anchorEl?.contains(target)) onClose();
  });

  // The focus is still on the anchor for a moment after opening, and stays there when no entry can take it. It is
  // nowhere once the entry that had it is gone or disabled.
  const closeFromAnchor = useEffectEvent((event: globalThis.KeyboardEvent) => {
    const leaves = event.key === 'Escape' || event.key === 'Tab';
    const lost = event.target === document.body;
    if (!leaves || isComposing(event) || !(lost || anchorEl?.contains(event.target as Node))) return;
    if (event.key === 'Escape') event.stopPropagation();
    if (lost && anchorEl) focusAnchor(anchorEl);
    onClose();
  });

  useEffect(() => {
    if (!open) return;
    const frame = requestAnimationFrame(() => setShown(true));
    const pressed = (event: PointerEvent) => closeFromOutside(event);
    const typed = (event: globalThis.KeyboardEvent) => closeFromAnchor(event);
    document.addEventListener('pointerdown', pressed, true);
    document.addEventListener('keydown', typed, true);
    return () => {
      cancelAnimationFrame(frame);
      document.removeEventListener('pointerdown', pressed, true);
      document.removeEventListener('keydown', typed, true);
    };
  }, [open]);

  useLayoutEffect(() => {
    const panel = panelRef.current;
    if (!shown || panel === null || panel.contains(document.activeElement)) return;
    const first = role === 'menu' ? menuItems(panel)[0] : focusableIn(panel)[0];
    first?.focus({ preventScroll: true });
  }, [shown, role]);

  useOpening(open, () => {
    const panel = panelRef.current as HTMLElement;
    openLayer(panel, anchorEl && focusTargetOf(anchorEl));
    return () => {
      closeLayer(panel);
      // After a choice by keyboard: the panel would take the focus with it.
      if (panel.contains(document.activeElement)) returnFocus(panel);
    };
  });

  function keyDown(event: KeyboardEvent<HTMLDivElement>) {
    const panel = panelRef.current;
    if (panel === null || isComposing(event) || !panel.contains(event.target as Node)) return;
    if (event.key === 'Escape') {
      // The dialog around the anchor listens on the document and must not close as well.
      event.stopPropagation();
      if (anchorEl) focusAnchor(anchorEl);
      onClose();
    } else if (event.key === 'Tab' && leavesPanel(panel, role, event.shiftKey)) {
      // From the anchor the focus then goes on as if the panel stood right there.
      if (anchorEl) focusAnchor(anchorEl);
      onClose();
    } else if (role === 'menu') {
      const items = menuItems(panel);
      const current = items.indexOf(document.activeElement as HTMLElement);
      const target = listKeyTarget(event.key, 'vertical', current, items.length);
      if (target === null) return;
      event.preventDefault();
      items[target]?.focus();
    }
  }

  if (presence === 'gone') return null;
  const style = place
    ? {
        left: place.left,
        top: place.top,
        minWidth: place.minWidth,
        maxHeight: place.maxHeight,
        transformOrigin: `${place.originX}px ${place.originY}px`,
      }
    : { left: 0, top: 0, visibility: 'hidden' as const };
  return createPortal(
    // biome-ignore lint/a11y: its role is one of the two the caller chooses from
    <div
      ref={panelRef}
      id={id}
      role={role}
      aria-label={label}
      tabIndex={-1}
      className={classNames('cvl-popover cvl-popover-paper', className)}
      data-shown={shown}
      data-placement={placement}
      style={style}
      onKeyDown={keyDown}
    >
      {placement === 'left' && <span className="cvl-popover__arrow" aria-hidden="true" />}
      {role === 'menu' ? <div className="cvl-popover__menu">{content}</div> : content}
    </div>,
    document.body,
  );
}

function menuItems(panel: HTMLElement): HTMLElement[] {
  return [...panel.querySelectorAll<HTMLElement>('[role="menuitem"]:not(:disabled)')];
}

/** A menu is one stop for Tab. Through a picker Tab walks, and leaves it at either end. */
function leavesPanel(panel: HTMLElement, role: string, backwards: boolean): boolean {
  if (role === 'menu') return true;
  const stops = focusableIn(panel);
  const edge = backwards ? stops[0] : stops.at(-1);
  return edge === undefined || document.activeElement === edge;
}

/** The anchor may be a frame around the element that opened the panel. */
function focusTargetOf(anchor: HTMLElement): HTMLElement {
  return anchor.tabIndex >= 0 ? anchor : (focusableIn(anchor)[0] ?? anchor);
}

function focusAnchor(anchor: HTMLElement) {
  focusTargetOf(anchor).focus({ preventScroll: true });
}

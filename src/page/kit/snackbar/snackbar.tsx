/*
 * Keeps a stack of short messages and draws it into the document body, beside the page it wraps.
 * `show` puts a message in front, `close` first marks it as leaving and removes it after a delay,
 * and every change goes through `update`, which writes a ref and the state together. Each drawn
 * message runs its own timer and asks the stack to close it. After a change of the list,
 * `useMoves` measures the registered elements and animates them from their old places to the new
 * ones.
 */
import { lookup } from '@corvel/i18n';
import {
  createContext,
  type ReactNode,
  type RefObject,
  useCallback,
  useContext,
  useEffect,
  useEffectEvent,
  useLayoutEffect,
  useMemo,
  useRef,
  useState,
} from 'react';
import { createPortal } from 'react-dom';
import { prefersReducedMotion } from '../../lib/reduced-motion';
import { IconButton } from '../button/icon-button';
import { CloseIcon } from '../icons';
import { SEVERITY_ICONS, type Severity } from './severity';
import './snackbar.css';

export interface SnackbarOptions {
  severity?: Severity;
  message: ReactNode;
  /** How long it stays, in ms, unless the pointer rests on it. */
  duration?: number;
}

/**
 * A leaving item stays in the list, and so in the document, until its removal timer fires.
 */
interface SnackbarItem extends Required<SnackbarOptions> {
  id: number;
  leaving: boolean;
}

export interface SnackbarHandle {
  /** Shows a message and gives its number. */
  show: (options: SnackbarOptions) => number;
  close: (id: number) => void;
}

const DURATION_MS = 5000;
const LEAVE_MS = 200;
const MOVE: KeyframeAnimationOptions = { duration: 260, easing: 'cubic-bezier(0.2, 0, 0, 1)' };

/**
 * Without a stack above, `show` displays nothing and gives -1, a number no message has, since real
 * ones count up from 1.
 */
const SnackbarContext = createContext<SnackbarHandle>({ show: () => -1, close: () => undefined });

/** Short messages about what became of something the user did. */
export function useSnackbar(): SnackbarHandle {
  return useContext(SnackbarContext);
}

export interface SnackbarStackProps {
  children: ReactNode;
  max?: number;
  closeLabel?: string;
}

/** Stands around the whole page and keeps its messages, the newest on top. */
export function SnackbarStack({
  children,
  max = 4,
  closeLabel = lookup('drawer.close'),
}: SnackbarStackProps) {
  const [items, setItems] = useState<readonly SnackbarItem[]>([]);
  // The same list at once, for calls that follow one another before the next drawing.
  const latest = useRef(items);
  const lastId = useRef(0);
  // Removal timers still running, kept so that unmounting can stop them.
  const removals = useRef(new Set<ReturnType<typeof setTimeout>>());
  const slots = useRef(new Map<number, HTMLElement>());

  useEffect(() => {
    const pending = removals.current;
    return () => {
      for (const timer of pending) clearTimeout(timer);
      pending.clear();
    };
  }, []);

  // The ref must be written along with the state: two `show` calls in one event would otherwise
  // both build on the old list, and the first message would be lost.
  const update = useCallback((next: readonly SnackbarItem[]) => {
    latest.current = next;
    setItems(next);
  }, []);

  const close = useCallback(
    (id: number) => {
      // An unknown number or a message already leaving is ignored, so a click during the leaving
      // time doesn't start a second removal.
      if (!latest.current.some((item) => item.id === id && !item.leaving)) return;
      update(latest.current.map((item) => (item.id === id ? { ...item, leaving: true } : item)));
      const timer = setTimeout(() => {
        removals.current.delete(timer);
        // Filters the list as it is now, not as it was at closing, so messages shown in between
        // are kept.
        update(latest.current.filter((item) => item.id !== id));
      }, LEAVE_MS);
      removals.current.add(timer);
    },
    [update],
  );

  const show = useCallback(
    ({ severity = 'info', message, duration = DURATION_MS }: SnackbarOptions) => {
      const id = ++lastId.current;
      update([{ id, severity, message, duration, leaving: false }, ...latest.current]);
      // Leaving messages don't count towards `max`, so for a moment more than `max` can be drawn.
      // The list runs from new to old: with `max` 4 and five staying, `slice(4)` holds just the
      // oldest.
      const staying = latest.current.filter((item) => !item.leaving);
      for (const surplus of staying.slice(max)) close(surplus.id);
      return id;
    },
    [update, close, max],
  );

  useMoves(items, slots);

  // Stays the same object while `max` does, so a new message doesn't make the users of the context
  // render again.
  const handle = useMemo(() => ({ show, close }), [show, close]);
  return (
    <SnackbarContext value={handle}>
      {children}
      {createPortal(
        <div className="cvl-snackbar-stack" data-testid="snackbar-stack">
          {items.map((item) => (
            <Snackbar
              key={item.id}
              item={item}
              closeLabel={closeLabel}
              onClose={() => close(item.id)}
              register={(element) => {
                if (element) slots.current.set(item.id, element);
                else slots.current.delete(item.id);
              }}
            />
          ))}
        </div>,
        document.body,
      )}
    </SnackbarContext>
  );
}

/** Lets new messages arrive and the others glide to their new places, from wherever they are drawn right now. */
function useMoves(items: readonly SnackbarItem[], slots: RefObject<ReadonlyMap<number, HTMLElement>>) {
  // Where each message lay after the last change, without any transform; a number missing here
  // means the message is new.
  const edges = useRef(new Map<number, number>());
  const running = useRef(new Map<number, Animation>());

  // biome-ignore lint/correctness/useExhaustiveDependencies: every change of the list may move every message
  useLayoutEffect(() => {
    const still = prefersReducedMotion();
    const laidOut = new Map<number, number>();
    for (const [id, element] of slots.current) {
      // Read before cancelling, so it includes the shift of a move still under way; the second
      // reading below gives the bare layout position.
      const drawn = element.getBoundingClientRect().top;
      running.current.get(id)?.cancel();
      running.current.delete(id);
      const top = element.getBoundingClientRect().top;
      laidOut.set(id, top);
      if (still || !element.animate) continue;

      const before = edges.current.get(id);
      // `drawn - top` is what was left of the running move. A message at rest at 20 that now lies
      // at 80 gets 20 + 0 - 80 = -60 and starts where it was. With -30 still to go it gets -90 and
      // starts at -10, again where it was last seen.
      const offset = before === undefined ? null : before + (drawn - top) - top;
      if (offset !== null && Math.abs(offset) <= 0.5) continue;
      const from =
        offset === null
          ? { opacity: 0, transform: 'translateY(-16px) scale(0.96)' }
          : { transform: `translateY(${offset}px)` };
      const animation = element.animate([from, { transform: 'none' }], MOVE);
      running.current.set(id, animation);
      animation.onfinish = () => {
        // By now a newer move may hold this number, and its entry must stay.
        if (running.current.get(id) === animation) running.current.delete(id);
      };
    }
    // Replaces the whole map, so removed messages drop out. Positions are recorded even when
    // nothing is animated, ready for the next change.
    edges.current = laidOut;
  }, [items, slots]);
}

interface SnackbarProps {
  item: SnackbarItem;
  closeLabel: string;
  onClose: () => void;
  register: (element: HTMLElement | null) => void;
}

function Snackbar({ item, closeLabel, onClose, register }: SnackbarProps) {
  const { severity, message, duration, leaving } = item;
  const [pointed, setPointed] = useState(false);
  const [focused, setFocused] = useState(false);
  // `onClose` is a new function on each drawing of the stack. As a dependency of the timer below
  // it would start the time over whenever another message came or went.
  const expire = useEffectEvent(onClose);
  const Glyph = SEVERITY_ICONS[severity];
  // Two flags, because the pointer can leave while the focus is still on the close button.
  const held = pointed || focused;

  // Whoever rests on a message is reading it: afterwards it stays for its whole time again.
  useEffect(() => {
    // A message on its way out needs no timer. When a hold begins, the cleanup stops the running
    // one: with 5000 ms, a pointer that comes at 4900 and goes again leaves another full 5000.
    if (leaving || held) return;
    const timer = setTimeout(() => expire(), duration);
    return () => clearTimeout(timer);
  }, [leaving, held, duration]);

  return (
    <div ref={register} className="cvl-snackbar__slot" data-leaving={leaving}>
      {/* biome-ignore lint/a11y/noStaticElementInteractions: resting on it only keeps it longer */}
      <div
        className="cvl-snackbar"
        data-severity={severity}
        role={severity === 'error' || severity === 'warning' ? 'alert' : 'status'}
        data-testid="snackbar"
        onPointerEnter={() => setPointed(true)}
        onPointerLeave={() => setPointed(false)}
        onFocus={() => setFocused(true)}
        onBlur={() => setFocused(false)}
      >
        <span className="cvl-snackbar__icon" aria-hidden="true">
          <Glyph />
        </span>
        <div className="cvl-snackbar__message">{message}</div>
        <span className="cvl-snackbar__close">
          <IconButton label={closeLabel} onClick={onClose}>
            <CloseIcon size={16} />
          </IconButton>
        </span>
      </div>
    </div>
  );
}

import {
  type KeyboardEvent,
  type PointerEvent,
  type ReactNode,
  useCallback,
  useEffect,
  useRef,
  useState,
} from 'react';
import { type RippleBox, rippleBox } from './ripple-box';
import './ripple.css';

interface Ripple extends RippleBox {
  key: number;
  leaving: boolean;
}

export interface RippleOptions {
  /** Always from the middle, for small round controls. */
  center?: boolean;
  testId?: string;
}

export interface RippleHandle {
  /** Goes into the control as its first child; the control must be positioned. */
  node: ReactNode;
  startFromPointer: (event: PointerEvent<HTMLElement>) => void;
  startFromKeyboard: (element: HTMLElement) => void;
  stop: () => void;
}

const FADE_MS = 550;

/** The wave that answers a press. The control says when a press begins and ends; `usePressRipple` does it for buttons. */
export function useRipple({ center = false, testId = 'ripple' }: RippleOptions = {}): RippleHandle {
  const [ripples, setRipples] = useState<Ripple[]>([]);
  const nextKey = useRef(0);
  const active = useRef<number[]>([]);
  const removals = useRef(new Set<ReturnType<typeof setTimeout>>());

  useEffect(() => {
    const pending = removals.current;
    return () => {
      // The key that pressed it may come up later.
      active.current = [];
      for (const timer of pending) clearTimeout(timer);
      pending.clear();
    };
  }, []);

  const start = useCallback((box: RippleBox) => {
    const key = nextKey.current++;
    active.current.push(key);
    setRipples((all) => [...all, { ...box, key, leaving: false }]);
  }, []);

  const startFromPointer = useCallback(
    (event: PointerEvent<HTMLElement>) => {
      const host = event.currentTarget.getBoundingClientRect();
      // Presses made by assistive technology report the window's corner.
      const placeless = event.clientX === 0 && event.clientY === 0;
      const at = center || placeless ? null : { x: event.clientX - host.left, y: event.clientY - host.top };
      start(rippleBox(host.width, host.height, at));
    },
    [center, start],
  );

  const startFromKeyboard = useCallback(
    (element: HTMLElement) => {
      const host = element.getBoundingClientRect();
      start(rippleBox(host.width, host.height, null));
    },
    [start],
  );

  const stop = useCallback(() => {
    if (active.current.length === 0) return;
    const ended = new Set(active.current);
    active.current = [];
    setRipples((all) => all.map((ripple) => (ended.has(ripple.key) ? { ...ripple, leaving: true } : ripple)));
    const timer = setTimeout(() => {
      removals.current.delete(timer);
      setRipples((all) => all.filter((ripple) => !ended.has(ripple.key)));
    }, FADE_MS);
    removals.current.add(timer);
  }, []);

  const node = (
    <span className="cvl-ripple-root" aria-hidden="true">
      {ripples.map(({ key, size, left, top, leaving }) => (
        <span
          key={key}
          className="cvl-ripple"
          data-testid={testId}
          style={{ width: size, height: size, left, top }}
        >
          <span className={leaving ? 'cvl-ripple__child cvl-ripple__child--leaving' : 'cvl-ripple__child'} />
        </span>
      ))}
    </span>
  );

  return { node, startFromPointer, startFromKeyboard, stop };
}

/** The handlers of a pressable control that the ripple listens in on. */
export interface PressHandlers<E extends HTMLElement = HTMLButtonElement> {
  onPointerDown?: (event: PointerEvent<E>) => void;
  onPointerUp?: (event: PointerEvent<E>) => void;
  onPointerLeave?: (event: PointerEvent<E>) => void;
  onPointerCancel?: (event: PointerEvent<E>) => void;
  onKeyDown?: (event: KeyboardEvent<E>) => void;
  onKeyUp?: (event: KeyboardEvent<E>) => void;
}

const isPressKey = (key: string) => key === 'Enter' || key === ' ';

/**
 * A ripple for the presses of a button: spread `press` onto it after its other props. Their own handlers, handed in as
 * `own`, run in every case.
 */
export function usePressRipple<E extends HTMLElement = HTMLButtonElement>(
  options: RippleOptions & { disabled?: boolean },
  own: PressHandlers<E>,
): { node: ReactNode; press: Required<PressHandlers<E>> } {
  const { node, startFromPointer, startFromKeyboard, stop } = useRipple(options);
  const disabled = options.disabled === true;

  // A control that is disabled in the middle of a press hears no end of it.
  useEffect(() => {
    if (disabled) stop();
  }, [disabled, stop]);

  const press: Required<PressHandlers<E>> = {
    onPointerDown(event) {
      if (event.button === 0 && !disabled) startFromPointer(event);
      own.onPointerDown?.(event);
    },
    onPointerUp(event) {
      stop();
      own.onPointerUp?.(event);
    },
    onPointerLeave(event) {
      stop();
      own.onPointerLeave?.(event);
    },
    onPointerCancel(event) {
      stop();
      own.onPointerCancel?.(event);
    },
    onKeyDown(event) {
      if (isPressKey(event.key) && !event.repeat && !disabled) {
        startFromKeyboard(event.currentTarget);
        // Heard on the document: the press may have moved the focus into a dialog by then.
        document.addEventListener('keyup', stop, { once: true, capture: true });
      }
      own.onKeyDown?.(event);
    },
    onKeyUp(event) {
      own.onKeyUp?.(event);
    },
  };
  return { node, press };
}

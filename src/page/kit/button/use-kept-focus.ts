import { type Ref, type RefObject, useImperativeHandle, useLayoutEffect, useRef } from 'react';
import { openLayerAround } from '../layers/focus-return';

/**
 * A button that is disabled while its request runs drops the focus. Until it can be pressed again, the drawer around it
 * keeps the focus, so that Escape still works there; then the button gets it back, unless the focus has found another
 * place by then. A dialog hears Escape without it, and looks for dropped focus itself when its next step appears.
 */
export function useKeptFocus(
  disabled: boolean,
  ref: Ref<HTMLButtonElement> | undefined,
): RefObject<HTMLButtonElement | null> {
  const button = useRef<HTMLButtonElement>(null);
  const keeper = useRef<HTMLElement | null>(null);
  useImperativeHandle(ref, () => button.current as HTMLButtonElement);

  useLayoutEffect(() => {
    const own = button.current as HTMLButtonElement;
    const { activeElement, body } = document;
    if (disabled && activeElement === own) {
      const layer = openLayerAround(own);
      keeper.current = layer === null || layer.hasAttribute('aria-modal') ? body : layer;
      keeper.current.focus({ preventScroll: true });
    } else if (!disabled && keeper.current !== null) {
      if (activeElement === keeper.current || activeElement === body) own.focus({ preventScroll: true });
      keeper.current = null;
    }
  }, [disabled]);
  return button;
}

import { type Ref, type RefObject, useImperativeHandle, useLayoutEffect, useRef } from 'react';
import { openLayerAround } from '../layers/focus-return';

/**
 * A button or checkbox that is disabled while its request runs drops the focus. Until it can be pressed again, the drawer around it
 * keeps the focus, so that Escape still works there; then it gets it back, unless the focus has found another
 * place by then. A dialog hears Escape without it, and looks for dropped focus itself when its next step appears.
 */
export function useKeptFocus<Control extends HTMLElement>(
  disabled: boolean,
  ref: Ref<Control> | undefined,
): RefObject<Control | null> {
  const control = useRef<Control>(null);
  const keeper = useRef<HTMLElement | null>(null);
  useImperativeHandle(ref, () => control.current as Control);

  useLayoutEffect(() => {
    const own = control.current as Control;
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
  return control;
}

import { useCallback, useEffect, useRef, useState } from 'react';
import { CARD_PIN_RE } from '#shared/card-pin';
import type { SpacePinResult } from '#shared/space';
import { useIsOpen } from '../../lib/use-is-open';
import { type PinDialogView, pinResultToView } from './pin-dialog-view';
import type { PinVerifyDialogProps } from './pin-verify-dialog';

export interface PinDialogDeps {
  /** Lets the card judge the PIN, usually "space.verifyPin". */
  verify: (pin: string) => Promise<SpacePinResult>;
  /** Looks up, without using a try, whether the PIN counts as verified now. */
  recheck: () => Promise<{ verified: boolean }>;
  /** The PIN is no longer asked for: verified, or not needed any more. The screen goes on from its own state. */
  onSettled: (result: SpacePinResult) => void;
}

export interface PinDialogControl {
  /** Asks for the PIN, with an empty field. */
  show: () => void;
  /** For a screen whose state no longer calls for the PIN. */
  hide: () => void;
  open: boolean;
  /** Everything `PinVerifyDialog` needs but the purpose. */
  dialog: Omit<PinVerifyDialogProps, 'purpose'>;
}

interface State {
  open: boolean;
  view: PinDialogView;
  value: string;
}

const CLOSED: State = { open: false, view: { kind: 'input' }, value: '' };
const ASKING: State = { open: true, view: { kind: 'input' }, value: '' };

/** Drives a PIN dialog. The PIN lives here only, and only until the card has answered. */
export function usePinDialog(deps: PinDialogDeps): PinDialogControl {
  const [state, setState] = useState(CLOSED);
  const latest = useRef(deps);
  // Counts what the user began: an answer to something older changes nothing on the screen.
  const attempt = useRef(0);
  const busy = useRef(false);
  const isMounted = useIsOpen();

  useEffect(() => {
    latest.current = deps;
  });

  const begin = useCallback((next: State) => {
    attempt.current++;
    busy.current = false;
    setState(next);
  }, []);
  const show = useCallback(() => begin(ASKING), [begin]);
  const hide = useCallback(() => begin(CLOSED), [begin]);

  function settle(result: SpacePinResult) {
    hide();
    latest.current.onSettled(result);
  }

  async function submit() {
    const pin = state.value;
    if (busy.current) return;
    if (pin === '') return setState({ ...state, view: { kind: 'input', error: 'required' } });
    if (!CARD_PIN_RE.test(pin)) return setState({ ...state, view: { kind: 'input', error: 'format' } });

    const mine = ++attempt.current;
    busy.current = true;
    setState({ ...state, view: { kind: 'input', submitting: true } });
    const result = await latest.current
      .verify(pin)
      .catch((): SpacePinResult => ({ ok: false, reason: 'unknown' }));
    if (!isMounted()) return;
    // A verified PIN often changes the screen, which hides the dialog, before this answer arrives: it counts anyway.
    if (attempt.current !== mine && !result.ok) return;
    const view = pinResultToView(result);
    if (view === null) return settle(result);
    busy.current = false;
    setState({ open: true, view, value: '' });
  }

  async function recheck() {
    if (busy.current) return;
    const mine = ++attempt.current;
    busy.current = true;
    setState({ ...state, view: { kind: 'unknown', canRecheck: true, checking: true } });
    const { verified } = await latest.current.recheck().catch(() => ({ verified: false }));
    if (!isMounted()) return;
    if (verified) settle({ ok: true });
    else if (attempt.current === mine) show();
  }

  function change(value: string) {
    const clears = state.view.kind === 'input' && state.view.error !== undefined;
    setState({ ...state, value, view: clears ? { kind: 'input' } : state.view });
  }

  return {
    show,
    hide,
    open: state.open,
    dialog: {
      open: state.open,
      view: state.view,
      value: state.value,
      onChange: change,
      onSubmit: submit,
      onBack: hide,
      onRecheck: recheck,
    },
  };
}

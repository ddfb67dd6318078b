// @vitest-environment jsdom
import { act, cleanup, fireEvent, render, screen } from '@testing-library/react';
import { useState } from 'react';
import { afterEach, expect, it, vi } from 'vitest';
import { Dialog } from './dialog';

// Some tests switch to fake timers and leave it to this hook to restore the real ones, even when
// they fail halfway.
afterEach(() => {
  cleanup();
  vi.useRealTimers();
});

/**
 * In "both" the second dialog stands over the first, while in "second" it has replaced it.
 */
type Step = 'none' | 'first' | 'both' | 'second';

/** A dialog that opens another over itself or is replaced by it. */
function Steps() {
  const [step, setStep] = useState<Step>('none');
  return (
    <>
      <button type="button" onClick={() => setStep('first')}>
        start
      </button>
      <Dialog open={step === 'first' || step === 'both'} onEscape={() => setStep('none')} data-testid="first">
        <button type="button" onClick={() => setStep('both')}>
          over
        </button>
        <button type="button" onClick={() => setStep('second')}>
          next
        </button>
      </Dialog>
      <Dialog
        open={step === 'both' || step === 'second'}
        onEscape={() => setStep(step === 'both' ? 'first' : 'none')}
        data-testid="second"
      >
        <p>nothing to focus</p>
      </Dialog>
    </>
  );
}

/**
 * A fired click doesn't move the focus as a real one does. The button is focused by hand because a
 * dialog remembers the focused element as the place to return to.
 */
const press = (name: string) => {
  const button = screen.getByText(name);
  button.focus();
  fireEvent.click(button);
};
/**
 * Sent from the focused element, the key bubbles up to the document, where the dialogs listen.
 */
const pressEscape = () => fireEvent.keyDown(document.activeElement ?? document.body, { key: 'Escape' });
/**
 * Gives "exiting" while a dialog fades and undefined once it is out of the document.
 */
const stateOf = (id: string) => screen.queryByTestId(id)?.dataset.state;

it('lets only the foremost of two dialogs hear Escape', () => {
  render(<Steps />);
  press('start');
  press('over');
  // The second dialog has nothing that can be focused, so its paper takes the focus, and the text
  // is that of the whole paper.
  expect(document.activeElement?.textContent).toBe('nothing to focus');
  pressEscape();
  expect([stateOf('first'), stateOf('second')]).toEqual(['open', 'exiting']);
  expect(document.activeElement?.textContent).toBe('over');
  pressEscape();
  expect(document.activeElement?.textContent).toBe('start');
});

it('returns the focus past a dialog that is gone by then', () => {
  vi.useFakeTimers();
  render(<Steps />);
  press('start');
  press('next');
  // The exit lasts 225 ms, so the first dialog is now gone, and with it the "next" button from
  // which the second was opened.
  act(() => vi.advanceTimersByTime(225));
  expect(stateOf('first')).toBeUndefined();
  pressEscape();
  expect(document.activeElement?.textContent).toBe('start');
});

it('keeps what it showed while it fades, and opens again without a fresh start', () => {
  vi.useFakeTimers();
  const view = (open: boolean, text: string) => (
    <Dialog open={open} data-testid="dialog">
      {text}
    </Dialog>
  );
  const { rerender } = render(view(true, 'locked'));
  const root = screen.getByTestId('dialog');
  rerender(view(false, 'input'));
  expect(root.textContent).toBe('locked');
  // After 200 of the 225 ms the dialog is still fading when it is opened again. Another 200 ms
  // pass the moment at which the exit would have ended, so an exit that was not called off would
  // show.
  act(() => vi.advanceTimersByTime(200));
  rerender(view(true, 'input'));
  act(() => vi.advanceTimersByTime(200));
  expect(screen.getByTestId('dialog')).toBe(root);
  expect(root.textContent).toBe('input');
});

// @vitest-environment jsdom
import { act, cleanup, fireEvent, render, screen } from '@testing-library/react';
import { afterEach, expect, it, vi } from 'vitest';
import { Drawer } from '../drawer/drawer';
import { Button } from './button';

// The tests search the whole document, so a button left over from an earlier test would make a
// search by role find two.
afterEach(cleanup);

it('takes no press while loading, but tells its caller about the pointer', () => {
  const onClick = vi.fn();
  const onPointerDown = vi.fn();
  render(
    <Button loading onClick={onClick} onPointerDown={onPointerDown}>
      继续
    </Button>,
  );
  const button = screen.getByRole('button', { name: '继续', busy: true });
  // React holds back clicks on a disabled button but not pointer events, so the caller's handler
  // still runs while no ripple starts.
  fireEvent.pointerDown(button, { button: 0 });
  fireEvent.click(button);
  expect(onPointerDown).toHaveBeenCalledOnce();
  expect(onClick).not.toHaveBeenCalled();
  expect(screen.queryByTestId('button-ripple')).toBeNull();
  // The spinner takes the left icon's place even though no left icon was given.
  expect(screen.getByTestId('button-left-icon').querySelector('svg')).not.toBeNull();
});

it('starts one ripple for a held key and ends it even when the focus has moved on', () => {
  vi.useFakeTimers();
  render(<Button>继续</Button>);
  const button = screen.getByRole('button');
  fireEvent.keyDown(button, { key: 'Enter' });
  // A held key repeats its keydown, which must not add a second ripple.
  fireEvent.keyDown(button, { key: 'Enter', repeat: true });
  expect(screen.getAllByTestId('button-ripple')).toHaveLength(1);
  // The key is released on the body and not on the button, as happens when the focus moves in
  // between.
  fireEvent.keyUp(document.body, { key: 'Enter' });
  act(() => vi.advanceTimersByTime(550));
  vi.useRealTimers();
  expect(screen.queryAllByTestId('button-ripple')).toHaveLength(0);
});

it('leaves the focus to its drawer while it works, and takes it back', () => {
  const drawerWith = (loading: boolean) => (
    <Drawer open title="通知" closeLabel="关闭" onClose={() => undefined} data-testid="drawer">
      <Button loading={loading}>接受</Button>
    </Drawer>
  );
  const { rerender } = render(drawerWith(false));
  const button = screen.getByRole('button', { name: '接受' });
  // The drawer takes over only from a button that has the focus when it becomes disabled.
  button.focus();
  rerender(drawerWith(true));
  expect(document.activeElement).toBe(screen.getByTestId('drawer'));
  rerender(drawerWith(false));
  expect(document.activeElement).toBe(button);

  // The second time the focus moves to the close button during the work, so the button must not
  // pull it back.
  rerender(drawerWith(true));
  screen.getByRole('button', { name: '关闭' }).focus();
  rerender(drawerWith(false));
  expect(document.activeElement).not.toBe(button);
});

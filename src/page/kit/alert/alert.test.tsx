// @vitest-environment jsdom
import { cleanup, fireEvent, render, screen } from '@testing-library/react';
import { afterEach, expect, it, vi } from 'vitest';
import { Alert } from './alert';

// Both tests search the whole document, so one alert must be gone before the next is drawn.
afterEach(cleanup);

it('stays closed, whatever its screen passes afterwards, and says so once', () => {
  const onClose = vi.fn();
  const { rerender } = render(
    <Alert closeLabel="关闭" onClose={onClose}>
      空间不足
    </Alert>,
  );
  fireEvent.click(screen.getByRole('button', { name: '关闭' }));
  // A rerender keeps the component's state. New text and a new severity would bring the alert back
  // if closing depended on its props.
  rerender(
    <Alert closeLabel="关闭" onClose={onClose} severity="error">
      空间已满
    </Alert>,
  );
  expect(screen.queryByRole('alert')).toBeNull();
  expect(onClose).toHaveBeenCalledOnce();
});

it('shows its action in place of the close button', () => {
  render(
    <Alert closeLabel="关闭" action={<button type="button">扩容</button>} icon={false}>
      空间不足
    </Alert>,
  );
  // `closeLabel` is passed as well, so finding a single button shows that the action displaces the
  // close button.
  expect(screen.getAllByRole('button').map((button) => button.textContent)).toEqual(['扩容']);
  expect(screen.queryByTestId('alert-icon')).toBeNull();
});

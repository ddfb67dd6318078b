// @vitest-environment jsdom
import { cleanup, fireEvent, render, screen } from '@testing-library/react';
import { afterEach, expect, it, vi } from 'vitest';
import { Dialog } from '../dialog/dialog';
import { SelectField, type SelectOption } from './select-field';

// The queries look through the whole document, so a field left from an earlier test would be found
// as a second combobox.
afterEach(cleanup);

const field = (options: SelectOption[], disabled = false) => (
  <SelectField label="盘符" value="" options={options} onChange={() => undefined} disabled={disabled} />
);
const isOpen = () => screen.getByRole('combobox').getAttribute('aria-expanded') === 'true';

// With no entry to take it, the focus stays on the input, and the popover hears the key through
// its listener on the document. The second Escape finds the menu closed and so reaches the dialog.
it('closes a menu without entries on Escape, and leaves the dialog around it open', () => {
  const onEscape = vi.fn();
  render(
    <Dialog open onEscape={onEscape}>
      {field([])}
    </Dialog>,
  );
  fireEvent.keyDown(screen.getByRole('combobox'), { key: 'ArrowDown' });
  expect(isOpen()).toBe(true);
  fireEvent.keyDown(screen.getByRole('combobox'), { key: 'Escape' });
  expect(isOpen()).toBe(false);
  expect(onEscape).not.toHaveBeenCalled();
  fireEvent.keyDown(screen.getByRole('combobox'), { key: 'Escape' });
  expect(onEscape).toHaveBeenCalledOnce();
});

// Removing the focused entry leaves the focus on the body, so Escape is sent from there. The
// popover takes that as lost focus and puts it back on the input before closing.
it('closes a menu on Escape though the entry that had the focus is gone', () => {
  const { rerender } = render(field([{ value: 'M:', label: 'M:' }]));
  fireEvent.click(screen.getByRole('combobox'));
  screen.getByRole('menuitem').focus();
  rerender(field([]));
  fireEvent.keyDown(document.body, { key: 'Escape' });
  expect(isOpen()).toBe(false);
  expect(document.activeElement).toBe(screen.getByRole('combobox'));
});

it('does not open by itself once it can be used again', () => {
  const options = [{ value: 'M:', label: 'M:' }];
  const { rerender } = render(field(options));
  fireEvent.click(screen.getByRole('combobox'));
  expect(isOpen()).toBe(true);
  // Disabling must reset the open state, not merely hide the menu, or the next render would show
  // it again.
  rerender(field(options, true));
  rerender(field(options));
  expect(isOpen()).toBe(false);
});

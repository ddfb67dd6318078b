// @vitest-environment jsdom
import { cleanup, render, screen } from '@testing-library/react';
import userEvent from '@testing-library/user-event';
import { useState } from 'react';
import { afterEach, expect, it, vi } from 'vitest';
import { Tabs } from './tabs';

afterEach(cleanup);

/**
 * Keeps the selection in state as a caller would, so a key press comes back as a new `value`. A
 * `start` that names no item leaves nothing selected.
 */
function Strip({ start }: { start: string }) {
  const [value, setValue] = useState(start);
  const items = ['a', 'b', 'c'].map((name) => ({ value: name, label: name }));
  return <Tabs items={items} value={value} onChange={setValue} />;
}

it('is reached by Tab with nothing selected, and starts at the end it is asked for', async () => {
  render(<Strip start="gone" />);
  await userEvent.tab();
  expect(document.activeElement?.textContent).toBe('a');
  // Each press goes on from the one before: with nothing selected ArrowLeft lands on c, ArrowRight
  // wraps round to a, End goes to c and ArrowLeft to b.
  for (const [key, expected] of [
    ['ArrowLeft', 'c'],
    ['ArrowRight', 'a'],
    ['End', 'c'],
    ['ArrowLeft', 'b'],
  ] as const) {
    await userEvent.keyboard(`{${key}}`);
    expect(screen.getByRole('tab', { selected: true }).textContent).toBe(expected);
    expect(document.activeElement?.textContent).toBe(expected);
  }
});

it('moves the page for a new selection, not for a new count', () => {
  const scrolled = vi.fn();
  Element.prototype.scrollIntoView = scrolled;
  const strip = (value: string, count: number) => (
    <Tabs
      items={['a', 'b'].map((name) => ({ value: name, label: name, count }))}
      value={value}
      onChange={() => undefined}
    />
  );
  const { rerender } = render(strip('a', 9));
  rerender(strip('a', 10));
  // The one call is from the first drawing. Going from 9 to 10 builds new items, but the value and
  // its presence stay the same.
  expect(scrolled).toHaveBeenCalledTimes(1);
  rerender(strip('b', 10));
  expect(scrolled).toHaveBeenCalledTimes(2);
});

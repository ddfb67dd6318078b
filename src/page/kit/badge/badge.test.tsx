// @vitest-environment jsdom
import { cleanup, render } from '@testing-library/react';
import { afterEach, expect, it } from 'vitest';
import { Badge, type BadgeProps } from './badge';

afterEach(cleanup);

// The last value of a row is the text a visible badge shows, and null stands for a hidden badge. A
// dot is visible with empty text, so its row expects an empty string and not null.
it.each<[string, BadgeProps, string | null]>([
  ['nothing to count', { content: 0 }, null],
  ['a zero that matters', { content: 0, showZero: true }, '0'],
  ['its maximum', { content: 99 }, '99'],
  ['more than its maximum', { content: 100 }, '99+'],
  ['a word', { content: 'new' }, 'new'],
  ['no content', {}, null],
  ['a dot', { variant: 'dot' }, ''],
  ['a presence that hides', { variant: 'status', status: 'invisible', invisible: false }, null],
])('shows %s', (_case, props, shown) => {
  const { container } = render(<Badge {...props} label="未读" />);
  const badge = container.querySelector<HTMLElement>('.cvl-badge');
  // A hidden badge stays in the document and is only marked, so its presence proves nothing.
  const visible = badge?.dataset.invisible === undefined;
  expect(visible ? badge?.textContent : null).toBe(shown);
  expect(container.textContent?.includes('未读')).toBe(visible);
});

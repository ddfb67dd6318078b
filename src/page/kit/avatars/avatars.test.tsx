// @vitest-environment jsdom
import { fireEvent, render, screen } from '@testing-library/react';
import { expect, it } from 'vitest';
import { Avatar, PersonAvatar, PRESET_AVATARS, pickPresetAvatar } from '.';

// The list holds 40 pictures, and the place is the hash modulo 40. The code of "a" is 97, which
// leaves 17, and "abc" hashes to 96354, which leaves 34. Adding, removing or reordering ids moves
// these places.
it.each([
  ['', 0],
  ['a', 17],
  ['abc', 34],
  // Hashes to the one 32-bit number whose absolute value is none.
  ['polygenelubricants', 8],
])('picks the picture of "%s"', (text, position) => {
  expect(PRESET_AVATARS.indexOf(pickPresetAvatar(text))).toBe(position);
});

it('shows the person in place of a picture that fails, and the next picture at once', () => {
  const { container, rerender } = render(<PersonAvatar src="broken" alt="Lin" color="info" size={128} />);
  const frame = () => container.firstElementChild as HTMLElement;
  // The color belongs to the fallback alone, so a frame that still holds a picture carries no such
  // attribute.
  expect(frame().dataset.color).toBe(undefined);
  fireEvent.error(screen.getByRole('img', { name: 'Lin' }));
  // After the error the frame itself takes the role and the name that the picture had.
  expect(screen.getByRole('img', { name: 'Lin' })).toBe(frame());
  expect(frame().dataset.color).toBe('info');
  expect(frame().querySelector('svg')).not.toBe(null);
  // A new address clears the remembered failure, and the size of 128 wins over the width of 10.
  rerender(<PersonAvatar src="whole" alt="Lin" color="info" style={{ width: 10 }} size={128} />);
  expect(screen.getByRole('img', { name: 'Lin' }).tagName).toBe('IMG');
  expect(frame().style.width).toBe('128px');
});

it('is decoration without a name', () => {
  const { container } = render(<Avatar>L</Avatar>);
  expect(container.firstElementChild?.getAttribute('aria-hidden')).toBe('true');
});

// @vitest-environment jsdom
import { render } from '@testing-library/react';
import { expect, it } from 'vitest';
import { LongText } from './long-text';

// The last row has 4 + 296 = 300 UTF-16 units, so 3 pieces of 100.
it.each([
  ['English sentences', 'The quick brown fox jumps over the lazy dog. '.repeat(200), 0],
  ['Chinese sentences', '会议纪要，时间二〇二六年十一月。'.repeat(500), 0],
  ['an endless word after a sentence', `看这里：${'ص'.repeat(296)}`, 3],
])('cuts %s into pieces only where the browser needs them', (_what, text, pieces) => {
  const { container } = render(<LongText>{text}</LongText>);
  // A text left whole is a bare text node, which counts as no child element.
  expect([container.textContent, container.childElementCount]).toEqual([text, pieces]);
});

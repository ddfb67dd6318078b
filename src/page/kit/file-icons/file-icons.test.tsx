// @vitest-environment jsdom
import { render } from '@testing-library/react';
import { expect, it } from 'vitest';
import { FileKindIcon, fileIconKind } from './index';

// The cases cover upper case, extensions in the table, one missing from it, and input that is
// empty or absent.
it('finds the picture by the extension in any case', () => {
  // map also passes each element's index, which the one-parameter function ignores. 'constructor'
  // has to miss: a plain object would find that name among its inherited members, a Map does not.
  const kinds = ['PDF', 'key', '7z', 'exe', '', undefined, 'constructor'].map(fileIconKind);
  expect(kinds).toEqual(['pdf', 'ppt', 'zip', 'file', 'file', 'file', 'file']);
});

it('gives every picture definitions of its own that last from render to render', () => {
  const both = (
    <>
      <FileKindIcon kind="zip" />
      <FileKindIcon kind="zip" />
    </>
  );
  const { container, rerender } = render(both);
  const ids = () => [...container.querySelectorAll('[id]')].map((element) => element.id);
  const first = ids();
  // A zip picture is clipped, so each one defines a fold filter and a clip path: two ids apiece,
  // four for the pair.
  expect(new Set(first).size).toBe(4);
  const references = [...container.innerHTML.matchAll(/url\(#([^)]+)\)/g)].map((match) => match[1]);
  expect(references.sort()).toEqual([...first].sort());
  rerender(both);
  expect(ids()).toEqual(first);
});

// @vitest-environment jsdom
import { cleanup, fireEvent, render, screen } from '@testing-library/react';
import { afterEach, expect, it, vi } from 'vitest';
import { AssetPickerList, type PickerListing } from './asset-picker-list';

afterEach(cleanup);

/**
 * The folder and one asset share the word "report", and `readme` has no extension; the search
 * cases below rely on both.
 */
const ROOT: PickerListing = {
  folderId: null,
  path: [],
  folders: [{ id: 'f', name: 'Report drafts' }],
  assets: [
    { id: '1', name: 'Annual report', extension: 'pdf', size: 1536 },
    { id: '2', name: 'readme', extension: '', size: 0 },
  ],
};
/**
 * The path ends with the listed folder itself, and being non-empty it makes the root a button.
 */
const CHILD: PickerListing = {
  folderId: 'f',
  path: [{ id: 'f', name: 'Report drafts' }],
  folders: [],
  assets: [],
};

/**
 * List items without a picker name give an empty array and drop out, so only the rows' names are
 * compared, in their drawn order.
 */
const rows = () =>
  screen
    .queryAllByRole('listitem')
    .flatMap((item) => item.querySelector('.cvl-asset-picker__name')?.textContent ?? []);
const search = (text: string) => fireEvent.change(screen.getByRole('searchbox'), { target: { value: text } });

it('finds folders by name and assets by their whole file name', () => {
  render(
    <AssetPickerList listing={ROOT} busy={false} onOpenFolder={() => undefined} onPick={() => undefined} />,
  );
  // Blanks are trimmed to an empty query, which matches everything. `.pdf` is found in "annual
  // report.pdf", while `readme.` finds nothing because no dot is added to a name without an
  // extension.
  const cases: [string, string[]][] = [
    ['  ', ['Report drafts', 'Annual report', 'readme']],
    ['REPORT', ['Report drafts', 'Annual report']],
    ['.pdf', ['Annual report']],
    ['drafts', ['Report drafts']],
    ['readme.', []],
  ];
  for (const [query, found] of cases) {
    search(query);
    expect(rows()).toEqual(found);
  }
  // The last case left the list empty, so its line must speak of no match and not of an empty
  // folder.
  expect(screen.getByText('没有匹配的资料')).toBeTruthy();
});

it('searches for the word that an input method gives, not for the letters on the way to it', () => {
  render(
    <AssetPickerList listing={ROOT} busy={false} onOpenFolder={() => undefined} onPick={() => undefined} />,
  );
  const field = screen.getByRole<HTMLInputElement>('searchbox');
  // While composing, the field already shows the letters, but all three rows stay.
  fireEvent.input(field, { target: { value: 'rea' }, isComposing: true });
  expect(field.value).toBe('rea');
  expect(rows()).toHaveLength(3);
  // The end of the composition hands over "rea", which only `readme` contains.
  fireEvent.compositionEnd(field);
  expect(rows()).toEqual(['readme']);
});

it('shows each folder unfiltered and leads back out of it', () => {
  const onOpenFolder = vi.fn();
  const view = (listing: PickerListing) => (
    <AssetPickerList listing={listing} busy={false} onOpenFolder={onOpenFolder} onPick={() => undefined} />
  );
  const { rerender } = render(view(ROOT));
  expect(screen.queryByRole('button', { name: '全部资产' })).toBeNull();
  search('report');
  // The folder changes from null to `f`, which must clear the field. The line for an empty folder,
  // not the one for no match, shows that the query is gone too.
  rerender(view(CHILD));
  expect(screen.getByRole<HTMLInputElement>('searchbox').value).toBe('');
  expect(screen.getByText('这里没有资料')).toBeTruthy();
  fireEvent.click(screen.getByRole('button', { name: '全部资产' }));
  // Null stands for the root.
  expect(onOpenFolder).toHaveBeenCalledExactlyOnceWith(null);
});

it('takes the focus along into a folder', () => {
  const view = (listing: PickerListing | null) => (
    <AssetPickerList listing={listing} busy={false} onOpenFolder={() => undefined} onPick={() => undefined} />
  );
  const { rerender } = render(view(CHILD));
  const back = screen.getByRole('button', { name: '全部资产' });
  // `fireEvent.click` doesn't move the focus as a real press would, so the test sets it first.
  back.focus();
  fireEvent.click(back);
  // Null is the time of reading. The pressed button is gone, and the focus has to rest on the
  // status line until the next listing arrives.
  rerender(view(null));
  expect(document.activeElement?.textContent).toBe('正在读取');
  rerender(view(ROOT));
  expect(document.activeElement?.textContent).toBe('Report drafts');
});

it('starts no second pick while one is prepared', () => {
  const onPick = vi.fn();
  // One spy serves both callbacks, so opening a folder is ruled out along with picking.
  render(<AssetPickerList listing={ROOT} busy={true} onOpenFolder={onPick} onPick={onPick} />);
  for (const row of screen.getAllByRole('button')) fireEvent.click(row);
  expect(onPick).not.toHaveBeenCalled();
});

it('draws only the first rows of a long folder, and finds its last', () => {
  // With the folder from ROOT this makes 2,001 entries.
  const assets = Array.from({ length: 2000 }, (_, at) => ({
    id: `${at}`,
    name: `n${at}`,
    extension: '',
    size: 0,
  }));
  render(
    <AssetPickerList listing={{ ...ROOT, assets }} busy={false} onOpenFolder={vi.fn()} onPick={vi.fn()} />,
  );
  expect(rows().length).toBeLessThan(30);
  // The search runs over the listing and not over the drawn rows, so it finds an asset that was
  // never in the document.
  search('n1999');
  expect(rows()).toEqual(['n1999']);
});

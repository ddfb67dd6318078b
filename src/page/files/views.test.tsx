// @vitest-environment jsdom
import { lookup } from '@corvel/i18n';
import { act, cleanup, fireEvent, render, renderHook, screen } from '@testing-library/react';
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest';
import { PREVIEW_KINDS, type PreviewResult } from '#shared/vault-preview';
import { AssetCardGrid } from './asset-card-grid';
import { AssetListTable } from './asset-list-table';
import { AssetPreview } from './asset-preview';
import type { VaultListRow } from './list-model';
import { type AssetPreviewState, useAssetPreview } from './use-asset-preview';
import { SELECT_DELAY_MS } from './use-row-control';

// The number of bytes picks the path: one byte gives 'file', and so an object URL; two give
// 'too-complex'. No bitmap is drawn in these tests.
vi.mock('./draw-picture', () => ({
  drawPicture: async ({ length }: Uint8Array) => (length > 1 ? 'too-complex' : 'file'),
}));

// The real clock comes back after each test, so the fake one of the list tests doesn't reach the
// tests below them.
afterEach(() => {
  cleanup();
  vi.useRealTimers();
});

/**
 * Given as b, a, z but shown as z, a, b, with the folder first. In the tests rowAt(0) is therefore
 * z, rowAt(1) is a and rowAt(2) is b.
 */
const ROWS: VaultListRow[] = [
  { id: 'b', kind: 'file', name: 'B', extension: 'pdf', size: 9, modifiedAt: '' },
  { id: 'a', kind: 'file', name: 'A', extension: 'pdf', size: 1, modifiedAt: '' },
  { id: 'z', kind: 'folder', name: 'Z', extension: '', size: null, modifiedAt: '' },
];

// Both layouts must pass the same tests; only the test id of a row and the key that leads to the
// next one differ.
describe.each([
  ['cards', AssetCardGrid, 'asset-grid-card', 'ArrowRight'],
  ['table', AssetListTable, 'asset-list-row', 'ArrowDown'],
])('%s', (_name, List, rowId, forward) => {
  let told: string[];
  const rowAt = (index: number) => screen.getAllByTestId(rowId)[index]!;
  // Keys go to whatever has the focus. No test focuses a row beforehand: the list takes up a lost
  // focus when it mounts, so the first key reaches the current row.
  const press = (key: string) => fireEvent.keyDown(document.activeElement!, { key });
  // Moves the clock by exactly the delay, which is enough for a waiting report to fire.
  const rest = () => act(() => vi.advanceTimersByTime(SELECT_DELAY_MS));
  const list = (rows: VaultListRow[]) => (
    <List
      rows={rows}
      onSelect={({ id }) => told.push(`select ${id}`)}
      onOpenFolder={(id) => told.push(`enter ${id}`)}
      onOpenAsset={(id) => told.push(`open ${id}`)}
    />
  );

  // The fake clock has to be in place before a list renders and sets its timers.
  beforeEach(() => {
    told = [];
    vi.useFakeTimers();
  });

  it('marks a click at once, and tells of it only when no second one follows', () => {
    render(list(ROWS));
    fireEvent.click(rowAt(1));
    expect([rowAt(1).dataset.selected, told]).toEqual(['true', []]);
    // The second click starts the delay anew and the double click cancels it, so a is opened and
    // never told as selected.
    fireEvent.click(rowAt(1));
    fireEvent.doubleClick(rowAt(1));
    rest();
    fireEvent.click(rowAt(2));
    rest();
    expect(told).toEqual(['open a', 'select b']);
  });

  it('takes the selection along with the arrows, and tells only where it comes to rest', () => {
    render(list(ROWS));
    // Enter opens folder z and Space selects it at once. The two arrows then carry the selection
    // over a to b; each restarts the delay, so a is never told.
    for (const key of ['Enter', ' ', forward, forward]) press(key);
    rest();
    expect(document.activeElement).toBe(rowAt(2));
    // Escape drops the selection, so Home moves only the focus and adds nothing to the list of
    // calls.
    for (const key of ['Escape', 'Home']) press(key);
    rest();
    expect(told).toEqual(['enter z', 'select z', 'select b']);
  });

  it('keeps the menu button apart from its row, and closes the menu for new rows', () => {
    const { rerender } = render(list(ROWS));
    const more = screen.getAllByTestId('asset-row-more')[1]!;
    // The key bubbles up to the row, which ignores it because the button is the target. Otherwise
    // 'open a' would be told here.
    fireEvent.keyDown(more, { key: 'Enter' });
    fireEvent.click(more);
    rest();
    expect([more.getAttribute('aria-expanded'), told]).toEqual(['true', []]);
    // The rows are the same but the array is new, and the list goes by the array's identity.
    rerender(list([...ROWS]));
    expect(more.getAttribute('aria-expanded')).toBe('false');
  });
});

// Two presses end in descending order, so B with 9 stands before A with 1. Folder Z has no size
// and still stays first.
it('sorts the table by the pressed heading, and keeps that for new rows', () => {
  const { rerender } = render(<AssetListTable rows={ROWS} />);
  const size = screen.getByRole('button', { name: lookup('assets.list.col.size') });
  fireEvent.click(size);
  fireEvent.click(size);
  rerender(<AssetListTable rows={[...ROWS]} />);
  expect(size.parentElement?.getAttribute('aria-sort')).toBe('descending');
  expect(screen.getAllByTestId('asset-list-row').map((row) => row.textContent[0])).toEqual(['Z', 'B', 'A']);
});

describe('previews', () => {
  it('never shows one asset under the next, and releases each picture that it made', async () => {
    const living = new Set<string>();
    // Each URL is named after the blob's type, and `answer` passes the id as that type: the
    // picture of a is 'blob:a'. The set holds those not yet revoked.
    URL.createObjectURL = (blob) => {
      const url = `blob:${(blob as Blob).type}`;
      living.add(url);
      return url;
    };
    URL.revokeObjectURL = (url) => living.delete(url);
    // Each load stays open until the test answers it, so answers can come late or after the file
    // was left.
    const answers = new Map<string, (result: PreviewResult) => void>();
    const load = (id: string) => new Promise<PreviewResult>((resolve) => answers.set(id, resolve));
    const answer = (id: string, bytes = 1) =>
      act(async () => answers.get(id)!({ ok: true, kind: 'image', mime: id, bytes: new Uint8Array(bytes) }));
    const seen = new Set<string>();
    const { rerender, unmount } = renderHook(
      (id: string) => {
        const state = useAssetPreview({ id, extension: 'png' }, load, PREVIEW_KINDS);
        // Fills in the fields that a state may lack, so the line below can take the picture, else
        // the reason, else the kind.
        const shown = { ...{ picture: '', reason: '' }, ...state };
        seen.add(`${id}: ${shown.picture || shown.reason || shown.kind}`);
      },
      { initialProps: 'a' },
    );
    await answer('a');
    // Leaving a frees its picture at once, though b has not answered yet.
    rerender('b');
    expect([...living]).toEqual([]);
    // b is left while still loading. Its late answer must not show up, so the list below has no
    // 'b: blob:b'.
    rerender('c');
    await answer('b');
    await answer('c');
    expect([...seen]).toEqual(['a: loading', 'a: blob:a', 'b: loading', 'c: loading', 'c: blob:c']);
    rerender('d');
    // Two bytes take the 'too-complex' path; nothing is alive, as c's picture went when d came.
    await answer('d', 2);
    expect([[...seen].at(-1), [...living]]).toEqual(['d: too-complex', []]);
    rerender('e');
    await answer('e');
    expect([...living]).toEqual(['blob:e']);
    unmount();
    expect([...living]).toEqual([]);
  });

  // The first case has readable text, but missing content wins over it.
  it.each([
    ['missing', { kind: 'text', text: 'x' }, 'assets.detail.unknown.title'],
    ['present', { kind: 'failed', reason: 'unreadable' }, 'assets.detail.unknown.title'],
    ['present', { kind: 'failed', reason: 'too-large' }, 'assets.detail.too-large'],
    ['present', { kind: 'failed', reason: 'too-complex' }, 'assets.detail.too-complex'],
    ['present', { kind: 'failed', reason: 'not-ready' }, 'assets.detail.preview-failed'],
    ['present', { kind: 'none' }, 'assets.detail.unsupported'],
  ] as const)('content %s, %o: %s', (content, preview, text) => {
    render(<AssetPreview asset={{ id: 'a', extension: 'txt', content }} preview={preview} />);
    expect(screen.getByTestId('asset-preview-area').textContent).toContain(lookup(text));
  });

  it('says so when a picture is none, for that asset only', () => {
    // Both assets get this same object, so only the change of id can clear the failure.
    const preview: AssetPreviewState = { kind: 'image', picture: 'blob:x' };
    const of = (id: string) => (
      <AssetPreview asset={{ id, extension: 'png', content: 'present' }} preview={preview} />
    );
    const { container, rerender } = render(of('a'));
    // The error is fired by hand, as jsdom loads no pictures by default.
    fireEvent.error(container.querySelector('img')!);
    expect(screen.getByTestId('asset-preview-area').dataset.state).toBe('failed');
    rerender(of('b'));
    expect(screen.getByTestId('asset-preview-area').dataset.state).toBe('image');
  });

  it('loses nothing of a long text, and sets even a single line in short pieces', () => {
    // The first part is 9000 times 5 code units in short lines; the second is 30,000 times 5, one
    // line of 150,000. With pieces of at most 25,000 that line needs six or more.
    const text = `${'一行\r\n\n'.repeat(9000)}${'x𠀀😀'.repeat(30_000)}\n末`;
    render(
      <AssetPreview
        asset={{ id: 'a', extension: 'txt', content: 'present' }}
        preview={{ kind: 'text', text }}
      />,
    );
    const pieces = [...screen.getByLabelText(lookup('assets.preview.text')).children].map(
      (piece) => piece.textContent,
    );
    expect(pieces.join('')).toBe(text);
    // A cut through the middle of a surrogate pair, as in 😀, would leave a piece that is not well
    // formed.
    expect(pieces.filter((piece) => piece.length > 25_000 || !piece.isWellFormed())).toEqual([]);
  });
});

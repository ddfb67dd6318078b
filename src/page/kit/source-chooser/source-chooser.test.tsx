// @vitest-environment jsdom
import { cleanup, fireEvent, render, screen } from '@testing-library/react';
import { afterEach, expect, it, vi } from 'vitest';
import type { SpaceStatus } from '#shared/space';
import { SourceChooser } from './source-chooser';

// Every row draws the same test ids; a card left over from the row before would make `getByTestId`
// find two and throw.
afterEach(cleanup);

// Each row holds a status, text the space card must contain, and the choice a click reports, or
// null where the card must not react.
it.each<[SpaceStatus, string, string | null]>([
  [{ kind: 'open', drive: 'M:', capacity: null }, '打开系统文件选择器，选择加密空间中的一个文件。', 'space'],
  [{ kind: 'not-open' }, '加密空间尚未打开。选择后会先打开加密空间，再选择文件。', 'space-open'],
  [{ kind: 'opening' }, '正在打开加密空间', null],
  [{ kind: 'pin-required', afterSleep: true }, '需要验证PIN', null],
])('offers the space at %o', (space, desc, choice) => {
  const onChoose = vi.fn();
  render(
    <SourceChooser
      space={space}
      texts={{
        localTitle: 'assets.import.source.local',
        localDesc: 'assets.import.source.local.desc',
        spaceTitle: 'assets.import.source.space',
        spaceOpenDesc: 'assets.import.source.space.desc',
        spaceClosedDesc: 'assets.import.source.space.closed',
      }}
      onChoose={onChoose}
      testIdPrefix="import-source"
    />,
  );
  const card = screen.getByTestId('import-source-space');
  expect(card.textContent).toContain(desc);
  fireEvent.click(card);
  // For a null choice the button is disabled, so the click never reaches the handler.
  expect(onChoose.mock.calls).toEqual(choice ? [[choice]] : []);
  // The texts above have no `note`, so no alert is drawn.
  expect(screen.queryByRole('note')).toBeNull();
});

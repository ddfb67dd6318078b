/*
 * Draws the buttons that minimize, maximize or restore, and close the window, each of which sends
 * a request through cvlClient. No button sets state here: the icon and label of the middle one
 * turn when the window.state atom reports the change.
 */
import { lookup } from '@corvel/i18n';
import { useAtomSelector, useRuntime } from '@corvel/page-runtime/react';
import { IconButton } from '../kit';
import { CloseIcon, MaximizeIcon, MinimizeIcon, RestoreIcon } from '../kit/icons';
import './window-controls.css';

const GLYPH_SIZE = 14;

/** The look of the middle button follows the window, never the click. */
export function WindowControls() {
  const maximized = useAtomSelector(useRuntime().atoms.get('window.state'), (state) => state.maximized);
  // Builds a click handler that calls the request without arguments, so the click event doesn't
  // reach it. A rejection is swallowed, which keeps a failed request from surfacing as an
  // unhandled rejection.
  const ask = (request: () => Promise<unknown>) => () => {
    request().catch(() => undefined);
  };
  return (
    <div className="cvl-window-controls" data-testid="window-controls">
      <IconButton
        data-testid="win-minimize"
        label={lookup('window.control.minimize')}
        onClick={ask(cvlClient.window.minimize)}
      >
        <MinimizeIcon size={GLYPH_SIZE} />
      </IconButton>
      <IconButton
        data-testid="win-maximize"
        data-maximized={maximized}
        label={lookup(maximized ? 'window.control.restore' : 'window.control.maximize')}
        onClick={ask(cvlClient.window.toggleMaximize)}
      >
        {maximized ? <RestoreIcon size={GLYPH_SIZE} /> : <MaximizeIcon size={GLYPH_SIZE} />}
      </IconButton>
      <IconButton
        data-testid="win-close"
        tone="danger"
        label={lookup('window.control.close')}
        onClick={ask(cvlClient.window.close)}
      >
        <CloseIcon size={GLYPH_SIZE} />
      </IconButton>
    </div>
  );
}

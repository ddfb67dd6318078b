import { StatusBar } from './status-bar';
import './title-bar.css';
import { WindowControls } from './window-controls';

/** The window has no frame of its own: this bar moves it, and its buttons work it. */
export function TitleBar() {
  return (
    <header className="cvl-title-bar" data-testid="title-bar">
      <div className="cvl-title-bar__drag" data-testid="title-bar-drag" />
      <StatusBar />
      <span className="cvl-title-bar__divider" data-testid="title-bar-divider" aria-hidden="true" />
      <WindowControls />
    </header>
  );
}

/*
 * Lays out a whole window: a title bar with logo, brand and window controls, and below it a main
 * area for the page. It keeps no state; what varies comes in as `progress` and `children`. Without
 * `progress` its wrapper is left out as well, so no empty box remains above the page.
 */
import { lookup } from '@corvel/i18n';
import type { ReactNode } from 'react';
import { LOGO_URL } from '../lib/logo';
import { WindowControls } from '../shell/window-controls';
import './onboard-shell.css';

/** The frame of setup and data recovery, which have the window to themselves. */
export function OnboardShell({ progress, children }: { progress?: ReactNode; children: ReactNode }) {
  return (
    <div className="cvl-onboard" data-testid="onboard-shell">
      <header className="cvl-onboard__title-bar" data-testid="onboard-title-bar">
        <div className="cvl-onboard__brand">
          <img src={LOGO_URL} width={28} height={28} alt="" draggable={false} />
          {lookup('auth.brand')}
        </div>
        <WindowControls />
      </header>
      <main className="cvl-onboard__body">
        {progress && (
          <div className="cvl-onboard__progress" data-testid="onboard-progress">
            {progress}
          </div>
        )}
        <div className="cvl-onboard__main">{children}</div>
      </main>
    </div>
  );
}

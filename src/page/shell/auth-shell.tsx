/*
 * Frames whatever children it is given in a card, under a title bar with the window's controls; it
 * keeps no state and doesn't know which screen it holds.
 */
import type { ReactNode } from 'react';
import './auth-shell.css';
import { WindowControls } from './window-controls';

/** The frame of the signed-out screens. */
export function AuthShell({ children }: { children: ReactNode }) {
  return (
    <div className="cvl-auth-shell" data-testid="auth-shell">
      <header className="cvl-auth-shell__title-bar" data-testid="auth-title-bar">
        <div className="cvl-auth-shell__drag" />
        <WindowControls />
      </header>
      <main className="cvl-auth-shell__main">
        <div className="cvl-auth-shell__card" data-testid="auth-card">
          {children}
        </div>
      </main>
    </div>
  );
}

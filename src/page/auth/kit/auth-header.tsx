/*
 * Draws the head of a signed-out screen, with the logo, the title as the page's main heading and,
 * where given, a figure and a hint.
 */
import { lookup } from '@corvel/i18n';
import type { ReactNode } from 'react';
import { LOGO_URL } from '../../lib/logo';
import './auth-header.css';

export interface AuthHeaderProps {
  title: ReactNode;
  hint?: ReactNode;
  /**
   * Stands between the logo and the title.
   */
  figure?: ReactNode;
}

export function AuthHeader({ title, hint, figure }: AuthHeaderProps) {
  return (
    <header className="cvl-auth-header">
      <img src={LOGO_URL} width={80} height={80} alt={lookup('auth.brand')} draggable={false} />
      {figure}
      <h1 className="cvl-auth-header__title">{title}</h1>
      {hint && <p className="cvl-auth-header__hint">{hint}</p>}
    </header>
  );
}

/*
 * Shows one screen at a time to a person who isn't signed in, and switches between them by a route
 * kept in component state. Each mount therefore starts at the login, and the screens change the
 * route only through the callbacks they are given. Changing it unmounts the old screen together
 * with its own state. The data recovery route only informs: it can note the request in the kit's
 * shared signal, which outlasts the screen, before it leads back to the login.
 */
import { lookup } from '@corvel/i18n';
import type { StateAtom } from '@corvel/page-runtime';
import { useMemo, useState } from 'react';
import { Button, openDataRecovery } from '../kit';
import './auth-page.css';
import { AuthHeader, type PageDeps, useSiteLink } from './kit';
import { LoginForm, type LoginFormProps } from './login-form';
import { PasswordRecoveryPage } from './password-recovery-page';
import { RegistrationPage } from './registration-page';

type AuthRoute = 'login' | 'register' | 'recover' | 'data-recovery';

export interface AuthPageProps {
  /** The shell's `ui.authHold`: keeps these screens in front after a registration. */
  holdAtom?: StateAtom<boolean>;
  /**
   * Handed on as it is to the screens that send account requests; the data recovery notice sends
   * none.
   */
  intentDeps?: PageDeps;
}

/** Everything a person can do without being signed in. */
export function AuthPage({ holdAtom, intentDeps }: AuthPageProps) {
  const [route, setRoute] = useState<AuthRoute>('login');
  // Keeps the same object for as long as the atom is the same, so that a render of this page
  // doesn't look like new dependencies to the registration page.
  const holdDeps = useMemo(() => (holdAtom ? { holdAtom } : undefined), [holdAtom]);
  const goLogin = () => setRoute('login');

  // There is no default case, so a new member of `AuthRoute` needs its own case here, or the page
  // would have nothing to show for it.
  switch (route) {
    case 'login':
      return (
        <LoginPage
          intentDeps={intentDeps}
          onGoRegister={() => setRoute('register')}
          onGoRecover={() => setRoute('recover')}
          onGoDataRecovery={() => setRoute('data-recovery')}
        />
      );
    case 'register':
      return (
        <RegistrationPage
          intentDeps={intentDeps}
          holdDeps={holdDeps}
          onBackToLogin={goLogin}
          onGoRecover={() => setRoute('recover')}
        />
      );
    case 'recover':
      return (
        <PasswordRecoveryPage
          intentDeps={intentDeps}
          onBackToLogin={goLogin}
          onGoRegister={() => setRoute('register')}
        />
      );
    case 'data-recovery':
      return <DataRecoveryNotice onBackToLogin={goLogin} />;
  }
}

/**
 * Passes its props to the form untouched; the links in the footer work without them.
 */
export function LoginPage(props: LoginFormProps) {
  const openSiteLink = useSiteLink();
  return (
    <div className="cvl-auth-page" data-testid="login-page">
      <AuthHeader title={lookup('auth.login.title')} hint={lookup('auth.login.hint')} />
      <LoginForm {...props} />
      <nav className="cvl-auth-page__footer" aria-label={lookup('auth.login.help')}>
        <Button size="sm" onClick={() => openSiteLink('help')} data-testid="login-help">
          {lookup('auth.login.help')}
        </Button>
        <Button size="sm" onClick={() => openSiteLink('terms')} data-testid="login-terms">
          {lookup('auth.login.terms')}
        </Button>
        <Button size="sm" onClick={() => openSiteLink('privacy')} data-testid="login-privacy">
          {lookup('auth.login.privacy')}
        </Button>
      </nav>
    </div>
  );
}

/** Data recovery needs an account: the request stays noted, and its screens come up after the next sign-in. */
function DataRecoveryNotice({ onBackToLogin }: { onBackToLogin: () => void }) {
  // Notes the request before the route changes and this notice is unmounted. The plain way back
  // below calls only `onBackToLogin`, and so notes nothing.
  function goLogin() {
    openDataRecovery();
    onBackToLogin();
  }
  return (
    <div className="cvl-auth-page" data-testid="auth-data-recovery">
      <h1 className="cvl-auth-header__title">{lookup('datarecovery.title')}</h1>
      <div className="cvl-auth-page__text">
        <p>{lookup('datarecovery.desc')}</p>
        <p>{lookup('datarecovery.login-first.desc')}</p>
      </div>
      <div className="cvl-auth-form">
        <Button
          autoFocus
          variant="filled"
          size="lg"
          fullWidth
          onClick={goLogin}
          data-testid="auth-data-recovery-login"
        >
          {lookup('datarecovery.login-first.go')}
        </Button>
        <Button size="sm" onClick={onBackToLogin}>
          {lookup('datarecovery.back')}
        </Button>
      </div>
    </div>
  );
}

/*
 * Chooses what fills the window and keeps the page connected to the main process. The account's
 * state, a development preview and a hold on the sign-in screens decide between a bare overlay
 * host, the sign-in frame and the signed-in page. When signed in, data recovery or setup replaces
 * the product shell for as long as its signal is open. The connection is made once at the top and
 * its state handed down, so the product shell can report a failure above the module. Each of these
 * screens brings its own overlay host.
 */
import { lookup } from '@corvel/i18n';
import { useAtomSelector, useAtomValue, useRuntime } from '@corvel/page-runtime/react';
import { lazy, type ReactNode, Suspense } from 'react';
import { ActivationWizard, activationPreviewPage, useSetupNeedWatcher } from '../activation';
import { AuthPage } from '../auth';
import {
  Alert,
  closeDataRecovery,
  dismissActivationWizard,
  openDataRecovery,
  requestSettingsItem,
  useActivationWizardOpen,
  useDataRecoveryOpen,
} from '../kit';
import { ModuleContent } from '../navigation/module-content';
import { useNavigate } from '../navigation/nav-intent';
import { resolveShellRoute } from '../navigation/shell-route';
import { NoticeFeeder } from '../notices/notice-feeder';
import { NotificationDrawer } from '../notices/notification-drawer';
import { OnboardShell } from '../onboard';
import { OverlayHost } from '../overlay/overlay-host';
import { DataRecoveryEntry } from '../recovery';
import { type ProjectionSpine, useProjectionSpine } from '../runtime/use-projection-spine';
import './app-shell.css';
import { AuthShell } from './auth-shell';
import { CardStatusDrawer } from './card-status-drawer';
import { NavigationRail } from './navigation-rail';
import { TitleBar } from './title-bar';

/**
 * React's lazy wants a default export, so the named one is wrapped. The panel's code is loaded
 * only when it is first drawn.
 */
const ObservabilityPanel = lazy(async () => ({
  default: (await import('../dev/observability-panel')).ObservabilityPanel,
}));
const PinDialogPreview = lazy(async () => ({
  default: (await import('../dev/pin-dialog-preview')).PinDialogPreview,
}));

/** The page's top: follows the main process, and shows what the account's state calls for. */
export function AppShell() {
  const { atoms } = useRuntime();
  // Called above the switch, so that the connection outlives a change of screen. Inside the
  // product shell it would end whenever setup or recovery took the window.
  const spine = useProjectionSpine();
  useSetupNeedWatcher();
  const authState = useAtomSelector(atoms.get('account.state'), (account) => account.authState);
  const authHold = useAtomValue(atoms.get('ui.authHold'));

  switch (resolveShellRoute(authState, cvlClientDev.authPreview, authHold)) {
    case 'pending':
      return <OverlayHost />;
    case 'auth':
      return (
        <>
          <AuthShell>
            <AuthPage holdAtom={atoms.get('ui.authHold')} />
          </AuthShell>
          <OverlayHost />
        </>
      );
    case 'product':
      return <SignedIn spine={spine} />;
  }
}

/** Data recovery and setup take the whole window, in this order. */
function SignedIn({ spine }: { spine: ProjectionSpine }) {
  const recoveryOpen = useDataRecoveryOpen();
  const wizardOpen = useActivationWizardOpen();
  const previewing = cvlClientDev.onboardPreview !== '';
  // A preview goes before everything, and recovery before setup: with both signals open, recovery
  // shows.
  if (!previewing && !recoveryOpen && !wizardOpen) return <ProductShell spine={spine} />;
  return (
    <>
      {recoveryOpen && !previewing ? <DataRecovery /> : <Setup />}
      <OverlayHost />
    </>
  );
}

function DataRecovery() {
  const { atoms } = useRuntime();
  const maskedPhone = useAtomSelector(atoms.get('account.state'), (account) => account.maskedPhone);
  // The section is read on leaving, not on drawing, so it is the one that will show next. From any
  // section but the settings no item is asked for.
  function leave() {
    // They would begin at their first item.
    if (atoms.get('nav.section').get() === 'settings') requestSettingsItem('loss');
    // Comes after the request, so that the settings find it waiting when they mount again.
    closeDataRecovery();
  }
  return (
    <OnboardShell>
      <DataRecoveryEntry maskedPhone={maskedPhone} onExit={leave} />
    </OnboardShell>
  );
}

function Setup() {
  const presence = useAtomValue(useRuntime().atoms.get('card.presence'));
  const navigate = useNavigate();
  const { onboardPreview } = cvlClientDev;
  // A preview starts at the page it names and gets no ways out, since no signal opened it that
  // could be dismissed.
  if (onboardPreview !== '') {
    return <ActivationWizard initialPage={activationPreviewPage(onboardPreview)} presence={presence} />;
  }
  // On the way to the overview, setup goes only after the navigation is through. The other way
  // round, the section from before, such as the tasks, would show for a moment.
  return (
    <ActivationWizard
      presence={presence}
      onExit={dismissActivationWizard}
      onEnterOverview={() => void navigate('overview').then(dismissActivationWizard)}
      onVerifyData={goVerifyData}
    />
  );
}

/**
 * Setup is dismissed although recovery would cover it: left open, it would come back as soon as
 * recovery closes.
 */
function goVerifyData(): void {
  dismissActivationWizard();
  openDataRecovery();
}

/**
 * The development tools have Suspense boundaries of their own, so the shell stays in view while
 * their code loads.
 */
function ProductShell({ spine }: { spine: ProjectionSpine }) {
  const { devPanel, pinDialogPreview } = cvlClientDev;
  return (
    <div className="cvl-app-shell" data-testid="app-shell">
      <NavigationRail />
      <div className="cvl-app-shell__main" data-testid="shell-main">
        <TitleBar />
        <div className="cvl-app-shell__workarea" data-testid="shell-workarea">
          <main className="cvl-app-shell__content" data-testid="content-slot">
            <SpineNote state={spine.state} />
            <ModuleContent />
          </main>
          <CardStatusDrawer />
          <NotificationDrawer />
          <NoticeFeeder />
        </div>
        <Suspense>{devPanel && <ObservabilityPanel spine={spine} />}</Suspense>
      </div>
      <Suspense>
        {isPinPreview(pinDialogPreview) && <PinDialogPreview scenario={pinDialogPreview} />}
      </Suspense>
      <OverlayHost />
    </div>
  );
}

/** Scenarios of the encrypted space's own preview begin with "space-". */
function isPinPreview(scenario: string): boolean {
  // An empty scenario means that no preview is wanted.
  return scenario !== '' && !scenario.startsWith('space-');
}

/** Stands above the module while the page isn't connected to the main process. */
function SpineNote({ state }: { state: ProjectionSpine['state'] }): ReactNode {
  if (state === 'installing') {
    return <p className="cvl-app-shell__note cvl-app-shell__note--loading">{lookup('common.loading')}</p>;
  }
  // Once connected there is nothing to say, and the module stands alone.
  if (state !== 'error') return null;
  return (
    <div className="cvl-app-shell__note">
      <Alert severity="error">
        {[lookup('error.ipc.phenomenon'), lookup('error.ipc.cause'), lookup('error.ipc.next')].join(' ')}
      </Alert>
    </div>
  );
}

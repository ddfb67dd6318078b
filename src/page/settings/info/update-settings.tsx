/*
 * Shows the installed version and, under it, where the update stands. State flows one way: the
 * `update.state` atom is reduced by `updateView` to a view, and the panel draws that view. The
 * buttons only send requests and drop the answers; what the user sees next comes from a change of
 * the atom.
 */
import { lookup, type TextKey } from '@corvel/i18n';
import { useAtomValue, useRuntime } from '@corvel/page-runtime/react';
import { Button, ProgressBar } from '../../kit';
import { formatLocalTime } from '../../lib/format-date';
import { Lead, Note, SettingRow, SettingsItem, SettingsSection, StatusLine } from '../parts/layout';
import './info.css';
import { type UpdateFailureKind, type UpdateView, updateView } from './update-view';
import { noVersionText, useAppVersion } from './use-app-version';

/**
 * Holds a text for each kind that reaches the `default` branch of the panel, so a new failure kind
 * doesn't compile without one.
 */
const FAILURE_KEYS: Readonly<Record<UpdateFailureKind, TextKey>> = {
  'check-failed': 'settings.upd.check-failed',
  untrusted: 'settings.upd.untrusted',
  failed: 'settings.upd.failed',
};

/** No answer is read: the panel follows the atom. */
const quietly = (request: () => Promise<unknown>) => () => void request().catch(() => undefined);

export function UpdateSettings() {
  const state = useAtomValue(useRuntime().atoms.get('update.state'));
  const version = useAppVersion();
  // Taken off the object, these are called without it as `this`, so they must not rely on it.
  // `quietly` swallows a rejected call, so a failure becomes visible only through the atom.
  const { check, download, install } = cvlClient.update;
  // `ready` and `installing` give the same `downloaded` view. The install handler is passed for
  // `ready` alone, so the button goes away once the phase is `installing`.
  return (
    <SettingsItem data-testid="settings-update">
      <SettingsSection titleKey="settings.upd.section.version">
        <Lead data-testid="upd-version">
          {version.kind === 'known'
            ? lookup('settings.upd.version', { version: version.text })
            : noVersionText(version)}
        </Lead>
      </SettingsSection>
      <SettingsSection titleKey="settings.upd.section.update">
        <UpdatePanel
          view={updateView(state)}
          onCheck={quietly(check)}
          onDownload={quietly(download)}
          onInstall={state.phase === 'ready' ? quietly(install) : undefined}
        />
      </SettingsSection>
    </SettingsItem>
  );
}

interface UpdatePanelProps {
  view: UpdateView;
  onCheck: () => void;
  onDownload: () => void;
  /**
   * Undefined when installing can't be asked for; the row then shows its text without a button.
   */
  onInstall: (() => void) | undefined;
}

function UpdatePanel({ view, onCheck, onDownload, onInstall }: UpdatePanelProps) {
  // Used by the idle, latest and failure views. The others leave it out, so no check can be
  // started from here during a download, for example.
  const check = (
    <Button size="sm" variant="soft" onClick={onCheck} data-testid="upd-check">
      {lookup('settings.upd.check')}
    </Button>
  );
  const next = (labelKey: TextKey, onClick: () => void, testId: string) => (
    <Button size="sm" variant="filled" onClick={onClick} data-testid={testId}>
      {lookup(labelKey)}
    </Button>
  );

  switch (view.kind) {
    case 'idle':
    case 'latest':
      // With no earlier check there is nothing to tell, so the button stands alone. An idle view
      // with a time shows just that time, and a latest view without one still says that the app is
      // up to date.
      if (view.kind === 'idle' && view.checkedAt === undefined) return <div>{check}</div>;
      return (
        <SettingRow action={check}>
          {view.kind === 'latest' && (
            <StatusLine tone="success" role="status" data-testid="upd-latest">
              {lookup('settings.upd.latest')}
            </StatusLine>
          )}
          {view.checkedAt !== undefined && (
            <Note>{lookup('settings.upd.checked-at', { time: formatLocalTime(view.checkedAt) })}</Note>
          )}
        </SettingRow>
      );
    case 'checking':
      return (
        <StatusLine tone="primary" spinner={16} role="status" data-testid="upd-checking">
          {lookup('settings.upd.checking')}
        </StatusLine>
      );
    case 'available':
      return (
        <>
          <SettingRow action={next('settings.upd.download', onDownload, 'upd-download')}>
            <StatusLine tone="primary" role="status" data-testid="upd-available">
              {lookup('settings.upd.available', { version: view.version })}
            </StatusLine>
          </SettingRow>
          {view.notes && (
            <div className="cvl-settings-well cvl-release-notes">
              <h3>{lookup('settings.upd.notes')}</h3>
              <p>{view.notes}</p>
            </div>
          )}
        </>
      );
    // The percent is compared with undefined because 0 is a real value that must be shown; without
    // a percent the spinner alone tells of progress. The line has no `status` role: as a live
    // region it could be announced again at each new percent.
    case 'downloading':
      return (
        <>
          <StatusLine tone="primary" spinner={16} data-testid="upd-downloading">
            {lookup('settings.upd.downloading')}
            {view.percent !== undefined && <span className="cvl-numbers">{` ${view.percent}%`}</span>}
          </StatusLine>
          {view.percent !== undefined && (
            <ProgressBar percent={view.percent} label={lookup('settings.upd.downloading')} />
          )}
        </>
      );
    case 'downloaded':
      return (
        <SettingRow action={onInstall && next('settings.upd.install-restart', onInstall, 'upd-install')}>
          <StatusLine tone="success" role="status" data-testid="upd-downloaded">
            {lookup('settings.upd.downloaded')}
          </StatusLine>
        </SettingRow>
      );
    // Only the failure kinds are left here, which is what lets `view.kind` index `FAILURE_KEYS`.
    // After a failed download, too, the way on is a new check.
    default:
      return (
        <SettingRow action={check}>
          <StatusLine tone="warning" role="status" data-testid={`upd-${view.kind}`}>
            {lookup(FAILURE_KEYS[view.kind])}
          </StatusLine>
        </SettingRow>
      );
  }
}

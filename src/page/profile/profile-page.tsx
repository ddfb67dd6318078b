/*
 * Lays out the profile editor for the phase its load has reached: a waiting line, a failure with a
 * retry, or the avatar and form cards. The surrounding frame stays in all three, so there is a way
 * out even while loading. The back button, the first crumb and the failure page's first button all
 * call editor.leave, which decides whether to close, postpone or ask first. The editor's leaving
 * flag opens the dialog, whose buttons then stay or discard.
 */
import { lookup } from '@corvel/i18n';
import {
  Alert,
  Button,
  CircularProgress,
  MessagingModuleIcon,
  PageFrame,
  QuestionDialog,
  SettingsModuleIcon,
  WarningIcon,
} from '../kit';
import { useArrival } from '../lib/use-arrival';
import { ProfileAvatarCard } from './profile-avatar-card';
import { ProfileFormCard } from './profile-form-card';
import './profile-page.css';
import type { ProfileEditor } from './use-profile-editor';

/**
 * The place the page was opened from picks the icon and name of the first crumb. ProfileSource is
 * derived from these keys, so an entry added here widens that type too, and as const keeps the
 * names literal for lookup.
 */
const SOURCES = {
  conversation: { Icon: MessagingModuleIcon, name: 'nav.v12.messaging' },
  settings: { Icon: SettingsModuleIcon, name: 'settings.v12.title' },
} as const;

export type ProfileSource = keyof typeof SOURCES;

/**
 * Mode and source are independent: the mode picks the wording, the source picks the crumb and
 * whether the page is a pane. The leave dialog is mounted in both modes, but in onboarding its
 * flag is not raised, since leaving a loaded profile postpones there instead of asking.
 */
export function ProfilePage({ editor, source }: { editor: ProfileEditor; source: ProfileSource }) {
  const { phase, leave } = editor;
  const arrival = useArrival(phase);
  const onboarding = editor.mode === 'onboarding';
  const title = lookup(onboarding ? 'conv.profile.onboard.title' : 'conv.profile.title');
  const { Icon, name } = SOURCES[source];
  return (
    <PageFrame
      {...arrival}
      className="cvl-profile"
      data-testid="profile-page"
      data-state={phase}
      pane={source === 'settings'}
      title={title}
      back={{ label: lookup('conv.contacts.back'), onClick: leave, 'data-testid': 'profile-back' }}
      crumbs={{
        'aria-label': lookup('conv.profile.breadcrumb'),
        items: [
          { key: source, label: <Icon size={20} />, ariaLabel: lookup(name), onClick: leave },
          { key: 'profile', label: title },
        ],
      }}
    >
      {onboarding && (
        <Alert severity="info" role="note" title={lookup('conv.profile.onboard.alert')}>
          {lookup('conv.profile.onboard.desc')}
        </Alert>
      )}
      {phase === 'loading' && (
        <p className="cvl-profile__loading cvl-after-a-moment" role="status">
          <CircularProgress />
          {lookup('conv.profile.loading')}
        </p>
      )}
      {phase === 'failed' && (
        <div className="cvl-profile__failed">
          <Alert severity="error">{lookup('conv.profile.read-failed')}</Alert>
          <div className="cvl-profile__buttons">
            <Button onClick={leave}>
              {lookup(onboarding ? 'conv.profile.later' : 'conv.contacts.back')}
            </Button>
            <Button variant="filled" onClick={editor.retry} data-testid="profile-retry">
              {lookup('conv.profile.retry')}
            </Button>
          </div>
        </div>
      )}
      {phase === 'ready' && (
        <div className="cvl-profile__cards">
          <ProfileAvatarCard editor={editor} />
          <ProfileFormCard editor={editor} />
        </div>
      )}
      <QuestionDialog
        open={editor.leaving}
        busy={false}
        title={lookup('conv.profile.leave.title')}
        subtitle={lookup('conv.profile.leave.desc')}
        icon={<WarningIcon />}
        iconTone="warning"
        cancelLabel={lookup('conv.profile.keep-editing')}
        onCancel={editor.stay}
        action={
          <Button variant="filled" color="error" onClick={editor.discard} data-testid="profile-leave-discard">
            {lookup('conv.profile.discard')}
          </Button>
        }
        data-testid="profile-leave-dialog"
      />
    </PageFrame>
  );
}

/*
 * Shows the avatar being edited and offers three ways to change it: a preset, an uploaded file or
 * removal. The editor owns the avatar, the error and the busy state, and this card just calls it
 * and draws what comes back. Its own state is the popover's anchor, which doubles as the flag for
 * being open. Handlers move the focus before they call the editor, because that call may disable
 * or remove the button in use.
 */
import { lookup } from '@corvel/i18n';
import { type ChangeEvent, type MouseEvent, useRef, useState } from 'react';
import { Avatar, Button, CircularProgress, PageCard, PersonAvatar, Popover, PRESET_AVATARS } from '../kit';
import { avatarDataUrl } from '../lib/avatar-data-url';
import { walkGrid } from '../lib/walk-grid';
import { AVATAR_ERROR_KEYS, AVATAR_SOURCE_TYPES } from './avatar-image';
import type { ProfileEditor } from './use-profile-editor';

/**
 * `walkGrid` is told this number, so it has to agree with the columns in which the presets are
 * laid out.
 */
const PRESET_COLUMNS = 8;

export function ProfileAvatarCard({ editor }: { editor: ProfileEditor }) {
  const { avatar, profile, avatarError, busy } = editor;
  const chooser = useRef<HTMLInputElement>(null);
  const pickButton = useRef<HTMLButtonElement>(null);
  const [anchor, setAnchor] = useState<HTMLElement | null>(null);
  // The saved avatar counts only while the edit says 'keep'. With 'set' the new data is shown, and
  // otherwise `data` is undefined and the picture gets a null source. The remove button follows
  // the same rule.
  const kept = avatar.action === 'keep' ? profile?.avatar : null;
  const data = avatar.action === 'set' ? avatar.data : kept?.data;
  // Any work under way locks all the buttons, though the spinner appears for 'avatar' alone.
  const disabled = busy !== null;
  // Shared by the picture and the pick button. The popover hangs from whichever was clicked, and a
  // click on either one while it is open closes it.
  const opensMenu = {
    disabled,
    'aria-haspopup': 'menu',
    'aria-expanded': anchor !== null,
    onClick: ({ currentTarget }: MouseEvent<HTMLElement>) => setAnchor(anchor ? null : currentTarget),
  } as const;

  function chosen({ target }: ChangeEvent<HTMLInputElement>) {
    // Taken before the input is cleared, as clearing empties its file list. It is undefined when
    // nothing was chosen, and then nothing is uploaded.
    const file = target.files?.[0];
    // So that the same file can be chosen again.
    target.value = '';
    if (file) editor.upload(file);
  }

  function takePreset(url: string) {
    // Before it is disabled for a moment, so that the focus comes back to it.
    pickButton.current?.focus();
    setAnchor(null);
    editor.takePreset(url);
  }

  function remove() {
    // The remove button goes away once there is no avatar left, and the focus would be lost with
    // it. The pick button stays on the page.
    pickButton.current?.focus();
    editor.removeAvatar();
  }

  // The hint is keyed by the error, so a different problem gives a new paragraph with the alert
  // role instead of new words in the old one.
  return (
    <PageCard className="cvl-profile__avatar-card">
      <button
        {...opensMenu}
        type="button"
        className="cvl-profile__avatar"
        aria-label={lookup('conv.profile.avatar.pick')}
        data-testid="profile-avatar"
      >
        <PersonAvatar size={128} src={data ? avatarDataUrl(data) : null} />
        {busy === 'avatar' && <CircularProgress size={32} className="cvl-profile__avatar-busy" />}
      </button>
      <div className="cvl-profile__avatar-buttons">
        <Button {...opensMenu} ref={pickButton} variant="soft" size="sm" data-testid="profile-avatar-pick">
          {lookup('conv.profile.avatar.pick')}
        </Button>
        <Button
          variant="soft"
          size="sm"
          disabled={disabled}
          onClick={() => chooser.current?.click()}
          data-testid="profile-avatar-upload"
        >
          {lookup('conv.profile.avatar.upload')}
        </Button>
      </div>
      <input ref={chooser} type="file" hidden accept={AVATAR_SOURCE_TYPES.join(',')} onChange={chosen} />
      <p key={avatarError} className="cvl-profile__hint" role={avatarError ? 'alert' : undefined}>
        {lookup(avatarError ? AVATAR_ERROR_KEYS[avatarError] : 'conv.profile.avatar.hint')}
      </p>
      {(avatar.action === 'set' || kept) && (
        <Button
          size="sm"
          color="error"
          disabled={disabled}
          onClick={remove}
          data-testid="profile-avatar-remove"
        >
          {lookup('conv.profile.avatar.remove')}
        </Button>
      )}
      <Popover
        open={anchor !== null}
        anchorEl={anchor}
        onClose={() => setAnchor(null)}
        placement="bottom-start"
        aria-label={lookup('conv.profile.avatar.pick')}
      >
        {/* biome-ignore lint/a11y/noStaticElementInteractions: hears the arrows for the entries in it */}
        <div className="cvl-profile__presets" onKeyDown={(event) => walkGrid(event, PRESET_COLUMNS)}>
          {PRESET_AVATARS.map((url, index) => (
            <button
              key={url}
              type="button"
              role="menuitem"
              tabIndex={-1}
              aria-label={lookup('conv.profile.avatar.preset', { n: index + 1 })}
              onClick={() => takePreset(url)}
            >
              <Avatar size={48} src={url} />
            </button>
          ))}
        </div>
      </Popover>
    </PageCard>
  );
}

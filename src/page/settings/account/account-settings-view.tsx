/*
 * Renders one of four account settings pages, picked by `item`, from its props alone: it reads no
 * store and sends no request. What has to be read first arrives as a Block, which either carries
 * its data or names the reason why there is none; that reason becomes a status note where the
 * facts would stand. The callbacks are optional, and leaving one out takes its button off the page
 * instead of disabling it. Each single value ends in the same row component, which puts a dash for
 * what is empty.
 */
import { lookup, type TextKey } from '@corvel/i18n';
import { Button, PersonAvatar, Verbatim } from '../../kit';
import { formatHandle } from '../../lib/format-handle';
import { Actions, Fact, Facts, Note, SettingRow, SettingsItem, SettingsSection } from '../parts/layout';
import './account.css';

export type AccountItem = 'account-info' | 'profile' | 'credentials' | 'privacy';

/**
 * Each reason needs a text in NOTE_KEYS, which is typed as a full Record over this union.
 */
type Absence = 'loading' | 'failed' | 'restricted';
/**
 * `data` exists only on the 'ready' member, so a page has to check `kind` before it can read
 * anything. What is left after that check is an Absence, which fits AccountNote as it is.
 */
export type Block<Data> = { kind: Absence } | { kind: 'ready'; data: Data };

/**
 * Null marks a field without a value. The three nullable ones lose their row then, while `name`
 * keeps its row and shows a dash when it is an empty string.
 */
export interface ProfileData {
  name: string;
  avatarSrc?: string;
  company: string | null;
  department: string | null;
  title: string | null;
}

export interface AccountSettingsViewProps {
  item: AccountItem;
  account: Block<{ handle: string | null; maskedPhone: string | null }>;
  profile: Block<ProfileData>;
  onCopyAccount?: () => void;
  onEditProfile?: () => void;
  onResetPassword?: () => void;
  onLogout?: () => void;
}

const NOTE_KEYS: Readonly<Record<Absence, TextKey>> = {
  loading: 'settings.v12.loading',
  failed: 'settings.acct.read-failed',
  restricted: 'settings.acct.restricted',
};

/**
 * The order here is the order of the rows. `as const` keeps the field names as literals, so that
 * `data[field]` is checked against ProfileData.
 */
const OPTIONAL_FIELDS = [
  ['company', 'conv.profile.field.company', 'acct-profile-company'],
  ['department', 'conv.profile.field.department', 'acct-profile-department'],
  ['title', 'conv.profile.field.title', 'acct-profile-title'],
] as const;

/**
 * The switch names each AccountItem and has no default, so a new item shows nothing until it gets
 * a case of its own.
 */
export function AccountSettingsView(props: AccountSettingsViewProps) {
  switch (props.item) {
    case 'account-info':
      return <AccountInfo {...props} />;
    case 'profile':
      return <Profile {...props} />;
    case 'credentials':
      return <Credentials {...props} />;
    case 'privacy':
      return (
        <SettingsSection titleKey="settings.v12.item.privacy" data-testid="settings-privacy">
          <Note>{lookup('settings.acct.privacy.pending')}</Note>
        </SettingsSection>
      );
  }
}

/**
 * Only the facts depend on the account block. The logout section stands outside that check, so
 * signing out can be offered while the account is still loading or couldn't be read. The copy
 * button needs both a handle and a callback; a null handle skips formatHandle and reaches the row
 * as null.
 */
function AccountInfo({ account, onCopyAccount, onLogout }: AccountSettingsViewProps) {
  return (
    <SettingsItem data-testid="settings-account">
      <SettingsSection titleKey="settings.v12.item.account-info" className="cvl-account-info">
        {account.kind === 'ready' ? (
          <>
            <Facts>
              <AccountRow
                label="settings.acct.account"
                value={account.data.handle && formatHandle(account.data.handle)}
                testId="acct-handle"
              />
              <AccountRow label="settings.acct.phone" value={account.data.maskedPhone} testId="acct-phone" />
              <AccountRow
                label="settings.acct.session"
                value={lookup('settings.acct.session.active')}
                testId="acct-session"
              />
            </Facts>
            {account.data.handle && onCopyAccount && (
              <Actions>
                <Button size="sm" variant="soft" onClick={onCopyAccount} data-testid="acct-copy">
                  {lookup('settings.acct.copy')}
                </Button>
              </Actions>
            )}
          </>
        ) : (
          <AccountNote kind={account.kind} />
        )}
      </SettingsSection>
      <SettingsSection titleKey="settings.acct.logout" data-testid="acct-logout">
        <SettingRow
          action={
            onLogout && (
              <Button size="sm" variant="soft" color="error" onClick={onLogout} data-testid="acct-logout-btn">
                {lookup('settings.acct.logout')}
              </Button>
            )
          }
        >
          <Note>{lookup('settings.acct.logout.desc')}</Note>
        </SettingRow>
      </SettingsSection>
    </SettingsItem>
  );
}

/**
 * The edit button doesn't look at `profile.kind`. Whoever renders the view decides when editing is
 * possible, by passing or leaving out `onEditProfile`.
 */
function Profile({ profile, onEditProfile }: AccountSettingsViewProps) {
  return (
    <SettingsSection titleKey="settings.v12.item.profile" data-testid="settings-profile">
      {profile.kind === 'ready' ? <ProfileCard data={profile.data} /> : <AccountNote kind={profile.kind} />}
      <Note>{lookup('conv.profile.scope')}</Note>
      {onEditProfile && (
        <Actions>
          <Button size="sm" variant="filled" onClick={onEditProfile} data-testid="acct-edit-profile">
            {lookup('settings.acct.edit-profile')}
          </Button>
        </Actions>
      )}
    </SettingsSection>
  );
}

function ProfileCard({ data }: { data: ProfileData }) {
  // Tests for truthiness, so an empty string counts as missing just like null. With company 'A',
  // department null and title '' one row is left, and the text for an empty profile stays away
  // because `filled.length` is 1. The name doesn't count towards it.
  const filled = OPTIONAL_FIELDS.filter(([field]) => data[field]);
  return (
    <>
      <div className="cvl-account-profile cvl-settings-well">
        <PersonAvatar size={64} src={data.avatarSrc} />
        <Facts>
          <AccountRow label="conv.profile.field.name" value={data.name} testId="acct-profile-name" />
          {filled.map(([field, label, testId]) => (
            <AccountRow key={field} label={label} value={data[field]} testId={testId} />
          ))}
        </Facts>
      </div>
      {filled.length === 0 && <p>{lookup('settings.acct.profile.empty')}</p>}
    </>
  );
}

function Credentials({ onResetPassword }: AccountSettingsViewProps) {
  return (
    <SettingsSection titleKey="settings.v12.item.credentials" data-testid="settings-credentials">
      <SettingRow
        action={
          onResetPassword && (
            <Button size="sm" variant="soft" onClick={onResetPassword} data-testid="acct-reset-password">
              {lookup('settings.acct.reset-password')}
            </Button>
          )
        }
      >
        <p>{lookup('settings.acct.credentials')}</p>
      </SettingRow>
    </SettingsSection>
  );
}

/**
 * `||` and not `??`, so that an empty string gets the dash too.
 */
function AccountRow({ label, value, testId }: { label: TextKey; value: string | null; testId: string }) {
  return <Fact label={lookup(label)} value={<Verbatim>{value || '—'}</Verbatim>} testId={testId} />;
}

/**
 * The status role lets assistive technology announce the note when it takes the place of other
 * content.
 */
function AccountNote({ kind }: { kind: Absence }) {
  return (
    <p role="status" data-testid="acct-note">
      {lookup(NOTE_KEYS[kind])}
    </p>
  );
}

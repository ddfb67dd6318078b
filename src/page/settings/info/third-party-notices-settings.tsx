/*
 * Lists the third-party components with their licences and opens one licence text at a time. The
 * notices come through a dynamic import, so they are loaded when the card is shown and not with
 * the module itself. Which text is open is kept in the card; a row only draws what it is told and
 * reports the press.
 */
import { lookup } from '@corvel/i18n';
import { useState } from 'react';
import type { ThirdPartyNotice } from '#shared/third-party-notices';
import { Button } from '../../kit';
import { useAnswer } from '../../lib/use-answer';
import { Failure, Note, SettingsCard } from '../parts/layout';
import './info.css';

/** The licence texts are long, and few people read them. */
const loadNotices = async () => (await import('#shared/third-party-notices')).THIRD_PARTY_NOTICES;

export function ThirdPartyNoticesSettings() {
  const notices = useAnswer('shown', loadNotices);
  // Holds the name and not a position. Names also serve as React keys, so they must be unique: two
  // notices of one name would open together.
  const [openName, setOpenName] = useState<string | null>(null);
  // While the notices are loading, neither the list nor the failure is drawn, only the intro and
  // the closing note.
  return (
    <SettingsCard data-testid="settings-third-party">
      <p>{lookup('settings.info.third.intro')}</p>
      {notices === 'failed' && <Failure error="settings.lost.error.failed" />}
      {notices !== null && notices !== 'failed' && (
        <ul className="cvl-settings-lines cvl-third-party">
          {notices.map((notice) => (
            <Notice
              key={notice.name}
              notice={notice}
              open={notice.name === openName}
              onToggle={() => setOpenName(notice.name === openName ? null : notice.name)}
            />
          ))}
        </ul>
      )}
      <Note>{lookup('settings.info.third.chromium')}</Note>
    </SettingsCard>
  );
}

function Notice({
  notice,
  open,
  onToggle,
}: {
  notice: ThirdPartyNotice;
  open: boolean;
  onToggle: () => void;
}) {
  // `text` may be empty. The row then has no button, which is its only way to ask to be opened,
  // and a note that names the licence stands in instead.
  const { name, version, license, role, text } = notice;
  return (
    <li data-testid="third-item">
      <div className="cvl-settings-pair">
        <span>
          <b>{name}</b> {version}
        </span>
        <span className="cvl-third-party__license">{license}</span>
      </div>
      <div className="cvl-settings-pair">
        <Note>{role}</Note>
        {text && (
          <Button size="sm" aria-expanded={open} aria-description={name} onClick={onToggle}>
            {lookup(open ? 'settings.info.third.hide' : 'settings.info.third.show')}
          </Button>
        )}
      </div>
      {!text && <Note>{lookup('settings.info.third.no-text', { license })}</Note>}
      {open && (
        // biome-ignore lint/a11y/noNoninteractiveTabindex: the keyboard must be able to scroll it
        <section className="cvl-settings-well cvl-third-party__text" aria-label={name} tabIndex={0}>
          {text}
        </section>
      )}
    </li>
  );
}

import { lookup, type TextKey } from '@corvel/i18n';
import type { SiteLinkKey } from '#shared/site-links';
import { useSiteLink } from '../../auth/kit';
import { Button } from '../../kit';
import { Fact, Facts, SettingRow, SettingsCard, SettingsItem, SettingsSection } from '../parts/layout';
import { noVersionText, useAppVersion } from './use-app-version';

export function AboutSettings() {
  const version = useAppVersion();
  return (
    <SettingsCard data-testid="settings-about">
      <Facts>
        <Fact
          label={lookup('settings.info.about.product')}
          value={lookup('settings.info.about.product-name')}
        />
        <Fact
          label={lookup('settings.info.about.version')}
          value={version.kind === 'known' ? version.text : noVersionText(version)}
          testId="about-version"
        />
        <Fact label={lookup('settings.info.about.maker')} value={lookup('settings.info.about.maker-name')} />
        <Fact
          label={lookup('settings.info.about.fonts')}
          value={lookup('settings.info.about.fonts-text')}
          testId="about-fonts"
        />
      </Facts>
    </SettingsCard>
  );
}

export function LegalSettings() {
  return (
    <SettingsItem data-testid="settings-legal">
      <SiteLinkSection titleKey="settings.info.legal.privacy" link="privacy" />
      <SiteLinkSection titleKey="settings.info.legal.terms" link="terms" />
    </SettingsItem>
  );
}

/**
 * With a `titleKey` the row gets a heading over its card; without one it is a bare card. The test
 * id is built from `link`, so `privacy` gives `site-privacy`, and two rows with the same link on
 * one page would share it.
 */
export function SiteLinkSection({ titleKey, link }: { titleKey?: TextKey; link: SiteLinkKey }) {
  const openSiteLink = useSiteLink();
  const row = (
    <SettingRow
      action={
        <Button size="sm" variant="outline" onClick={() => openSiteLink(link)} data-testid={`site-${link}`}>
          {lookup('settings.info.site.open')}
        </Button>
      }
    >
      <p>{lookup('settings.info.site.desc')}</p>
    </SettingRow>
  );
  return titleKey ? (
    <SettingsSection titleKey={titleKey}>{row}</SettingsSection>
  ) : (
    <SettingsCard>{row}</SettingsCard>
  );
}

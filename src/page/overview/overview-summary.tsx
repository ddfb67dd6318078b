/*
 * Draws the usage cards for the drive, the vault and the cloud, leaving out those whose part is
 * absent. Drive and cloud go through the same card, which takes a text, perhaps a percentage and
 * perhaps an alert; the vault has its own layout of a count and storage lines. Shortage alerts end
 * in one component that draws nothing for null, so callers pass them on unchecked.
 */
import { lookup } from '@corvel/i18n';
import type { ReactNode } from 'react';
import { Alert, PageCard, PageSection, ProgressBar } from '../kit';
import type { CapacityAlert } from '../space/capacity-alert';
import type { OverviewSummary } from './overview-model';

/** How full each of the three places is. */
export function SummarySection({ summary: { space, assets, cloud } }: { summary: OverviewSummary }) {
  // Only a known quota can be full; with a failed or absent one this is false, and no alert is
  // made.
  const isCloudFull = cloud?.kind === 'known' && cloud.full;
  // A storage line serves as its own key, so the lines of one vault have to differ.
  return (
    <PageSection title={lookup('overview.section.summary')} data-testid="ov-summary">
      <div className="cvl-overview__summary">
        {space && (
          <Usage
            title={lookup('overview.summary.space')}
            part={space}
            alert={space.kind === 'known' ? space.alert : null}
            testId="ov-summary-space"
            alertTestId="ov-space-alert"
          />
        )}
        {assets && (
          <SummaryCard title={lookup('overview.summary.assets')} testId="ov-summary-assets">
            <p className="cvl-overview__figure">{`${assets.count} ${lookup('overview.summary.asset-count')}`}</p>
            {assets.storage && (
              <div className="cvl-overview__storage" data-testid="ov-summary-storage">
                {assets.storage.lines.map((line) => (
                  <p key={line} className="cvl-overview__small">
                    {line}
                  </p>
                ))}
                <Shortage alert={assets.storage.alert} />
              </div>
            )}
          </SummaryCard>
        )}
        {cloud && (
          <Usage
            title={lookup('nav.v12.cloud')}
            part={cloud}
            alert={isCloudFull ? { severity: 'error', text: lookup('cloud.quota.full') } : null}
            testId="ov-summary-cloud"
          />
        )}
      </div>
    </PageSection>
  );
}

function SummaryCard({ title, testId, children }: { title: string; testId: string; children: ReactNode }) {
  return (
    <PageCard className="cvl-overview__usage" data-testid={testId}>
      <h3>{title}</h3>
      {children}
    </PageCard>
  );
}

interface UsageProps {
  title: string;
  /** Without a percentage, the text says why there is none. */
  part: { text: string; percent?: number };
  alert: CapacityAlert | null;
  testId: string;
  alertTestId?: string;
}

/**
 * The percentage is compared with undefined rather than tested for truth, so that 0 percent still
 * draws a meter. The alert's severity also sets the tone of the bar.
 */
function Usage({ title, part: { text, percent }, alert, testId, alertTestId }: UsageProps) {
  return (
    <SummaryCard title={title} testId={testId}>
      <p className={percent === undefined ? undefined : 'cvl-overview__figure'}>{text}</p>
      {percent !== undefined && <ProgressBar meter percent={percent} label={title} tone={alert?.severity} />}
      <Shortage alert={alert} testId={alertTestId} />
    </SummaryCard>
  );
}

/**
 * Returns the null itself when there is no alert, which React renders as nothing.
 */
function Shortage({ alert, testId }: { alert: CapacityAlert | null; testId?: string }) {
  return (
    alert && (
      <Alert variant="outline" severity={alert.severity} data-testid={testId}>
        {alert.text}
      </Alert>
    )
  );
}

import { lookup } from '@corvel/i18n';
import type { ReactNode } from 'react';
import {
  Button,
  type ButtonProps,
  CircularProgress,
  InfoIcon,
  PageCard,
  PageSection,
  PinPadIcon,
  PlugDuotoneIcon,
} from '../kit';
import { classNames } from '../lib/class-names';
import { useBusy } from '../lib/use-busy';
import type { OverviewAbsence, OverviewAction } from './overview-model';

export function ActionButton({ action, ...rest }: { action: OverviewAction } & ButtonProps) {
  const [busy, during] = useBusy();
  function press() {
    const work = action.onClick?.();
    if (work instanceof Promise) during(work);
  }
  return (
    <Button variant={action.primary ? 'filled' : 'soft'} {...rest} loading={busy} onClick={press}>
      {action.label}
    </Button>
  );
}

/** A section that is one card of rows. */
export function OverviewCard({
  title,
  testId,
  children,
}: {
  title: string;
  testId: string;
  children: ReactNode;
}) {
  return (
    <PageSection title={title} data-testid={testId}>
      <PageCard className="cvl-overview__list-card">{children}</PageCard>
    </PageSection>
  );
}

const NOTES = {
  loading: { text: 'overview.loading', glyph: <CircularProgress size={24} /> },
  failed: { text: 'overview.failed', glyph: <InfoIcon /> },
  restricted: { text: 'overview.need-card', glyph: <PlugDuotoneIcon /> },
} as const;

/** Stands for a section that has nothing to show. */
export function OverviewNote({ state: { kind, needsPin } }: { state: OverviewAbsence }) {
  return (
    <div className={classNames('cvl-overview__note', kind === 'loading' && 'cvl-after-a-moment')}>
      <span aria-hidden="true">{needsPin ? <PinPadIcon /> : NOTES[kind].glyph}</span>
      {needsPin && <p className="cvl-overview__next">{lookup('settings.diag.pc-binding.login-required')}</p>}
      <p data-testid="ov-note" data-kind={kind}>
        {lookup(NOTES[kind].text)}
      </p>
    </div>
  );
}

export function PartialNote() {
  return (
    <p className="cvl-overview__partial" data-testid="ov-partial">
      {lookup('overview.partial')}
    </p>
  );
}

/*
 * Holds the small pieces that the sections of the home page share: a button that runs an action, a
 * card of rows, and notes for absent or partial data. Of these the button alone keeps state, being
 * busy while a promise from its action is open.
 */
import { lookup } from '@corvel/i18n';
import type { ReactNode } from 'react';
import {
  Button,
  type ButtonProps,
  CircularProgress,
  InfoIcon,
  PageCard,
  PageSection,
  PlugDuotoneIcon,
} from '../kit';
import { classNames } from '../lib/class-names';
import { useBusy } from '../lib/use-busy';
import type { OverviewAbsence, OverviewAction } from './overview-model';

export function ActionButton({ action, ...rest }: { action: OverviewAction } & ButtonProps) {
  const [busy, during] = useBusy();
  function press() {
    const work = action.onClick?.();
    // A handler that returns no promise, or no handler at all, leaves the button idle.
    if (work instanceof Promise) during(work);
  }
  // `rest` comes after `variant` but before `loading` and `onClick`: a caller may choose the
  // variant, but can't displace the busy state or the press.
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

/**
 * `restricted` has no entry, since its text comes with the state in `need`.
 */
const NOTES = {
  loading: { text: 'overview.loading', glyph: <CircularProgress size={24} /> },
  failed: { text: 'overview.failed', glyph: <InfoIcon /> },
} as const;

/** Stands for a section that has nothing to show. */
export function OverviewNote({ state }: { state: OverviewAbsence }) {
  const { kind } = state;
  return (
    <div className={classNames('cvl-overview__note', kind === 'loading' && 'cvl-after-a-moment')}>
      <span aria-hidden="true">{kind === 'restricted' ? <PlugDuotoneIcon /> : NOTES[kind].glyph}</span>
      <p data-testid="ov-note" data-kind={kind}>
        {kind === 'restricted' ? state.need : lookup(NOTES[kind].text)}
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

/*
 * Builds the props of the last pages of the setup, for a step page to render. One function serves
 * a setup that ends with a space, the other a replaced card, which has no space to report. Both
 * first collect the lines of what has been achieved, with the optional ones spread in on their
 * condition, and hand them to the same ticked list. They hold no state: what a button does comes
 * in as a callback.
 */
import { lookup } from '@corvel/i18n';
import type { ComponentProps } from 'react';
import type { SpaceProposal } from '#shared/activation';
import { CheckCircleIcon, ShieldIcon, WarningIcon } from '../kit';
import { MainAction, OtherAction, type StepPageProps } from '../onboard';
import './activation.css';

/**
 * Keyed by the two recovery states that are left once `checking` and `ready` have returned, so the
 * lookup below needs no fallback.
 */
const UNREADY_TEXTS = {
  'not-ready': { title: 'activation.recovery.not-ready', description: 'activation.recovery.not-ready-desc' },
  unknown: { title: 'activation.recovery.unknown', description: 'activation.recovery.unknown-desc' },
} as const;

/** Card and space can be used by now, whatever the service says of the recovery. */
export function completePage(
  { capacityGb, drive }: SpaceProposal,
  adopted: boolean,
  recovery: 'checking' | 'ready' | 'not-ready' | 'unknown',
  onRecheck: () => void,
  onEnterOverview: (() => void) | undefined,
): StepPageProps {
  // While the answer is awaited there is neither list nor button. This return also narrows
  // `recovery` for the code after it.
  if (recovery === 'checking')
    return { glyph: ShieldIcon, waiting: true, title: lookup('activation.recovery.verifying') };
  // Six lines are certain, and recovery and adoption add one each: `ready` with `adopted` gives
  // eight, `not-ready` without it gives six.
  const done = [
    lookup('activation.complete.card'),
    lookup('activation.complete.computer'),
    ...(recovery === 'ready' ? [lookup('activation.complete.recovery')] : []),
    lookup('activation.complete.pin'),
    lookup('activation.complete.space'),
    lookup('activation.complete.space-capacity', { capacity: capacityGb }),
    lookup('activation.complete.space-drive', { drive }),
    ...(adopted ? [lookup('datarecovery.adopt.done')] : []),
  ];
  const children = <TickedList aria-label={lookup('activation.complete.summary')} items={done} />;
  // Shared by both outcomes: entering is the main action when recovery is ready, and the second
  // one, after the recheck, when it is not.
  const enter = {
    onClick: onEnterOverview,
    'data-testid': 'activation-enter-overview',
    children: lookup('activation.action.enter-overview'),
  };
  if (recovery === 'ready') {
    return {
      glyph: ShieldIcon,
      tone: 'success',
      title: lookup('activation.complete.title'),
      children,
      actions: <MainAction {...enter} />,
    };
  }
  return {
    glyph: WarningIcon,
    tone: 'warning',
    title: lookup(UNREADY_TEXTS[recovery].title),
    description: lookup(UNREADY_TEXTS[recovery].description),
    children,
    actions: (
      <>
        <MainAction onClick={onRecheck} data-testid="activation-recheck-recovery">
          {lookup('activation.action.recheck-recovery')}
        </MainAction>
        <OtherAction {...enter} />
      </>
    ),
  };
}

export function replacedPage(adopted: boolean, onVerifyData: (() => void) | undefined): StepPageProps {
  // Four lines, or five with adopted data. Capacity and drive are missing here since no space is
  // proposed or built on this path.
  const done = [
    lookup('datarecovery.device.old-card'),
    lookup('datarecovery.device.new-card'),
    lookup('datarecovery.device.computer-ok'),
    ...(adopted ? [lookup('datarecovery.adopt.done')] : []),
    lookup('datarecovery.device.materials'),
  ];
  return {
    glyph: ShieldIcon,
    tone: 'success',
    title: lookup('datarecovery.replace.ready'),
    children: (
      <TickedList
        aria-label={lookup('datarecovery.device.summary')}
        items={done}
        data-testid="replacement-summary"
      />
    ),
    actions: (
      <MainAction onClick={onVerifyData} data-testid="activation-verify-data">
        {lookup('datarecovery.replace.verify-data')}
      </MainAction>
    ),
  };
}

/**
 * The text itself is the key, so two items of one list must not read the same. `className` comes
 * after the spread and therefore wins over one passed in.
 */
function TickedList({ items, ...rest }: { items: readonly string[] } & ComponentProps<'ul'>) {
  return (
    <ul {...rest} className="cvl-ticked">
      {items.map((item) => (
        <li key={item}>
          <CheckCircleIcon />
          {item}
        </li>
      ))}
    </ul>
  );
}

/*
 * Combines the drive's status with the card's into the status card, a row of unfinished work, a
 * module state and a capacity summary. All of it is plain functions over a SpaceShare or the bare
 * status, and `spaceStatusToView` is the common step that reduces a status to state, notice and
 * capacity. Where the two disagree, each function sets its own order of precedence.
 */
import { lookup, type TextKey } from '@corvel/i18n';
import type { SpaceStatus } from '#shared/space';
import {
  formatGB,
  NO_CAPACITY_TEXTS,
  SPACE_NOTICE_TEXTS,
  SPACE_STATE_TEXTS,
  spaceStatusToView,
  usedPercent,
} from '../../kit';
import type { CardStatusView } from '../../settings/card-status-view';
import { spaceCapacityAlert } from '../../space/capacity-alert';
import type { CardWay } from '../../space/card-way';
import {
  actionOf,
  type ContinueItem,
  type ModuleState,
  type OverviewAction,
  type OverviewActions,
  type OverviewStatus,
  type OverviewSummary,
} from '../overview-model';

export interface SpaceShare {
  space: SpaceStatus;
  card: CardStatusView;
  way: CardWay | null;
}

export function buildStatusCard({ space, card, way }: SpaceShare, actions: OverviewActions): OverviewStatus {
  // The drive's text goes first, and the card's description fills in when `driveText` gives null.
  // Tone, title and busy come from the card in either case. A given `way` likewise goes before the
  // card's own next step.
  const desc = driveText(space, card) ?? card.desc;
  return {
    tone: card.tone,
    title: lookup(card.title),
    desc: desc ? lookup(desc) : undefined,
    busy: card.busy,
    ...(space.kind === 'opening' && { longWait: 'space.opening.long' }),
    action: way ?? nextStep(card, actions),
  };
}

/** Null where the card's own state matters more. */
function driveText(space: SpaceStatus, card: CardStatusView): TextKey | null {
  const { state, notice } = spaceStatusToView(space);
  // Notices other than 'closed' are shown even while the card isn't verified. A 'closed' one falls
  // through to the line below.
  if (notice && notice !== 'closed') return SPACE_NOTICE_TEXTS[notice];
  // Once the card is in order, the next thing people want to know is how their drive stands.
  return card.verified || space.kind === 'open-unknown' ? SPACE_STATE_TEXTS[state].title : null;
}

function nextStep({ pin, recheck }: CardStatusView, actions: OverviewActions): OverviewAction | undefined {
  // The PIN goes first: a card that needs it and also offers a recheck gets just the PIN action.
  if (pin === 'required') return actionOf('drawer.card-status.action.verify-pin', actions.verifyPin);
  if (recheck === null) return undefined;
  return actionOf(
    recheck === 'recheck-connection'
      ? 'drawer.card-status.action.recheck-connection'
      : 'drawer.card-status.action.recheck-status',
    () => actions.recheck(recheck),
  );
}

export function spaceWork(space: SpaceStatus, { openWorkspace }: OverviewActions): ContinueItem[] {
  const { kind } = space;
  // The kind decides whether there is a row and which label its button has, while the state picks
  // the stage text and can still suppress the row.
  const { state } = spaceStatusToView(space);
  // A drive that is being closed needs nobody.
  if ((kind !== 'open-unknown' && kind !== 'open-failed') || state === 'closing') return [];
  return [
    {
      id: 'space',
      type: lookup('nav.v12.workspace'),
      stage: lookup(SPACE_STATE_TEXTS[state].title),
      tone: 'warning',
      action: actionOf(
        kind === 'open-failed' ? 'overview.continue.failed' : 'overview.continue.check',
        openWorkspace,
      ),
    },
  ];
}

/**
 * An open drive counts as open whatever the card says. The card matters once the drive is neither
 * open nor being checked.
 */
export function spaceModuleState({ space, card }: SpaceShare): ModuleState {
  if (space.kind === 'open') return 'open';
  if (space.kind === 'checking') return 'unknown';
  return card.verified ? 'enter' : 'hidden';
}

/**
 * Without a verified card there is no summary. Unknown capacity and numbers that give no
 * percentage both end as 'closed', with different texts, so a 'known' summary always has a
 * percentage.
 */
export function spaceSummary({ space, card }: SpaceShare): OverviewSummary['space'] {
  if (!card.verified) return undefined;
  const { capacity } = spaceStatusToView(space);
  if (capacity.kind !== 'known') return { kind: 'closed', text: lookup(NO_CAPACITY_TEXTS[capacity.kind]) };
  const { usedBytes, totalBytes } = capacity;
  const percent = usedPercent(usedBytes, totalBytes);
  if (percent === null) return { kind: 'closed', text: lookup('space.capacity.unreadable') };
  return {
    kind: 'known',
    text: lookup('space.capacity.summary', { used: formatGB(usedBytes), total: formatGB(totalBytes) }),
    percent,
    alert: spaceCapacityAlert(usedBytes, totalBytes),
  };
}

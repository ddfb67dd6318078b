/*
 * Turns the status of the encrypted space into what a screen shows of it. `spaceStatusToView`
 * folds a status and its extra fields into one flat state, with the confirmed facts, the capacity
 * and the drive beside it. That state is then the key into two tables, one for tone, activity and
 * action, the other for title and description. Both tables are typed over all states, so a new
 * kind of status doesn't compile until each has an entry for it. The two functions at the end turn
 * byte counts into a size text and a percentage.
 */
import type { TextKey } from '@corvel/i18n';
import type { SpaceCapacity, SpaceStatus } from '#shared/space';
import { GIB } from '#shared/storage-sizes';
import type { StatusTone } from './status-card';

/** The kinds of `SpaceStatus`, some of them split by what the user is told. */
export type SpaceViewState =
  | SpaceStatus['kind']
  | 'card-lost-retired'
  | 'unrecognized-reset'
  | 'pin-required-after-sleep'
  | 'open-failed-disk-full'
  | 'closing'
  | 'close-failed-disk-full';

export interface SpaceView {
  state: SpaceViewState;
  /** What is confirmed so far: this card with this computer, and the space behind its drive. */
  facts: { verified: boolean; opened: boolean };
  /**
   * The byte counts exist only in the 'known' case, so a reader has to check `kind` before using
   * them.
   */
  capacity: ({ kind: 'known' } & SpaceCapacity) | { kind: 'closed' | 'counting' | 'unreadable' };
  drive: string | null;
  notice?: SpaceNotice;
}

/** What has become of the space that was open when the card was pulled out. */
export type SpaceNotice = NonNullable<Extract<SpaceStatus, { kind: 'no-card' }>['notice']>;

/** What a screen offers in a state, and performs itself through the space's requests. */
export type SpaceStateAction = 'open' | 'recheck-connection' | 'recheck-status';

/**
 * Handed out as it is for 'checking' and spread into most other views. A spread copies only the
 * top level, so those views share `facts` and `capacity`; that is why the inner objects are frozen
 * too.
 */
export const INITIAL_SPACE_VIEW: SpaceView = Object.freeze({
  state: 'checking',
  facts: Object.freeze({ verified: false, opened: false }),
  capacity: Object.freeze({ kind: 'closed' }),
  drive: null,
} as const);

/**
 * For an 'open-unknown' status with a `delay`: the state that tells what the space is held up by.
 */
const STILL_OPEN = { closing: 'closing', 'disk-full': 'close-failed-disk-full' } as const;

export function spaceStatusToView(status: SpaceStatus): SpaceView {
  switch (status.kind) {
    case 'checking':
      return INITIAL_SPACE_VIEW;
    case 'no-card':
      // Without a notice the key is left out altogether, not set to undefined.
      return {
        ...INITIAL_SPACE_VIEW,
        state: 'no-card',
        ...(status.notice && { notice: status.notice }),
      };
    case 'pin-required':
      return {
        ...INITIAL_SPACE_VIEW,
        state: status.afterSleep ? 'pin-required-after-sleep' : 'pin-required',
      };
    case 'card-lost':
      return { ...INITIAL_SPACE_VIEW, state: status.retired ? 'card-lost-retired' : 'card-lost' };
    case 'unrecognized':
      return { ...INITIAL_SPACE_VIEW, state: status.needsReset ? 'unrecognized-reset' : 'unrecognized' };
    case 'open-failed':
      return { ...INITIAL_SPACE_VIEW, state: status.diskFull ? 'open-failed-disk-full' : 'open-failed' };
    case 'open-unknown':
      // A delay of 'disk-full' becomes 'close-failed-disk-full'; with no delay the state stays
      // 'open-unknown'. Either way the view confirms no facts and names no drive.
      return { ...INITIAL_SPACE_VIEW, state: status.delay ? STILL_OPEN[status.delay] : 'open-unknown' };
    case 'not-open':
      // The card is verified here although the space is closed; the initial view alone would say
      // neither.
      return { ...INITIAL_SPACE_VIEW, state: 'not-open', facts: { verified: true, opened: false } };
    case 'open':
      // The only case with a drive and a capacity of its own, so it is written out in full instead
      // of starting from the initial view.
      return {
        state: 'open',
        facts: { verified: true, opened: true },
        capacity: capacityView(status.capacity),
        drive: status.drive,
      };
    default:
      // The remaining kinds, such as 'pin-locked' or 'opening', are view states under their own
      // name and confirm nothing. A new kind lands here too, so one with extra fields to tell
      // apart needs its own case above.
      return { ...INITIAL_SPACE_VIEW, state: status.kind };
  }
}

function capacityView(capacity: SpaceCapacity | 'counting' | null): SpaceView['capacity'] {
  // Has to come before the test below, where the non-empty string would pass for a capacity.
  if (capacity === 'counting') return { kind: 'counting' };
  // Null means an open space whose capacity is not told, which differs from the 'closed' of the
  // initial view. A capacity of zero bytes is still an object and so counts as known.
  return capacity ? { kind: 'known', ...capacity } : { kind: 'unreadable' };
}

/**
 * What stands in place of the numbers; 'known' is excluded because it has numbers to show.
 */
export const NO_CAPACITY_TEXTS: Readonly<Record<Exclude<SpaceView['capacity']['kind'], 'known'>, TextKey>> = {
  closed: 'space.capacity.closed',
  counting: 'settings.cap.loading',
  unreadable: 'space.capacity.unreadable',
};

interface SpaceStatePresentation {
  tone: StatusTone;
  busy: boolean;
  /**
   * Null where the state offers none of the three actions.
   */
  action: SpaceStateAction | null;
}

/**
 * `busy` is false unless given; 'checking', 'opening' and 'closing' set it.
 */
const shown = (tone: StatusTone, action: SpaceStateAction | null, busy = false): SpaceStatePresentation => ({
  tone,
  busy,
  action,
});

/**
 * Busy and action are independent: 'checking' and 'opening' are busy and offer nothing, while
 * 'closing' is busy and still offers 'open'. A full disk changes the action as well: 'open-failed'
 * offers a recheck, 'open-failed-disk-full' another try at opening.
 */
export const SPACE_STATE_PRESENTATION: Readonly<Record<SpaceViewState, SpaceStatePresentation>> = {
  'no-card': shown('neutral', 'recheck-connection'),
  checking: shown('primary', null, true),
  open: shown('success', 'open'),
  'pin-locked': shown('error', null),
  'multi-card': shown('warning', 'recheck-connection'),
  'card-fault': shown('warning', 'recheck-status'),
  'account-mismatch': shown('warning', null),
  'card-lost': shown('warning', null),
  'card-lost-retired': shown('warning', null),
  'loss-unverifiable': shown('warning', 'recheck-status'),
  unbinding: shown('warning', 'recheck-status'),
  unrecognized: shown('warning', 'recheck-status'),
  'unrecognized-reset': shown('warning', 'recheck-status'),
  unknown: shown('warning', 'recheck-status'),
  'needs-setup': shown('warning', null),
  'pin-required': shown('warning', 'open'),
  'not-open': shown('primary', 'open'),
  opening: shown('primary', null, true),
  'open-failed': shown('warning', 'recheck-status'),
  'open-failed-disk-full': shown('warning', 'open'),
  'open-unknown': shown('warning', 'recheck-status'),
  // Who asks for it gets the drive back as soon as it is closed.
  closing: shown('primary', 'open', true),
  'close-failed-disk-full': shown('warning', null),
  'old-file': shown('warning', 'recheck-status'),
  'pin-required-after-sleep': shown('warning', 'open'),
};

/**
 * Several states share a title and differ only in the description, for example 'card-lost',
 * 'card-lost-retired' and 'unbinding'. A place that shows the title alone can't tell those apart.
 */
export const SPACE_STATE_TEXTS: Readonly<Record<SpaceViewState, { title: TextKey; desc: TextKey }>> = {
  'no-card': { title: 'space.state.no-card.title', desc: 'space.state.no-card.desc' },
  checking: { title: 'space.state.checking.title', desc: 'space.state.checking.desc' },
  open: { title: 'space.state.open.title', desc: 'space.state.open.desc' },
  'pin-locked': {
    title: 'drawer.card-status.pin-locked.main',
    desc: 'drawer.card-status.pin-locked.detail',
  },
  'multi-card': { title: 'drawer.card-status.multiple.main', desc: 'drawer.card-status.multiple.detail' },
  'card-fault': {
    title: 'drawer.card-status.unavailable.main',
    desc: 'drawer.card-status.unavailable.detail',
  },
  'account-mismatch': {
    title: 'drawer.card-status.user-mismatch.main',
    desc: 'drawer.card-status.user-mismatch.detail',
  },
  'card-lost': { title: 'drawer.card-status.unavailable.main', desc: 'activation.result.blocked.lost' },
  'card-lost-retired': {
    title: 'drawer.card-status.unavailable.main',
    desc: 'activation.result.blocked.retired',
  },
  'loss-unverifiable': {
    title: 'drawer.card-status.unknown.main',
    desc: 'activation.result.blocked.loss-unverifiable',
  },
  unbinding: { title: 'drawer.card-status.unavailable.main', desc: 'activation.result.blocked.unbinding' },
  unrecognized: {
    title: 'activation.result.unrecognized.title',
    desc: 'activation.result.unrecognized.desc',
  },
  'unrecognized-reset': {
    title: 'activation.result.unrecognized.title',
    desc: 'activation.result.unrecognized.needs-reset',
  },
  unknown: { title: 'drawer.card-status.unknown.main', desc: 'drawer.card-status.unknown.detail' },
  'needs-setup': { title: 'space.state.needs-setup.title', desc: 'space.state.needs-setup.desc' },
  'pin-required': { title: 'space.state.pin-required.title', desc: 'space.state.pin-required.desc' },
  'not-open': { title: 'space.state.not-open.title', desc: 'space.state.not-open.desc' },
  opening: { title: 'space.state.opening.title', desc: 'space.state.opening.desc' },
  'open-failed': { title: 'space.state.open-failed.title', desc: 'space.state.open-failed.desc' },
  'open-failed-disk-full': {
    title: 'space.state.open-failed.title',
    desc: 'space.state.open-failed.disk-full',
  },
  'open-unknown': { title: 'space.state.open-unknown.title', desc: 'space.state.open-unknown.desc' },
  closing: { title: 'space.state.closing.title', desc: 'space.state.closing.desc' },
  'close-failed-disk-full': {
    title: 'space.state.close-failed.title',
    desc: 'space.state.close-failed.disk-full',
  },
  'old-file': { title: 'space.old-file.title', desc: 'space.old-file.desc' },
  'pin-required-after-sleep': {
    title: 'space.state.pin-required.title',
    desc: 'space.state.pin-required.after-sleep',
  },
};

/**
 * Keyed by the notice of a 'no-card' view, and shown in addition to that state's own texts, which
 * don't mention the space that was open.
 */
export const SPACE_NOTICE_TEXTS: Readonly<Record<SpaceNotice, TextKey>> = {
  closed: 'space.notice.removed-closed',
  closing: 'space.notice.removed-closing',
  'disk-full': 'space.notice.removed-disk-full',
  unverified: 'space.notice.removed-unverified',
};

/** "12 GB", "1.5 GB": a decimal only where it says something. */
export const formatGB = (bytes: number): string => `${Math.round((bytes / GIB) * 10) / 10} GB`;

/** Whole percent, or null where there is nothing to measure against. */
export function usedPercent(usedBytes: number, totalBytes: number): number | null {
  // Written as a negation so that a total of NaN is refused along with zero and negative ones.
  if (!(totalBytes > 0) || usedBytes < 0) return null;
  // 1 of 8 bytes is 12.5 and rounds to 13; 15 of 10 would be 150 and is held at 100.
  return Math.min(100, Math.round((usedBytes / totalBytes) * 100));
}

/*
 * Describes the encrypted drive as two groups of scenes. One group shows the workspace module in
 * the full shell for a given drive status; the other draws only the capacity settings pane for
 * given figures. Both can carry a growth job, fed in through the same task snapshot.
 */
import { lookup } from '@corvel/i18n';
import type { SpaceCapacityInfo, SpaceStatus } from '#shared/space';
import { GIB } from '#shared/storage-sizes';
import type { TaskView } from '#shared/tasks';
import { PageFrame } from '../../kit';
import { openDrive } from '../../overview/sample-answers';
import { SAMPLE_CAPACITY } from '../../space/sample-capacity';
import { SpaceCapacitySettings } from '../../space/space-capacity-settings';
import { sampleTask, snapshotOf } from '../../tasks/sample-tasks';
import type { Scene, Section } from '../section';

/**
 * Without a job the snapshot is empty, which differs from a job with no overrides: passing {}
 * still gives one task.
 */
const growths = (job?: Partial<TaskView>) => snapshotOf(job ? [sampleTask('grow', 'space-grow', job)] : []);

/**
 * The open call repeats the scene's status, so pressing the button does not move the drive on. An
 * open drive answers with a failed explorer; every other status asks for the PIN, 'opening' and
 * 'no-card' included.
 */
const drive = (status: SpaceStatus, job?: Partial<TaskView>): Scene => ({
  module: 'workspace',
  answers: {
    'space.status': () => status,
    'tasks.snapshot': () => growths(job),
    'space.open': () =>
      status.kind === 'open' ? { needsPin: false, status, explorer: 'failed' } : { needsPin: true, status },
  },
});

/**
 * Takes no props: the pane gets its figures over the bridge, so the scenes below can share this
 * one component.
 */
const CapacityPane = () => (
  <PageFrame pane title={lookup('settings.v12.item.space-capacity')}>
    <SpaceCapacitySettings />
  </PageFrame>
);

/**
 * Growing always fails for lack of disk space, so a submit from any capacity scene ends in that
 * refusal.
 */
const capacity = (info: SpaceCapacityInfo, job?: Partial<TaskView>): Scene => ({
  answers: {
    'space.capacity': () => info,
    'tasks.snapshot': () => growths(job),
    'space.growCapacity': () => ({ state: 'failed', reason: 'disk-space' }),
  },
  Screen: CapacityPane,
});

/**
 * 'growing' pairs a drive that is not open with a running job, so the task and not the status
 * tells it from 'not-open'. 'capacity-no-room' leaves one GiB free on the host and a single
 * target, marked as not possible.
 */
export const section: Section = {
  title: 'Encrypted drive',
  scenes: {
    open: drive(openDrive(12, 40)),
    'short-of-room': drive(openDrive(37, 40)),
    counting: drive({ kind: 'open', drive: 'M:', capacity: 'counting' }),
    unreadable: drive({ kind: 'open', drive: 'M:', capacity: null }),
    'not-open': drive({ kind: 'not-open' }),
    opening: drive({ kind: 'opening' }),
    'open-failed': drive({ kind: 'open-failed' }),
    'open-failed-disk-full': drive({ kind: 'open-failed', diskFull: true }),
    closing: drive({ kind: 'open-unknown', delay: 'closing' }),
    'close-failed-disk-full': drive({ kind: 'open-unknown', delay: 'disk-full' }),
    growing: drive({ kind: 'not-open' }, { stage: 'space-growing' }),
    'pin-required': drive({ kind: 'pin-required' }),
    'card-lost': drive({ kind: 'card-lost' }),
    'card-retired': drive({ kind: 'card-lost', retired: true }),
    pulled: drive({ kind: 'no-card', notice: 'closed' }),
    'pulled-closing': drive({ kind: 'no-card', notice: 'closing' }),
    'pulled-disk-full': drive({ kind: 'no-card', notice: 'disk-full' }),
    'pulled-unverified': drive({ kind: 'no-card', notice: 'unverified' }),
    capacity: capacity(SAMPLE_CAPACITY),
    'capacity-no-room': capacity({
      ...SAMPLE_CAPACITY,
      hostFreeBytes: GIB,
      options: [{ targetGiB: 40, ok: false }],
    }),
    'capacity-growing': capacity(
      { ...SAMPLE_CAPACITY, spaceState: 'closed', fsTotalBytes: null },
      { stage: 'space-growing' },
    ),
    'capacity-stopped': capacity(SAMPLE_CAPACITY, {
      status: 'needs-action',
      reason: 'tasks.reason.space-busy',
    }),
    'capacity-grown': capacity(SAMPLE_CAPACITY, { status: 'completed' }),
    'capacity-pin-required': capacity({ state: 'not-ready', reason: 'pin-required' }),
  },
};

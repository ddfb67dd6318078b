/*
 * Describes the home page as scenes that differ almost entirely in their bridge answers. Some
 * start from a calm day and change a few answers, others replace just the drive status, and no
 * scene names a module, so stage falls back to the overview.
 */
import type { SpaceStatus } from '#shared/space';
import { GIB } from '#shared/storage-sizes';
import { setSetupNeed } from '../../kit';
import { bookOf, CALM_DAY, contactOf, entryOf, openDrive, quotaOf } from '../../overview/sample-answers';
import type { Answers } from '../../runtime/bridge-stand-in';
import { sampleTask, snapshotOf } from '../../tasks/sample-tasks';
import type { Scene, Section } from '../section';
import { never } from '../walk';

/**
 * Only the named answers change; the rest of the day stays calm, which keeps the point of each
 * scene in view.
 */
const day = (answers: Answers): Scene => ({ answers: { ...CALM_DAY, ...answers } });
/**
 * The calm-day answers are left out here, so apart from the drive status the page rests on what
 * stage itself supplies.
 */
const locked = (status: SpaceStatus): Scene => ({ answers: { 'space.status': () => status } });
/**
 * The literal type lets one function answer the drive, vault and conversation status alike, so the
 * three cannot drift apart in 'pin-required'.
 */
const pinRequired = () => ({ kind: 'pin-required' }) as const;

/**
 * In 'busy' the id 'a' links the conversation entry to its pending summary, with one unknown send
 * and two on their way; renaming one side alone breaks the link. 'sample' adds its flag to the
 * existing object in place, and stage runs that before drawing.
 */
export const section: Section = {
  title: 'Home',
  scenes: {
    calm: day({}),
    busy: day({
      'space.status': () => ({ kind: 'not-open' }),
      'tasks.snapshot': () =>
        snapshotOf([
          sampleTask('a', 'cloud-upload'),
          sampleTask('b', 'vault-import', { status: 'needs-action' }),
        ]),
      'conversation.contacts': () =>
        bookOf({
          incoming: [contactOf('a'), contactOf('b')],
          outgoing: [contactOf('c', { displayName: '周明远', requestUnknown: true })],
        }),
      'conversation.list': () => ({
        ok: true,
        conversations: [entryOf('a', { unread: 14, remark: '林悦（法务）' })],
      }),
      'conversation.pendingSummary': () => [{ conversationId: 'a', unknown: 1, sending: 2 }],
    }),
    'short-of-room': day({
      'space.status': () => openDrive(96),
      'vault.storage': () => ({
        state: 'ready',
        assetBytes: 9 * GIB,
        hostFreeBytes: GIB,
        hostLabel: 'install',
      }),
      'cloud.status': () => quotaOf(5e9),
    }),
    growing: day({
      'space.status': () => ({ kind: 'not-open' }),
      'tasks.snapshot': () => snapshotOf([sampleTask('a', 'space-grow', { stage: 'space-growing' })]),
    }),
    failing: day({
      'space.status': () => ({ kind: 'open-failed' }),
      'vault.status': () => ({ kind: 'read-failed' }),
      'cloud.status': () => ({ kind: 'offline' }),
      'conversation.contacts': () => ({ ok: false, reason: 'not-ready' }),
    }),
    loading: day({
      'vault.status': () => ({ kind: 'loading' }),
      'conversation.status': () => ({ kind: 'loading' }),
      'cloud.status': never,
    }),
    checking: locked({ kind: 'checking' }),
    'no-card': locked({ kind: 'no-card' }),
    'pulled-disk-full': locked({ kind: 'no-card', notice: 'disk-full' }),
    opening: day({ 'space.status': () => ({ kind: 'opening' }) }),
    closing: day({ 'space.status': () => ({ kind: 'open-unknown', delay: 'closing' }) }),
    'pin-required': {
      answers: {
        'space.status': pinRequired,
        'vault.status': pinRequired,
        'conversation.status': pinRequired,
      },
    },
    'pin-locked': locked({ kind: 'pin-locked' }),
    'card-lost': locked({ kind: 'card-lost' }),
    'needs-setup': {
      ...locked({ kind: 'needs-setup', reason: 'computer' }),
      // The need is kept outside the bridge, so it is set separately and must name the same reason
      // as the status above.
      prepare: () => setSetupNeed('computer'),
    },
    sample: { prepare: () => Object.assign(cvlClientDev, { overviewPreview: '1' }) },
  },
};

/*
 * Describes the cloud module's states as scenes, each a set of bridge answers plus the steps that
 * lead to the wanted view. The answers fix what the back end would say, and the steps click
 * through the real shell until the dialog or panel is up. Shared step lists build on one another,
 * so a change to an early one moves every scene that spreads it.
 */
import { lookup } from '@corvel/i18n';
import type { CloudTaskState } from '#shared/cloud';
import { SAMPLE_CLOUD, SAMPLE_FILE, SAMPLE_QUOTA, SAMPLE_UPLOADING } from '../../cloud/sample-cloud';
import { POLL_MS } from '../../cloud/use-task-poll';
import type { Answers } from '../../runtime/bridge-stand-in';
import type { Scene, Section } from '../section';
import { never, pause, type Step, walk } from '../walk';

/**
 * A scene's own answers are spread last and so replace the samples under the same name. The pause
 * goes by the number of steps, not by whether a job began: UPLOAD has three and waits two poll
 * intervals, PICKED has two and does not wait.
 */
const scene = (answers: Answers = {}, ...steps: Step[]): Scene => ({
  module: 'cloud',
  answers: { ...SAMPLE_CLOUD, ...answers },
  // A job that was started has been asked about by then.
  prepare: () => walk(steps).then(() => steps.length > 2 && pause(2 * POLL_MS)),
});

/**
 * The same state comes back at every poll, so a job stays where the scene put it instead of moving
 * on.
 */
const job = (task: CloudTaskState): Answers => ({ 'cloud.task': () => task });
const FULL = { ...SAMPLE_QUOTA, usedBytes: SAMPLE_QUOTA.totalBytes, availableBytes: 0 };
/**
 * With a single row in the list, the row menu opened by MENU can only belong to this file.
 */
const ONE_FILE: Answers = { 'cloud.list': () => ({ ok: true, items: [SAMPLE_FILE] }) };
/**
 * The totals repeat the first step's figures, 1e6 of 2.5e6 or 40 percent; change them together.
 * The decrypting step has not begun and has no total yet.
 */
const DOWNLOADING: CloudTaskState = {
  state: 'running',
  status: 'waiting-network',
  phase: 'downloading',
  done: 1e6,
  total: 2.5e6,
  steps: [
    { stage: 'downloading', done: 1e6, total: 2.5e6 },
    { stage: 'decrypting', done: 0, total: 0 },
  ],
};

const FOLDER: Step = 'cloud.home.view-all';
const MENU: Step[] = [FOLDER, '[data-testid="asset-row-more"]'];
const PICKED: Step[] = ['cloud.action.import', '[data-testid="cloud-source-local"]'];
const UPLOAD: Step[] = [...PICKED, '[type="submit"]'];
const RETRIEVE: Step[] = [...MENU, 'cloud.detail.retrieve'];
const SAVE: Step[] = [...MENU, 'cloud.menu.save-assets'];

/**
 * The record is built when the module loads, so the looked-up title in 'folder-cards' is fixed
 * from then on.
 */
export const section: Section = {
  title: 'Cloud space',
  scenes: {
    'no-card': scene({ 'vault.status': () => ({ kind: 'card', card: { kind: 'no-card' } }) }),
    'pin-required': scene({ 'vault.status': () => ({ kind: 'pin-required' }) }),
    loading: scene({ 'cloud.status': never }),
    offline: scene({ 'cloud.status': () => ({ kind: 'offline' }) }),
    'list-failed': scene({ 'cloud.list': () => ({ ok: false, reason: 'failed' }) }),
    empty: scene({ 'cloud.list': () => ({ ok: true, items: [] }) }),
    home: scene(),
    full: scene({ 'cloud.status': () => ({ kind: 'ready', quota: FULL }) }),
    'quick-view': scene({}, '[data-testid="asset-home-recent"]'),
    folder: scene({}, FOLDER),
    'folder-cards': scene({}, FOLDER, `[title="${lookup('assets.view.card')}"]`),
    rename: scene(ONE_FILE, ...MENU, 'cloud.menu.rename'),
    'delete-refused': scene(
      { ...ONE_FILE, 'cloud.remove': () => ({ state: 'failed', reason: 'offline' }) },
      ...MENU,
      'cloud.menu.delete',
      'cloud.delete.file-confirm',
    ),
    detail: scene(ONE_FILE, ...MENU, 'cloud.menu.detail'),
    'upload-sources': scene({ 'space.status': () => ({ kind: 'not-open' }) }, 'cloud.action.import'),
    'upload-assets': scene({}, 'cloud.action.import', '[data-testid="cloud-source-assets"]'),
    'upload-confirm': scene({}, ...PICKED),
    'upload-name-taken': scene({ 'cloud.startUpload': () => ({ error: 'name-taken' }) }, ...UPLOAD),
    'upload-unfinished': scene({ 'cloud.startUpload': () => ({ error: 'upload-unfinished' }) }, ...UPLOAD),
    uploading: scene(job(SAMPLE_UPLOADING), ...UPLOAD),
    uploaded: scene({}, ...UPLOAD),
    'upload-failed': scene(job({ state: 'failed', reason: 'offline' }), ...UPLOAD),
    'upload-unknown': scene(job({ state: 'unknown' }), ...UPLOAD),
    'retrieve-blocked': scene(
      { ...ONE_FILE, 'cloud.pickTarget': () => ({ state: 'failed', reason: 'space-not-open' }) },
      ...RETRIEVE,
    ),
    'retrieve-confirm': scene(ONE_FILE, ...RETRIEVE),
    retrieving: scene({ ...ONE_FILE, ...job(DOWNLOADING) }, ...RETRIEVE, 'cloud.retrieve.confirm'),
    'retrieve-failed': scene(
      { ...ONE_FILE, ...job({ state: 'failed', reason: 'target-exists' }) },
      ...RETRIEVE,
      'cloud.retrieve.confirm',
    ),
    save: scene(ONE_FILE, ...SAVE),
    'save-disk-short': scene(
      { ...ONE_FILE, 'cloud.startSaveToAssets': () => ({ error: 'disk-space' }) },
      ...SAVE,
      'cloud.save.confirm',
    ),
    saved: scene(ONE_FILE, ...SAVE, 'cloud.save.confirm'),
  },
};

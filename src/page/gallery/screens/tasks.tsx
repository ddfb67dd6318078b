/*
 * Builds the task center's scenes, each from a snapshot of tasks and a status of the space. The
 * snapshots are functions, so a list is made when it is asked for and not at loading, which
 * matters for the longest one.
 */
import type { SpaceStatus } from '#shared/space';
import type { TaskSnapshot, TaskView } from '#shared/tasks';
import { sampleTask, snapshotOf } from '../../tasks/sample-tasks';
import type { Scene, Section } from '../section';

/**
 * Chosen to differ in kind, stage, status and offered actions, with one very long name to try the
 * layout.
 */
const OPEN: readonly TaskView[] = [
  sampleTask('a', 'cloud-upload', { name: '2026年度审计报告（终稿）.pdf', stage: 'uploading' }),
  sampleTask('b', 'vault-import', {
    name: '厂房图纸.zip',
    status: 'paused',
    reason: 'tasks.reason.paused-encrypting-kept',
    actions: ['resume', 'cancel'],
  }),
  sampleTask('c', 'cloud-retrieve', {
    name: '第四季度预算与各部门明细对照表（含附件，财务部复核后版本）.xlsx',
    stage: 'decrypting',
    status: 'needs-action',
    reason: 'tasks.reason.target-exists',
    actions: ['resume', 'end'],
  }),
  sampleTask('d', 'conv-send-file', {
    name: '合同.docx',
    stage: 'uploading',
    status: 'unknown',
    reason: 'tasks.reason.card-away',
    actions: ['check-result'],
  }),
  sampleTask('e', 'vault-preview', { name: '现场照片.jpg', actions: ['pause', 'cancel'] }),
  sampleTask('f', 'space-grow', { name: '加密空间', status: 'queued', stage: 'queued' }),
];

/**
 * Tasks 3, 10, 17 and so on, counted from 0, are cancelled. Each ends one minute before the one
 * ahead of it, so the list runs from newest to oldest.
 */
const finished = (count: number) =>
  Array.from({ length: count }, (_, at) =>
    sampleTask(`资料 ${at + 1}`, 'vault-import', {
      status: at % 7 === 3 ? 'cancelled' : 'completed',
      endedAt: new Date(Date.UTC(2026, 10, 20) - at * 60_000).toISOString(),
    }),
  );

/**
 * Controls are always refused, so pressing one leaves the snapshot unchanged.
 */
const scene = (snapshot: () => TaskSnapshot, space: SpaceStatus = { kind: 'not-open' }): Scene => ({
  module: 'tasks',
  answers: {
    'tasks.snapshot': snapshot,
    'space.status': () => space,
    'tasks.control': () => ({ ok: false }),
  },
});

/**
 * `jobs` holds 5,006 tasks: the 6 open ones and 5,000 finished.
 */
export const section: Section = {
  title: 'Task center',
  scenes: {
    jobs: scene(() => snapshotOf([...OPEN, ...finished(5000)])),
    partial: scene(() => snapshotOf(OPEN.slice(0, 1), true)),
    empty: scene(() => snapshotOf([])),
    loading: scene(() => ({ kind: 'loading', version: 1 })),
    'pin-required': scene(() => ({ kind: 'restricted', version: 1 }), { kind: 'pin-required' }),
  },
};

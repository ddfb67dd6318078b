import { expect, it } from 'vitest';
import type { TaskView } from '#shared/tasks';
import { cloudTaskOf } from './cloud-task';

it.each([
  ['queued', 'queued', undefined, { state: 'running', phase: 'encrypting' }],
  ['running', 'verifying', undefined, { state: 'running', phase: 'uploading' }],
  [
    'paused',
    'decrypting',
    'tasks.reason.paused-decrypting',
    { state: 'running', phase: 'decrypting', status: 'paused' },
  ],
  ['needs-action', 'decrypting', 'tasks.reason.space-closed', { state: 'failed', reason: 'outside-space' }],
  ['needs-action', 'decrypting', 'tasks.reason.disk-full', { state: 'failed', reason: 'failed' }],
  ['cancelled', 'uploading', undefined, { state: 'failed', reason: 'failed' }],
] as const)('a job that is %s in %s (%s) reads %j', (status, stage, reason, state) =>
  expect(cloudTaskOf({ status, stage, reason } as TaskView)).toMatchObject(state),
);

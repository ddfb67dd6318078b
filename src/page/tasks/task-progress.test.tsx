// @vitest-environment jsdom
import { lookup } from '@corvel/i18n';
import { cleanup, render, screen } from '@testing-library/react';
import { afterEach, expect, it } from 'vitest';
import { TASK_KINDS } from '#shared/tasks';
import { TaskProgress } from './task-progress';
import {
  runningProgressView,
  type TaskProgressView,
  taskStepInfo,
  taskStepName,
  taskStepsOf,
} from './task-steps';

afterEach(cleanup);

const UPLOAD = TASK_KINDS['cloud-upload'].steps;
/**
 * 2.9 of 10 million bytes, which makes the 29 percent expected below.
 */
const uploading = runningProgressView(UPLOAD, 'uploading', 2_900_000, 10_000_000);

/**
 * Joins text and tone of each step. It relies on `taskStepInfo` putting the text first in its
 * result.
 */
function told(view: TaskProgressView) {
  const steps = taskStepsOf(view);
  return steps.map((_, index) => Object.values(taskStepInfo(view, steps, index)).join(' '));
}

it('tells of each step whether it is done, under way or waiting for another', () => {
  const [upload, verify] = [lookup('tasks.step.uploading'), lookup('tasks.step.verifying')];
  expect(told({ ...uploading, status: 'paused' })).toEqual([
    `${lookup('tasks.step.done.encrypting')} done`,
    `${lookup('tasks.step.halted', { step: upload, status: lookup('tasks.status.paused') })} current`,
    `${lookup('tasks.step.waiting', { prev: upload, next: verify })} pending`,
  ]);
  // A completed job has all its steps done, even the one that was never measured.
  expect(told({ ...uploading, status: 'completed' })[2]).toBe(`${lookup('tasks.step.done.verifying')} done`);
});

it('does not call an earlier step done whose bytes were never counted', () => {
  // Unlike those of `runningProgressView`, these steps lack `complete`, so encrypting, which is
  // counted in bytes, has nothing to prove that it is over.
  const steps = UPLOAD.map((stage) => ({ stage, done: 0, total: 0 }));
  expect(told({ ...uploading, steps })[0]).toBe(`${lookup('tasks.step.pending')} pending`);
});

it('has words for every step of a growing drive', () => {
  const { steps } = TASK_KINDS['space-grow'];
  // Written out, because these stages have no name of their own: theirs is the running text
  // without its leading "正在".
  expect(steps.map(taskStepName)).toEqual([
    '关闭加密空间',
    '调整空间容量',
    '重新打开加密空间',
    '扩展可用容量',
  ]);
  // The first step passes as done because `runningProgressView` marks it `complete`. Lacking a
  // text of its own for that, it takes the one of a completed job.
  expect(told(runningProgressView(steps, 'space-growing', 0, 1))).toEqual([
    `${lookup('tasks.status.completed')} done`,
    `${lookup('tasks.stage.space-growing')} current`,
    `${lookup('tasks.step.pending')} pending`,
    `${lookup('tasks.step.pending')} pending`,
  ]);
});

// Verifying never gets a bar. In the second case the step under way has none either, so the 0
// belongs to the upload that still waits. 12 of 10 bytes are capped at 100.
it.each([
  ['a transfer', uploading, ['100', '29']],
  ['a step not yet measured', runningProgressView(UPLOAD, 'encrypting', 0, 0), ['0']],
  ['more than was announced', runningProgressView(['decrypting'], 'decrypting', 12, 10), ['100']],
  ['a queued job', runningProgressView([], 'queued', 0, 0), []],
])('draws the bars of %s', (_, task, percents) => {
  render(<TaskProgress task={task} />);
  expect(screen.queryAllByRole('progressbar').map((bar) => bar.ariaValueNow)).toEqual(percents);
});

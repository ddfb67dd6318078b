import type { ServerApiReason } from '@corvel/contract';
import { FILE_MAX_BYTES } from '#shared/conversation';
import type { TaskCenter, TaskContext, TaskOutcome, TaskReason } from '../task/task-executor';
import { needsAction } from '../task/task-executor';
import { type NetworkTimes, NetworkWait } from '../transfer/network-wait';
import { isUnreachable, stopOutcome } from '../transfer/outcomes';
import type { SpaceLocation } from '../user-files/import-source';
import { inspectSource } from '../user-files/import-source';
import type { VaultAssetsPort } from '../vault/vault-assets-port';
import type { Answer } from './conversation-api';
import type { MessageClient } from './message-client';
import type { MessageService } from './message-service';

/** What sending and saving files have of the rest of the client. */
export interface FileJobDeps {
  client: MessageClient;
  messages: Pick<MessageService, 'mailboxes' | 'sends' | 'reads'>;
  assets: VaultAssetsPort;
  spaceMount(): SpaceLocation;
  isOnClosedDrive(path: string): boolean;
  verifiedSerial(): string | null;
  /** For the encrypted files on their way. */
  tmpDir: string;
  network?: NetworkTimes;
  /** In place of 16 MiB. */
  encryptCheckpointBytes?: number;
}

export function inspectForSend(path: string, { spaceMount }: Pick<FileJobDeps, 'spaceMount'>) {
  return inspectSource(path, spaceMount(), FILE_MAX_BYTES);
}

/** What the page is told for a job that stands with that reason. */
export type ReasonTable<Failure> = Readonly<Partial<Record<TaskReason, Failure>>>;

export type Jobs = Pick<TaskCenter, 'submit' | 'wait' | 'control'>;

/**
 * One chunk's request, made again until the service answers. Without a value the job stops: it was asked to, the
 * network has stayed away, or `onRefusal` says how.
 */
export async function patiently<T>(
  context: Pick<TaskContext, 'control' | 'waiting'>,
  { network }: Pick<FileJobDeps, 'network'>,
  whenPaused: TaskReason,
  request: () => Answer<T>,
  onRefusal: (reason: ServerApiReason) => TaskOutcome | Promise<TaskOutcome>,
): Promise<{ value: T } | TaskOutcome> {
  const wait = new NetworkWait(context, network);
  for (;;) {
    const stop = stopOutcome(context, whenPaused);
    if (stop) return stop;
    const answer = await request();
    if (answer.ok) return { value: answer.value };
    if (!isUnreachable(answer.reason)) return onRefusal(answer.reason);
    if ((await wait.waitForNetwork()) === 'timeout') return needsAction('tasks.reason.offline');
  }
}

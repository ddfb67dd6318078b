import type { TextKey } from '@corvel/i18n';
import type { FailurePhase } from './use-activation';

export interface FailureView {
  title: TextKey;
  description?: TextKey;
  /** The one safe thing to try, where there is one. */
  action?: { label: TextKey; command: 'activate' | 'precheck' };
}

export function failureViewOf(phase: FailurePhase, replacement: boolean): FailureView {
  switch (phase.kind) {
    case 'failed': {
      const title = replacement ? 'datarecovery.device.incomplete' : 'activation.activate.failed';
      if (!phase.retryable) return { title, description: 'activation.activate.failed-final' };
      return {
        title,
        description: 'activation.activate.failed-retry',
        action: { label: 'activation.action.continue-activate', command: 'activate' },
      };
    }
    case 'unknown':
      return {
        title: replacement ? 'datarecovery.device.unknown' : 'activation.activate.unknown',
        description: 'activation.activate.unknown-desc',
        action: { label: 'activation.action.check-activation', command: 'activate' },
      };
    case 'computer':
      return replacement
        ? { title: 'datarecovery.device.incomplete', description: 'datarecovery.device.computer' }
        : { title: 'activation.activate.computer', description: 'activation.activate.computer-desc' };
    case 'too-small':
      return {
        title: 'activation.space.too-small',
        description: 'activation.space.too-small-desc',
        action: { label: 'activation.action.recheck-space', command: 'precheck' },
      };
    case 'disk-full':
      return {
        title: 'space.state.open-failed.title',
        description: 'space.state.open-failed.disk-full',
        action: { label: 'activation.action.recheck-space', command: 'precheck' },
      };
    case 'space-failed':
      return {
        title: 'activation.space.failed',
        ...(phase.retryable && { action: { label: 'activation.action.build-space', command: 'precheck' } }),
      };
    case 'space-unknown':
      return { title: 'activation.space.failed', description: 'activation.space.unknown-desc' };
    case 'space-conflict':
      return { title: 'space.old-file.title', description: 'space.old-file.desc' };
    case 'locked':
      return { title: 'activation.pin.locked', description: 'activation.pin.locked-desc' };
  }
}

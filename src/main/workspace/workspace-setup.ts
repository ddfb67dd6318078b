import type { SpaceProposal } from '#shared/activation';
import type { WorkspaceBuildOutcome, WorkspaceSetup } from '../space/client-space';
import type { WorkspaceLifecycle } from './workspace-lifecycle';

/** Without the card host there is nothing to build with. */
export const NO_WORKSPACE: WorkspaceSetup = {
  precheckWorkspace: () => ({ kind: 'too-small' }),
  buildWorkspace: async () => ({ kind: 'failed', retryable: false }),
};

/** `onBuildEnded`: what the card has, and whether it is open, may have changed. */
export function workspaceSetup(lifecycle: WorkspaceLifecycle, onBuildEnded: () => void): WorkspaceSetup {
  return {
    precheckWorkspace(serial) {
      const proposal = lifecycle.precheck(serial);
      if (proposal.kind !== 'ok') return { kind: proposal.kind };
      const { capacityGb, drive, existing } = proposal;
      return { kind: 'ok', capacityGb, drive, ...(existing && { existing }) };
    },
    buildWorkspace: (serial, target) => buildAndOpen(lifecycle, serial, target).finally(onBuildEnded),
  };
}

async function buildAndOpen(
  lifecycle: WorkspaceLifecycle,
  serial: string,
  target: SpaceProposal | undefined,
): Promise<WorkspaceBuildOutcome> {
  const closed = lifecycle.drive.nextClose();
  const result = await lifecycle.buildOnActivation(serial, target);
  if (result === 'conflict') return { kind: 'conflict' };
  if (result === 'too-small') return { kind: 'space-too-small' };
  if (result === null) return { kind: 'failed', retryable: true };

  const capacityGb = lifecycle.capacityGbOf(result.partition);
  if (result.mounted) return { kind: 'ok', drive: result.partition.driveLetter, capacityGb };
  if (result.state === 'format-uncertain') return { kind: 'unknown' };
  // Whoever asked for a close meanwhile must not find the drive open after all.
  const restored = closed.aborted ? null : await lifecycle.restore(serial);
  if (restored?.kind === 'restored') return { kind: 'ok', drive: restored.driveLetter, capacityGb };
  if (restored?.kind === 'no-active-mounted' && restored.reason === 'disk-full') return { kind: 'disk-full' };
  if (!result.built && !closed.aborted) return { kind: 'conflict' };
  return { kind: 'failed', retryable: true };
}

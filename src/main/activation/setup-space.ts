import type { BuildSpaceResult, SpaceProposal } from '#shared/activation';
import type { WorkspaceSetup } from '../space/client-space';

/** "m", "M:" and "m:\" are all "M:". */
export function normDrive(drive: string): string {
  return `${drive.replace(/[:\\]+$/, '').toUpperCase()}:`;
}

/** Builds the card's encrypted space, but only the very one that the user has agreed to. */
export async function buildAgreedSpace(
  workspace: WorkspaceSetup,
  cardSn: string,
  agreed: SpaceProposal,
): Promise<BuildSpaceResult> {
  const proposal = await workspace.precheckWorkspace(cardSn);
  if (proposal.kind !== 'ok') return { ok: false, reason: proposal.kind };
  const target = { capacityGb: proposal.capacityGb, drive: normDrive(proposal.drive) };
  if (target.capacityGb !== agreed.capacityGb || target.drive !== normDrive(agreed.drive)) {
    return { ok: false, reason: 'changed', ...target };
  }
  const built = await workspace.buildWorkspace(cardSn, target);
  switch (built.kind) {
    case 'ok':
      return { ok: true, workspace: { capacityGb: built.capacityGb, drive: normDrive(built.drive) } };
    case 'failed':
      return { ok: false, reason: 'failed', retryable: built.retryable };
    default:
      return { ok: false, reason: built.kind === 'space-too-small' ? 'too-small' : built.kind };
  }
}

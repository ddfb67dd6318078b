/*
 * Takes a fresh proposal for the card, compares it with the agreed one, and builds only if
 * capacity and drive both still match.
 */
import type { BuildSpaceResult, SpaceProposal } from '#shared/activation';
import { normalizeDrive } from '#shared/space';
import type { WorkspaceSetup } from '../space/client-space';

/** Builds the card's encrypted space, but only the very one that the user has agreed to. */
export async function buildAgreedSpace(
  workspace: WorkspaceSetup,
  cardSn: string,
  agreed: SpaceProposal,
): Promise<BuildSpaceResult> {
  const proposal = await workspace.precheckWorkspace(cardSn);
  if (proposal.kind !== 'ok') return { ok: false, reason: proposal.kind };
  const target = { capacityGb: proposal.capacityGb, drive: normalizeDrive(proposal.drive) };
  // Only the drive is normalised; capacities must be equal. If 200 GB was agreed and 150 GB is
  // proposed now, nothing is built and the present figures go back with 'changed'.
  if (target.capacityGb !== agreed.capacityGb || target.drive !== normalizeDrive(agreed.drive)) {
    return { ok: false, reason: 'changed', ...target };
  }
  const built = await workspace.buildWorkspace(cardSn, target);
  switch (built.kind) {
    case 'ok':
      return { ok: true, workspace: { capacityGb: built.capacityGb, drive: normalizeDrive(built.drive) } };
    case 'failed':
      return { ok: false, reason: 'failed', retryable: built.retryable };
    default:
      // Only 'space-too-small' gets another name; the remaining kinds serve as the reason
      // unchanged.
      return { ok: false, reason: built.kind === 'space-too-small' ? 'too-small' : built.kind };
  }
}

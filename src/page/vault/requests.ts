/** Requests that several of the vault's pages make. None of them fails: a lost answer is a value. */

import type { SpaceStatus } from '#shared/space';
import type { VaultLabels, VaultSourcePick } from '#shared/vault';
import type { PreviewLoader } from '../files';

export const NOT_READY = { ok: false, reason: 'not-ready' } as const;
/** For a change whose answer was lost: it may have taken effect. */
export const UNKNOWN = { state: 'unknown' } as const;
/** For a check whose answer was lost. */
export const UNCHECKED = { state: 'not-ready' } as const;

export const NO_LABELS: VaultLabels = { categories: [], tags: [] };

export async function readLabels(): Promise<VaultLabels | null> {
  const answer = await cvlClient.vault.labels().catch(() => NOT_READY);
  return answer.ok ? answer.labels : null;
}

export const loadImage: PreviewLoader = (assetId) => cvlClient.vault.preview({ assetId, kinds: ['image'] });

/** Opens the drive without showing it, and tells how it stands then; null without an answer. */
export async function openSpace(): Promise<SpaceStatus | null> {
  const answer = await cvlClient.space.open({ explorer: false }).catch(() => null);
  return answer?.status ?? null;
}

export function pickSource(from: 'local' | 'space'): Promise<VaultSourcePick> {
  return cvlClient.vault
    .pickSource(from === 'space' ? { at: 'space' } : undefined)
    .catch(() => ({ state: 'failed', reason: 'source-unreadable' }));
}

const PROGRESS_POLL_MS = 200;

/** Tells how far the picked file has been read, in percent, until `work` has settled or the page has gone. */
export async function withProgress<Result>(
  token: string,
  work: Promise<Result>,
  { isOpen, onPercent }: { isOpen: () => boolean; onPercent: (percent: number) => void },
): Promise<Result> {
  let settled = false;
  const timer = setInterval(async () => {
    if (!isOpen()) return clearInterval(timer);
    const progress = await cvlClient.vault.importProgress({ token }).catch(() => null);
    if (progress === null || settled || !isOpen()) return;
    onPercent(progress.total > 0 ? Math.min(100, Math.floor((progress.done / progress.total) * 100)) : 100);
  }, PROGRESS_POLL_MS);
  try {
    return await work;
  } finally {
    settled = true;
    clearInterval(timer);
  }
}

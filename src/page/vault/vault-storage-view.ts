import { lookup, type TextKey } from '@corvel/i18n';
import {
  HOST_ATTENTION_BELOW,
  HOST_ATTENTION_CLEAR_AT,
  HOST_URGENT_BELOW,
  HOST_URGENT_CLEAR_AT,
} from '#shared/storage-sizes';
import type { VaultStorage } from '#shared/vault';
import { formatGiB } from '../lib/format-bytes';

export type HostFreeLevel = 'none' | 'attention' | 'urgent';

export interface VaultStorageView {
  /** One, or two where a figure couldn't be read. */
  lines: string[];
  note: string | null;
  alert: { severity: 'error' | 'warning'; text: string } | null;
}

/** `holding`: the level's own mark is no longer reached, the one that clears it not yet. */
export function hostFreeLevel(
  free: number,
  previous: HostFreeLevel,
): { level: HostFreeLevel; holding: boolean } {
  if (free < HOST_URGENT_BELOW) return { level: 'urgent', holding: false };
  if (previous === 'urgent' && free < HOST_URGENT_CLEAR_AT) return { level: 'urgent', holding: true };
  if (free < HOST_ATTENTION_BELOW) return { level: 'attention', holding: false };
  if (previous !== 'none' && free < HOST_ATTENTION_CLEAR_AT) return { level: 'attention', holding: true };
  return { level: 'none', holding: false };
}

const ALERTS = {
  urgent: {
    severity: 'error',
    reached: 'assets.storage.host-urgent',
    held: 'assets.storage.host-urgent-holding',
  },
  attention: {
    severity: 'warning',
    reached: 'assets.storage.host-attention',
    held: 'assets.storage.host-attention-holding',
  },
} as const satisfies Record<string, { severity: string; reached: TextKey; held: TextKey }>;

/** One memory for every screen that tells of the disk. */
let lastHostLevel: HostFreeLevel = 'none';

function hostAlert(free: number): VaultStorageView['alert'] {
  const { level, holding } = hostFreeLevel(free, lastHostLevel);
  lastHostLevel = level;
  if (level === 'none') return null;
  const { severity, reached, held } = ALERTS[level];
  return { severity, text: lookup(holding ? held : reached) };
}

/** What the vault takes and what its disk has left. The same answer twice gives the same view. */
export function vaultStorageView(storage: VaultStorage | null | undefined): VaultStorageView | null {
  if (storage?.state !== 'ready') return null;
  const { assetBytes, hostFreeBytes } = storage;
  const x = assetBytes === null ? null : formatGiB(assetBytes);
  const y = hostFreeBytes === null ? null : formatGiB(hostFreeBytes);
  return {
    lines:
      x && y
        ? [lookup('assets.storage.summary', { x, y })]
        : [
            x ? lookup('assets.storage.used', { x }) : lookup('assets.storage.assets-failed'),
            y ? lookup('assets.storage.free', { y }) : lookup('assets.storage.host-failed'),
          ],
    note: x && lookup('assets.storage.note'),
    alert: hostFreeBytes === null ? null : hostAlert(hostFreeBytes),
  };
}

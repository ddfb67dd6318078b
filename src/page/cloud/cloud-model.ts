/*
 * Turns what the cloud service reports into what the pages show: paths, rows, sizes and error
 * texts. The rows made here feed the choice of recent files, and the last entry of a path names
 * the folder to list or upload into.
 */
import { lookup, type TextKey } from '@corvel/i18n';
import type { CloudChangeResult, CloudItem, CloudQuota, CloudStatus } from '#shared/cloud';
import { splitCloudName } from '#shared/cloud-names';
import { nameErrorKey, type PreviewLoader, type VaultListRow } from '../files';
import { formatDecimalBytes } from '../lib/format-bytes';

export const CLOUD_RECENT_LIMIT = 6;

/** The root's id is null. */
export interface CloudPathEntry {
  id: string | null;
  name: string;
}

/** From the root down; never empty. */
export type CloudPath = readonly CloudPathEntry[];

export function cloudRootPath(): CloudPath {
  return [{ id: null, name: lookup('cloud.folder.root') }];
}

/**
 * Builds a new array, so a path kept in an earlier route stays as it was.
 */
export function pathInto(path: CloudPath, folder: CloudItem): CloudPath {
  return [...path, { id: folder.id, name: folder.name ?? '—' }];
}

export function folderIdOf(path: CloudPath): string | null {
  return path.at(-1)?.id ?? null;
}

export function cloudPathText(path: CloudPath): string {
  return path.map(({ name }) => name).join(' / ');
}

export function readyQuota(status: CloudStatus | null): CloudQuota | null {
  return status?.kind === 'ready' ? status.quota : null;
}

/**
 * An unknown quota counts as no room, and so does a negative remainder such as -5.
 */
export function hasRoom(quota: CloudQuota | null): boolean {
  return quota !== null && quota.availableBytes > 0;
}

/**
 * Zero is a number and is formatted; the dash is for null and undefined.
 */
export function sizeText(bytes: number | null | undefined): string {
  return typeof bytes === 'number' ? formatDecimalBytes(bytes) : '—';
}

/** Items whose names this card can't open are left out. */
export function cloudItemsToRows(items: readonly CloudItem[], parentId: string | null): VaultListRow[] {
  // Only a file's name is split, so a folder keeps any dot in its name. A missing date becomes an
  // empty text, which sorts as the oldest.
  return items.flatMap(({ id, kind, name, size, updatedAt }) => {
    if (name === null) return [];
    const { base, ext } = kind === 'file' ? splitCloudName(name) : { base: name, ext: '' };
    return [{ id, kind, name: base, extension: ext, size, modifiedAt: updatedAt ?? '', parentId }];
  });
}

/** The newest first. */
export function recentFiles(rows: readonly VaultListRow[]): VaultListRow[] {
  // `filter` makes a new array, so the sort leaves the caller's rows alone. Dates are compared as
  // text: a later `a` gives 0 - 1 = -1 and comes first.
  return rows
    .filter(({ kind }) => kind === 'file')
    .sort((a, b) => Number(a.modifiedAt < b.modifiedAt) - Number(a.modifiedAt > b.modifiedAt))
    .slice(0, CLOUD_RECENT_LIMIT);
}

/** What a dialog says of a change; null when it was made. */
export function cloudOpError(
  result: CloudChangeResult,
  failedKey: TextKey,
  unknownKey: TextKey,
): TextKey | null {
  // Neither failed nor done means that the outcome is not known, which gets its own text.
  if (result.state !== 'failed') return result.state === 'done' ? null : unknownKey;
  switch (result.reason) {
    case 'name-taken':
      return 'cloud.name-taken';
    case 'folder-not-empty':
      return 'cloud.delete.not-empty';
    case 'offline':
      return 'cloud.state.offline';
    default:
      // A reason that is no naming error either, such as 'stale', ends at `failedKey`.
      return nameErrorKey(result.reason, 'assets.folder.name-required') ?? failedKey;
  }
}

export const loadCloudPreview: PreviewLoader = (id) => cvlClient.cloud.preview({ id });

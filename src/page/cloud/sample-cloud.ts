/** For tests and the gallery: a cloud space with a few things in it. */

import type { CloudItem, CloudQuota, CloudTaskState } from '#shared/cloud';
import type { VaultListing } from '#shared/vault';
import type { Answers } from '../runtime/bridge-stand-in';

/**
 * The parts add up: 2.41e9 used and 7.59e9 available make 10e9. The limit for one file is far
 * below the available room, so a file can be too large although it would fit.
 */
export const SAMPLE_QUOTA: CloudQuota = {
  totalBytes: 10e9,
  usedBytes: 2.41e9,
  reservedBytes: 0,
  availableBytes: 7.59e9,
  maxFileBytes: 2e9,
};

/** A size makes it a file. */
export function sampleItem(name: string, size: number | null = null, day = 1): CloudItem {
  // The day is padded to two digits, so 4 becomes '04'. It has to be a day that March has, or the
  // text is no valid time.
  const updatedAt = `2026-03-${String(day).padStart(2, '0')}T06:30:00.000Z`;
  // Only null makes a folder; a size of 0 is still a file. The id comes from the name, so two
  // items with the same name would share an id.
  return { id: `id-${name}`, kind: size === null ? 'folder' : 'file', name, size, updatedAt, rev: 1 };
}

/**
 * Also an entry of `ROOT`, so its id is found in the listing.
 */
export const SAMPLE_FILE = sampleItem('房屋租赁合同.PDF', 2_480_000, 21);

/**
 * Three folders without a size, then files from 800 bytes to 1.87e9, among them a very long name
 * and one without an extension.
 */
const ROOT: CloudItem[] = [
  sampleItem('合同'),
  sampleItem('家庭照片'),
  sampleItem('证件扫描件'),
  SAMPLE_FILE,
  sampleItem('2025 年度家庭收支明细与下一年度预算（含子女教育、父母医疗与房屋维修）.xlsx', 184_000, 18),
  sampleItem('护照首页.jpg', 3_120_000, 14),
  sampleItem('婚礼录像.mp4', 1_870_000_000, 9),
  sampleItem('旧电脑备份.zip', 512_000_000, 6),
  sampleItem('遗嘱草稿.docx', 46_000, 4),
  sampleItem('README', 800, 2),
];

const CHANGED_AT = '2026-02-11T02:00:00.000Z';
/**
 * The fields that both assets share. Each asset spreads them first and adds its own.
 */
const ASSET = {
  folderId: null,
  modifiedAt: CHANGED_AT,
  importedAt: CHANGED_AT,
  categoryId: null,
  tagIds: [],
};
/**
 * With `SAMPLE_QUOTA` the two assets take different ways: 1.2e6 bytes pass the limit of 2e9 for
 * one file, while 3e9 bytes are refused.
 */
const VAULT_TOP: VaultListing = {
  folderId: null,
  path: [],
  folders: [],
  assets: [
    { ...ASSET, id: 'a-1', name: '体检报告', extension: 'pdf', size: 1_200_000, source: 'local-file' },
    { ...ASSET, id: 'a-2', name: '毕业典礼', extension: 'mov', size: 3e9, source: 'local-file' },
  ],
};

/**
 * Caught in the middle of the second step. The totals at the top repeat that step, 21e6 of 48e6 or
 * about 44 percent; encryption is complete, and verification has no total yet.
 */
export const SAMPLE_UPLOADING: CloudTaskState = {
  state: 'running',
  status: 'running',
  phase: 'uploading',
  done: 21e6,
  total: 48e6,
  steps: [
    { stage: 'encrypting', done: 48e6, total: 48e6 },
    { stage: 'uploading', done: 21e6, total: 48e6 },
    { stage: 'verifying', done: 0, total: 0 },
  ],
};

/** Everything succeeds, and nothing changes. */
export const SAMPLE_CLOUD: Answers = {
  'space.status': () => ({ kind: 'open', drive: 'M:', capacity: null }),
  'vault.status': () => ({ kind: 'ready', empty: false }),
  'vault.list': () => ({ ok: true, listing: VAULT_TOP }),
  'vault.folders': () => ({ ok: true, folders: [{ id: 'f-1', name: '重要资料', depth: 1 }] }),
  'tasks.control': () => ({ ok: true }),
  'cloud.status': () => ({ kind: 'ready', quota: SAMPLE_QUOTA }),
  'cloud.list': ({ parentId }) => ({ ok: true, items: parentId === null ? ROOT : [] }),
  'cloud.createFolder': () => ({ state: 'done' }),
  'cloud.rename': () => ({ state: 'done' }),
  'cloud.remove': () => ({ state: 'done' }),
  'cloud.preview': () => ({ ok: false, reason: 'too-large' }),
  'cloud.pickSource': () => ({ state: 'picked', token: 'source', fileName: '项目资料.ZIP', size: 48e6 }),
  'cloud.pickTarget': ({ fileName }) => ({
    state: 'picked',
    token: 'target',
    location: 'M:\\合同',
    fileName,
  }),
  'cloud.startUpload': () => ({ taskId: 'job' }),
  'cloud.startUploadFromAsset': () => ({ taskId: 'job' }),
  'cloud.startRetrieve': () => ({ taskId: 'job' }),
  'cloud.startSaveToAssets': () => ({ taskId: 'job' }),
  'cloud.task': () => ({ state: 'done' }),
  'cloud.checkUpload': () => ({ state: 'done' }),
};

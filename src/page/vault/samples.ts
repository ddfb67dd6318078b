/** Made-up folders and files, for working on the vault's pages without a card. */

import { lookup } from '@corvel/i18n';
import { GIB, MIB } from '#shared/storage-sizes';
import type { LabelEntry } from '#shared/vault';
import { splitFileName } from '#shared/vault-names';
import { PRESET_TAG_IDS, PRESET_TAG_KEYS } from '#shared/vault-presets';
import { tagFilterItems, type VaultListRow } from '../files';

/**
 * One id out of the preset list; it types the tags in `FILES`.
 */
type PresetTag = (typeof PRESET_TAG_IDS)[number];

/**
 * `lookup` runs while the module loads, so the names are fixed from then on and do not follow a
 * later change of its answers.
 */
export const VAULT_PREVIEW_TAG_LABELS: readonly LabelEntry[] = PRESET_TAG_IDS.map((id) => ({
  id,
  name: lookup(PRESET_TAG_KEYS[id]),
  preset: true,
}));
export const VAULT_PREVIEW_TAGS = tagFilterItems(VAULT_PREVIEW_TAG_LABELS);

const KIB = 1024;

/**
 * The sizes are written by hand and not summed from `FILES`. A `parentId` has to name another
 * entry's id; an entry without one stands at the top. The deepest chain is `f-docs`,
 * `f-docs-contract`, `f-docs-contract-2026`.
 */
const FOLDERS: readonly [id: string, name: string, size: number, parentId?: string][] = [
  ['f-docs', 'Docs', 2.24 * GIB],
  ['f-foods', 'Foods', 380 * MIB],
  ['f-projects', 'Projects', 1.12 * GIB],
  ['f-sport', 'Sport', 460 * MIB],
  ['f-training', 'Training', 760 * MIB],
  ['f-work', 'Work', 1.6 * GIB],
  ['f-docs-contract', '合同', 9 * MIB, 'f-docs'],
  ['f-docs-id', '证件', 3 * MIB, 'f-docs'],
  ['f-docs-contract-2026', '2026', 2 * MIB, 'f-docs-contract'],
  ['f-work-q3', '第三季度', 48 * MIB, 'f-work'],
];

/**
 * Each name is written whole, with its extension, and is split when the rows are built. Here
 * `parentId` refers to an id in `FOLDERS`, and an empty tag list is a file without labels.
 */
const FILES: readonly [id: string, fileName: string, size: number, tags: PresetTag[], parentId?: string][] = [
  ['a-lease', '房屋租赁合同.pdf', 2.4 * MIB, ['t-legal', 't-contract', 't-signed']],
  ['a-letter', '授权委托书.docx', 86 * KIB, ['t-legal']],
  ['a-notes', '会议纪要.txt', 12 * KIB, []],
  ['a-lake', '青海湖.jpg', 5.8 * MIB, ['t-personal']],
  ['a-family', '全家福2026.jpg', 7.2 * MIB, ['t-personal', 't-important']],
  ['a-budget', '年度预算.xlsx', 640 * KIB, ['t-finance', 't-important']],
  ['a-roadmap', '产品规划与下一年度各事业部目标汇报（终稿）.pptx', 18.5 * MIB, ['t-engineering']],
  ['a-interview', '访谈录音.m4a', 42 * MIB, []],
  ['a-wedding', '婚礼纪录片.mp4', 1.37 * GIB, ['t-personal']],
  ['a-invoices', '报销发票.zip', 96 * MIB, ['t-finance']],
  ['a-setup', '报税工具安装程序.exe', 128 * MIB, []],
  ['a-logo', '品牌标志.ai', 3.1 * MIB, ['t-engineering']],
  ['a-poster', '发布会海报.psd', 214 * MIB, ['t-engineering']],
  ['a-contacts', '通讯录备份.vcf', 58 * KIB, ['t-personal']],
  ['a-diploma', '学位证书.pdf', 1.1 * MIB, ['t-certificate', 't-important']],
  ['a-index', '资料清单.txt', 14 * KIB, [], 'f-docs'],
  ['a-template', '采购合同范本.docx', 120 * KIB, ['t-contract'], 'f-docs-contract'],
  ['a-service', '技术服务合同.pdf', 1.9 * MIB, ['t-contract', 't-signed'], 'f-docs-contract-2026'],
  ['a-passport', '护照首页.jpg', 2.7 * MIB, ['t-certificate'], 'f-docs-id'],
  ['a-report', '经营月报.xlsx', 880 * KIB, ['t-finance'], 'f-work'],
];

/** A local time in 2026 that looks unlike its neighbours. */
function sampleTime(index: number): string {
  // The remainders keep every part valid: months 1 to 11, days 1 to 28, which exist in any month,
  // hours 8 to 20 and minutes 0 to 59. Index 7 gives month 3, day 22, hour 15 and minute 59, so
  // `2026-03-22T15:59:00`.
  const [month, day, hour, minute] = [
    1 + ((index * 5) % 11),
    1 + ((index * 11) % 28),
    8 + (index % 13),
    (index * 17) % 60,
  ].map((part) => String(part).padStart(2, '0'));
  // There is no zone suffix, which makes it a local time; the two-digit padding above is needed
  // for the ISO form.
  return `2026-${month}-${day}T${hour}:${minute}:00`;
}

/**
 * Folders come first, so they take indexes 0 to 9 and the files start at 10. Times depend on that
 * position: inserting an entry shifts the times of all rows after it. Rounding is needed because
 * products such as `2.4 * MIB` need not be whole bytes.
 */
export const VAULT_PREVIEW_SAMPLES: readonly VaultListRow[] = [
  ...FOLDERS.map(([id, name, size, parentId]) => ({
    id,
    kind: 'folder' as const,
    name,
    extension: '',
    size,
    parentId,
  })),
  ...FILES.map(([id, fileName, size, tagIds, parentId]) => {
    const { base, ext } = splitFileName(fileName);
    return { id, kind: 'file' as const, name: base, extension: ext, size, tagIds, parentId };
  }),
].map((row, index) => ({ ...row, size: Math.round(row.size), modifiedAt: sampleTime(index) }));

import type { AssetRecord } from './schema';

/** For tests and benchmarks: the record of the `n`th import, as long as a real one. It has no content file. */
export function madeUpAsset(n: number, fields: Partial<AssetRecord> = {}): AssetRecord {
  const at = new Date(Date.UTC(2026, 0, 1) + n * 1000).toISOString();
  const hex = (digits: number) => n.toString(16).padStart(digits, '0');
  return {
    assetId: `a-${hex(20)}`,
    name: `年度报告 ${n}`,
    fileExtension: 'pdf',
    fileKind: 'document',
    folderId: null,
    categoryId: 'c-document',
    tagIds: [],
    provenance: { kind: 'local-file', importedAt: at },
    content: { version: 1, size: n, sm3: hex(64), key: { keyId: hex(32), wrap: hex(171) } },
    thumbnail: { state: 'none', version: 0 },
    lifecycle: 'active',
    createdByOp: `imp-${hex(24)}`,
    createdAt: at,
    updatedAt: at,
    ...fields,
  };
}

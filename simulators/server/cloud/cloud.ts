/*
 * Builds part files, tree and uploads over one store.
 */
import type { Store } from '../frame/store';
import { CloudTree } from './cloud-tree';
import { CloudUploads } from './cloud-uploads';
import { PartFiles } from './part-files';

export function createCloud(store: Store, now: () => number) {
  const parts = new PartFiles(store);
  // Tree and uploads need each other. The arrow runs only after construction, when `uploads` is
  // assigned.
  const tree: CloudTree = new CloudTree(store, now, parts, () => uploads);
  const uploads: CloudUploads = new CloudUploads(store, now, parts, tree);
  return { parts, tree, uploads };
}

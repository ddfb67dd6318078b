/*
 * Checks the module lists, creates the runtime and then gives it every atom with its initial
 * value. Projections can be installed only after that, as they refuse to start without
 * `projection.stats` or an atom they feed.
 */
import { log } from '@corvel/log';
import { createRuntime, type Runtime } from '@corvel/page-runtime';
import { ALL_MODULE_IDS, assertModuleGovernancePartition } from '#shared/modules';
import { MODULE_REGISTRY } from '../navigation/module-registry';
import { validateModuleRegistry } from '../navigation/registry-check';
import { INITIAL_ATOM_VALUES } from './atoms';

const HISTORY_CAPACITY = 256;

/** The page's one runtime with all its atoms. Inconsistent module lists keep the page from coming up. */
export function createClientRuntime(): Runtime {
  // Both checks run before the runtime exists, so a throw leaves nothing to destroy.
  assertModuleGovernancePartition();
  validateModuleRegistry(
    MODULE_REGISTRY.map(({ id }) => id),
    ALL_MODULE_IDS,
  );
  const runtime = createRuntime({
    runtimeId: `cvl-client-${Date.now().toString(36)}-${randomText(5)}`,
    historyCapacity: HISTORY_CAPACITY,
    // Besides the id, only sizes are logged, not the contents.
    onBeforeDestroy: ({ runtimeId, atomsSnapshot, busHistory, lifecycleHistory }) =>
      log.info(
        `[client/runtime onBeforeDestroy] ${JSON.stringify({
          runtimeId,
          atomCount: atomsSnapshot.length,
          busHistoryLen: busHistory.length,
          lifecycleHistoryLen: lifecycleHistory.length,
        })}`,
      ),
  });
  for (const [atomId, value] of Object.entries(INITIAL_ATOM_VALUES)) runtime.atoms.create(atomId, value);
  return runtime;
}

function randomText(length: number): string {
  // One base-36 digit for each position: a random 0.5 gives 18, written `i`.
  return Array.from({ length }, () => Math.floor(Math.random() * 36).toString(36)).join('');
}

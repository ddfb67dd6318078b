/** The modules of the main window, in the order of the navigation rail. */
export const ALL_MODULE_IDS = Object.freeze([
  'overview',
  'messaging',
  'workspace',
  'vault',
  'cloud',
  'tasks',
  'settings',
] as const);

export type ModuleId = (typeof ALL_MODULE_IDS)[number];

export const DEFAULT_MODULE_ID: ModuleId = 'overview';

/** Entered only when the main process's reachability policy allows it. */
export const GOVERNED_MODULE_IDS = Object.freeze(['workspace', 'vault', 'settings'] as const);
export type GovernedModuleId = (typeof GOVERNED_MODULE_IDS)[number];

/** Always open. */
export const UNGOVERNED_MODULE_IDS = Object.freeze(['overview', 'messaging', 'cloud', 'tasks'] as const);

/** What overlays compete for: the page's focus. */
export const OVERLAY_RESOURCE = 'ui.focus';

export interface ModuleLists {
  all: readonly string[];
  governed: readonly string[];
  ungoverned: readonly string[];
}

const SHIPPED: ModuleLists = {
  all: ALL_MODULE_IDS,
  governed: GOVERNED_MODULE_IDS,
  ungoverned: UNGOVERNED_MODULE_IDS,
};

/** Every module is either governed or not; an inconsistent edit stops the start. */
export function assertModuleGovernancePartition({ all, governed, ungoverned } = SHIPPED): void {
  const sorted = [...governed, ...ungoverned];
  refuse(
    '[modules] 模块同时出现在 governed 与 ungoverned: ',
    sorted.filter((id, at) => sorted.indexOf(id) < at),
  );
  refuse(
    '[modules] 模块未归类（既不受 policy 治理也未登记为 ungoverned）: ',
    all.filter((id) => !sorted.includes(id)),
  );
  refuse(
    '[modules] 归类中出现 ALL_MODULE_IDS 之外的模块: ',
    sorted.filter((id) => !all.includes(id)),
  );
}

function refuse(message: string, offending: readonly string[]): void {
  if (offending.length > 0) throw new Error(message + offending.join(', '));
}

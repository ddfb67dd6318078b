/*
 * Sorts module ids into governed and ungoverned and gives the governed ones the destination used
 * in navigation decisions.
 */
import type { RuntimeDestination } from '@corvel/policy-core';
import { GOVERNED_MODULE_IDS, type GovernedModuleId, UNGOVERNED_MODULE_IDS } from '#shared/modules';

const DESTINATIONS: Readonly<Record<GovernedModuleId, RuntimeDestination>> = {
  workspace: { kind: 'workspace' },
  vault: { kind: 'my-assets' },
  settings: { kind: 'settings' },
};

/** An id that nobody knows counts as governed: it is never simply let in. */
export function isGoverned(moduleId: string): boolean {
  return !(UNGOVERNED_MODULE_IDS as readonly string[]).includes(moduleId);
}

export function toDestination(moduleId: GovernedModuleId): RuntimeDestination;
export function toDestination(moduleId: string): RuntimeDestination | undefined;
export function toDestination(moduleId: string): RuntimeDestination | undefined {
  return hasDestination(moduleId) ? DESTINATIONS[moduleId] : undefined;
}

/**
 * Looks in the id list and not in the table's keys, so an inherited name such as `toString` finds
 * nothing; `toDestination` relies on this before it indexes.
 */
export function hasDestination(moduleId: string): moduleId is GovernedModuleId {
  return (GOVERNED_MODULE_IDS as readonly string[]).includes(moduleId);
}

import { ALL_MODULE_IDS, type ModuleId } from '#shared/modules';

/** A page inside a module that an intent can open. */
export interface PageDescriptor {
  id: string;
}

/**
 * Each module's addressable pages. They stand apart from the registry because screens send intents, intents ask
 * here, and the registry imports the screens.
 */
export const MODULE_PAGES: Readonly<Record<ModuleId, readonly PageDescriptor[]>> = Object.freeze({
  overview: [],
  messaging: [],
  workspace: [],
  vault: [],
  cloud: [],
  tasks: [],
  settings: [],
});

export function isPageRegistered(moduleId: ModuleId, pageId: string): boolean {
  if (!ALL_MODULE_IDS.includes(moduleId)) throw unknownModule(moduleId);
  return MODULE_PAGES[moduleId].some(({ id }) => id === pageId);
}

export function unknownModule(moduleId: string): Error {
  return new Error(`[registry] unknown module: ${moduleId}`);
}

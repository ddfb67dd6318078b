/*
 * Ties each module id to what the rail draws for it and to a function that imports its screen on
 * demand. `moduleDescriptorOf` looks up a row, and `ModuleContent` passes that row's `root` on to
 * be called, so a screen's files load only once it is shown. The page lists come from
 * `MODULE_PAGES`, which intents check directly, without going through the registry.
 */
import type { TextKey } from '@corvel/i18n';
import type { ComponentType } from 'react';
import type { ModuleId } from '#shared/modules';
import {
  CloudModuleIcon,
  MessagingModuleIcon,
  OverviewModuleIcon,
  SettingsModuleIcon,
  type SizedGlyphProps,
  TasksModuleIcon,
  VaultModuleIcon,
  WorkspaceModuleIcon,
} from '../kit/icons';
import { MODULE_PAGES, type PageDescriptor, unknownModule } from './module-pages';

/** `() => import('../vault').then((files) => files.VaultPage)`: the runtime reads this list, and imports no screen. */
export type ScreenLoader = () => Promise<ComponentType>;

/**
 * `moduleDescriptorOf` takes the first row with a matching `id`, so a second row with the same id
 * would never be reached.
 */
export interface ModuleDescriptor {
  id: ModuleId;
  /** Without one the rail shows the bare id. */
  labelKey?: TextKey;
  placement: 'main' | 'bottom';
  icon: ComponentType<SizedGlyphProps>;
  /** The module's screen, loaded when first shown. */
  root: ScreenLoader;
  /**
   * The same array that `isPageRegistered` searches, so the two can't disagree.
   */
  pages: readonly PageDescriptor[];
}

/** What the rail lists and the content area shows. Whether a module may be entered, the main process decides. */
export const MODULE_REGISTRY: readonly ModuleDescriptor[] = Object.freeze([
  {
    id: 'overview',
    labelKey: 'nav.v12.overview',
    placement: 'main',
    icon: OverviewModuleIcon,
    // Created once with the row, so `LoadedScreen` can use it as a map key and effect dependency.
    // A new function on each render would miss the map and load again.
    root: () => import('../overview').then((files) => files.OverviewPage),
    pages: MODULE_PAGES.overview,
  },
  {
    id: 'messaging',
    labelKey: 'nav.v12.messaging',
    placement: 'main',
    icon: MessagingModuleIcon,
    root: () => import('../conversation').then((files) => files.ConversationPage),
    pages: MODULE_PAGES.messaging,
  },
  {
    id: 'workspace',
    labelKey: 'nav.v12.workspace',
    placement: 'main',
    icon: WorkspaceModuleIcon,
    root: () => import('../space').then((files) => files.SpacePage),
    pages: MODULE_PAGES.workspace,
  },
  {
    id: 'vault',
    labelKey: 'nav.v12.vault',
    placement: 'main',
    icon: VaultModuleIcon,
    // Calls a function of the loaded file where the other rows pick a component. `then` also waits
    // for a promise, should it return one.
    root: () => import('../vault/vault-screen').then((files) => files.loadVaultScreen()),
    pages: MODULE_PAGES.vault,
  },
  {
    id: 'cloud',
    labelKey: 'nav.v12.cloud',
    placement: 'main',
    icon: CloudModuleIcon,
    root: () => import('../cloud').then((files) => files.CloudPage),
    pages: MODULE_PAGES.cloud,
  },
  {
    id: 'tasks',
    labelKey: 'nav.v12.tasks',
    placement: 'bottom',
    icon: TasksModuleIcon,
    root: () => import('../tasks').then((files) => files.TaskCenterPage),
    pages: MODULE_PAGES.tasks,
  },
  {
    id: 'settings',
    labelKey: 'nav.v12.settings',
    placement: 'bottom',
    icon: SettingsModuleIcon,
    root: () => import('../settings').then((files) => files.SettingsPage),
    pages: MODULE_PAGES.settings,
  },
]);

/**
 * Throws for an id without a row, so callers can destructure the result unchecked.
 */
export function moduleDescriptorOf(moduleId: ModuleId): ModuleDescriptor {
  const descriptor = MODULE_REGISTRY.find(({ id }) => id === moduleId);
  if (descriptor === undefined) throw unknownModule(moduleId);
  return descriptor;
}

import { lookup } from '@corvel/i18n';
import { useAtomValue, useRuntime } from '@corvel/page-runtime/react';
import type { ModuleId } from '#shared/modules';
import './module-content.css';
import { ModulePlaceholder } from './module-placeholder';
import { moduleDescriptorOf } from './module-registry';

/** These manage their own scrolling; the others grow and the content area scrolls. */
const FULL_HEIGHT: readonly ModuleId[] = ['messaging', 'settings'];

/** The screen of the current module. */
export function ModuleContent() {
  const moduleId = useAtomValue(useRuntime().atoms.get('nav.section'));
  const { root: Root, labelKey } = moduleDescriptorOf(moduleId);
  return (
    <section
      className="cvl-module-content"
      data-testid="module-content"
      data-module={moduleId}
      data-full-height={FULL_HEIGHT.includes(moduleId)}
    >
      {Root ? <Root /> : <ModulePlaceholder name={labelKey ? lookup(labelKey) : moduleId} />}
    </section>
  );
}

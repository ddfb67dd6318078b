import { lookup } from '@corvel/i18n';
import { log } from '@corvel/log';
import { useAtomValue, useRuntime } from '@corvel/page-runtime/react';
import { type ComponentType, useEffect, useState } from 'react';
import type { ModuleId } from '#shared/modules';
import { Alert, PageFrame } from '../kit';
import { scrollerOf } from '../lib/scroller';
import './module-content.css';
import { moduleDescriptorOf, type ScreenLoader } from './module-registry';

/** These manage their own scrolling; the others grow and the content area scrolls. */
const FULL_HEIGHT: readonly ModuleId[] = ['messaging', 'settings'];

/** All modules share one scroller, which would keep the place of the one before. */
function startAtTop(content: HTMLElement | null): void {
  if (content) scrollerOf(content)?.scrollTo({ top: 0 });
}

/** The screen of the current module. */
export function ModuleContent() {
  const moduleId = useAtomValue(useRuntime().atoms.get('nav.section'));
  const { root, labelKey } = moduleDescriptorOf(moduleId);
  const name = labelKey ? lookup(labelKey) : moduleId;
  return (
    <section
      key={moduleId}
      ref={startAtTop}
      className="cvl-module-content"
      data-testid="module-content"
      data-module={moduleId}
      data-full-height={FULL_HEIGHT.includes(moduleId)}
    >
      <LoadedScreen name={name} load={root} />
    </section>
  );
}

const loaded = new Map<ScreenLoader, ComponentType>();

/** Not through `Suspense`, which holds back what has loaded for 300 ms: a screen's files are there in a few. */
export function LoadedScreen({ name, load }: { name: string; load: ScreenLoader }) {
  const [Screen, setScreen] = useState<ComponentType | 'failed' | undefined>(() => loaded.get(load));
  useEffect(() => {
    load().then(
      (screen) => {
        loaded.set(load, screen);
        setScreen(() => screen);
      },
      (error: unknown) => {
        log.error('[client/nav] a screen could not be loaded', error);
        setScreen('failed');
      },
    );
  }, [load]);

  if (Screen !== 'failed') return Screen ? <Screen /> : null;
  return (
    <PageFrame title={name}>
      <Alert severity="error">{`${lookup('error.ipc.phenomenon')}${lookup('error.ipc.next')}`}</Alert>
    </PageFrame>
  );
}

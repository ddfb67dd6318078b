import { RuntimeProvider } from '@corvel/page-runtime/react';
import type { ComponentType, ReactNode } from 'react';
import { ALL_MODULE_IDS } from '#shared/modules';
import { INITIAL_ATOM_VALUES } from '../runtime/atoms';
import { BridgeStandIn } from '../runtime/bridge-stand-in';
import { createClientRuntime } from '../runtime/create-client-runtime';
import { useProjectionSpine } from '../runtime/use-projection-spine';
import { AppShell } from '../shell/app-shell';
import type { Scene } from './section';

/** Puts the scene's bridge in place, once for the page, and gives what to draw. */
export function stage({ answers = {}, module = 'overview', prepare, Screen }: Scene): ReactNode {
  const bridge = new BridgeStandIn({
    'reachability.snapshot': () => ({
      ...INITIAL_ATOM_VALUES['policy.verdicts'],
      verdicts: ALL_MODULE_IDS.map((moduleId) => ({ moduleId, kind: 'ungoverned' })),
    }),
    'nav.request': ({ moduleId }) => ({ ok: true, kind: 'ungoverned', moduleId, snapshotRevision: 0 }),
  });
  bridge.answer(typeof answers === 'function' ? answers(bridge) : answers);
  bridge.install();
  const runtime = createClientRuntime();
  runtime.atoms.get('nav.section').set(module);
  // The mark appears once the preparation has fulfilled, or a microtask later when there is none;
  // a rejected preparation leaves it off.
  void Promise.resolve(prepare?.()).then(() => document.body.setAttribute('data-staged', ''));
  return (
    <RuntimeProvider runtime={runtime}>
      {Screen ? <Connected Screen={Screen} /> : <AppShell />}
    </RuntimeProvider>
  );
}

/**
 * A component of its own, so that the hook runs beneath the provider.
 */
function Connected({ Screen }: { Screen: ComponentType }) {
  useProjectionSpine();
  return <Screen />;
}

/*
 * Ties the projections to a component: an effect installs them on mount and ends them on unmount,
 * on a new runtime or on `detach`. `detach` and `reattach` replace the `attachment` record, which
 * makes the effect clean up or install anew. The lifecycle follows, woken after an install and
 * asked to suspend on a detach.
 */
import type { Runtime } from '@corvel/page-runtime';
import { useRuntime } from '@corvel/page-runtime/react';
import { useCallback, useEffect, useState } from 'react';
import { clientProjectors } from './client-projectors';
import { type EventSource, installProjections } from './install-projections';

type SpineState = 'installing' | 'installed' | 'error' | 'suspended';

/** The page's connection to what the main process publishes. */
export interface ProjectionSpine {
  state: SpineState;
  error: string | null;
  detach(): void;
  reattach(): void;
}

export function useProjectionSpine(): ProjectionSpine {
  const runtime = useRuntime();
  // A new record for each attachment, so that reattaching begins anew.
  const [attachment, setAttachment] = useState({ enabled: true });
  const [progress, setProgress] = useState<{ state: SpineState; error: string | null }>({
    state: 'installing',
    error: null,
  });

  useEffect(() => {
    if (!attachment.enabled) return undefined;
    let isOver = false;
    let uninstall: (() => void) | undefined;
    const run = async () => {
      const installed = await installProjections(
        runtime,
        cvlClient.events as EventSource,
        clientProjectors(cvlClient),
      );
      // A running install can't be called off. If the cleanup ran meanwhile, it found no
      // `uninstall` yet, so the subscriptions are ended here.
      if (isOver) {
        installed();
        return;
      }
      uninstall = installed;
      await wakeLifecycle(runtime);
      if (!isOver) setProgress({ state: 'installed', error: null });
    };
    setProgress({ state: 'installing', error: null });
    run().catch((error: unknown) => {
      // A late failure must not overwrite the progress of a newer attachment.
      if (!isOver) setProgress({ state: 'error', error: String(error) });
    });
    return () => {
      isOver = true;
      uninstall?.();
    };
  }, [runtime, attachment]);

  const detach = useCallback(() => {
    setAttachment({ enabled: false });
    // This state stays, because the effect returns early for a disabled attachment and sets no
    // progress.
    setProgress({ state: 'suspended', error: null });
    suspendLifecycle(runtime);
  }, [runtime]);
  const reattach = useCallback(() => setAttachment({ enabled: true }), []);

  return { ...progress, detach, reattach };
}

async function wakeLifecycle({ lifecycle }: Runtime): Promise<void> {
  const phase = lifecycle.current();
  // No phase leads to spawn and activate, `suspend` to resume and activate; any other phase is
  // left alone.
  if (phase === null) await lifecycle.trigger('spawn', { reason: 'projection-installed' });
  else if (phase === 'suspend') await lifecycle.trigger('resume', { reason: 'spine-reattached' });
  else return;
  await lifecycle.trigger('activate', { reason: 'ui-interactive' });
}

/** A lifecycle that can't be suspended now stays as it is. */
function suspendLifecycle({ lifecycle }: Runtime): void {
  try {
    // A refusal may come as a rejection, ended by `.catch`, or as a direct throw, ended by the
    // `try`.
    lifecycle.trigger('suspend', { reason: 'spine-detached' }).catch(() => undefined);
  } catch {
    // Another transition is under way, or the runtime is ending.
  }
}

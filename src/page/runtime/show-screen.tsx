import { RuntimeProvider } from '@corvel/page-runtime/react';
// biome-ignore lint/style/noRestrictedImports: for tests only, and never ships
import { act, render } from '@testing-library/react';
import { Profiler, type ReactNode } from 'react';
import type { CvlClientDev } from '#shared/cvl-client';
import type { Events, EventTopic } from '#shared/events';
import { type Answers, BridgeStandIn } from './bridge-stand-in';
import { createClientRuntime } from './create-client-runtime';
import { useProjectionSpine } from './use-projection-spine';

function Spine() {
  useProjectionSpine();
  return null;
}

/** For tests: one screen over a main process that answers as told and lets every module be entered. */
export async function showScreen(screen: ReactNode, answers: Answers = {}, flags?: Partial<CvlClientDev>) {
  const bridge = new BridgeStandIn({
    'nav.request': ({ moduleId }) => ({ ok: true, kind: 'ungoverned', moduleId, snapshotRevision: 0 }),
    ...answers,
  }).install(flags);
  const runtime = createClientRuntime();
  let draws = 0;
  await act(async () =>
    render(
      <RuntimeProvider runtime={runtime}>
        <Spine />
        <Profiler id="screen" onRender={() => draws++}>
          {screen}
        </Profiler>
      </RuntimeProvider>,
    ),
  );
  return {
    bridge,
    /** How often anything of the screen has been drawn so far. */
    draws: () => draws,
    module: () => runtime.atoms.get('nav.section').get(),
    /** Settles once the screen has drawn the news, and the answers that came at once. */
    send: <Topic extends EventTopic>(topic: Topic, payload: Events[Topic]) =>
      act(async () => bridge.send(topic, payload)),
  };
}

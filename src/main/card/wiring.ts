import {
  type GmCardPort,
  makeAdapterGmPort,
  NativeHostSupervisor,
  NativeSessionGate,
  type PublishCardEvent,
} from '@corvel/card-host';
import { log } from '@corvel/log';
import type { RendererCardEvent } from '@corvel/shell-contract/card-presence';
import { createNativeHostSpawner } from '@corvel/shell-host';
import { windowsPath } from '@corvel/windows-files';
import type { SignalSource } from '#shared/card';
import type { ClientContext } from '../context';
import type { DevSignalSource } from './dev-signal-source';
import { RealCardSource } from './real-card-source';

/** The card as the hosts use it. */
export interface ClientCard {
  /** Card facts for pages, navigation and hosts. */
  signals: SignalSource;
  /** Encryption through the card. */
  gm: GmCardPort;
  /** Null with the development source: then there never is a card to work with. */
  real: { supervisor: NativeHostSupervisor; gate: NativeSessionGate; source: RealCardSource } | null;
  /** Calls the listener with each event of the real card, before the pages have it. */
  onEvent(listener: (event: RendererCardEvent) => void): void;
}

export function createCard(context: ClientContext, devSignals: DevSignalSource): ClientCard {
  const listeners: ((event: RendererCardEvent) => void)[] = [];
  const publish: PublishCardEvent = (topic, event) => {
    for (const listener of listeners) {
      try {
        listener(event);
      } catch (error) {
        // The others, and the pages, must hear of the card all the same.
        log.error(`[card-presence] not handled: ${event.type}`, error);
      }
    }
    context.events.publish(topic, event);
  };
  const real = context.env.nativeHost ? createRealCard(context, devSignals, { publish }) : null;
  return {
    signals: real?.source ?? devSignals,
    gm: makeAdapterGmPort(
      () => real?.supervisor.getAdapter() ?? null,
      (operation) => (real === null ? operation() : real.gate.run(operation)),
    ),
    real,
    onEvent: (listener) => void listeners.push(listener),
  };
}

function createRealCard(
  { desktop, env }: ClientContext,
  fallback: SignalSource,
  publisher: { publish: PublishCardEvent },
) {
  const supervisor = new NativeHostSupervisor({
    spawn: createNativeHostSpawner({
      startChild: (options) => desktop.startChild(options),
      entryPath: windowsPath.join(desktop.app.mainScriptDir, 'native-host.js'),
      dllPath: env.driverLibrary,
    }),
  });
  const gate = new NativeSessionGate();
  const { sensitiveMs, nonSensitiveMs } = env.presence.tiers;
  log.info(`[card-presence] every ${nonSensitiveMs} ms, while something is expected ${sensitiveMs} ms`);
  const source = new RealCardSource({
    supervisor,
    gate,
    publisher,
    fallback,
    knobs: env.presence,
  });
  return { supervisor, gate, source };
}

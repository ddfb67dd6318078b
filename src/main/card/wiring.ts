import {
  makeAdapterGmPort,
  NativeHostSupervisor,
  NativeSessionGate,
  type PublishCardEvent,
} from '@corvel/card-host';
import { log } from '@corvel/log';
import type { SpawnNativeHost } from '@corvel/native-card';
import type { RendererCardEvent } from '@corvel/shell-contract/card-presence';
import { createNativeHostSpawner } from '@corvel/shell-host';
import { windowsPath } from '@corvel/windows-files';
import type { SignalSource } from '#shared/card';
import type { ClientContext } from '../context';
import { type LastingSlots, withLastingSlots } from '../gm/lasting-slots';
import { type PresenceKnobs, RealCardSource } from './real-card-source';

/** The card as the hosts use it. */
export interface ClientCard {
  /** Card facts for pages, navigation and hosts. */
  signals: SignalSource;
  /** Encryption through the card. */
  gm: LastingSlots;
  /** Null with the development source: then there never is a card to work with. */
  real: { supervisor: NativeHostSupervisor; gate: NativeSessionGate; source: RealCardSource } | null;
  /** A pulled card fails a call before anybody knows that it is gone. Once this has settled, the listeners know. */
  readPresence(): Promise<void>;
  /** Calls the listener with each event of the real card, after it has left for the pages. */
  onEvent(listener: (event: RendererCardEvent) => void): void;
}

export function createCard({ desktop, env, events }: ClientContext, devSignals: SignalSource): ClientCard {
  const spawn = createNativeHostSpawner({
    startChild: (options) => desktop.startChild(options),
    entryPath: windowsPath.join(desktop.app.mainScriptDir, 'native-host.js'),
    dllPath: env.driverLibrary,
  });
  return assembleCard({
    spawn: env.nativeHost ? spawn : null,
    knobs: env.presence,
    devSignals,
    toPages: (topic, event) => events.publish(topic, event),
  });
}

export interface CardParts {
  /** Starts the card host; null with the development source. */
  spawn: SpawnNativeHost | null;
  knobs: PresenceKnobs;
  devSignals: SignalSource;
  toPages: PublishCardEvent;
}

export function assembleCard({ spawn, knobs, devSignals, toPages }: CardParts): ClientCard {
  const listeners: ((event: RendererCardEvent) => void)[] = [];
  const publish: PublishCardEvent = (topic, event) => {
    if (event.type === 'removed') gm.forgetSlots();
    toPages(topic, event);
    for (const listener of listeners) {
      try {
        listener(event);
      } catch (error) {
        // The others must hear of the card all the same.
        log.error(`[card-presence] not handled: ${event.type}`, error);
      }
    }
  };
  const real = spawn && createRealCard(spawn, knobs, devSignals, publish);
  // The port with the card's own slot numbers goes to nobody else.
  const gm = withLastingSlots(
    makeAdapterGmPort(
      () => real?.supervisor.getAdapter() ?? null,
      (call) => (real ? real.gate.call(call) : call()),
      (work) => (real ? real.gate.batch(work) : work()),
    ),
  );
  return {
    signals: real?.source ?? devSignals,
    gm,
    real,
    readPresence: async () => real?.source.readNow(),
    onEvent: (listener) => void listeners.push(listener),
  };
}

function createRealCard(
  spawn: SpawnNativeHost,
  knobs: PresenceKnobs,
  fallback: SignalSource,
  publish: PublishCardEvent,
) {
  const supervisor = new NativeHostSupervisor({ spawn });
  const gate = new NativeSessionGate();
  const { sensitiveMs, nonSensitiveMs } = knobs.tiers;
  log.info(`[card-presence] every ${nonSensitiveMs} ms, while something is expected ${sensitiveMs} ms`);
  const source = new RealCardSource({ supervisor, gate, publisher: { publish }, fallback, knobs });
  return { supervisor, gate, source };
}

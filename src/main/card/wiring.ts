import {
  type GmCardPort,
  makeAdapterGmPort,
  NativeHostSupervisor,
  NativeSessionGate,
} from '@corvel/card-host';
import { CARD_PRESENCE_TOPIC } from '@corvel/shell-contract/card-presence';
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
}

export function createCard(context: ClientContext, devSignals: DevSignalSource): ClientCard {
  const real = context.env.nativeHost ? createRealCard(context, devSignals) : null;
  return {
    signals: real?.source ?? devSignals,
    gm: makeAdapterGmPort(
      () => real?.supervisor.getAdapter() ?? null,
      (operation) => (real === null ? operation() : real.gate.run(operation)),
    ),
    real,
  };
}

function createRealCard({ desktop, events, env }: ClientContext, fallback: SignalSource) {
  const supervisor = new NativeHostSupervisor({
    spawn: createNativeHostSpawner({
      startChild: (options) => desktop.startChild(options),
      entryPath: windowsPath.join(desktop.app.mainScriptDir, 'native-host.js'),
      dllPath: env.driverLibrary,
    }),
  });
  const gate = new NativeSessionGate();
  const { sensitiveMs, nonSensitiveMs } = env.presence;
  console.log(`[card-presence] every ${nonSensitiveMs} ms, while something is expected ${sensitiveMs} ms`);
  const source = new RealCardSource({
    supervisor,
    gate,
    publish: (event) => events.publish(CARD_PRESENCE_TOPIC, event),
    fallback,
    knobs: env.presence,
  });
  return { supervisor, gate, source };
}

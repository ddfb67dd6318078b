/*
 * Lets a development page push a made-up state into the client. One action goes first to the
 * signal source and then, by its kind, to the overlay coordination. After both have taken it,
 * navigation is recomputed, the overlays are published and the space is refreshed, so these
 * follow-up steps work from the injected state.
 */
import type { DevInjectAction, SignalSource } from '#shared/card';
import type { OverlayCoordination } from '../overlay/overlay-coordination';
import type { OverlaySource } from '../overlay/sources';
import type { NavigationAuthority } from '../policy/navigation-authority';
import type { Handlers } from './frame';

interface DevHosts {
  signals: Pick<SignalSource, 'inject'>;
  overlays: OverlayCoordination;
  navigation: Pick<NavigationAuthority, 'recomputeAndPublish'>;
  refreshSpace: () => void;
}

/** Served in every build; with a real card the source refuses injected card states. */
export function devHandlers({ signals, overlays, navigation, refreshSpace }: DevHosts): Handlers<'dev'> {
  return {
    'dev.inject': (params) => {
      const action = params as DevInjectAction;
      signals.inject(action);
      injectOverlay(overlays, action);
      navigation.recomputeAndPublish();
      overlays.publish();
      refreshSpace();
      return undefined;
    },
  };
}

function injectOverlay(overlays: OverlayCoordination, action: DevInjectAction): void {
  // Kinds without a case here concern the signal source alone and leave the overlays untouched.
  switch (action.kind) {
    case 'overlay':
      overlays.setSource(action.source as OverlaySource, action.present);
      break;
    case 'os-modal':
      overlays.requestOsModal(action.programmaticallyClosable, action.requiresFatalPreemption);
      break;
    case 'continuation':
      overlays.setContinuation(action.raw);
      break;
    case 'broker-health': {
      // Picks out the three health fields, so that the action's `kind` isn't handed on with them.
      const { mainAlive, overlayBrokerHealthy, controlLaneSaturated } = action;
      overlays.setBrokerHealth({ mainAlive, overlayBrokerHealthy, controlLaneSaturated });
      break;
    }
    case 'preflight':
      overlays.setSource('preflight-blocked', action.blocked);
      break;
    case 'session':
      // The flag is turned round: the source is present while the session is not valid.
      overlays.setSource('auth-required', !action.effectiveValid);
      break;
  }
}

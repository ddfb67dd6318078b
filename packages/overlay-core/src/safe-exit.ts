/**
 * Decides which ways out of a blocked page can be offered, from the health of the main process and
 * of the overlay broker. The answer depends on health alone, while the shield repeats the
 * capabilities that main has issued, each once.
 */
export type SafeExitCapability = 'safe-navigation' | 'diagnostics' | 'graceful-exit';
export type SafeExitAvailability = 'available' | 'main-routed-only' | 'unavailable';

export interface BrokerHealth {
  mainAlive: boolean;
  overlayBrokerHealthy: boolean;
  controlLaneSaturated: boolean;
}

export interface SafetyExitPlane {
  mainIssuedCapabilities: readonly SafeExitCapability[];
}

/** What may still be shown when nothing else is certain. */
export interface FailClosedShield {
  displayableCapabilities: readonly SafeExitCapability[];
  /** A forced kill from the page is never allowed. */
  localKillAllowed: false;
  message: string;
}

export function resolveSafeExit(_capability: SafeExitCapability, health: BrokerHealth): SafeExitAvailability {
  if (!health.mainAlive) return 'unavailable';
  // Main is alive from here on, so the worst answer left is the route through it.
  return health.overlayBrokerHealthy && !health.controlLaneSaturated ? 'available' : 'main-routed-only';
}

export function localFailClosedShield(plane: SafetyExitPlane): FailClosedShield {
  return {
    displayableCapabilities: [...new Set(plane.mainIssuedCapabilities)],
    localKillAllowed: false,
    message: 'status-unconfirmed',
  };
}

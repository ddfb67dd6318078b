import type { ActivationSummary, SpaceProposal } from '#shared/activation';
import type { CvlClient } from '#shared/cvl-client';
import { type PageDeps, singleFlight } from '../auth/kit';

export type ActivationDeps = PageDeps<'activation'>;
type Api = CvlClient['activation'];

export const EMPTY_ACTIVATION_SUMMARY: ActivationSummary = Object.freeze({
  accountLabel: null,
  cardLabel: null,
  computerLabel: null,
});

const UNKNOWN = { ok: false, reason: 'unknown' } as const;
const FAILED = { ok: false, reason: 'failed' } as const;

/** A second press joins the request under way. */
function singleFlightWithFallback<Result, Params = void>(
  call: (api: Api, params: Params) => Promise<Result>,
  fallback: NoInfer<Result>,
) {
  return singleFlight(
    ({ bridge }: ActivationDeps, params: Params) => call(bridge.activation, params),
    fallback,
  );
}

function withFallback<Result>(call: (api: Api) => Promise<Result>, fallback: NoInfer<Result>) {
  return async ({ bridge }: ActivationDeps): Promise<Result> => {
    try {
      return await call(bridge.activation);
    } catch {
      return fallback;
    }
  };
}

// None of these throws: a request that fails gives the answer written beside it.

export const detectCardOnce = singleFlightWithFallback((api) => api.detect(), { outcome: 'unknown' });
export const preparePinOnce = singleFlightWithFallback((api) => api.preparePin(), UNKNOWN);
export const setPinOnce = singleFlightWithFallback(
  (api, params: { pin: string }) => api.setPin(params),
  FAILED,
);
export const verifyPinOnce = singleFlightWithFallback(
  (api, params: { pin: string }) => api.verifyPin(params),
  FAILED,
);
export const activateOnce = singleFlightWithFallback((api) => api.activate(), UNKNOWN);
export const precheckSpaceOnce = singleFlightWithFallback((api) => api.precheckSpace(), {
  kind: 'card-changed',
});
export const buildSpaceOnce = singleFlightWithFallback(
  (api, target: SpaceProposal) => api.buildSpace(target),
  UNKNOWN,
);

export const readActivationSummary = withFallback((api) => api.summary(), EMPTY_ACTIVATION_SUMMARY);
export const readActivationProgress = withFallback((api) => api.progress(), { step: null });
export const readDisclosure = withFallback((api) => api.recoveryDisclosure(), { state: 'unknown' });
export const confirmDisclosure = withFallback((api) => api.confirmRecoveryDisclosure(), UNKNOWN);
export const readRecoveryReadiness = withFallback((api) => api.recoveryReadiness(), { state: 'unknown' });
export const adoptLocalData = withFallback((api) => api.adoptLocalData(), UNKNOWN);
export const readAdoptStatus = withFallback((api) => api.adoptStatus(), { available: null });
/** The main process forgets the detected card and the PIN that it holds. */
export const resetActivation = withFallback((api) => api.reset(), undefined);

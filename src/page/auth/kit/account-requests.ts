import type { AccountActionResult } from '#shared/account';
import type { CvlClient } from '#shared/cvl-client';

/** What a page needs of the outside: the page bridge, or what a test puts in its place. */
export interface PageDeps<Family extends keyof CvlClient = 'account'> {
  bridge: Pick<CvlClient, Family>;
}

/** The bridge itself, asked for at the moment of use. */
export const BRIDGE_DEPS: PageDeps<keyof CvlClient> = {
  get bridge() {
    return cvlClient;
  },
};

export interface SingleFlight<Deps, Params, Result> {
  (deps: Deps, params: Params): Promise<Result>;
  /** Forgets the pending call without ending it. */
  reset(): void;
}

const UNKNOWN_FAILURE = Object.freeze({ ok: false, reason: 'unknown' } as const);

/**
 * Wraps a request so that calls made while one is pending join it and get its result, and so that it never throws:
 * a rejected request settles to the failure value.
 */
export function singleFlight<Deps, Params, Extra>(
  action: (deps: Deps, params: Params) => Promise<AccountActionResult<Extra>>,
): SingleFlight<Deps, Params, AccountActionResult<Extra>>;
export function singleFlight<Deps, Params, Result>(
  action: (deps: Deps, params: Params) => Promise<Result>,
  failure: Result,
): SingleFlight<Deps, Params, Result>;
export function singleFlight<Deps, Params, Result>(
  action: (deps: Deps, params: Params) => Promise<Result>,
  failure: Result = UNKNOWN_FAILURE as Result,
): SingleFlight<Deps, Params, Result> {
  let pending: Promise<Result> | null = null;
  const run = async (deps: Deps, params: Params) => {
    try {
      return await action(deps, params);
    } catch {
      return failure;
    }
  };
  return Object.assign(
    (deps: Deps, params: Params) => {
      if (pending) return pending;
      const call = run(deps, params).finally(() => {
        if (pending === call) pending = null;
      });
      pending = call;
      return call;
    },
    {
      reset() {
        pending = null;
      },
    },
  );
}

// One of each for the whole page, so that two screens or two presses share one request.

export const loginOnce = singleFlight(
  ({ bridge }: PageDeps, params: { phone: string; password: string; remember: boolean }) =>
    bridge.account.login(params),
);
export const sendRegisterSmsOnce = singleFlight(({ bridge }: PageDeps, params: { phone: string }) =>
  bridge.account.sendRegisterSms(params),
);
export const verifyRegisterSmsOnce = singleFlight(
  ({ bridge }: PageDeps, params: { phone: string; smsCode: string }) =>
    bridge.account.verifyRegisterSms(params),
);
export const registerOnce = singleFlight(
  ({ bridge }: PageDeps, params: { phone: string; password: string }) => bridge.account.register(params),
);
export const sendRecoverSmsOnce = singleFlight(({ bridge }: PageDeps, params: { phone: string }) =>
  bridge.account.sendRecoverSms(params),
);
export const verifyRecoverSmsOnce = singleFlight(
  ({ bridge }: PageDeps, params: { phone: string; smsCode: string }) =>
    bridge.account.verifyRecoverSms(params),
);
export const resetPasswordOnce = singleFlight(
  ({ bridge }: PageDeps, params: { phone: string; newPassword: string }) =>
    bridge.account.resetPassword(params),
);

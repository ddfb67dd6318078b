/** The card host ended during a call, or says that the driver crashed in it. */
export class NativeHostCrashError extends Error {
  override readonly name = 'NativeHostCrashError';
  readonly isNativeCrash = true;

  constructor(
    readonly fn: string,
    detail: string,
  ) {
    super(`native-host crashed during ${fn}: ${detail}`);
  }
}

export class NativeHostTimeoutError extends Error {
  override readonly name = 'NativeHostTimeoutError';

  constructor(
    readonly fn: string,
    timeoutMs: number,
  ) {
    super(`native-host call timed out after ${timeoutMs}ms in ${fn}`);
  }
}

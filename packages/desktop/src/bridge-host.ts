/**
 * What the desktop layer gives the bridge script: the global `bridgeHost` of the context in which that script
 * runs. The page's own scripts never see it, only what was exposed.
 */
export interface BridgeHost {
  /** Sends a request and gives the responder's answer. */
  invoke(channel: string, value: unknown): Promise<unknown>;
  /** Events of the main process, in order. */
  on(channel: string, listener: (value: unknown) => void): void;
  /**
   * Puts a record of functions, nested at will, on the page's global scope. Arguments and results are copied;
   * a function given as an argument, or as a result, can be called from the other side. An error thrown at
   * once is thrown at once in the page.
   */
  expose(name: string, api: ExposedApi): void;
  /** The client's variables: those that begin with `CVL_`, but for secrets. */
  readonly env: Readonly<Record<string, string>>;
}

export interface ExposedApi {
  readonly [name: string]: ExposedApi | ExposedValue | ((...args: never[]) => unknown);
}

export type ExposedValue = string | number | boolean | null;

declare global {
  var bridgeHost: BridgeHost;
}

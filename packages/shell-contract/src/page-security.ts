/** On what terms every page of the client is shown. */
export const RENDERER_SECURITY_BASELINE = {
  sandboxed: true,
  /** The bridge script shares no object with the page's own scripts. */
  isolatedBridge: true,
  systemModules: false,
  sameOriginRules: true,
} as const;

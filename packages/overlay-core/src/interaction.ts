/**
 * Reduces what several layers declare for a resource to one verdict. `normalizeInteractionPolicy`
 * groups the declarations by resource, `normalizeResource` keeps the known kinds that all of a
 * group allow and none denies, and `deriveBlockingMode` sums up what is left. Safe exits bypass
 * this: they lose their duplicates and nothing else.
 */
export const ALL_ACTION_KINDS = Object.freeze([
  'pointer',
  'keyboard',
  'focus',
  'submit',
  'dismiss',
  'navigate',
  'background-interact',
] as const);

export type ActionKind = (typeof ALL_ACTION_KINDS)[number];

const INTERACTIVE: readonly ActionKind[] = ['pointer', 'keyboard', 'submit'];

/** What one layer lets through on one resource. A text that is no action kind counts for nothing. */
export interface InteractionDeclaration {
  resource: string;
  allowedActionKinds: readonly string[];
  deniedActionKinds: readonly string[];
  scopeRef: unknown;
}

export interface InteractionPolicy {
  perResource: readonly InteractionDeclaration[];
  safeExitCapabilities: readonly string[];
}

export type BlockingMode = 'none' | 'visual-only' | 'scope-input' | 'background-input-blocked';

export interface NormalizedResource {
  resource: string;
  effectiveAllowed: ActionKind[];
  blockingMode: BlockingMode;
}

export function isKnownActionKind(text: string): text is ActionKind {
  return (ALL_ACTION_KINDS as readonly string[]).includes(text);
}

/**
 * `[]` gives `background-input-blocked`, `['focus']` gives `scope-input`, `['focus', 'pointer']`
 * gives `visual-only`, and all seven give `none`. The length comparison needs a list without
 * duplicates.
 */
export function deriveBlockingMode(allowed: readonly ActionKind[]): BlockingMode {
  if (allowed.length === 0) return 'background-input-blocked';
  if (!INTERACTIVE.some((kind) => allowed.includes(kind))) return 'scope-input';
  return allowed.length === ALL_ACTION_KINDS.length ? 'none' : 'visual-only';
}

/** The most restrictive layer decides: every one must allow a kind, and none may deny it. */
export function normalizeResource(
  resource: string,
  declarations: readonly InteractionDeclaration[],
): NormalizedResource {
  // The first declaration is enough to start from, since a kind missing there cannot be allowed by
  // all. The set removes duplicates, and with no declarations it is empty, which ends as
  // `background-input-blocked`.
  const first = new Set(declarations[0]?.allowedActionKinds);
  const effectiveAllowed = [...first].filter(
    (kind): kind is ActionKind =>
      isKnownActionKind(kind) &&
      declarations.every(
        ({ allowedActionKinds, deniedActionKinds }) =>
          allowedActionKinds.includes(kind) && !deniedActionKinds.includes(kind),
      ),
  );
  return { resource, effectiveAllowed, blockingMode: deriveBlockingMode(effectiveAllowed) };
}

export function normalizeInteractionPolicy(policy: InteractionPolicy): {
  perResource: NormalizedResource[];
  preservedSafeExit: string[];
} {
  // Resources stay in the order of their first appearance.
  const resources = [...new Set(policy.perResource.map(({ resource }) => resource))];
  return {
    perResource: resources.map((resource) =>
      normalizeResource(
        resource,
        policy.perResource.filter((declaration) => declaration.resource === resource),
      ),
    ),
    preservedSafeExit: [...new Set(policy.safeExitCapabilities)],
  };
}

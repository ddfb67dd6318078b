/** The signed-in account with the verified card. Nothing begun under one counts under another. */
export interface RelationshipScope {
  userId: string;
  cardSerial: string;
}

export type ScopeOf = () => RelationshipScope | null;

export function isSameScope(one: RelationshipScope, other: RelationshipScope | null): boolean {
  return one.userId === other?.userId && one.cardSerial === other.cardSerial;
}

/**
 * State that lasts as long as the scope: null without one, and made anew when it is next asked for under another. After
 * a wait, whoever still gets the same object is still in the same scope.
 */
export function perScope<State>(scopeOf: ScopeOf, make: () => State): () => State | null {
  let held: { scope: RelationshipScope; state: State } | null = null;
  return () => {
    const scope = scopeOf();
    if (!held || !isSameScope(held.scope, scope)) held = scope && { scope, state: make() };
    return held?.state ?? null;
  };
}

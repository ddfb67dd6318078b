const NONE: ReadonlyMap<string, string> = new Map();

/** Relationship id to the other person's picture, as far as they have one. Empty until profiles can be read. */
export function usePeerAvatars(
  _relationshipIds: readonly string[],
  _reloadKey: string,
): ReadonlyMap<string, string> {
  return NONE;
}

/** The rail is made from the registry, so the registry must name every module once, in the rail's order. */
export function validateModuleRegistry(registryIds: readonly string[], allIds: readonly string[]): void {
  const refuse = (what: string, ids: readonly string[]) => {
    if (ids.length > 0) throw new Error(`[registry] ${what}: ${ids.join(', ')}`);
  };
  refuse(
    'modules registered more than once',
    registryIds.filter((id, at) => registryIds.indexOf(id) < at),
  );
  refuse(
    'modules without a row, which the rail would lack',
    allIds.filter((id) => !registryIds.includes(id)),
  );
  refuse(
    'rows that are no module',
    registryIds.filter((id) => !allIds.includes(id)),
  );
  if (registryIds.join() !== allIds.join()) {
    throw new Error(`[registry] modules out of order: ${registryIds.join()} instead of ${allIds.join()}`);
  }
}

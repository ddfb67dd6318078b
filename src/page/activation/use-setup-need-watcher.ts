/** Opens the setup wizard once when the card or this computer needs it. Does nothing until there is a wizard. */
export function useSetupNeedWatcher(): void {}

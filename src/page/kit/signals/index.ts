import { useEffect, useSyncExternalStore } from 'react';

/** What first-time setup still misses: the card itself, or this computer or its space. */
export type SetupNeed = 'activation' | 'computer';

export type ConversationTarget =
  | { kind: 'conversations' }
  | { kind: 'conversation'; conversationId: string }
  | { kind: 'contacts'; tab: 'contacts' | 'incoming' | 'outgoing' };

/**
 * What one screen leaves for another, beside the state that comes from the main process. Lives as long as the page;
 * one listener set serves all of it, so a listener looks only at its own value.
 */
const uiSignals = {
  wizardOpen: false,
  wizardDismissed: false,
  /** Only ever grows: after each dismissal somebody looks again at what setup misses. */
  dismissGeneration: 0,
  setupNeed: null as SetupNeed | null,
  dataRecoveryOpen: false,
  assetImport: false,
  settingsItem: null as string | null,
  conversationTarget: null as ConversationTarget | null,
};

type Signals = typeof uiSignals;

const listeners = new Set<() => void>();

function subscribe(listener: () => void): () => void {
  listeners.add(listener);
  return () => listeners.delete(listener);
}

function change(values: Partial<Signals>): void {
  Object.assign(uiSignals, values);
  // A listener may end its neighbour's subscription or begin a new one; the round is for those there at its start.
  for (const listener of [...listeners]) if (listeners.has(listener)) listener();
}

function take<K extends 'assetImport' | 'settingsItem' | 'conversationTarget'>(
  channel: K,
  none: Signals[K],
): Signals[K] {
  const pending = uiSignals[channel];
  uiSignals[channel] = none;
  return pending;
}

// The activation wizard and what setup misses

export const openActivationWizard = (): void => change({ wizardOpen: true });

export const dismissActivationWizard = (): void =>
  change({ wizardOpen: false, wizardDismissed: true, dismissGeneration: uiSignals.dismissGeneration + 1 });

export function setSetupNeed(need: SetupNeed | null): void {
  if (need !== uiSignals.setupNeed) change({ setupNeed: need });
}

/** Opens the wizard by itself once after a sign-in; whoever has left it is not sent back. */
export function autoOpenActivationWizard(): void {
  const { setupNeed, wizardDismissed, wizardOpen } = uiSignals;
  if (setupNeed !== null && !wizardDismissed && !wizardOpen) openActivationWizard();
}

/** For sign-out. */
export const resetActivationSignals = (): void =>
  change({ wizardOpen: false, wizardDismissed: false, setupNeed: null });

// The data recovery screens; their flag outlasts a sign-out, since they may be asked for before signing in

export const openDataRecovery = (): void => change({ dataRecoveryOpen: true });
export const closeDataRecovery = (): void => change({ dataRecoveryOpen: false });

// One-shot requests, left just before navigating to the screen that takes them

export const requestAssetImport = (): void => change({ assetImport: true });
export const takeAssetImport = (): boolean => take('assetImport', false);

export const requestSettingsItem = (item: string): void => change({ settingsItem: item });
export const takeSettingsItem = (): string | null => take('settingsItem', null);

export const requestConversationTarget = (target: ConversationTarget): void =>
  change({ conversationTarget: target });
export const takeConversationTarget = (): ConversationTarget | null => take('conversationTarget', null);

// Reading: a component renders again only when its own value has changed

const useSignal = <T>(read: () => T): T => useSyncExternalStore(subscribe, read);

export const useActivationWizardOpen = (): boolean => useSignal(() => uiSignals.wizardOpen);
export const useDataRecoveryOpen = (): boolean => useSignal(() => uiSignals.dataRecoveryOpen);
export const useSetupNeed = (): SetupNeed | null => useSignal(() => uiSignals.setupNeed);
export const useActivationWizardGeneration = (): number => useSignal(() => uiSignals.dismissGeneration);

/**
 * The hooks below hand over requests made while the screen is shown. What was left before it mounted, the screen
 * takes itself, with the take function. The handler stays the same from render to render.
 */
export function useAssetImport(handler: () => void): void {
  useEffect(() => subscribe(() => takeAssetImport() && handler()), [handler]);
}

export function useSettingsItem(handler: (item: string) => void): void {
  useEffect(
    () =>
      subscribe(() => {
        const item = takeSettingsItem();
        if (item !== null) handler(item);
      }),
    [handler],
  );
}

export function useConversationTarget(handler: (target: ConversationTarget) => void): void {
  useEffect(
    () =>
      subscribe(() => {
        const target = takeConversationTarget();
        if (target !== null) handler(target);
      }),
    [handler],
  );
}

// @vitest-environment jsdom
import { act, renderHook } from '@testing-library/react';
import { beforeEach, expect, it, vi } from 'vitest';
import * as signals from './index';

// The signals sit in one object at module level and outlive a test, so each test starts by
// emptying them. The dismiss generation is not among what this clears.
beforeEach(() => {
  signals.resetActivationSignals();
  signals.closeDataRecovery();
  signals.takeAssetImport();
  signals.takeSettingsItem();
  signals.takeConversationTarget();
});

it('opens the wizard by itself once after each sign-in', () => {
  const { result: open } = renderHook(signals.useActivationWizardOpen);
  const { result: generation } = renderHook(signals.useActivationWizardGeneration);
  // The generation may already stand above zero, so the test counts from here.
  const before = generation.current;
  const step = (action: () => void) => {
    act(action);
    return open.current;
  };
  expect(step(signals.autoOpenActivationWizard)).toBe(false);
  act(() => signals.setSetupNeed('activation'));
  expect(step(signals.autoOpenActivationWizard)).toBe(true);
  expect(step(signals.dismissActivationWizard)).toBe(false);
  // The need is still 'activation', but the dismissal now holds the wizard back.
  expect(step(signals.autoOpenActivationWizard)).toBe(false);
  expect(step(signals.openActivationWizard)).toBe(true);
  expect(step(signals.resetActivationSignals)).toBe(false);
  // Only the dismissal counted; the reset left the generation alone.
  expect(generation.current).toBe(before + 1);
  act(() => signals.setSetupNeed('computer'));
  expect(step(signals.autoOpenActivationWizard)).toBe(true);
});

it('renders only the reader whose value changed', () => {
  const renders = { need: 0, recovery: 0 };
  renderHook(() => {
    renders.need += 1;
    return signals.useSetupNeed();
  });
  renderHook(() => {
    renders.recovery += 1;
    return signals.useDataRecoveryOpen();
  });
  act(() => signals.setSetupNeed('activation'));
  // The same need again stops in `setSetupNeed` before any listener is called.
  act(() => signals.setSetupNeed('activation'));
  // This does call both readers' listeners, but the values they read are unchanged, so React
  // renders neither.
  act(() => signals.requestSettingsItem('card'));
  expect(renders).toEqual({ need: 2, recovery: 1 });
});

it('keeps the last request until its screen takes it', () => {
  signals.requestSettingsItem('card');
  signals.requestSettingsItem('loss');
  expect([signals.takeSettingsItem(), signals.takeSettingsItem()]).toEqual(['loss', null]);
});

it('hands a request to the shown screen before the request returns, and leaves nothing behind', () => {
  const opened = vi.fn();
  const { unmount } = renderHook(() => signals.useConversationTarget(opened));
  // The conversation listener runs here too, finds null and leaves the handler alone.
  signals.requestSettingsItem('card');
  expect(opened).not.toHaveBeenCalled();
  // Listeners run inside the request itself, so the handler has been called by the next line.
  signals.requestConversationTarget({ kind: 'contacts', tab: 'contacts' });
  expect(opened.mock.calls).toEqual([[{ kind: 'contacts', tab: 'contacts' }]]);
  expect(signals.takeConversationTarget()).toBe(null);
  unmount();
  signals.requestConversationTarget({ kind: 'conversation', conversationId: 'c1' });
  expect(opened).toHaveBeenCalledTimes(1);
});

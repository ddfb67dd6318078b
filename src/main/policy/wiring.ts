import type { SignalSource } from '#shared/card';
import { assertModuleGovernancePartition } from '#shared/modules';
import type { ClientContext } from '../context';
import { NavigationAuthority } from './navigation-authority';
import { assertPoliciesComplete } from './policies';

/** Decides from the card's facts which modules may be entered. A module without a rule stops the start. */
export function createNavigation(
  { events }: Pick<ClientContext, 'events'>,
  signals: SignalSource,
): NavigationAuthority {
  assertModuleGovernancePartition();
  assertPoliciesComplete();
  return new NavigationAuthority({
    publish: (topic, payload, options) => events.publish(topic, payload, options),
    inputs: () => ({
      presence: signals.presenceView(),
      preflight: signals.preflightSnapshot(),
      session: signals.sessionView(),
    }),
  });
}

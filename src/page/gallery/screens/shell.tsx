/*
 * Builds two gallery scenes of the whole client window: one with the space open, one with a card
 * fault and two modules blocked. The verdicts are worked out once and laid over the initial
 * reachability snapshot.
 */
import { ALL_MODULE_IDS } from '#shared/modules';
import type { ModuleVerdict } from '#shared/navigation';
import { INITIAL_ATOM_VALUES } from '../../runtime/atoms';
import type { Section } from '../section';

const BLOCKED = { kind: 'blocked', reason: '', policyId: '', policyVersion: '', memoKey: '' } as const;

/**
 * Goes through all module ids, so none is left without a verdict.
 */
const verdicts = ALL_MODULE_IDS.map(
  (moduleId): ModuleVerdict =>
    moduleId === 'vault' || moduleId === 'cloud'
      ? { moduleId, ...BLOCKED }
      : { moduleId, kind: 'ungoverned' },
);

export const section: Section = {
  title: 'The window',
  scenes: {
    open: { answers: { 'space.status': () => ({ kind: 'open', drive: 'M:', capacity: null }) } },
    'modules-blocked': {
      answers: {
        'space.status': () => ({ kind: 'card-fault' }),
        'reachability.snapshot': () => ({ ...INITIAL_ATOM_VALUES['policy.verdicts'], verdicts }),
      },
    },
  },
};

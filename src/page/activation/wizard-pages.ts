import type { TextKey } from '@corvel/i18n';

export type ActivationWizardPage =
  | 'intro'
  | 'connect'
  | 'replace'
  | 'pin'
  | 'disclose'
  | 'confirm'
  | 'activate';

/** "delivery-verification": the code that confirms the card's arrival is still due. */
export type ReplacementStage = 'ready' | 'delivery-verification';

/** Pages that speak of one card, and end when it goes. */
export const CARD_BOUND_PAGES: readonly ActivationWizardPage[] = [
  'replace',
  'pin',
  'disclose',
  'confirm',
  'activate',
];

const WIZARD_STEPPER_INDEX = {
  connect: 0,
  replace: 0,
  pin: 1,
  disclose: 2,
  confirm: 2,
  activate: 3,
} as const;

const SETUP_STEPS = [
  'activation.stage.detect',
  'activation.stage.pin',
  'activation.stage.confirm',
  'activation.stage.activate',
] as const;

const REPLACEMENT_STEPS = [
  'datarecovery.stage.delivery',
  'datarecovery.stage.pin',
  'datarecovery.stage.bind',
  'datarecovery.stage.verify',
] as const;

/** A replacement's last step, the check of its data, lies beyond the wizard. */
export function progressOf(
  page: Exclude<ActivationWizardPage, 'intro'>,
  { replacement, completed }: { replacement: boolean; completed: boolean },
): { steps: readonly TextKey[]; active: number } {
  const index = WIZARD_STEPPER_INDEX[page];
  const beyond = page === 'activate' && completed ? 1 : 0;
  return replacement
    ? { steps: REPLACEMENT_STEPS, active: Math.min(index, 2) + beyond }
    : { steps: SETUP_STEPS, active: index + beyond };
}

/** Where the development preview begins. */
export function activationPreviewPage(flag: string): ActivationWizardPage {
  return flag === 'connect' || flag === 'confirm' ? flag : 'intro';
}

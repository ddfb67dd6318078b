export { ActivationWizard } from './activation-wizard';
export { useSetupNeedWatcher } from './use-setup-need-watcher';
export { activationPreviewPage } from './wizard-pages';

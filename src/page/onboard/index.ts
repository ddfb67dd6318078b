export { Facts } from './facts';
export { OnboardShell } from './onboard-shell';
export {
  EMPTY_LABEL,
  MainAction,
  OtherAction,
  StatusLine,
  StepPage,
  type StepPageProps,
  WayBack,
} from './step-page';
export { useWhileShown } from './use-while-shown';

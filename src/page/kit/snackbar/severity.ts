/*
 * Names the four severities and gives each the icon drawn for it.
 */
import { ErrorIcon, InfoIcon, SuccessIcon, WarningIcon } from '../icons';

export type Severity = 'info' | 'success' | 'warning' | 'error';

export const SEVERITY_ICONS = {
  info: InfoIcon,
  success: SuccessIcon,
  warning: WarningIcon,
  error: ErrorIcon,
} as const;

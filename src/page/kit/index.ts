import './theme.css';
import './base.css';

export { Badge, type BadgeProps } from './badge/badge';
export { Button, type ButtonColor, type ButtonProps } from './button/button';
export { IconButton, type IconButtonProps } from './button/icon-button';
export {
  Dialog,
  DialogActions,
  type DialogActionsProps,
  DialogContent,
  type DialogProps,
  DialogTitle,
  type DialogTitleProps,
} from './dialog/dialog';
export { OutlineInput, type OutlineInputProps } from './input/outline-input';
export { CircularProgress, type CircularProgressProps } from './progress/circular-progress';
export { type RippleHandle, type RippleOptions, usePressRipple, useRipple } from './ripple/use-ripple';

import './theme.css';
import './base.css';

export { Alert, type AlertProps } from './alert/alert';
export {
  AssetPickerList,
  type AssetPickerListProps,
  type PickerListing,
} from './asset-picker/asset-picker-list';
export * from './avatars';
export { Badge, type BadgeProps } from './badge/badge';
export { type BreadcrumbItem, Breadcrumbs, type BreadcrumbsProps } from './breadcrumbs/breadcrumbs';
export { Button, type ButtonColor, type ButtonProps } from './button/button';
export { IconButton, type IconButtonProps } from './button/icon-button';
export { useKeptFocus } from './button/use-kept-focus';
export {
  Dialog,
  DialogActions,
  type DialogActionsProps,
  DialogContent,
  type DialogProps,
  DialogTitle,
  type DialogTitleProps,
} from './dialog/dialog';
export { QuestionDialog, type QuestionDialogProps } from './dialog/question-dialog';
export { Drawer, type DrawerProps } from './drawer/drawer';
export * from './file-icons';
export * from './icons';
export { OutlineInput, type OutlineInputProps } from './input/outline-input';
export { LongText } from './long-text';
export { LongWait } from './long-wait';
export {
  PageCard,
  PageFrame,
  type PageFrameProps,
  PageSection,
  type PageSectionProps,
} from './page-frame/page-frame';
export { type PinDialogView, pinResultToView } from './pin-dialog/pin-dialog-view';
export { type PinPurpose, PinVerifyDialog, type PinVerifyDialogProps } from './pin-dialog/pin-verify-dialog';
export { type PinDialogControl, type PinDialogDeps, usePinDialog } from './pin-dialog/use-pin-dialog';
export { Popover, type PopoverProps } from './popover/popover';
export { PopoverMenuItem, type PopoverMenuItemProps } from './popover/popover-menu-item';
export { CircularProgress, type CircularProgressProps } from './progress/circular-progress';
export { ProgressBar, type ProgressBarProps } from './progress/progress-bar';
export { type RippleHandle, type RippleOptions, usePressRipple, useRipple } from './ripple/use-ripple';
export { SelectField, type SelectFieldProps, type SelectOption } from './select/select-field';
export * from './signals';
export { SEVERITY_ICONS, type Severity } from './snackbar/severity';
export { type SnackbarHandle, type SnackbarOptions, SnackbarStack, useSnackbar } from './snackbar/snackbar';
export { type Tell, useTell } from './snackbar/use-tell';
export { SourceCard, type SourceCardProps } from './source-chooser/source-card';
export {
  type SourceChoice,
  SourceChooser,
  type SourceChooserProps,
  type SourceChooserTexts,
} from './source-chooser/source-chooser';
export * from './status-card';
export { type TabItem, Tabs, type TabsProps } from './tabs/tabs';
export { Verbatim } from './verbatim';
export { useWindowedRows, type WindowedRows } from './windowed/use-windowed-rows';

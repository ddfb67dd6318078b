/*
 * Shows the dialog for deleting an asset, with its alert and button decided by the stage that the
 * caller passes in. It keeps no state and sends no request: the buttons call back, and the caller
 * answers with a new stage.
 */
import { lookup, type TextKey } from '@corvel/i18n';
import { DeleteDialog } from '../files';
import { Alert, Button, type Severity } from '../kit';

export type AssetDeleteStage = 'confirm' | 'deleting' | 'failed' | 'unknown' | 'checking';

interface StageAlert {
  severity: Severity;
  title?: TextKey;
  text: TextKey;
}

/**
 * The dialog compares alerts by identity to choose its button, so confirm and deleting must share
 * this very object. An equal copy would leave the stage without a button.
 */
const WARNING: StageAlert = { severity: 'warning', text: 'assets.delete.warning' };
const UNSURE: StageAlert = {
  severity: 'warning',
  title: 'assets.delete.unknown.title',
  text: 'assets.delete.unknown.desc',
};
const ALERTS: Record<AssetDeleteStage, StageAlert> = {
  confirm: WARNING,
  deleting: WARNING,
  failed: { severity: 'error', title: 'assets.delete.failed.title', text: 'assets.delete.failed.desc' },
  unknown: UNSURE,
  checking: UNSURE,
};

export interface AssetDeleteDialogProps {
  open: boolean;
  assetName: string;
  stage: AssetDeleteStage;
  onConfirm: () => void;
  onCheck: () => void;
  onCancel: () => void;
}

export function AssetDeleteDialog({
  open,
  assetName,
  stage,
  onConfirm,
  onCheck,
  onCancel,
}: AssetDeleteDialogProps) {
  // Both waiting stages keep the button of the stage before them, now loading, so the dialog
  // doesn't change shape during a request.
  const busy = stage === 'deleting' || stage === 'checking';
  // The failed alert is neither of the two shared objects, so the action comes out as false and
  // that stage offers no way to repeat the deletion from here.
  const alert = ALERTS[stage];
  const confirm = (
    <Button
      variant="filled"
      color="error"
      loading={busy}
      onClick={onConfirm}
      data-testid="vault-delete-confirm"
    >
      {lookup(busy ? 'assets.delete.running' : 'assets.delete.confirm')}
    </Button>
  );
  const check = (
    <Button variant="filled" loading={busy} onClick={onCheck}>
      {lookup('assets.delete.check')}
    </Button>
  );
  return (
    <DeleteDialog
      open={open}
      title={lookup('assets.delete.title')}
      subtitle={lookup('assets.delete.desc')}
      name={assetName}
      busy={busy}
      cancelLabel={lookup('assets.folder.cancel')}
      onCancel={onCancel}
      action={alert === WARNING ? confirm : alert === UNSURE && check}
      data-testid="vault-delete-dialog"
    >
      <Alert severity={alert.severity} title={alert.title && lookup(alert.title)}>
        {lookup(alert.text)}
      </Alert>
    </DeleteDialog>
  );
}

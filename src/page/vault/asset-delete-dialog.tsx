import { lookup, type TextKey } from '@corvel/i18n';
import { useId } from 'react';
import { CancelButton } from '../files';
import {
  Alert,
  Button,
  Dialog,
  DialogActions,
  DialogContent,
  DialogTitle,
  type Severity,
  TrashIcon,
} from '../kit';
import './vault.css';

export type AssetDeleteStage = 'confirm' | 'deleting' | 'failed' | 'unknown' | 'checking';

interface StageAlert {
  severity: Severity;
  title?: TextKey;
  text: TextKey;
}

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
  const titleId = useId();
  const descId = useId();
  const busy = stage === 'deleting' || stage === 'checking';
  const alert = ALERTS[stage];
  return (
    <Dialog
      open={open}
      labelledBy={titleId}
      describedBy={descId}
      onEscape={busy ? undefined : onCancel}
      data-testid="vault-delete-dialog"
    >
      <DialogTitle
        id={titleId}
        subtitleId={descId}
        subtitle={lookup('assets.delete.desc')}
        icon={<TrashIcon />}
        iconTone="error"
      >
        {lookup('assets.delete.title')}
      </DialogTitle>
      <DialogContent className="cvl-vault-stack">
        <p className="cvl-vault-name cvl-verbatim">{assetName}</p>
        <Alert severity={alert.severity} title={alert.title && lookup(alert.title)}>
          {lookup(alert.text)}
        </Alert>
      </DialogContent>
      <DialogActions>
        <CancelButton disabled={busy} onClick={onCancel} />
        {alert === WARNING && (
          <Button
            variant="filled"
            color="error"
            loading={busy}
            onClick={onConfirm}
            data-testid="vault-delete-confirm"
          >
            {lookup(busy ? 'assets.delete.running' : 'assets.delete.confirm')}
          </Button>
        )}
        {alert === UNSURE && (
          <Button variant="filled" loading={busy} onClick={onCheck}>
            {lookup('assets.delete.check')}
          </Button>
        )}
      </DialogActions>
    </Dialog>
  );
}

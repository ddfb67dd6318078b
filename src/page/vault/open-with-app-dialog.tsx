/*
 * Asks for consent, makes sure the drive is open, then has the vault open the asset in an
 * application. `stage` drives the dialog: it goes from confirm to busy, and from there to an
 * error, to a notice about the drive, or back to confirm as the dialog closes. The drive's state
 * comes from the `space.status` atom, read afresh at each point where a decision rests on it.
 * Success is told in a snackbar, since the dialog is gone by then.
 */
import { lookup, type TextKey } from '@corvel/i18n';
import { useRuntime } from '@corvel/page-runtime/react';
import { useState } from 'react';
import type { SpaceStatus } from '#shared/space';
import {
  Alert,
  Button,
  DialogContent,
  QuestionDialog,
  SPACE_STATE_TEXTS,
  spaceStatusToView,
  useSnackbar,
  WorkspaceModuleIcon,
} from '../kit';
import { useIsOpen } from '../lib/use-is-open';
import { openSpace, UNKNOWN } from './requests';

type OpenWithAppStage =
  | { kind: 'confirm' | 'busy' }
  | { kind: 'error'; message: TextKey }
  | { kind: 'space-blocked'; space: SpaceStatus };

export interface OpenWithAppDialogProps {
  open: boolean;
  assetId: string;
  onClose: () => void;
}

/** Asks before a copy is put on the encrypted drive and handed to the computer's application for it. */
export function OpenWithAppDialog({ open, assetId, onClose }: OpenWithAppDialogProps) {
  const snackbar = useSnackbar();
  const isOpen = useIsOpen();
  const spaceAtom = useRuntime().atoms.get('space.status');
  const [stage, setStage] = useState<OpenWithAppStage>({ kind: 'confirm' });
  const busy = stage.kind === 'busy';

  function close() {
    // The component keeps its stage while `open` is false, so without this reset the next opening
    // would start with the old error.
    setStage({ kind: 'confirm' });
    onClose();
  }

  async function confirm() {
    setStage({ kind: 'busy' });
    let space = spaceAtom.get();
    // Only a drive that is not open gets opened here; one in another state goes straight to the
    // check below. If `openSpace` brings no answer, the atom tells the state instead.
    if (space.kind === 'not-open') space = (await openSpace()) ?? spaceAtom.get();
    // Opening can take a while; if the page has gone meanwhile, the asset is not requested at all.
    if (!isOpen()) return;
    if (space.kind !== 'open') return setStage({ kind: 'space-blocked', space });

    const result = await cvlClient.vault.openWithApp({ assetId }).catch(() => UNKNOWN);
    // A rejected call ends up here too. It is kept apart from a failure because the application
    // may have opened.
    if (result.state === 'unknown') return setStage({ kind: 'error', message: 'assets.open.unknown' });
    if (result.state === 'opened') {
      snackbar.show({ severity: 'success', message: lookup('assets.open.done') });
      return close();
    }
    const { reason } = result;
    if (reason === 'not-ready' || reason === 'not-found') return close();
    space = spaceAtom.get();
    // The texts of an open drive would tell the refusal as good news.
    if ((reason === 'space-not-open' || reason === 'uncertain') && space.kind !== 'open')
      return setStage({ kind: 'space-blocked', space });
    // Every refusal left over reads as a failed copy, except `open-failed`. For example,
    // `uncertain` with the drive open gives `assets.open.copy-failed`.
    setStage({
      kind: 'error',
      message: reason === 'open-failed' ? 'assets.open.open-failed' : 'assets.open.copy-failed',
    });
  }

  // Either false or the pair of texts for the state kept in the stage, so a later change of the
  // atom does not alter the notice.
  const blocked = stage.kind === 'space-blocked' && SPACE_STATE_TEXTS[spaceStatusToView(stage.space).state];
  return (
    <QuestionDialog
      open={open}
      title={lookup('assets.work.open-action')}
      subtitle={lookup('assets.open.desc')}
      icon={<WorkspaceModuleIcon />}
      busy={busy}
      cancelLabel={lookup('assets.folder.cancel')}
      onCancel={close}
      action={
        (stage.kind === 'confirm' || busy) && (
          <Button variant="filled" loading={busy} onClick={confirm} data-testid="vault-open-confirm">
            {lookup(busy ? 'assets.open.running' : 'assets.open.confirm')}
          </Button>
        )
      }
      data-testid="vault-open-dialog"
    >
      {stage.kind === 'error' && (
        <DialogContent>
          <Alert severity="error">{lookup(stage.message)}</Alert>
        </DialogContent>
      )}
      {blocked && (
        <DialogContent>
          <Alert severity="warning" title={lookup(blocked.title)}>
            {lookup(blocked.desc)}
          </Alert>
        </DialogContent>
      )}
    </QuestionDialog>
  );
}

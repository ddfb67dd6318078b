/*
 * Joins the drive's status, a growth job at work and the PIN dialog, and hands the view plain
 * props; a preview scenario whose name starts with `space-` gets a fixed view instead. Opening
 * calls the client first: if that asks for a PIN the dialog comes up, and its verification runs
 * the same opening again.
 */
import { useAtomValue, useRuntime } from '@corvel/page-runtime/react';
import { useState } from 'react';
import { GIB } from '#shared/storage-sizes';
import {
  INITIAL_SPACE_VIEW,
  requestSettingsItem,
  type SpaceStateAction,
  type SpaceView,
  spaceStatusToView,
} from '../kit';
import { useBusy } from '../lib/use-busy';
import { useNavigate } from '../navigation/nav-intent';
import { capacityTaskView, useRunningGrowth } from './growth';
import { recheckSpace } from './space-actions';
import { SpaceStatusView } from './space-status-view';
import { useHardwarePinDialog } from './use-hardware-pin-dialog';

const SPACE_PREVIEW_VIEWS: Readonly<Record<string, SpaceView>> = {
  'space-open': spaceStatusToView({
    kind: 'open',
    drive: 'M:',
    capacity: { usedBytes: 12 * GIB, totalBytes: 40 * GIB },
  }),
  'space-checking': INITIAL_SPACE_VIEW,
};

const isSpacePreviewScenario = (name: string) => name.startsWith('space-');
/**
 * A name with the prefix but without an entry falls back to the initial view.
 */
const spacePreviewView = (name: string) => SPACE_PREVIEW_VIEWS[name] ?? INITIAL_SPACE_VIEW;

/** The encrypted drive: how it stands, and the one next step. */
export function SpacePage() {
  const scenario = cvlClientDev.pinDialogPreview;
  return isSpacePreviewScenario(scenario) ? (
    <SpaceStatusView view={spacePreviewView(scenario)} />
  ) : (
    <LiveSpace />
  );
}

function LiveSpace() {
  const status = useAtomValue(useRuntime().atoms.get('space.status'));
  const growth = useRunningGrowth();
  const navigate = useNavigate();
  const [actionBusy, during] = useBusy();
  const [explorerFailed, setExplorerFailed] = useState(false);
  const { openPin, pinDialog } = useHardwarePinDialog({
    purpose: 'open-space',
    onVerified: () => during(open()),
  });
  // The failure belongs to one opening. Dropping it during render once the drive isn't open keeps
  // it from showing again when the drive next opens.
  if (explorerFailed && status.kind !== 'open') setExplorerFailed(false);

  async function open() {
    const { needsPin, explorer } = await cvlClient.space.open();
    if (needsPin) openPin();
    // An answer without an explorer result leaves the flag as it was; any result other than
    // `failed` clears it.
    if (explorer) setExplorerFailed(explorer === 'failed');
  }

  function act(action: SpaceStateAction) {
    // A press during a running action is dropped, so two openings can't be started from the
    // button.
    if (!actionBusy) during(action === 'open' ? open() : recheckSpace(action));
  }

  function openCapacity() {
    requestSettingsItem('space-capacity');
    void navigate('settings');
  }

  // The job's size is given as null because only a completed job's text uses it, and a job found
  // here is still at work.
  return (
    <>
      <SpaceStatusView
        view={spaceStatusToView(status)}
        growth={growth && capacityTaskView(growth, null)}
        actionBusy={actionBusy}
        explorerFailed={explorerFailed}
        onAction={act}
        onOpenCapacity={openCapacity}
        onViewTask={() => navigate('tasks')}
      />
      {pinDialog}
    </>
  );
}

/*
 * Gathers the live state of each area through hooks, has the model built from it at each render,
 * and hands it to the view. The actions it passes along open a dialog, call the drive or go to
 * another module; where that module has something to do on arrival, a request is left for it
 * before navigating. A development flag swaps the live state for a fixed sample.
 */
import { lookup } from '@corvel/i18n';
import { useAtomValue, useRuntime } from '@corvel/page-runtime/react';
import {
  openActivationWizard,
  requestAssetImport,
  requestConversationTarget,
  requestSettingsItem,
  useSetupNeed,
} from '../kit';
import { useNavigate } from '../navigation/nav-intent';
import { useCardStatusView } from '../settings/card-status-view';
import { useCardWay } from '../space/card-way';
import { useRunningGrowth } from '../space/growth';
import { recheckSpace } from '../space/space-actions';
import { useHardwarePinDialog } from '../space/use-hardware-pin-dialog';
import { buildOverviewView, type OverviewInputs } from './build-overview-view';
import { actionOf, type OverviewActions } from './overview-model';
import { overviewPreviewView } from './overview-preview';
import { OverviewView } from './overview-view';
import { useCloudShare } from './shares/cloud-share';
import { useConversationShare } from './shares/conversation-share';
import { useTasksShare } from './shares/tasks-share';
import { useVaultShare } from './shares/vault-share';

const SETUP_TEXTS = {
  activation: { title: 'activation.intro.title', desc: 'overview.setup.activation.desc' },
  computer: { title: 'overview.setup.computer.title', desc: 'overview.setup.computer.desc' },
} as const;

/** The home page: is the card in order, is the drive open, what needs its owner. It changes no data itself. */
export function OverviewPage() {
  const navigate = useNavigate();
  // The live part is a component of its own, so with the sample its hooks don't run and its shares
  // ask for nothing.
  return cvlClientDev.overviewPreview ? (
    <OverviewView model={overviewPreviewView()} onOpenModule={navigate} />
  ) : (
    <LiveOverview />
  );
}

function LiveOverview() {
  const inputs: OverviewInputs = {
    space: useAtomValue(useRuntime().atoms.get('space.status')),
    card: useCardStatusView(),
    way: useCardWay(),
    growth: useRunningGrowth(),
    fileTasks: useTasksShare(),
    conv: useConversationShare(),
    vault: useVaultShare(),
    cloud: useCloudShare(),
  };
  const need = useSetupNeed();
  const navigate = useNavigate();
  const { openPin, pinDialog } = useHardwarePinDialog();

  const actions: OverviewActions = {
    verifyPin: openPin,
    recheck: recheckSpace,
    openSpace: async () => {
      // The button stays busy until `open` answers. A PIN that turns out to be needed is asked for
      // afterwards in the dialog, outside the wait.
      if ((await cvlClient.space.open()).needsPin) openPin();
    },
    startConversation: () => void navigate('messaging'),
    openMessaging: (target) => {
      // Left before navigating, so that it is already there when the messaging page looks for it.
      if (target) requestConversationTarget(target);
      void navigate('messaging');
    },
    openTasks: () => void navigate('tasks'),
    importAssets: () => {
      requestAssetImport();
      void navigate('vault');
    },
    openWorkspace: () => void navigate('workspace'),
    openProfileSettings: () => {
      requestSettingsItem('profile');
      void navigate('settings');
    },
  };

  const model = buildOverviewView(inputs, actions);
  // The model is new at each render, so adding the banner here changes no shared object, and the
  // banner goes once the need is null.
  if (need) {
    const { title, desc } = SETUP_TEXTS[need];
    model.setup = {
      title: lookup(title),
      desc: lookup(desc),
      action: actionOf('activation.action.start', openActivationWizard),
    };
  }
  return (
    <>
      <OverviewView model={model} onOpenModule={navigate} />
      {pinDialog}
    </>
  );
}

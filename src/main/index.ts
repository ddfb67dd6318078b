/**
 * The composition root: an inventory of the main process's hosts, services and clients in the order in which
 * they are created. It creates and connects. What decides or handles something lives in its area's folder; an
 * area whose wiring takes more than a few lines has a wiring function there, which takes the context.
 */

import '@corvel/desktop/guard-process';
import { createChromiumDesktop } from '@corvel/desktop/chromium';
import { log } from '@corvel/log';
import { windowsFiles } from '@corvel/windows-files';
import { ACCOUNT_STATE_TOPIC } from '#shared/account';
import type { AccountPort } from './account/account-port';
import { MockAccountHost } from './account/mock-account-host';
import { createAccountHost } from './account/wiring';
import type { ActivationHost } from './activation/activation-host';
import { UnavailableActivationHost } from './activation/unavailable-activation-host';
import { createActivationHost } from './activation/wiring';
import { DevSignalSource } from './card/dev-signal-source';
import { createCard } from './card/wiring';
import { createCloud } from './cloud/wiring';
import { createContext, toPages } from './context';
import { createConversations } from './conversation/wiring';
import { applicationName } from './environment';
import { KeyClient } from './gm/key-client';
import { createKeyrings } from './gm/wiring';
import { accountHandlers } from './handlers/account';
import { activationHandlers } from './handlers/activation';
import { appHandlers } from './handlers/app';
import { cardHandlers } from './handlers/card';
import { cloudHandlers } from './handlers/cloud';
import { conversationHandlers } from './handlers/conversation';
import { devHandlers } from './handlers/dev';
import type { HandlerTable } from './handlers/frame';
import { navigationHandlers } from './handlers/navigation';
import { recoveryHandlers } from './handlers/recovery';
import { settingsHandlers } from './handlers/settings';
import { spaceHandlers } from './handlers/space';
import { taskHandlers } from './handlers/tasks';
import { updateHandlers } from './handlers/update';
import { vaultHandlers } from './handlers/vault';
import { windowHandlers } from './handlers/window';
import {
  type AccountFollowers,
  followAccountState,
  followRestoredSession,
} from './lifecycle/account-changes';
import { outliveFaults } from './lifecycle/faults';
import { removeLeftovers } from './lifecycle/leftovers';
import { GRACEFUL_QUIT, openMainWindow, watchApplication } from './lifecycle/main-window';
import { watchPower } from './lifecycle/power';
import { QuitGuard } from './lifecycle/quit-guard';
import { createOverlays } from './overlay/wiring';
import { createNavigation } from './policy/wiring';
import { createDataRecovery } from './recovery/wiring';
import { applyReleaseConfig } from './release-config';
import { serveRequests } from './serve-requests';
import { NO_CARD_SIGNATURE } from './server-api/server-api-client';
import { createSpaceCapacity } from './space/capacity-wiring';
import { createSpace } from './space/wiring';
import { createTasks } from './task/wiring';
import type { UpdateService } from './update/update-service';
import { startUpdates } from './update/wiring';
import { createVault } from './vault/wiring';
import { createWindowManager } from './windows';

const desktop = createChromiumDesktop({ mainScriptDir: import.meta.dirname });
const { app, windows, channels } = desktop;

// Awaited before the name, the lock and the context. It is handed the same process.env that the
// next line reads, so anything it sets there is already in place.
await applyReleaseConfig(app, windowsFiles, process.env);
app.setName(applicationName(app, process.env));
/**
 * Asked before anything is composed, so a second instance quits without having created a card,
 * space or vault service.
 */
const isOnlyInstance = await app.requestSingleInstanceLock();
// A start that carries the quit switch ends at once even when it holds the lock, because it is not
// meant to run as a client.
if (isOnlyInstance && !app.commandLine.includes(GRACEFUL_QUIT)) compose();
else app.quit();

/**
 * Runs through without waiting, in the order of dependencies. Where two areas need each other, the
 * earlier one gets a function that reads a variable assigned later. Moving a block is therefore
 * only possible if what it takes by value already exists above it.
 */
function compose(): void {
  const context = createContext(desktop);
  const { env, events } = context;
  // `account` is declared further down, so a call before that declaration has run would throw.
  // Services may keep this function but must not call it while they are being created. Later calls
  // see whichever account host is current.
  const session = () => account.sessionForCardFlows();

  // Windows
  const windowManager = createWindowManager(context);

  // The card
  const card = createCard(context, new DevSignalSource(events, toPages(desktop), events.busId));
  const { signals } = card;

  // Encryption through the card
  const keyClient = new KeyClient({
    baseUrl: env.serverUrl,
    session,
    signCard: NO_CARD_SIGNATURE,
  });
  const keyrings = createKeyrings(card.gm, keyClient);

  // What the page may show
  const overlays = createOverlays(context);
  const navigation = createNavigation(context, signals);

  // The encrypted space
  let activation: ActivationHost = UnavailableActivationHost;
  // `activation` still holds the unavailable host here and gets the real one in `start`. Passing
  // the value instead of a function would tie the space to the unavailable host for good.
  const space = createSpace(context, { card, checks: () => activation });

  // Jobs
  const tasks = createTasks(context, {
    keyrings,
    // Null while there is no session. It is read at each call, so a job sees the user of the
    // moment and not the one at creation.
    userId: () => session()?.userId ?? null,
    verifiedSerial: space.verifiedSerial,
    refreshSpace: () => space.host.refresh(),
  });

  // The vault
  const vault = createVault(context, { card, keyrings, space, tasks: tasks.service });

  // Closes a circle: cloud and conversations need recovery for this lookup, while recovery needs
  // their data areas and so is created after them. A call before `recovery` exists would throw.
  const predecessors = (cardSn: string) => recovery.client.predecessors(cardSn);

  // The cloud space
  const cloud = createCloud(context, {
    session,
    keyrings,
    space,
    tasks: tasks.service,
    assets: vault.assets,
    predecessors,
  });

  // Conversations
  const conversations = createConversations(context, {
    session,
    // The same activation host goes in under another name here, again as a function because of the
    // later replacement.
    card: () => activation,
    keyrings,
    space,
    tasks: tasks.service,
    assets: vault.assets,
    predecessors,
  });

  // The jobs follow card access after the areas whose work they do
  space.host.onAccessChange(tasks.sync);
  // Takes the vault's reserved bytes, so it has to come after the vault.
  const capacity = createSpaceCapacity(context, {
    space,
    tasks: tasks.service,
    reservedBytes: vault.reservedBytes,
  });

  // Data recovery
  const recovery = createDataRecovery(context, {
    session,
    // Asked afresh at each call, so recovery decides on the present card access and not on the one
    // at creation.
    cardAccess: () => space.host.cardAccess(),
    areas: {
      space: space.dataArea,
      vault: vault.dataArea,
      cloud: cloud.dataArea,
      conversation: conversations.dataArea,
    },
  });

  // Software update
  let updates: UpdateService | null = null;

  // The account
  let account: AccountPort = new MockAccountHost();
  // Only supplies the callbacks; which of them run for a state, and in what order, is settled in
  // followAccountState.
  const accountFollowers: AccountFollowers = {
    publish: (view) => events.publish(ACCOUNT_STATE_TOPIC, view),
    // Goes to the unavailable host until `start` has assigned the real one, hence the function.
    resetActivation: () => activation.reset(),
    onAccountChanged: () => space.host.onAccountChanged(),
    push: conversations.push,
    refreshConversations: () => conversations.host.refresh(),
    syncTasks: tasks.sync,
  };

  // Quitting
  const quitGuard = new QuitGuard({
    dialogs: desktop.dialogs,
    space: space.mounted,
    keepSpaceClosed: space.keepClosed,
    isClosingSpace: space.isClosing,
    closeDelay: space.closeDelay,
    ...tasks.forQuitGuard,
    app,
  });

  // Requests
  const handlers: HandlerTable = {
    ...appHandlers(desktop),
    ...taskHandlers(tasks.service),
    ...updateHandlers({ updates: () => updates, quitGuard }),
    ...windowHandlers(windows),
    ...accountHandlers(() => account),
    ...activationHandlers({ activation: () => activation, space }),
    ...recoveryHandlers(recovery),
    ...settingsHandlers({ account: () => account, activation: () => activation, space }),
    ...spaceHandlers({ space, capacity }),
    ...vaultHandlers(vault, space.host),
    ...cloudHandlers(cloud, tasks.service),
    ...conversationHandlers(conversations, space.host),
    ...cardHandlers({ signals, realStats: () => card.real?.source.stats() ?? null }),
    ...navigationHandlers({ navigation, overlays }),
    ...devHandlers({ signals, overlays, navigation, refreshSpace: () => space.host.refresh() }),
  };
  // Serving begins before the desktop is ready. Until `start` has replaced them, handlers find a
  // null update service, the mock account and the unavailable activation host, which is why they
  // get functions for these three.
  serveRequests(channels, handlers);

  // Life cycle
  watchApplication(app, windowManager, quitGuard);
  // Not waited for: `compose` returns, and the rest of the set-up happens in `start`.
  void app.whenReady(start);

  /** What needs the desktop to be ready: child processes, services that work by themselves, the window. */
  function start(): void {
    app.removeMenu();
    // With the development source there is no `card.real`, and nothing needs starting.
    card.real?.source.start();
    space.start();
    // From here on the update requests are answered by the service and no longer with the initial
    // state.
    updates = startUpdates(context);
    watchPower({
      power: desktop.power,
      space: space.mounted,
      spaceHost: space.host,
      // The real activation host is assigned only a few lines below, so this too must read the
      // variable at the time of the call.
      resetActivation: () => activation.reset(),
      resyncCard: () => card.real?.source.resync(),
    });

    log.info(`[client] ${app.name} · ${app.userDataDir}`);
    log.info(`[client] ${env.devServerUrl ?? 'page from the program files'} · ${events.busId}`);

    // Has to come before the activation host, which takes `account` by value and would otherwise
    // keep the mock.
    account = createAccountHost(context, (view) => followAccountState(view, accountFollowers));
    // Until this assignment, a reset raised by an account change still goes to the unavailable
    // host.
    activation = createActivationHost(context, card, { account, space, recovery });
    // Waits for the real hosts: conversations read their session through `account`, and woken any
    // earlier they would ask the mock.
    followRestoredSession(account.state(), accountFollowers);

    // Opened after the hosts are in place, so the first requests of its page already reach the
    // real account and activation.
    openMainWindow(windowManager, quitGuard);
    // Comes after the set-up, so whatever it puts in place does not yet apply to the steps above.
    outliveFaults();
    // Not awaited, so clearing up doesn't delay the rest of the start.
    void removeLeftovers(desktop, env.installDir);

    const source = card.real ? 'card host, card states cannot be injected' : 'development source';
    log.info(`[client] ${source}`);
  }
}

import type { BridgeHost } from '@corvel/desktop/bridge-host';
import {
  type EventMeta,
  IPC,
  type IpcEvent,
  type IpcRequest,
  type IpcResponse,
  isWhitelistedTopic,
  PROTOCOL_VERSION,
  SeqDeduper,
} from '@corvel/shell-contract';
import type { ClientCall, CvlClient } from '#shared/cvl-client';
import type { RequestMethod, RequestParams, RequestResult } from '#shared/requests';

type Listener = (payload: never, meta: EventMeta) => void;

type MethodWithoutParams = {
  [M in RequestMethod]: [RequestParams<M>] extends [undefined] ? M : never;
}[RequestMethod];

/** One call for each method of the request table, and the events. State lasts as long as the page. */
export function createClient(host: Pick<BridgeHost, 'invoke' | 'on'>): CvlClient {
  let requests = 0;

  async function invoke<M extends RequestMethod>(method: M, params?: unknown): Promise<RequestResult<M>> {
    const request: IpcRequest = {
      v: PROTOCOL_VERSION,
      lane: 'control',
      kind: 'request',
      id: `r${(requests++).toString(36)}-${Date.now().toString(36)}`,
      method,
      ...(params !== undefined && { params }),
    };
    const response = (await host.invoke(IPC.invoke, request)) as IpcResponse;
    if (response.ok) return response.result as RequestResult<M>;
    const error = response.error ?? { code: 'E_UNKNOWN', message: 'IPC failed' };
    throw new Error(`[${error.code}] ${error.message ?? ''}`);
  }

  /** Sends no parameters, whatever the page hands over. */
  const ask = <M extends MethodWithoutParams>(method: M) => (() => invoke(method)) as ClientCall<M>;
  /** The one argument travels unchanged as the parameters. */
  const pass = <M extends RequestMethod>(method: M) =>
    ((params?: RequestParams<M>) => invoke(method, params)) as ClientCall<M>;

  return {
    app: {
      getVersion: ask('app.getVersion'),
      getSystem: ask('app.getSystem'),
      ping: ask('app.ping'),
      openSiteLink: (key) => invoke('app.openSiteLink', { key }),
      exportSupportInfo: pass('app.exportSupportInfo'),
    },
    tasks: {
      snapshot: ask('tasks.snapshot'),
      control: pass('tasks.control'),
    },
    update: {
      getState: ask('update.getState'),
      check: ask('update.check'),
      download: ask('update.download'),
      install: ask('update.install'),
    },
    card: {
      presenceSnapshot: ask('card.presenceSnapshot'),
      preflightSnapshot: ask('card.preflightSnapshot'),
      realSourceStats: ask('card.realSourceStats'),
    },
    notifications: {
      unreadCount: ask('notifications.unreadCount'),
    },
    nav: {
      request: (moduleId, expectedSnapshotRevision) =>
        invoke('nav.request', { moduleId, expectedSnapshotRevision }),
    },
    reachability: {
      snapshot: ask('reachability.snapshot'),
    },
    overlay: {
      snapshot: ask('overlay.snapshot'),
      diagnosticsSnapshot: ask('overlay.diagnosticsSnapshot'),
      continuationSnapshot: ask('overlay.continuationSnapshot'),
    },
    window: {
      minimize: ask('window.minimize'),
      toggleMaximize: ask('window.toggleMaximize'),
      close: ask('window.close'),
      state: ask('window.state'),
    },
    account: {
      state: ask('account.state'),
      validate: ask('account.validate'),
      logout: ask('account.logout'),
      login: pass('account.login'),
      sendRegisterSms: pass('account.sendRegisterSms'),
      verifyRegisterSms: pass('account.verifyRegisterSms'),
      register: pass('account.register'),
      sendRecoverSms: pass('account.sendRecoverSms'),
      verifyRecoverSms: pass('account.verifyRecoverSms'),
      resetPassword: pass('account.resetPassword'),
    },
    activation: {
      detect: ask('activation.detect'),
      preparePin: ask('activation.preparePin'),
      reset: ask('activation.reset'),
      summary: ask('activation.summary'),
      recoveryDisclosure: ask('activation.recoveryDisclosure'),
      confirmRecoveryDisclosure: ask('activation.confirmRecoveryDisclosure'),
      recoveryReadiness: ask('activation.recoveryReadiness'),
      recoverySendSms: ask('activation.recoverySendSms'),
      adoptLocalData: ask('activation.adoptLocalData'),
      adoptStatus: ask('activation.adoptStatus'),
      activate: ask('activation.activate'),
      progress: ask('activation.progress'),
      precheckSpace: ask('activation.precheckSpace'),
      setPin: pass('activation.setPin'),
      verifyPin: pass('activation.verifyPin'),
      recoveryVerifyDelivery: pass('activation.recoveryVerifyDelivery'),
      buildSpace: pass('activation.buildSpace'),
    },
    recovery: {
      sendSms: ask('recovery.sendSms'),
      current: ask('recovery.current'),
      entry: ask('recovery.entry'),
      verify: ask('recovery.verify'),
      submit: pass('recovery.submit'),
    },
    cloud: {
      status: pass('cloud.status'),
      list: pass('cloud.list'),
      createFolder: pass('cloud.createFolder'),
      rename: pass('cloud.rename'),
      remove: pass('cloud.remove'),
      pickSource: pass('cloud.pickSource'),
      startUpload: pass('cloud.startUpload'),
      pickTarget: pass('cloud.pickTarget'),
      startRetrieve: pass('cloud.startRetrieve'),
      task: pass('cloud.task'),
      checkUpload: pass('cloud.checkUpload'),
      startUploadFromAsset: pass('cloud.startUploadFromAsset'),
      startSaveToAssets: pass('cloud.startSaveToAssets'),
      preview: pass('cloud.preview'),
    },
    space: {
      status: ask('space.status'),
      recheckConnection: ask('space.recheckConnection'),
      recheckStatus: ask('space.recheckStatus'),
      capacity: ask('space.capacity'),
      checkSession: ask('space.checkSession'),
      open: pass('space.open'),
      growCapacity: pass('space.growCapacity'),
      verifyPin: pass('space.verifyPin'),
    },
    cardLoss: {
      state: ask('settings.lossState'),
      report: ask('settings.lossReport'),
      requestRecoverSms: ask('settings.lossRecoverSms'),
      recover: pass('settings.lossRecover'),
    },
    settings: {
      accountCard: ask('settings.accountCard'),
      resetPinSms: ask('settings.resetPinSms'),
      authorizedPcs: ask('settings.authorizedPcs'),
      accountHandle: ask('settings.accountHandle'),
      logout: ask('settings.logout'),
      unbindThisPc: pass('settings.unbindThisPc'),
      resetPin: pass('settings.resetPin'),
      changePin: pass('settings.changePin'),
      completeResetPin: pass('settings.completeResetPin'),
    },
    vault: {
      status: ask('vault.status'),
      recheck: ask('vault.recheck'),
      overview: ask('vault.overview'),
      storage: ask('vault.storage'),
      labels: ask('vault.labels'),
      folders: ask('vault.folders'),
      verifyPin: pass('vault.verifyPin'),
      checkImportSpace: pass('vault.checkImportSpace'),
      list: pass('vault.list'),
      preview: pass('vault.preview'),
      deleteAsset: pass('vault.deleteAsset'),
      checkDelete: pass('vault.checkDelete'),
      pickExport: pass('vault.pickExport'),
      exportPicked: pass('vault.exportPicked'),
      checkExport: pass('vault.checkExport'),
      revealExport: pass('vault.revealExport'),
      releaseExport: pass('vault.releaseExport'),
      replacePicked: pass('vault.replacePicked'),
      checkReplace: pass('vault.checkReplace'),
      pickWorkTarget: pass('vault.pickWorkTarget'),
      createWorkCopy: pass('vault.createWorkCopy'),
      checkWorkCopy: pass('vault.checkWorkCopy'),
      revealWorkCopy: pass('vault.revealWorkCopy'),
      openWithApp: pass('vault.openWithApp'),
      releaseWork: pass('vault.releaseWork'),
      updateAsset: pass('vault.updateAsset'),
      asset: pass('vault.asset'),
      pickSource: pass('vault.pickSource'),
      importPicked: pass('vault.importPicked'),
      releaseSource: pass('vault.releaseSource'),
      importProgress: pass('vault.importProgress'),
      checkImport: pass('vault.checkImport'),
      createFolder: pass('vault.createFolder'),
      renameFolder: pass('vault.renameFolder'),
      deleteFolder: pass('vault.deleteFolder'),
    },
    conversation: {
      status: ask('conversation.status'),
      recheck: ask('conversation.recheck'),
      contacts: ask('conversation.contacts'),
      list: ask('conversation.list'),
      pendingSummary: ask('conversation.pendingSummary'),
      myProfile: ask('conversation.myProfile'),
      checkProfileSave: ask('conversation.checkProfileSave'),
      deferOnboarding: ask('conversation.deferOnboarding'),
      verifyPin: pass('conversation.verifyPin'),
      search: pass('conversation.search'),
      sendRequest: pass('conversation.sendRequest'),
      checkRequest: pass('conversation.checkRequest'),
      respond: pass('conversation.respond'),
      endRelationship: pass('conversation.endRelationship'),
      setRemark: pass('conversation.setRemark'),
      timeline: pass('conversation.timeline'),
      sendText: pass('conversation.sendText'),
      checkSend: pass('conversation.checkSend'),
      sendFile: pass('conversation.sendFile'),
      saveFile: pass('conversation.saveFile'),
      pickFileForSend: pass('conversation.pickFileForSend'),
      pickAssetForSend: pass('conversation.pickAssetForSend'),
      releasePicked: pass('conversation.releasePicked'),
      sendPicked: pass('conversation.sendPicked'),
      pending: pass('conversation.pending'),
      markRead: pass('conversation.markRead'),
      saveToVault: pass('conversation.saveToVault'),
      saveProfile: pass('conversation.saveProfile'),
      peerProfile: pass('conversation.peerProfile'),
    },
    dev: {
      inject: pass('dev.inject'),
    },
    events: { subscribe: receiveEvents(host) },
  };
}

/** Gives the page's way to subscribe. Listening starts at once: each event counts as seen from its first arrival. */
function receiveEvents(host: Pick<BridgeHost, 'on'>): CvlClient['events']['subscribe'] {
  const listeners = new Map<string, Set<Listener>>();
  const deduper = new SeqDeduper();

  host.on(IPC.event, (value) => {
    const event = value as IpcEvent | null | undefined;
    if (event?.kind !== 'event' || typeof event.topic !== 'string') return;
    const { topic, seq, sequenceScope } = event;
    if (!isWhitelistedTopic(topic) || !deduper.accept(sequenceScope, topic, seq)) return;
    for (const listener of listeners.get(topic) ?? []) {
      listener(event.payload as never, { topic, seq, sequenceScope });
    }
  });

  return (topic, listener) => {
    if (!isWhitelistedTopic(topic)) throw new Error(`[cvl-client] topic not whitelisted: ${topic}`);
    const forTopic = listeners.get(topic) ?? new Set();
    listeners.set(topic, forTopic.add(listener as Listener));
    return () => {
      forTopic.delete(listener as Listener);
    };
  };
}

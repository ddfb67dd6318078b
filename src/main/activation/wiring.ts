/*
 * Assembles the activation host from the card, the account, the service and the stores, and
 * chooses the constant one where the real card or the real backend is absent. One CardSteps object
 * and one way to read the session are shared by lookups, PIN settings, loss settings, PC bindings
 * and setup. Detection, activation and building the space are delegated to a single SetupHost,
 * while settings answer beside it from the same clients. Each activation chain gets workflow
 * clients of its own, tied to the serial of its card.
 */
import { createHttpTransport, type HttpTransport, sessionHeaders } from '@corvel/account-host';
import {
  CardAdapterF41Port,
  CardAdapterF42Port,
  CardAdapterF44MacPort,
  type NativeHostSupervisor,
  type NativeSessionGate,
} from '@corvel/card-host';
import {
  CardActivationClient,
  CardBindingClient,
  CardLossClient,
  CardPcBindingClient,
  CardPinResetClient,
  createCommitSigner,
  type SessionAccessor,
  sessionOfThisAccount,
} from '@corvel/client-workflows';
import { recordOf } from '@corvel/contract';
import { log } from '@corvel/log';
import type { AccountPort } from '../account/account-port';
import type { ClientCard } from '../card/wiring';
import type { ClientContext } from '../context';
import type { DataRecovery } from '../recovery/wiring';
import type { ClientSpace, WorkspaceSetup } from '../space/client-space';
import type { ActivationHost } from './activation-host';
import { detectCard } from './card-detection';
import { type CardRecordStores, createCardRecordStores } from './card-record-stores';
import { CardSteps } from './card-steps';
import { runChain } from './chain-runner';
import type { CardLookups } from './classify-card';
import { computers } from './computers';
import { lossSettings } from './loss-settings';
import { pinSettings } from './pin-settings';
import { recoverySteps } from './recovery-steps';
import { SetupHost } from './setup-host';
import { UnavailableActivationHost } from './unavailable-activation-host';

/** The other areas that the activation host works with. */
export interface ActivationNeighbours {
  account: Pick<AccountPort, 'state' | 'sessionForCardFlows' | 'endSession' | 'requestPasswordReauth'>;
  workspace: WorkspaceSetup;
  recovery: Pick<DataRecovery, 'client' | 'localData'>;
}

export interface ActivationHostWiring extends ActivationNeighbours {
  supervisor: Pick<NativeHostSupervisor, 'getAdapter'>;
  gate: Pick<NativeSessionGate, 'run'>;
  transport: HttpTransport;
  stores: CardRecordStores;
  computerName: string | null;
}

/** Once the desktop is ready. It takes both the card host and the service. */
export function createActivationHost(
  { desktop, env }: Pick<ClientContext, 'desktop' | 'env'>,
  { real }: Pick<ClientCard, 'real'>,
  { space, ...neighbours }: Omit<ActivationNeighbours, 'workspace'> & { space: ClientSpace },
): ActivationHost {
  // Either condition alone is enough to fall back, and it does so before any store or transport is
  // created.
  if (real === null || !env.realBackend) return UnavailableActivationHost;
  // The space area is split here: the host gets only its setup part, while the record stores get a
  // callback that refreshes the space host.
  return composeActivationHost({
    ...neighbours,
    workspace: space.setup,
    supervisor: real.supervisor,
    gate: real.gate,
    transport: createHttpTransport({ baseUrl: env.serverUrl }),
    stores: createCardRecordStores(desktop.app.userDataDir, desktop.secrets, () => space.host.refresh()),
    computerName: desktop.app.hostName,
  });
}

/**
 * Takes ready-made parts and creates neither transport nor stores, so it can be composed with
 * others than createActivationHost passes.
 */
export function composeActivationHost(wiring: ActivationHostWiring): ActivationHost {
  const { account, recovery, transport } = wiring;
  const { pinResets } = wiring.stores;
  // Asked anew at each use, so that a sign-in or sign-out after composition is seen. A session
  // read once here would go stale.
  const session = () => account.sessionForCardFlows();
  // The reset store is the record of this: a card id kept for the serial means that a new PIN is
  // still to be set.
  const newPinDue = (cardSn: string | null) => pinResets.cardIdOf(cardSn) !== null;
  // The adapter is passed as a function, not as a value, so the supervisor is asked for it when
  // the card is needed.
  const card = new CardSteps(() => wiring.supervisor.getAdapter(), wiring.gate);
  // These clients live as long as the host and are given no serial, unlike those made for a chain
  // below.
  const { binding, loss, pcBinding } = workflowClients(wiring, card, session);
  const lookups = cardLookups(wiring, binding, loss);

  // A missing card id becomes null, so that callers have one value to test for.
  const cardIdOf = async (cardSn: string) => (await lookups.queryBinding(cardSn)).cardId ?? null;
  /** The inserted card, if it is the account's. */
  const presentCard = async () => {
    // The serial is read once and returned together with the id that was looked up for it. Without
    // a card the service isn't asked at all.
    const cardSn = await card.presentSerial();
    const cardId = cardSn === null ? null : await cardIdOf(cardSn);
    return cardSn === null || cardId === null ? null : { cardSn, cardId };
  };

  // Uses the same store as newPinDue and pinSettings, so what the reset client writes to its
  // journal is what they read.
  const pinReset = new CardPinResetClient({ transport, session, card: card.pins, journalStore: pinResets });
  const pins = pinSettings({
    card,
    reset: pinReset,
    pinResets,
    presentCard,
    passwordProof: (password) => account.requestPasswordReauth(password, 'pin-reset'),
  });

  // Steps and setup need each other. The arrow function puts off the access to setup, which has no
  // value until the next statement has run; calling it earlier would throw.
  const steps = recoverySteps(recovery.client, () => setup.replacementCaseId());
  // The only instance for this host: the members below that delegate to setup all work on the same
  // state.
  const setup: SetupHost = new SetupHost({
    card,
    newPinDue,
    completeResetPin: pins.completeResetPin,
    detectCard: () => detectCard(() => card.readCard(), lookups),
    recoveryDisclosure: steps.recoveryDisclosure,
    // New clients for each run, with the session narrowed by sessionOfThisAccount and the card
    // ports given this serial. The shared clients above carry neither limit.
    runChain: (cardSn, pin, onStep) =>
      runChain(card, workflowClients(wiring, card, sessionOfThisAccount(session), cardSn), {
        cardSn,
        pin,
        onStep,
      }),
    workspace: wiring.workspace,
    localData: recovery.localData,
    predecessors: (cardSn) => recovery.client.predecessors(cardSn),
    accountLabel: () => account.state().maskedPhone,
    computerLabel: wiring.computerName,
  });

  return {
    // Also takes up PIN resets that the store lists as untold for this device. They are started
    // without waiting, so they don't delay the answer, and a failure of one is only logged and
    // doesn't stop the others.
    inspect() {
      for (const cardId of pinResets.untold(session()?.accountDeviceId))
        pinReset.resumePendingResetOperation(cardId).catch((error) => log.warn('[settings] not told', error));
      return setup.inspect();
    },
    newPinDue,
    verifyPinForSpace: (cardSn, pin) => card.verifyPin(cardSn, pin),
    signInCard: (cardSn, data) => card.signInCard(cardSn, data),
    ownCardId: async (cardSn) => {
      // A card id alone isn't enough: with any status other than 'bound-current-user' the answer
      // is null, even if the service named an id.
      const { status, cardId = null } = await lookups.queryBinding(cardSn);
      return status === 'bound-current-user' ? cardId : null;
    },

    // The calls go through arrow functions because a bare method reference would lose its
    // SetupHost as "this".
    detect: () => setup.detect(),
    preparePin: () => setup.preparePin(),
    setPin: (pin) => setup.setPin(pin),
    verifyPin: (pin) => setup.verifyPin(pin),
    summary: () => setup.summary(),
    activate: () => setup.activate(),
    progress: () => setup.progress(),
    precheckSpace: () => setup.precheckSpace(),
    buildSpace: (target) => setup.buildSpace(target),
    adoptStatus: (currentSn) => setup.adoptStatus(currentSn),
    adoptPendingLocalData: (currentSn) => setup.adoptPendingLocalData(currentSn),
    reset: () => setup.reset(),
    ...steps,

    ...computers({ card, pcBinding, cardIdOf, accountDeviceId: () => session()?.accountDeviceId ?? null }),
    ...pins,
    ...lossSettings({
      loss,
      // The first row with status 'bound' counts; rows with another status are passed over, and
      // without a match the answer is null.
      boundCardId: async () =>
        (await binding.listMyBoundCards()).find((row) => row.bindingStatus === 'bound')?.cardId ?? null,
      presentCardId: async () => (await presentCard())?.cardId ?? null,
      // The purpose differs from the one for a PIN reset, so each proof is requested for its own
      // operation.
      passwordProof: (password) => account.requestPasswordReauth(password, 'card-loss-recover'),
    }),
    // A failed request also ends as null, so callers can't tell it from an account without a
    // handle.
    accountHandle: () => accountHandle(transport, session).catch(() => null),
  };
}

/**
 * Builds the four clients on one transport and session. getCard is taken off its object here, so
 * it must work without "this".
 */
function workflowClients(
  { account, transport, stores }: ActivationHostWiring,
  { getCard }: CardSteps,
  session: SessionAccessor,
  /** The only card that they may give a PIN. */
  cardSn?: string,
) {
  const frame = { transport, session };
  // Only the binding and loss clients can end the session; the other two get the plain frame.
  const signingOut = {
    ...frame,
    // The reason is dropped, but the token is passed on to name the session that is to end.
    onForcedLogout: (_reason: string, authToken: string) => account.endSession(authToken),
  };
  // One port serves the PC binding twice, as its card and as the source of the commit signature.
  const macs = new CardAdapterF44MacPort(getCard);
  const { intentStore, journalStore } = stores;
  return {
    binding: new CardBindingClient({ ...signingOut, card: new CardAdapterF41Port(getCard, cardSn) }),
    loss: new CardLossClient(signingOut),
    activation: new CardActivationClient({
      ...frame,
      card: new CardAdapterF42Port(getCard, cardSn),
      intentStore,
    }),
    pcBinding: new CardPcBindingClient({
      ...frame,
      card: macs,
      journalStore,
      commitCardSig: createCommitSigner(macs),
    }),
  };
}

/**
 * Reduces the answers of the service to the few values that classifying a card needs. Calls that
 * reject are not caught here, so the error reaches whoever asked.
 */
function cardLookups(
  { account, recovery }: ActivationNeighbours,
  binding: CardBindingClient,
  loss: CardLossClient,
): CardLookups {
  return {
    hasSession: () => account.sessionForCardFlows() !== null,
    queryBinding: async (cardSn) => {
      const { bindingStatus, cardIdentity } = await binding.queryByCardSn(cardSn);
      return { status: bindingStatus, cardId: cardIdentity?.cardId };
    },
    lossDecision: async (cardId) => {
      const { decision } = await loss.getLossGateDecision(cardId, 'destructive');
      // Only two decisions keep their meaning. Whatever else the gate says becomes 'unverifiable',
      // so an unfamiliar decision can't pass as 'allow'.
      return decision === 'allow' || decision === 'deny-lost' ? decision : 'unverifiable';
    },
    myBoundCardIds: async () => (await binding.listMyBoundCards()).map((row) => row.cardId),
    // An answer that isn't ok becomes null here and its reason is lost.
    replacementOf: async (cardSn) => {
      const answer = await recovery.client.replacement(cardSn);
      return answer.ok ? answer.value : null;
    },
  };
}

async function accountHandle(transport: HttpTransport, session: SessionAccessor): Promise<string | null> {
  const current = session();
  // Without a session no request is sent.
  if (!current) return null;
  const { status, body } = await transport({
    method: 'GET',
    path: '/account/me',
    headers: sessionHeaders(current),
  });
  const { handle } = recordOf(body);
  // A handle counts only with status 200 and as a non-empty string; a 404 or a body with a numeric
  // handle gives null.
  return status === 200 && typeof handle === 'string' && handle !== '' ? handle : null;
}

/*
 * Starts a server and a card host and connects the workflow clients to both, for the tests to use
 * as one object. The clients send through one transport, read one session and reach the card
 * through one adapter, so a step taken with one client is seen by the others. The server's world
 * and the card are handed out as well, which lets a test set faults, look at stored state or act
 * for the user. Whoever calls this must call stop at the end.
 */
import { type CardFlowSession, createHttpTransport, sessionHeaders } from '@corvel/account-host';
import { FACTORY_PIN } from '@corvel/card-defaults';
import {
  CardAdapterF41Port,
  CardAdapterF42Port,
  CardAdapterF44MacPort,
  CardAdapterF45Port,
} from '@corvel/card-host';
import {
  CardActivationClient,
  CardBindingClient,
  CardLossClient,
  CardPcBindingClient,
  CardPinResetClient,
  createCommitSigner,
  InMemoryBindJournalStore,
} from '@corvel/client-workflows';
import { recordOf } from '@corvel/contract';
import { startAdapter } from '../card/card-host-process';
import { startServer } from '../client/server';

export const PHONE = '13800000001';

export type Workflows = Awaited<ReturnType<typeof startWorkflows>>;

/** The five clients over a real card host and service, signed in, with a new card in the reader. */
export async function startWorkflows() {
  const [server, { adapter, card, stop }] = await Promise.all([startServer(), startAdapter()]);
  const transport = createHttpTransport({ baseUrl: server.url });
  const openSession = (phone: string, computer: string): CardFlowSession => {
    const { accounts, sessions } = server.world;
    // A known phone keeps its account, so signing in from another computer gives the same user a
    // new session. An unknown phone gets an account first.
    const { userId } = accounts.byPhone(phone) ?? accounts.create(phone, 'no password', null);
    const { token, accountDeviceSession } = sessions.open(userId, `installation on ${computer}`, computer);
    return { authToken: token, accountDeviceId: accountDeviceSession.accountDeviceId, userId };
  };
  let session = openSession(PHONE, 'DESK');
  // Handed over as a function, not a value: the clients read the variable when they need it, and a
  // later signIn takes effect without building them again.
  const common = { transport, session: () => session };
  const getCard = () => adapter;
  // The same port binds the computer on the card in bindCard, serves the computer client and signs
  // its commits.
  const macs = new CardAdapterF44MacPort(getCard);
  const journalStore = new InMemoryBindJournalStore();
  const binding = new CardBindingClient({ ...common, card: new CardAdapterF41Port(getCard) });
  const activation = new CardActivationClient({ ...common, card: new CardAdapterF42Port(getCard) });

  /** Binds the inserted card to the account, and this computer on the card. Gives the card's id. */
  const bindCard = async () => {
    await binding.bindToCurrentUser({ pin: FACTORY_PIN });
    await macs.bindCurrentMac();
    return (await binding.resolveCurrentBinding(card.identity().serial)).cardId;
  };

  return {
    server,
    card,
    adapter,
    macs,
    journalStore,
    binding,
    activation,
    loss: new CardLossClient(common),
    computers: new CardPcBindingClient({
      ...common,
      card: macs,
      journalStore,
      commitCardSig: createCommitSigner(macs),
    }),
    pins: new CardPinResetClient({ ...common, card: new CardAdapterF45Port(getCard) }),
    bindCard,
    // Goes the whole way from a new card: binds it, then activates it. A test that calls this must
    // not call bindCard first.
    activateCard: async () => (await activation.activateCard(await bindCard())).cardId,
    userId: () => session.userId,
    // Replaces the session for the clients, send, userId and passwordProof alike. Proofs issued
    // earlier still belong to the user of that time.
    signIn: (phone: string, computer: string) => {
      session = openSession(phone, computer);
    },
    /** As if the password had just been entered again. */
    passwordProof: (purpose: string) => server.world.tickets.issue(purpose, session.userId),
    /** A request without a client; gives the answer's fields. */
    send: async (method: string, path: string, body?: object, headers = {}) =>
      recordOf(
        (await transport({ method, path, headers: { ...headers, ...sessionHeaders(session) }, body })).body,
      ),
    // Counts over the card's whole log, including calls made while a test was setting up.
    calls: (fn: string) => card.log().filter((call) => call.fn === fn).length,
    stop: () => Promise.all([stop(), server.stop()]),
  };
}

/*
 * Builds the conversation services around one scope, the signed-in user with the verified card's
 * serial, and joins them through callbacks. Relationships, profiles and messages report a change
 * to the host, while the host, on a change of card access, makes the scoped holders compare their
 * scope again and the keys follow. File jobs share one bag of dependencies and are registered with
 * the task center here. Several callbacks name constants declared further down, so none of them
 * may run before createConversations has returned.
 */
import type { CardFlowSession } from '@corvel/account-host';
import { log } from '@corvel/log';
import { windowsPath } from '@corvel/windows-files';
import { CONVERSATION_STATUS_TOPIC } from '#shared/conversation';
import { cardFolder, deriveCardScopeId } from '../card-scope';
import type { ClientContext } from '../context';
import type { Keyrings } from '../gm/wiring';
import { PushWsClient, type PushWsClientOptions } from '../push/push-ws-client';
import type { DataArea } from '../recovery/data-area';
import type { ServerApiResult } from '../server-api/server-api-client';
import type { ClientSpace, SpacePort } from '../space/client-space';
import type { TaskCenter } from '../task/task-executor';
import { SealedCopies } from '../transfer/sealed-copies';
import { makeRelationshipCardSigner, type RelationshipCardSignerDeps } from './card-signer';
import { Contacts } from './contacts';
import { ConversationHost } from './conversation-host';
import type { FileJobDeps } from './file-jobs';
import { FileSaves } from './file-saves';
import { FileSends } from './file-sends';
import { MessageClient } from './message-client';
import { MessageService } from './message-service';
import { ProfileClient } from './profile-client';
import { ProfileService } from './profile-service';
import { RelationshipActions } from './relationship-actions';
import { RelationshipClient } from './relationship-client';
import { RelationshipSync } from './relationship-sync';
import { RemarkAccess } from './remark-access';
import { isAreaInUse, RemarkStore } from './remark-store';
import { fileSaveExecutor } from './save-file-job';
import type { ScopeOf } from './scope';
import type { AreaFiles } from './sealed-json';
import { type ConvSendFileIntent, fileSendExecutor } from './send-file-job';

export interface ConversationsContext extends Pick<ClientContext, 'pickers'> {
  events: Pick<ClientContext['events'], 'publish'>;
  env: Pick<ClientContext['env'], 'installDir' | 'serverUrl' | 'realBackend'>;
  desktop: { app: { userDataDir: string } };
}

export interface ConversationsDeps
  extends Pick<FileJobDeps, 'assets' | 'network' | 'encryptCheckpointBytes'> {
  /**
   * Asked anew at each use, so a sign-in or sign-out after the wiring is seen without building
   * anything again.
   */
  session(): CardFlowSession | null;
  card: RelationshipCardSignerDeps['card'];
  keyrings: Keyrings;
  space: Pick<ClientSpace, 'spaceMount' | 'isOnClosedDrive' | 'verifiedSerial'> & {
    host: Pick<SpacePort, 'cardAccess' | 'onAccessChange' | 'isUnanswered' | 'recheckStatus'>;
  };
  tasks: Omit<TaskCenter, 'view'>;
  /** In place of the disk, for the sealed files of the area. */
  areaFiles?: AreaFiles;
  /** Serials of the cards that this one replaced. */
  predecessors(cardSn: string): Promise<ServerApiResult<string[]>>;
  /**
   * Spread after the server options when the push client is made; when left out, the spread adds
   * nothing.
   */
  pushTimes?: Pick<PushWsClientOptions, 'pingMs' | 'reconnectBaseMs'>;
}

/** The conversations by subject, as their handlers call them, and what other areas have of them. */
export interface ClientConversations {
  host: ConversationHost;
  contacts: Contacts;
  fileSends: FileSends;
  fileSaves: FileSaves;
  /** Only with a server; it follows the account. */
  push: PushWsClient | null;
  /** For the move to a replacement card. */
  dataArea: Required<DataArea>;
}

/** The conversations, following card access, with their jobs registered. */
export function createConversations(
  { env, events, pickers, desktop }: ConversationsContext,
  deps: ConversationsDeps,
): ClientConversations {
  const { session, card, keyrings, space, tasks } = deps;
  const userId = () => session()?.userId ?? null;
  const verifiedSerial = () => space.verifiedSerial();
  const scope: ScopeOf = () => {
    // Both halves are needed: a signed-in user without a verified card has no scope, and neither
    // has a verified card without a user.
    const [user, cardSerial] = [userId(), verifiedSerial()];
    return user === null || cardSerial === null ? null : { userId: user, cardSerial };
  };
  // The arrow function puts off reading host, which is declared below; a service that called this
  // from its constructor would get a ReferenceError.
  const onChange = () => host.onDataChanged();
  const server = {
    baseUrl: env.serverUrl,
    session,
    signCard: makeRelationshipCardSigner({ session, verifiedSerial, card }),
  };

  // The card's area on this computer
  const folderOf = (serial: string) => cardFolder(env.installDir, 'conversation', serial);
  // Folder and scope id both come from the serial handed in, not from the card verified at that
  // moment, so a change of card during opening can't mix the two.
  const access = new RemarkAccess({
    scope,
    openStore: (serial) =>
      RemarkStore.open(
        folderOf(serial),
        keyrings.create(),
        `conv-local-${deriveCardScopeId(serial)}`,
        deps.areaFiles,
      ),
  });
  // Turns a failed opening into a warning and null, so callers handle one case, no local data,
  // instead of a rejection as well.
  const remarks = () =>
    access.ready().catch((error) => {
      log.warn('[conversation] the local data could not be opened', error);
      return null;
    });

  // Contacts and profiles
  const relationshipClient = new RelationshipClient(server);
  const relationships = new RelationshipSync({ client: relationshipClient, scope, onChange });
  const actions = new RelationshipActions({ client: relationshipClient, sync: relationships, scope });
  const profiles = new ProfileService({ client: new ProfileClient(server), scope, onChange });

  // Messages
  const client = new MessageClient(server);
  const tmpDir = windowsPath.join(desktop.app.userDataDir, 'conversation-tmp');
  const keys = keyrings.ofVerifiedCard({
    scope: verifiedSerial,
    // Reads the serial again, since it may be null by now. The cleanup of copies sealed for
    // replaced cards isn't awaited, so new keys don't wait for it.
    onNew: () => {
      const cardSn = verifiedSerial();
      if (cardSn) void new SealedCopies(tmpDir, deps.predecessors).dropReplaced(cardSn);
    },
    // Mailbox keys are reset together with the card's keys; messages is declared below and takes
    // its ring from keys, hence the callback.
    onDrop: () => messages.mailboxes.resetKeys(),
  });
  const messages: MessageService = new MessageService({
    client,
    userId,
    gm: keys.ring,
    // Null when the local data can't be opened, so the message service has to work without a
    // store.
    store: async () => (await remarks())?.messages() ?? null,
    // Picks this conversation's sends out of the jobs of all conversations and flattens each
    // intent, keeping clientMessageId beside the job's id and status.
    taskSends: (conversationId) =>
      tasks
        .intentsOf<ConvSendFileIntent>('conv-send-file')
        .filter(({ intent }) => intent.conversationId === conversationId)
        .map(({ id, status, intent: { clientMessageId, name } }) => ({ id, status, clientMessageId, name })),
    checkTask: (id) => tasks.control(id, 'check-result'),
    relationshipOf: (conversationId) => relationships.snapshot()?.byConversation.get(conversationId),
    onChange,
  });

  const host: ConversationHost = new ConversationHost({
    userId,
    cardAccess: () => space.host.cardAccess(),
    relationships,
    messages,
    profiles,
    remarks,
    // The loop includes fileSends, which is assigned only after the host is built, so the host
    // must not call this from its constructor.
    checkScopes: () => {
      for (const holder of [access, profiles, actions, fileSends]) holder.checkScope();
      keys.sync();
    },
    publish: (status) => events.publish(CONVERSATION_STATUS_TOPIC, status),
  });
  // From here on each change of card access leads to a refresh of the host.
  space.host.onAccessChange(() => host.refresh());

  // Files
  const files = {
    ...deps,
    ...pickers,
    client,
    messages,
    verifiedSerial,
    // Wrapped in arrow functions so that the methods keep space as their receiver when called from
    // the bag.
    spaceMount: () => space.spaceMount(),
    isOnClosedDrive: (path: string) => space.isOnClosedDrive(path),
    tmpDir,
    // Falsy in two cases: the host isn't ready, or there is no user or card; otherwise the scope
    // as it is at the call.
    readyScope: () => host.ready() && scope(),
  };
  const fileSends = new FileSends(files);
  tasks.register(fileSendExecutor(files));
  tasks.register(fileSaveExecutor(files));

  // Built in either case, but handed out only with a real backend; otherwise callers get null.
  const push = new PushWsClient({
    ...server,
    ...deps.pushTimes,
    // The recheck isn't awaited, so the refresh starts at once, with whatever card status is known
    // by then.
    onWake: () => {
      // What the service didn't say of the card while it was away.
      if (space.host.isUnanswered()) void space.host.recheckStatus();
      host.refresh();
    },
    // One reason is enough: an unanswered card status, a failed last relationship sync, or a
    // mailbox that is behind. With neither snapshot nor mailbox yet, only the card status counts.
    isBehind: () =>
      space.host.isUnanswered() ||
      Boolean(relationships.snapshot()?.lastFailed || messages.mailboxes.current()?.isBehind),
    onReconnected: () => profiles.markStale(),
    // Other kinds of event end at the comparison and leave the profiles as they are.
    onEventKind: (kind) => kind === 'profile-changed' && profiles.markStale(),
  });

  return {
    host,
    contacts: new Contacts({ host, userId, actions, remarks }),
    fileSends,
    fileSaves: new FileSaves(files),
    push: env.realBackend ? push : null,
    dataArea: {
      // Goes to access directly instead of through remarks(), so a failed opening rejects here and
      // isn't reported as 'incomplete'.
      verifyRecovery: async () => ((await access.ready()) ? 'ok' : 'incomplete'),
      isInUse: (serial) => isAreaInUse(folderOf(serial)),
      // The change is announced whether the move succeeds or fails; its result or error still
      // reaches the caller.
      whileClosed: (move) => access.whileClosed(move).finally(onChange),
    },
  };
}
